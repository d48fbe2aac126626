#!/usr/bin/env bash
# install_test.sh BUILD_FOLDER: installs, and builds programs with pkg-config and with CMake.
source "$(dirname "$0")/check.sh"
build=$1 user=$(realpath "$(dirname "$0")/user") prefix=$scratch/prefix
examples=$user/../../../examples
multiply=$examples/multiply.c product=$'58 64\n139 154'
entries=$'(0, 0) 1\n(0, 2) 5\n(1, 1) 4'
strict=(-std=c11 -Wall -Wextra -Wpedantic -Wstrict-prototypes -Werror)

cmake --install "$build" --prefix "$prefix" >/dev/null
PKG_CONFIG_PATH=$(dirname "$(find "$prefix" -name zeb.pc)")
export PKG_CONFIG_PATH
read -ra cflags < <(pkg-config --cflags zeb)
read -ra libs < <(pkg-config --libs zeb)

# Each public header stands on its own as C.
find "$prefix" -name '*.h' | while read -r header; do
  cc "${strict[@]}" "${cflags[@]}" -fsyntax-only -include "$header" -x c /dev/null
done

# So does each C++ twin, as C++17.
find "$prefix" -path '*/zeb/*' -name '*.hpp' | while read -r header; do
  c++ -std=c++17 -Wall -Wextra -Werror "${cflags[@]}" -fsyntax-only -include "$header" -x c++ /dev/null
done

# A pasted name can be found. The index has every name that the layer exports, and our own index also
# those of the core, and the sources.
index=$(find "$prefix" -name functions.txt)
expect "void zeb_lapack_dgetrf(const int* m, const int* n, double* a, const int* lda, int* ipiv,\
 int* info);  // zeb/lapack/getrf.h" grep 'dgetrf(' "$index"
not_in_index() {
  comm -23 <(nm --dynamic --defined-only --format=just-symbols "$build/lib/lib$2.so" | grep ^zeb_ | sort) \
    <(grep -oE 'zeb_\w+' "$1" | sort -u)
}
expect "" not_in_index "$index" zeb_parallel
expect "" not_in_index "$build/all-functions.txt" zeb_core
expect lapack/getrf.cpp sed -n 's|.*_dgetrf(.*, ||p' "$build/all-functions.txt"

by_pkg_config() {
  cc "${strict[@]}" "${cflags[@]}" "$1" -o "$scratch/program" -Wl,--as-needed "${libs[@]}" &&
    LD_LIBRARY_PATH=$(pkg-config --variable=libdir zeb) "$scratch/program"
}
expect "$product" by_pkg_config "$multiply"
expect "$entries" by_pkg_config "$examples/triplets_to_csr.c"
expect $'0.000967\n0.003869\n0.008701' by_pkg_config "$examples/eigenvalues.c"
expect $'9.8696\n39.4785\n88.8271' by_pkg_config "$examples/vibration.c"
expect $'1 2 3\n2 4 2' by_pkg_config "$examples/solve.c"
expect "1 2" by_pkg_config "$examples/least_squares.c"
expect "99 2500" by_pkg_config "$examples/conjugate_gradients.c"
expect "1.25 2" by_pkg_config "$examples/poisson.c"
if python3 -c 'import numpy' 2>/dev/null; then
  expect "1.0 2.0 3.0" env LD_LIBRARY_PATH="$(pkg-config --variable=libdir zeb)" \
    python3 "$examples/solve.py"
fi
expect "both libraries" by_pkg_config "$user/core_only.c"
expect started by_pkg_config "$user/small_stack.c"

cmake -S "$user" -B "$scratch/user" -G Ninja -DCMAKE_PREFIX_PATH="$prefix" >/dev/null
cmake --build "$scratch/user"
expect "$product" "$scratch/user/multiply"
expect "both libraries" "$scratch/user/core_only"
expect 42 "$scratch/user/overloads"

# As a subproject it brings its two libraries and nothing else.
cmake -S "$user" -B "$scratch/parent" -G Ninja -DZEB_SOURCES="$user/../../.." >/dev/null
ninja -C "$scratch/parent" -t commands >"$scratch/commands"
grep -q 'libzeb_parallel.so.* -Wl,--pop-state' "$scratch/commands"
expect "" sed -nE '/-Werror|_test\.cpp|bench\/|tour\//p' "$scratch/commands"
