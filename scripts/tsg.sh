#!/bin/sh
# Finds the tape libraries of this host for the storage daemon, which runs it at each start and when a scan is asked for.
#   etc/nvchnger.conf    the result: "Changer_SERIAL PATH SERIAL" for each library, and for each of its drives
#                        "SERIAL_DriveINDEX PATH DRIVE_SERIAL ADDRESS"
#   tapelibrary/NAME     a link to the device file of each of them: those change their numbers, the names stay
# A library names its drives by their serial numbers; sg_raw (package sg3-utils) asks it for them. One that doesn't tell
# gets the host's other drives in the order of their addresses.
case ${1:-} in -h | --help) sed -n '2,/^[^#]/s/^# \{0,1\}//p' "$0"; exit 0 ;; esac
sys=${SYS_FOLDER:-/sys} dev=${DEV_FOLDER:-/dev}
base=$(cd "$(dirname "$0")/.." && pwd) || exit 1
result=$base/etc/nvchnger.conf links=$base/tapelibrary
work=$(mktemp -d) || exit 1
trap 'rm -rf "$work"' EXIT
mkdir -p "$links" || exit 1

serial_of() { # SCSI DEVICE; page 0x80 of its data: four bytes, then the number
    tail -c +5 "$1/vpd_pg80" 2>/dev/null | LC_ALL=C tr -cd '[:alnum:]'
}

# "ADDRESS SERIAL PATH" for each drive, by address
for tape in "$sys"/class/scsi_tape/nst*; do
    case ${tape##*/} in nst | *[!a-z0-9]* | *[alm]) continue ;; esac # other modes of the same drive
    device=$(readlink -f "$tape/device") && [ -d "$device" ] || continue
    serial=$(serial_of "$device")
    echo "${device##*/} ${serial:-none} $dev/${tape##*/}"
done | sort -t : -k 1n -k 2n -k 3n -k 4n >"$work/drives"
: >"$work/taken"

: >"$work/result"
for generic in "$sys"/class/scsi_generic/sg*; do
    [ "$(cat "$generic/device/type" 2>/dev/null)" = 8 ] || continue # a medium changer
    device=$(readlink -f "$generic/device")
    path=$dev/${generic##*/}
    serial=$(serial_of "$device")
    [ "$serial" ] || serial=$(echo "${device##*/}" | tr -cd '[:digit:]')
    echo "Changer_$serial $path $serial" >>"$work/result"
    ln -sfn "$path" "$links/Changer_$serial"

    # READ ELEMENT STATUS of the drives, with their identifiers: 16 bytes of headers, then a record for each drive. Its
    # length stands at offset 10.
    sg_raw -r 8192 -o "$work/elements" "$path" b8 04 00 00 00 ff 01 00 20 00 00 00 >/dev/null 2>&1 || : >"$work/elements"
    length=$(od -An -tu1 -j 10 -N 2 "$work/elements" 2>/dev/null | awk '{ print $1 * 256 + $2 }')
    : >"$work/found"
    while read -r address drive tape; do
        [ "$drive" != none ] && [ "${length:-0}" -gt 0 ] || continue
        offset=$(LC_ALL=C grep -abo -F "$drive" "$work/elements" | head -n 1 | cut -d : -f 1)
        [ "$offset" ] && echo "$(((offset - 16) / length)) $drive $address $tape" >>"$work/found"
    done <"$work/drives"
    if [ ! -s "$work/found" ]; then
        index=0
        while read -r address drive tape; do
            grep -qx "$tape" "$work/taken" && continue
            echo "$index $drive $address $tape" >>"$work/found"
            index=$((index + 1))
        done <"$work/drives"
    fi
    while read -r index drive address tape; do
        [ "$index" -le 9 ] || { echo "$tape: the daemon knows ten drives of a library"; continue; }
        echo "$tape" >>"$work/taken"
        echo "${serial}_Drive$index $tape $drive $address" >>"$work/result"
        ln -sfn "$tape" "$links/${serial}_Drive$index"
    done <"$work/found"
done
mkdir -p "$base/etc" && cp "$work/result" "$result.new" && mv "$result.new" "$result"
