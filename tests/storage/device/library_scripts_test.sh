#!/usr/bin/env bash
# The scripts that know the hardware, beside a host and tools that are made up: a library with three drives, one of them
# connected to another host, and a drive of its own.
set -euo pipefail
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
mkdir -p "$work"/{bin,base/{bin,scripts},sys/class/{scsi_generic,scsi_tape}}
export PATH=$work/bin:$PATH SYS_FOLDER=$work/sys

expect() { # WHAT EXPECTED FOUND
    [[ $2 == "$3" ]] || { printf 'FAILED: %s\nexpected:\n%s\nfound:\n%s\n' "$1" "$2" "$3" >&2; exit 1; }
}
program() { # NAME, its text from standard input
    { echo '#!/bin/sh'; cat; } >"$work/bin/$1"
    chmod +x "$work/bin/$1"
}

# --- mtx-changer
program mtx <<'SH'
[ "$3" = status ] || { echo "$*"; exit; }
cat <<'STATUS'
  Storage Changer /dev/sg3:3 Drives, 6 Slots ( 1 Import/Export )
Data Transfer Element 0:Full (Storage Element 4 Loaded):VolumeTag = E01004L4                        
Data Transfer Element 1:Empty
Data Transfer Element 2:Full (Unknown Storage Element Loaded):VolumeTag = E01009L4
      Storage Element 1:Full :VolumeTag=E01001L4                            
      Storage Element 2:Full 
      Storage Element 3:Empty
      Storage Element 4:Empty
      Storage Element 5:Full :VolumeTag=E01005L4
      Storage Element 6 IMPORT/EXPORT:Full :VolumeTag=E01006L4
STATUS
SH
program mt <<<'echo " BOT ONLINE IM_REP_EN"'
changer() { scripts/device_scripts/mtx-changer /dev/sg3 "$1" 5 /dev/nst0 "${2:-0}"; }
expect loaded "4 0 -1" "$(changer loaded 0) $(changer loaded 1) $(changer loaded 2)"
expect slots 6 "$(changer slots)"
expect list $'1:E01001L4\n2:\n4:E01004L4\n5:E01005L4' "$(changer list)"
expect listall $'D:0:F:4:E01004L4\nD:1:E\nD:2:F:-1:E01009L4\nS:1:F:E01001L4\nS:2:F:\nS:3:E\nS:4:E\nS:5:F:E01005L4\nI:6:F:E01006L4' \
    "$(changer listall)"
expect load "-f /dev/sg3 load 5 1" "$(changer load 1)"
program mtx <<<'echo "no such device"; exit 1'
for operation in loaded slots list listall load unload; do
    ! changer "$operation" >/dev/null || { echo "FAILED: $operation hides that mtx failed" >&2; exit 1; }
done

# --- tsg.sh
device() { # ADDRESS TYPE SERIAL SG [NST]
    local folder=$work/sys/devices/$1
    mkdir -p "$folder" "$work/sys/class/scsi_generic/$4"
    echo "$2" >"$folder/type"
    printf '\0\200\0\012%s' "$3" >"$folder/vpd_pg80"
    ln -s "$folder" "$work/sys/class/scsi_generic/$4/device"
    for mode in ${5:+"" a l m}; do
        mkdir -p "$work/sys/class/scsi_tape/$5$mode"
        ln -s "$folder" "$work/sys/class/scsi_tape/$5$mode/device"
    done
}
device 3:0:10:0 1 HU1111 sg3 nst0
device 3:0:2:0 1 HU2222 sg4 nst1
device 3:0:3:1 8 LIB001 sg5
device 4:0:1:0 1 "HU3333  " sg6 nst2
device 0:0:0:0 0 DISK sg0
program sg_raw <<'SH' # READ ELEMENT STATUS; its fourth argument is the file for the answer
perl -e 'my $length = 100;
    print pack("x8 C C n x4", 4, 0, $length),
        map { pack("a$length", pack("x12 C C x C", 2, 0, 34) . "HP      Ultrium 5-SCSI  $_") } "HU2222", "XX9999", "HU1111"' >"$4"
SH
cp scripts/tsg.sh "$work/base/scripts"
result=$work/base/etc/nvchnger.conf
"$work/base/scripts/tsg.sh"
expect "a library that names its drives" $'Changer_LIB001 /dev/sg5 LIB001\nLIB001_Drive0 /dev/nst1 HU2222 3:0:2:0\nLIB001_Drive2 /dev/nst0 HU1111 3:0:10:0' \
    "$(<"$result")"
expect links "/dev/sg5 /dev/nst0" "$(cd "$work/base/tapelibrary" && echo "$(readlink Changer_LIB001) $(readlink LIB001_Drive2)")"
program sg_raw <<<'exit 1'
"$work/base/scripts/tsg.sh"
expect "a library that doesn't" "LIB001_Drive0:/dev/nst1 LIB001_Drive1:/dev/nst0 LIB001_Drive2:/dev/nst2" \
    "$(awk '/Drive/ { print $1 ":" $2 }' "$result" | paste -sd ' ')"
SYS_FOLDER=/nowhere "$work/base/scripts/tsg.sh"
expect "no library" "" "$(<"$result")"

# --- stapeinfo.sh
program sg_read_attr <<<'echo "  Maximum capacity in partition [MiB]: 1529827"'
expect tapesize 1604139876352 "$(scripts/stapeinfo.sh tapesize /dev/nst0)"
program mt <<<'echo "$*"; [ "$3" != erase ]'
expect erasetape $'-f /dev/nst0 rewind\n-f /dev/nst0 erase 0\n-f /dev/nst0 weof 1\n-f /dev/nst0 rewind' \
    "$(scripts/stapeinfo.sh erasetape /dev/nst0)"
! scripts/stapeinfo.sh erasetape >/dev/null 2>&1 || { echo "FAILED: a tape is erased without a drive" >&2; exit 1; }

# --- device.sh, with a program that only sleeps in the place of the daemon
cp scripts/device.sh "$work/base/scripts"
cp "$(command -v sleep)" "$work/base/bin/dozuzedevice"
service() { "$work/base/scripts/device.sh" "$@"; }
trap 'service stop; rm -rf "$work"' EXIT
(cd "$work/sys" && exec "$work/base/bin/dozuzedevice" 3000 7) &
first=$!
until [[ $(service status) == "$first" ]]; do sleep 0.05; done
service restart & # it would return when a daemon goes to the background
until second=$(service status) && [[ $second != "$first" ]]; do sleep 0.05; done
expect "the restarted daemon" "$work/sys: $work/base/bin/dozuzedevice 3000 7 " \
    "$(readlink "/proc/$second/cwd"): $(tr '\0' ' ' <"/proc/$second/cmdline")"
service stop
wait || :
