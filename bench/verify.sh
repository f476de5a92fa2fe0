#!/usr/bin/env bash
# Verify jobs on the real daemons against sha1sum of the same files, which lie in memory: the disk compared with the catalog
# for large and for small files, and a volume, of which the client looks at no data.
export BUILD_DIR=$(cd "$(dirname "$0")/.." && pwd)/build/release
source "$(dirname "$0")/../tests/stack/functions.sh"
cat >"$dir/etc/more-director.conf" <<'CONF'
Job { Name = Check; Type = Verify; Agent Type = file_system; Level = DiskToCatalog; Client = client; FileSet = Listed
  Storage = storage; Pool = Default; Messages = Standard; Verify Job = Backup }
CONF
start_system
mkdir "$work/large" "$work/small"
for i in 1 2; do head -c 1G /dev/urandom >"$work/large/$i"; done
perl -e 'srand 7; my ($root) = @ARGV; open my $r, "<", "/dev/urandom"; read $r, my $data, 1 << 20;
    for my $i (0 .. 49999) {
        my $folder = sprintf "%s/%03d", $root, $i / 100; mkdir $folder unless $i % 100;
        open my $f, ">", "$folder/file-$i" or die; print $f substr $data, int(rand(1e6)), int(rand(16385));
    }' "$work/small"

measure() { # COMMAND ...; leaves the shortest time so far in ${best[$1]}
    local start time
    start=$(date +%s.%N)
    "$@" >/dev/null
    time=$(awk "BEGIN { print $(date +%s.%N) - $start }")
    best[$1]=$(awk "BEGIN { print $time < ${best[$1]:-1e9} ? $time : ${best[$1]:-1e9} }")
}
verify() { expect_ok "$(start_job "run job=Check level=$1 yes")" "the verify"; }
verify_disk() { verify DiskToCatalog; }
verify_volume() { verify VolumeToCatalog; }
sums() { find "$work/$files" -type f -print0 | xargs -0 sha1sum; }
report() { # NAME COMMAND COMPARED_WITH
    printf '%-36s %8.3f   %s\n' "$1" "$(awk "BEGIN { print ${best[sums]} / ${best[$2]} }")" "$3"
}

for files in large small; do
    what=$([[ $files == large ]] && echo "two files of 1 GiB" || echo "50,000 small files")
    printf '%s\n' "$work/$files" >"$fileset_list"
    backup Full
    declare -A best=()
    for round in 1 2 3 4 5; do
        measure sums
        measure verify_disk
        measure verify_volume
    done
    report "verify of $what" verify_disk "speed against sha1sum"
    report "the same of their volume" verify_volume "speed against sha1sum of the files"
done
