#!/usr/bin/env bash
# Each of the three programs refuses a configuration with a mistake, and names the file, the line and the column.
set -uo pipefail
top=$(cd "$(dirname "$0")/../.." && pwd)
build=${BUILD_DIR:-$top/build/dev}
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
mkdir -p "$work/bin" "$work/etc" "$work/log"
cd "$work/bin" || exit 1
failed=0

refuse() { # PROGRAM LINE TEXT CONFIGURATION
    local output
    printf "$4" >"$work/a.conf"
    output=$("$build/bin/$1" -t -c "$work/a.conf" 2>&1)
    local got=$?
    if [[ $got != 1 || $output != *"$3"* || ! $output =~ "line $2, col "[0-9]+" of file $work/a.conf" ]]; then
        printf '%s: status %s, or no "%s" in line %s, for:\n%b\n%s\n' "$1" "$got" "$3" "$2" "$4" "$output"
        failed=1
    fi
}

while read -r program main; do # the program, and the resource that describes it
    refuse "$program" 1 'expected resource name, got: Colours' 'Colours { Name = red }\n'
    refuse "$program" 3 'Keyword "Colour" not permitted' 'Messages {\n  Name = m\n  Colour = red\n}\n'
    refuse "$program" 3 'item is required in' 'Director {\n  Name = d\n}\n'
    refuse "$program" 3 'Problem probably begins at line 2.' 'Messages {\n  Name = "m\n}\n'
    refuse "$program" 2 'unclosed resource' 'Messages {\n  Name = m\n'
    refuse "$program" 2 'Cannot open included config file none.conf: No such file' 'Messages {\n  @none.conf\n}\n'
    refuse "$program" 2 'expected a positive integer number, got: 5000000000' \
        "$main {\n  Maximum Concurrent Jobs = 5000000000\n}\n"
done <<END
duvezederevu Director
zazodevodovi Client
dozuzedevice Storage
END
exit $failed
