# What the tests that are scripts share. They work in $scratch, which goes when they end.
set -euo pipefail

scratch=$(mktemp -d)
trap 'rm -rf "$scratch"' EXIT

# expect TEXT COMMAND...: the command succeeds and prints exactly that text.
expect() {
  local expected=$1 printed status=0
  shift
  printed=$("$@" 2>&1) || status=$?
  [[ $status == 0 && $printed == "$expected" ]] && return
  printf '%s\nended with %d and printed\n%s\nin place of\n%s\n' "$*" $status "$printed" "$expected"
  exit 1
}
