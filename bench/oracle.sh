#!/usr/bin/env bash
# A backup over two channels of rman, which a job and its clone save on the real daemons, against two "cat" that take the same
# pieces out of the pipes and write them into files. What counts is how long rman is busy: a stand-in, the same on both sides.
set -euo pipefail
top=$(cd "$(dirname "$0")/.." && pwd)
export BUILD_DIR=$top/build/release
cmake --build "$BUILD_DIR" -j "${JOBS:-3}" --target SbtLink-plugin tool_ask_client standin_rman >&2
work=$(mktemp -d "${TMPDIR:-/tmp}/oracle.XXXXXX")
trap '"$top/tests/stack/down" "$work/system" >/dev/null 2>&1; rm -rf "$work"' EXIT

home=$work/oracle
database=$home/oradata/ORCL
mkdir -p "$home"/{bin,lib} "$database/database" "$work/system/etc"
touch "$home/lib/libobk.so"
echo "$$00" >"$database/sets" # the pieces are numbered on from here: /tmp is shared with others
ln -s "$BUILD_DIR/tests/standin/rman" "$home/bin/rman.real"
cat >"$home/bin/rman" <<'SCRIPT'
#!/bin/bash
start=$(date +%s.%N)
"$0.real" "$@"
status=$?
echo "$(date +%s.%N) $start" >"${0%/bin/rman}/times"
exit $status
SCRIPT
chmod +x "$home/bin/rman"
for i in 1 2; do head -c 512M /dev/urandom >"$database/database/$i"; done

cat >"$work/system/etc/more-director.conf" <<'CONF'
FileSet { Name = Oracle; Include { Plugin = "SbtLink:$0#ORCL#bench#0-0-1-0-0-0-0-0-0-2-0-1-0-1" } }
JobDefs { Name = Common; Client = client; FileSet = Oracle; Storage = storage; Pool = Default; Messages = Standard }
Job { Name = Oracle; Type = Backup; Agent Type = oracle_rman; Job Defs = Common; Run = "Clone level=%l" }
Job { Name = Clone; Type = Backup; Agent Type = oracle_rman; Job Defs = Common }
CONF
"$top/tests/stack/up" "$work/system"
cp "$work/system/env" "$home/env"
console() { "$BUILD_DIR/tests/tools/console" "$work/system" "$@"; }
"$BUILD_DIR/tests/tools/ask_client" "$work/system" 2 "agenttype=O,msg=A\$ORCL\$$home\$sys\$secret\$$(id -un)"

rman_seconds() { awk '{ print $1 - $2 }' "$home/times"; }

back_up() {
    local id
    id=$(console "run job=Oracle level=Full yes" | sed -n 's/^.*Job queued\. JobId=\([0-9]*\).*/\1/p' | tail -n 1)
    [[ $(console "wait jobid=$id") == *"JobStatus="*"(T)"* ]] || { tail -n 50 "$work/system/log/director.log" >&2; exit 1; }
    console "wait" >/dev/null # for the clone
}

copy() {
    local channel="ALLOCATE CHANNEL %s DEVICE TYPE 'sbt_tape' PARMS='ENV=(JOBID=0)';\n" piece
    printf "CONNECT TARGET sys/secret\nRUN {\n$channel${channel}BACKUP FILESPERSET 1 FORMAT 'dozuze_database_%%s_%%p_%%t' DATABASE;\n}\n" A B |
        ORACLE_HOME=$home ORACLE_SID=ORCL "$home/bin/rman" nocatalog | sed -nu 's/^channel .*: writing piece //p' |
        while read -r piece; do
            {
                while [[ ! -p /tmp/$piece ]]; do sleep 0.001; done
                cat "/tmp/$piece" >"$work/$piece"
            } &
        done
    while pgrep -f "^$home/bin/rman" >/dev/null; do sleep 0.1; done
    rm -f "$work"/dozuze_*
}

best=(1e9 1e9)
for round in 1 2 3 4 5; do
    copy
    times[0]=$(rman_seconds)
    back_up
    times[1]=$(rman_seconds)
    for i in 0 1; do best[i]=$(awk "BEGIN { print ${times[i]} < ${best[i]} ? ${times[i]} : ${best[i]} }"); done
done
awk "BEGIN { printf \"%-36s %8.3f   %s\n\", \"Oracle, two channels of 512 MiB\", ${best[0]} / ${best[1]}, \"speed against two cat from pipes into files\" }"
