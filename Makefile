# The front door. Every target installs what is missing and builds what it needs.
#
#   make run       shows the layer at work
#   make test      runs all tests; SANITIZE=address or SANITIZE=thread runs them under a sanitizer
#   make bench     prints the table of ratios; ONLY=gemm keeps to the families that contain "gemm"
#   make build     builds everything under build/
#   make install   installs under PREFIX
#   make format    formats the sources

PREFIX ?= /usr/local
BUILD ?= build$(if $(SANITIZE),-$(SANITIZE))

# Where set, these two slow OpenBLAS down and would falsify a measurement.
MEASURED = env -u OPENBLAS_CORETYPE -u OPENBLAS_L2_SIZE

# The thread sanitizer does not start where the kernel scatters the address space too widely.
FIXED_ADDRESSES = $(shell setarch -R true 2>/dev/null && echo setarch -R)

define compile
	@echo "==> Building in $(BUILD)/"
	@cmake --build $(BUILD) --target $(1)
endef

.PHONY: build run test bench install format clean configure

build: configure
	$(call compile,all)

run: configure
	$(call compile,tour)
	@$(MEASURED) $(BUILD)/bin/tour

test: build
	@echo "==> Running the tests"
	@$(if $(filter thread,$(SANITIZE)),$(FIXED_ADDRESSES)) ctest --test-dir $(BUILD) --output-on-failure --parallel 4 --no-tests=error

bench: configure
	$(call compile,bench)
	@$(MEASURED) $(BUILD)/bin/bench $(ONLY)

install: configure
	$(call compile,zeb_parallel)
	@cmake --install $(BUILD) --prefix $(PREFIX)

format:
	@git ls-files '*.h' '*.c' '*.hpp' '*.cpp' | xargs clang-format -i

clean:
	rm -rf build build-*

configure:
	@scripts/install-dependencies
	@test -f $(BUILD)/build.ninja || cmake -S . -B $(BUILD) -G Ninja -DZEB_SANITIZE=$(SANITIZE)
