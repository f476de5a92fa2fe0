#!/usr/bin/env bash
# "down" ends only what "up" has started. After a restart of the machine other processes have the numbers.
set -euo pipefail
work=$(mktemp -d)
sleep 100 &
stranger=$!
trap 'kill $stranger 2>/dev/null; rm -rf "$work"' EXIT
mkdir -p "$work"/{bin,database/data}
for file in director.pid client.pid storage.pid database/pid; do echo $stranger >"$work/$file"; done
"$(dirname "$0")/down" "$work"
[[ /proc/$stranger/cwd -ef . ]] || { echo "FAILED: a process of somebody else was ended" >&2; exit 1; }
