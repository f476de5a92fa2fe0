#!/usr/bin/env bash
# Restores over live files that can't go on to their end: the disk is full, while a service has its files open and an image
# has holes, or the restore is cancelled or killed. Each live file is there afterwards, the old or the saved one, and whole.
# LIVE_DISK names a folder for them, on a file system with 60 to 100 MB, that is tried instead of one of its own.
if [[ ! ${OWN_MOUNTS:-} ]]; then
    # A small disk that no other process sees, and that goes with this test
    own=(unshare --mount)
    ((EUID == 0)) || own+=(--map-root-user)
    "${own[@]}" mount -t tmpfs none /mnt 2>/dev/null || { echo "skipped: mounting isn't allowed here"; exit 77; }
    OWN_MOUNTS=1 exec "${own[@]}" bash "$0"
fi
source "$(dirname "$0")/functions.sh"
live=${LIVE_DISK:-$work/live}
if [[ ! ${LIVE_DISK:-} ]]; then
    mkdir "$live"
    mount -t tmpfs -o size=70m none "$live"
    trap 'status=$?; set +e; umount --lazy "$live"; (exit $status); finish' EXIT
fi
export STACK_ENV_client="LD_PRELOAD=$build/tests/preload/odd_disk.so ODD_DISK=$work"
start_system

random_files "$tree" 100 300
head -c 30000000 /dev/urandom >"$tree/database"
perl -e 'open my $f, ">", shift; for (1 .. 300) { seek $f, $_ * 65536, 0; print $f "x" x 4096 }' "$tree/image"
backup Full
files=({0..99} database image)

put_live_files() {
    rm -rf "$live${tree:?}"
    mkdir -p "$live$tree"
    for name in "${files[@]}"; do echo live >"$live$tree/$name"; done
    head -c 30000000 /dev/zero >"$live$tree/database"
    cp "$live$tree/database" "$work/live_database"
}

is_whole() { # NAME
    cmp -s "$live$tree/$1" "$tree/$1" && return
    if [[ $1 == database ]]; then cmp -s "$live$tree/$1" "$work/live_database"; else [[ $(<"$live$tree/$1") == live ]]; fi
}

expect_live_files() { # WHEN
    local name
    for name in "${files[@]}"; do is_whole "$name" || fail "$1: the live file $name is lost"; done
}

has_no_leftover() { [[ ! $(find "$live" -name '.restored*') ]]; }
expect_no_leftover() { wait_until 60 "nothing left over: $1" has_no_leftover; } # the client ends after its cancelled job

start_restore() { start_job "restore client=$client where=$live jobid=$jobid all done yes"; }
is_writing() { ls -l "/proc/$(<"$dir/client.pid")/fd" | grep -E "$live.*${sign[$kind]}"; }

declare -A sign=([nameless]="([(]deleted[)]|restored-)" [named]=restored-)
for kind in "${!sign[@]}"; do
    [[ $kind == named ]] && touch "$work/named" || rm -f "$work/named"
    put_live_files
    exec {service}<"$live$tree/database" # so that its place isn't free when it goes
    head -c 4000000 /dev/zero >"$live/room"
    head -c 100000000 /dev/zero >"$live/other" 2>/dev/null || true
    rm "$live/room"
    id=$(start_restore)
    [[ $(end_of_job "$id") == E ]] || fail "the restore onto a full disk has said OK ($kind)"
    expect_live_files "full disk, $kind"
    expect_no_leftover "full disk, $kind"
    for name in {0..99}; do cmp "$live$tree/$name" "$tree/$name" || fail "$name, for which there was room, wasn't restored"; done
    exec {service}<&-
    rm "$live/other"

    for end in cancel kill; do
        put_live_files
        touch "$work/stuck"
        id=$(start_restore)
        wait_until 60 "a large file in work" is_writing
        if [[ $end == cancel ]]; then
            console "cancel jobid=$id" >/dev/null
            rm "$work/stuck"
            [[ $(end_of_job "$id") == A ]] || fail "the restore wasn't cancelled"
            expect_no_leftover "cancelled, $kind"
        else
            kill_daemon client
            rm "$work/stuck"
            start_daemon client
        fi
        expect_live_files "$end, $kind"
        expect_ok "$(start_restore)" "the restore after a $end"
        diff -r "$tree" "$live$tree" || fail "the restore after a $end brings something else"
        expect_no_leftover "the restore after a $end, $kind"
    done
done

# Twice by mistake, as on a file server. The folder was gone and private: nobody else may look into it before its own record.
touch "$work/named"
chmod 700 "$tree"
backup Full
for lost in nothing folder; do
    put_live_files
    [[ $lost == nothing ]] || rm -r "$live$tree"
    touch "$work/stuck"
    first=$(start_restore)
    wait_until 60 "a large file in work" is_writing
    second=$(start_restore)
    are_writing() { (($(is_writing | wc -l) >= 2)); }
    wait_until 60 "two large files in work" are_writing
    [[ $lost == nothing ]] || [[ $(stat -c %a "$live$tree") == 700 ]] || fail "the private folder is open while it is restored"
    console "cancel jobid=$second" >/dev/null
    [[ $lost == folder ]] || expect_live_files "two restores"
    rm "$work/stuck"
    [[ $(end_of_job "$second") == A ]] || fail "the second restore wasn't cancelled"
    expect_ok "$first" "the first of two restores"
    diff -r "$tree" "$live$tree" || fail "two restores at a time bring something else"
    expect_no_leftover "two restores"
    [[ $(stat -c %a "$live$tree") == 700 ]] || fail "the private folder is open after its restore"
done
