#!/usr/bin/env bash
# What an operator waits for: the tree of a restore with a million files, the commands in it, and reports while 50 jobs
# run.
set -euo pipefail
top=$(cd "$(dirname "$0")/.." && pwd)
export BUILD_DIR=${BUILD_DIR:-$top/build/release}
work=$(mktemp -d "${TMPDIR:-/tmp}/consoles.XXXXXX")
trap '"$top/tests/stack/down" "$work/system" >/dev/null 2>&1; rm -rf "$work"' EXIT
mkdir "$work/tree"
"$top/tests/stack/up" "$work/system"
source "$work/system/env"
printf '%s\n' "$work/tree" >"$fileset_list"
console() { "$BUILD_DIR/tests/tools/console" "$work/system" "$@"; }
sql() { mariadb --no-defaults --quick --socket="$catalog_socket" --user=root "$catalog_db" -e "$1"; }
measure() { # NAME COMMAND ...; leaves the seconds in the variable
    local start=$EPOCHREALTIME
    "${@:2}" >/dev/null
    printf -v "$1" '%s' "$(awk -v start="$start" -v end="$EPOCHREALTIME" 'BEGIN { print end - start }')"
}
report() { # NAME OTHER OURS COMPARED_WITH
    awk -v name="$1" -v other="$2" -v ours="$3" -v text="$4" 'BEGIN { printf "%-36s %8.3f   %s\n", name, other / ours, text }'
}

# --- A million files --------------------------------------------------------------------------------------------------

console "run job=$job level=Full yes" "wait jobid=1" >/dev/null
sql "INSERT INTO Path (Path) SELECT CONCAT('/srv/data/project-', seq, '/') FROM seq_1_to_50000;
    INSERT INTO Filename (Name) SELECT CONCAT('chapter-', seq, '.txt') FROM seq_1_to_200000;
    SELECT MIN(PathId) INTO @path FROM Path WHERE Path LIKE '/srv/data/%';
    SELECT MIN(FilenameId) INTO @name FROM Filename WHERE Name LIKE 'chapter-%';
    DELETE FROM File;
    INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat, MD5) SELECT seq, 1, @path + (seq - 1) DIV 20,
        @name + seq % 200000, 'gB BgMi IGk B Po Po A Vf2 BAA I BmE8T8 BmE8T8 BmE8T8 A A C', 'rL0Y20zC+Fzt72VPzMSk2A'
        FROM seq_1_to_1000000;
    UPDATE Job SET JobFiles=1000000"

coproc OPERATOR { console; }
ask() { # COMMAND; waits for the next prompt of the tree
    printf '%s\n' "$1" >&"${OPERATOR[1]}"
    IFS= read -r -d '$' answer <&"${OPERATOR[0]}"
}
measure reading sql "SELECT Path, Name, FileIndex, JobId, LStat FROM File JOIN Path USING (PathId) JOIN Filename
    USING (FilenameId) WHERE JobId=1 ORDER BY FileIndex"
measure filling ask "restore client=$client jobid=1"
grep -q "1,000,000 files inserted" <<<"$answer"
report "restore, tree of a million" "$reading" "$filling" "speed against the catalog's own client reading the rows"
memory=$(awk '/^VmHWM/ { print $2 / 1024 }' "/proc/$(<"$work/system/director.pid")/status")
report "the director's memory with it" "$memory" 400 "of the 400 MB that it may take"
commands() { for command in "cd /srv/data/project-777" ls dir "mark *" "cd /srv" "mark data" count; do ask "$command"; done; }
measure working commands
report "cd, ls, dir, mark and count in it" "$filling" "$working" "speed, all together, against making the tree"
printf "quit\n" >&"${OPERATOR[1]}"

# --- Fifty jobs -------------------------------------------------------------------------------------------------------

perl -e 'my ($root) = @ARGV; for my $i (0 .. 9999) {
    my $folder = sprintf "%s/%03d", $root, $i / 100; mkdir $folder unless $i % 100;
    open my $f, ">", "$folder/file-$i" or die; print $f "x" x 3000 }' "$work/tree"
reports() { console "status director" "list jobs" "show jobs" "status client=$client" "status storage=$storage"; }
measure at_rest reports
start_jobs=()
for ((i = 0; i < 50; i++)); do start_jobs+=("run job=$job level=Full yes"); done
console "${start_jobs[@]}" >/dev/null
slowest=0
for ((i = 0; i < 20; i++)); do
    measure time reports
    slowest=$(awk "BEGIN { print (($time > $slowest) ? $time : $slowest) }")
done
running=$(console "status director" | grep -c "is running") || true
((running > 25)) || echo "only $running jobs ran to the end of this measure" >&2
report "reports while 50 jobs run" "$at_rest" "$slowest" "speed of the slowest of 20 against a director at rest"
console wait >/dev/null
