#!/usr/bin/env bash
# The director's command line: what is refused before anything starts.
set -uo pipefail
top=$(cd "$(dirname "$0")/../.." && pwd)
program=${BUILD_DIR:-$top/build/dev}/bin/duvezederevu
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
mkdir -p "$work/bin" "$work/etc"
cd "$work/bin" || exit 1

failed=0
expect() { # STATUS TEXT ARGUMENTS ...
    local status=$1 text=$2 output
    shift 2
    output=$("$program" "$@" 2>&1)
    local got=$?
    if [[ $got != "$status" || $output != *"$text"* ]]; then
        printf 'duvezederevu %s: status %s instead of %s, or no "%s" in:\n%s\n' "$*" "$got" "$status" "$text" "$output"
        failed=1
    fi
}

expect 1 "Usage: duvezederevu" '-?'
expect 1 "Usage: duvezederevu" -t a.conf b.conf
expect 1 "Cannot open config file \"$work/b.conf\"" -t -c "$work/a.conf" "$work/b.conf"
expect 1 "duvezederevu: [$(date +%H):" -d 100 -t -c "$work/a.conf"
echo 'Director { Name = x; Colour = red }' >"$work/a.conf"
expect 1 'Keyword "Colour" not permitted' -t -c "$work/a.conf"
expect 1 "Please correct configuration file: $work/a.conf" -f -c "$work/a.conf"
[[ -f $work/etc/daruzuziduve.zeva ]] || { echo "the base configuration wasn't written"; failed=1; }
exit $failed
