#!/bin/sh
# What the storage daemon wants to know of tapes, and the one thing that it does to them itself:
#   stapeinfo.sh erasetape DRIVE      erases the tape: what was on it can't be read any more
#   stapeinfo.sh listlib CHANGER      prints what lies in the library's slots and drives
#   stapeinfo.sh tapesize DRIVE       prints the capacity of the tape, in bytes
# Needs mt (package mt-st), mtx, and sg_read_attr (package sg3-utils).
device=$2
case $1:$# in
erasetape:2)
    # A mark at the beginning is all that drives without the short erase can do at once.
    mt -f "$device" rewind && { mt -f "$device" erase 0 || mt -f "$device" weof 1; } && mt -f "$device" rewind
    ;;
listlib:2) mtx -f "$device" status ;;
tapesize:2)
    size=$(sg_read_attr "$device" | sed -n 's/.*[Mm]aximum capacity in partition \[MiB\]: *\([0-9]*\).*/\1/p' | head -n 1)
    [ "$size" ] || { echo "the drive doesn't tell the tape's capacity" >&2; exit 1; }
    echo "$((size * 1048576))"
    ;;
*) sed -n '2,/^device=/{/^device=/d;s/^# \{0,1\}//p;}' "$0" >&2; exit 2 ;;
esac
