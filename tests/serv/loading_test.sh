#!/usr/bin/env bash
# loading_test.sh LAYER CORE PROBE: where the layer finds its core, and when it cleans up.
source "$(dirname "$0")/check.sh"
layer=$1 core=$2 probe=$3

# Loaded late or at the start, it cleans up only when it is unloaded.
expect "$core" "$probe" "$layer" exit
expect "$core" env LD_PRELOAD="$layer" "$probe" "$layer" exit
for _ in {1..10}; do
  expect "$core"$'\ncleaned up\nunloaded' "$probe" "$layer" unload
done

# Its own folder comes first, the default search second.
moved_layer=$scratch/${layer##*/} moved_core=$scratch/${core##*/}
cp "$layer" "$moved_layer"
expect "$core" env LD_LIBRARY_PATH="${core%/*}" "$probe" "$moved_layer" exit
cp "$core" "$moved_core"
expect "$moved_core" env LD_LIBRARY_PATH="${core%/*}" "$probe" "$moved_layer" exit
