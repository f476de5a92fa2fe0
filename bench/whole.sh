#!/usr/bin/env bash
# A first Full and its restore on the real daemons, against tar: through a loopback connection into a file on the same disk,
# and out of that file. Either is done when the disk has it all. Digest and checksum are on, the catalog is written.
set -euo pipefail
top=$(cd "$(dirname "$0")/.." && pwd)
export BUILD_DIR=$top/build/release
work=$(mktemp -d "${TMPDIR:-/tmp}/whole.XXXXXX")
trap '"$top/tests/stack/down" "$work/system" >/dev/null 2>&1; rm -rf "$work"' EXIT

mkdir -p "$work/large" "$work/small"
for i in 1 2 3 4; do head -c 512M /dev/urandom >"$work/large/$i"; done
perl -e 'srand 7; my ($root) = @ARGV; open my $r, "<", "/dev/urandom"; read $r, my $data, 1 << 20;
    for my $i (0 .. 49999) {
        my $folder = sprintf "%s/%03d", $root, $i / 100; mkdir $folder unless $i % 100;
        open my $f, ">", "$folder/file-$i" or die; print $f substr $data, int(rand(1e6)), int(rand(16385));
    }' "$work/small"

"$top/tests/stack/up" "$work/system"
source "$work/system/env"
console() { "$BUILD_DIR/tests/tools/console" "$work/system" "$@"; }
now() { date +%s.%N; }
job() { # COMMAND; sets $id; ends when the job has ended well
    id=$(console "$1" | sed -n 's/^.*Job queued\. JobId=\([0-9]*\).*/\1/p' | tail -n 1)
    [[ $(console "wait jobid=$id") == *"JobStatus="*"(T)"* ]] || { tail -n 30 "$work/system/log/director.log" >&2; exit 1; }
}

backup() { # NAME
    printf '%s\n' "$work/$1" >"$fileset_list"
    job "run job=$job level=Full yes"
    last=$id
}
restore() { job "restore client=$client jobid=$last all done yes"; }
send_tar() { # NAME
    rm -f "$work/port"
    perl -MIO::Socket::INET -e 'my ($port, $file) = @ARGV;
        my $l = IO::Socket::INET->new(Listen => 1, LocalAddr => "127.0.0.1") or die;
        open my $p, ">", "$port.new"; print $p $l->sockport, "\n"; close $p; rename "$port.new", $port;
        my $c = $l->accept; open my $out, ">", $file;
        while (sysread $c, my $data, 262144) { syswrite $out, $data }' "$work/port" "$work/$1.tar" &
    while [[ ! -s $work/port ]]; do sleep 0.01; done
    tar -cf - -C "$work/$1" . >"/dev/tcp/127.0.0.1/$(<"$work/port")"
    wait $!
    sync "$work/$1.tar"
}
extract_tar() {
    mkdir "$work/extracted"
    tar -xf "$work/$1.tar" -C "$work/extracted"
    sync -f "$work/extracted"
}

# Both sides take turns, and each line compares their medians. A virtual machine may get its memory from the host at the first
# touch only, which costs large files more than all else: they find it touched.
timed() { # SIDE COMMAND...
    local start
    [[ $tree != large ]] || perl -e 'my $memory = "a" x (5 << 29)'
    start=$(now)
    "${@:2}"
    awk "BEGIN { print $(now) - $start }" >>"$work/times.$1"
}
median() { sort -g "$work/times.$1" | awk '{ time[NR] = $1 } END { print time[int((NR + 1) / 2)] }'; }

report() { # NAME OTHER OURS COMPARED_WITH
    awk -v name="$1" -v other="$2" -v ours="$3" -v text="$4" 'BEGIN { printf "%-36s %8.3f   %s\n", name, other / ours, text }'
}

for tree in large small; do
    cat "$work/$tree"/* "$work/$tree"/*/* >/dev/null 2>&1 || true # both sides read from memory
    rm -f "$work"/times.*
    for round in 1 2 3 4 5; do
        timed tar send_tar $tree
        timed full backup $tree
        # Whoever comes second finds the disk busier, so they take turns in that as well.
        if ((round % 2)); then
            timed extract extract_tar $tree
            timed restore restore
        else
            timed restore restore
            timed extract extract_tar $tree
        fi
        rm -rf "$work/extracted" "$work/system/restore" "$work/$tree.tar"
    done
    what="four files of 512 MiB"
    [[ $tree == large ]] || what="50,000 small files"
    report "Full, $what" "$(median tar)" "$(median full)" "speed against tar into a file over loopback, then sync"
    report "restore, $what" "$(median extract)" "$(median restore)" "speed against tar x, then sync"
done

# As every night: nothing of the files is in memory.
forget() { sync; echo 3 >/proc/sys/vm/drop_caches; }
if [[ -w /proc/sys/vm/drop_caches ]]; then
    rm -f "$work"/times.*
    for round in 1 2 3 4 5; do
        forget
        timed tar send_tar small
        rm "$work/small.tar"
        forget
        timed full backup small
    done
    report "Full, small files from the disk" "$(median tar)" "$(median full)" "speed against tar into a file over loopback, then sync"
fi

# What the daemons keep for nothing once fifty jobs have run at once, twice: each saves 40 MB of small files.
printf '%s\n' "$work"/small/0[0-4]* >"$fileset_list"
for round in 1 2; do
    commands=()
    for i in {1..50}; do commands+=("run job=$job level=Full yes"); done
    ids=$(console "${commands[@]}" | sed -n 's/^.*Job queued\. JobId=\([0-9]*\).*/\1/p')
    for id in $ids; do
        [[ $(console "wait jobid=$id") == *"JobStatus="*"(T)"* ]] || { tail -n 30 "$work/system/log/director.log" >&2; exit 1; }
    done
done
for daemon in client storage; do
    memory=$(awk '/^RssAnon/ { print $2 / 1000 }' "/proc/$(<"$work/system/$daemon.pid")/status")
    report "memory after fifty jobs, $daemon" "$memory" 50 "of 50 MB"
done
