# The front door. Every target installs what is missing and builds what it needs.
#
#   make run       shows the layer at work
#   make test      runs all tests; SANITIZE=address or SANITIZE=thread runs them under a sanitizer
#   make bench     prints the table of ratios; ONLY=gemm keeps to the families that contain "gemm",
#                  MATRICES=folder adds rows for the Matrix Market files of that folder
#   make build     builds everything under build/
#   make install   installs under PREFIX
#   make format    formats the sources; check-format only looks

PREFIX ?= /usr/local
BUILD ?= build$(if $(SANITIZE),-$(SANITIZE))

# Where set, these two slow OpenBLAS down and would falsify a measurement.
MEASURED = env -u OPENBLAS_CORETYPE -u OPENBLAS_L2_SIZE

# The thread sanitizer does not start where the kernel scatters the address space too widely.
FIXED_ADDRESSES = $(shell setarch -R true 2>/dev/null && echo setarch -R)

# Those that git knows, and new ones that it does not ignore.
SOURCES = git ls-files --cached --others --exclude-standard '*.h' '*.c' '*.hpp' '*.cpp'

define compile
	@echo "==> Building in $(BUILD)/"
	@cmake --build $(BUILD) --target $(1)
endef

.PHONY: build run test bench install format check-format clean configure

build: configure
	$(call compile,all)

run: configure
	$(call compile,tour)
	@$(MEASURED) $(BUILD)/bin/tour

test: configure
	$(call compile,tests/all zeb_index)
	@echo "==> Running the tests"
	@$(if $(filter thread,$(SANITIZE)),$(FIXED_ADDRESSES)) ctest --test-dir $(BUILD) --output-on-failure --parallel 4 --no-tests=error

# Configuring again finds the peers that were just installed.
bench: configure
	@scripts/install-dependencies peers
	@cmake $(BUILD) >/dev/null
	$(call compile,bench)
	@$(MEASURED) MATRICES="$(MATRICES)" $(BUILD)/bin/bench $(ONLY)

install: configure
	$(call compile,zeb_parallel zeb_index)
	@cmake --install $(BUILD) --prefix $(PREFIX)

format:
	@scripts/install-dependencies format
	@$(SOURCES) | xargs -r -P 4 -n 50 clang-format -i

check-format:
	@scripts/install-dependencies format
	@$(SOURCES) | xargs -r -P 4 -n 50 clang-format --dry-run -Werror

clean:
	rm -rf build build-*

configure:
	@scripts/install-dependencies
	@test -f $(BUILD)/build.ninja || cmake -S . -B $(BUILD) -G Ninja -DZEB_SANITIZE=$(SANITIZE)
