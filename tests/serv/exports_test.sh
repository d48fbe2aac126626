#!/usr/bin/env bash
# exports_test.sh LAYER CORE PROBE: every function that is called exists, and only ours are visible.
source "$(dirname "$0")/check.sh"
layer=$1 core=$2 probe=$3

exported() { nm --dynamic --defined-only --format=just-symbols "$1" | sort; }

missing() { ldd -r "$layer" | sed -n '/undefined symbol/p'; }
foreign() { exported "$1" | sed '/^zeb_/d'; }
# The layer's definition would hide the core's, and call itself if it passed the call on.
in_both() { comm -12 <(exported "$layer") <(exported "$core"); }

expect "" missing
expect "$core" env LD_BIND_NOW=1 "$probe" "$layer" exit
expect "" foreign "$layer"
expect $'gk_errexit\ngk_randinit\ngk_randint32\ngk_randint64' foreign "$core"
expect "" in_both
