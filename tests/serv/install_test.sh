#!/usr/bin/env bash
# install_test.sh BUILD_FOLDER: installs, and builds C programs with pkg-config and with CMake.
source "$(dirname "$0")/check.sh"
build=$1 user=$(realpath "$(dirname "$0")/user") prefix=$scratch/prefix
multiply=$user/../../../examples/multiply.c product=$'58 64\n139 154'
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

by_pkg_config() {
  cc "${strict[@]}" "${cflags[@]}" "$1" -o "$scratch/program" -Wl,--as-needed "${libs[@]}" &&
    LD_LIBRARY_PATH=$(pkg-config --variable=libdir zeb) "$scratch/program"
}
expect "$product" by_pkg_config "$multiply"
expect "both libraries" by_pkg_config "$user/core_only.c"

cmake -S "$user" -B "$scratch/user" -G Ninja -DCMAKE_PREFIX_PATH="$prefix" >/dev/null
cmake --build "$scratch/user"
expect "$product" "$scratch/user/multiply"
expect "both libraries" "$scratch/user/core_only"
