#!/usr/bin/env bash
# What spooling costs a Full on the real daemons: data that goes through a spool file, against the same Full without one and
# a copy of the spool file; and attributes that wait in a file, against those sent one by one.
# All lies in memory: a disk works while data comes without a spool, and only afterwards with one, however fast we are.
[[ ! -w /dev/shm ]] || export TMPDIR=/dev/shm
export BUILD_DIR=$(cd "$(dirname "$0")/.." && pwd)/build/release
source "$(dirname "$0")/../tests/stack/functions.sh"
mkdir -p "$dir/etc"
for name in Plain Data Attributes; do
    echo "Job { Name = $name; Type = Backup; Agent Type = file_system; Level = Full; Client = client; FileSet = Listed; Storage = storage
      Pool = Default; Messages = Standard; Spool $([[ $name == Plain ]] && echo "Data = no" || echo "$name = yes") }"
done >"$dir/etc/more-director.conf"
start_system

now() { date +%s.%N; }
run_job() { # NAME; leaves the seconds in $time
    local start
    start=$(now)
    expect_ok "$(start_job "run job=$1 yes")" "$1"
    time=$(awk "BEGIN { print $(now) - $start }")
}
copy() {
    local start
    start=$(now)
    cat "$work/spooled" >"$work/copy"
    time=$(awk "BEGIN { print $(now) - $start }")
    rm "$work/copy"
}
best_of() { # ROUNDS COMMAND ...; each in turn, so that other load falls on all; leaves the shortest times in $best
    local rounds=$1 i round
    shift
    best=()
    for ((round = 0; round < rounds; round++)); do
        for ((i = 1; i <= $#; i++)); do
            ${!i}
            best[i]=$(awk "BEGIN { print ${best[i]:-1e9} < $time ? ${best[i]:-1e9} : $time }")
            for volume in $(ls "$volumes"); do
                console "purge volume=$volume" "delete volume=$volume yes" >/dev/null
                rm "$volumes/$volume"
            done
        done
    done
}
report() { # NAME RATIO COMPARED_WITH
    printf '%-36s %8.3f   %s\n' "$1" "$(awk "BEGIN { print $2 }")" "$3"
}

head -c 512M /dev/urandom >"$tree/large"
cp "$tree/large" "$work/spooled"
best_of 5 "run_job Plain" copy "run_job Data"
report "Full with data spooling, 512 MiB" "(${best[1]} + ${best[2]}) / ${best[3]}" "speed against one without, and cat of the spool file"
rm "$tree/large" "$work/spooled"

perl -e 'my ($root) = @ARGV; for my $i (0 .. 49999) {
    my $folder = sprintf "%s/%03d", $root, $i / 100; mkdir $folder unless $i % 100;
    open my $f, ">", "$folder/file-$i" or die; print $f "x" x 3000 }' "$tree"
best_of 5 "run_job Plain" "run_job Attributes"
report "Full with spooled attributes" "${best[1]} / ${best[2]}" "speed against attributes sent one by one, 50,000 files"
