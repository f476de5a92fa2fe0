#!/usr/bin/env bash
# Clocks that were wrong for a time: backups that go by the files' times miss no change, and the newest state stays the newest.
source "$(dirname "$0")/functions.sh"

# By how many seconds the daemons' clocks are ahead of the machine's, which the files' times are of.
set_clocks() { # DIRECTOR CLIENT
    perl -e 'print pack "q", 1e9 * shift' -- "$1" 1<>"$work/director.clock"
    perl -e 'print pack "q", 1e9 * shift' -- "$2" 1<>"$work/client.clock"
}
set_clocks 3600 0
preload="LD_PRELOAD=$build/tests/preload/jumping_clock.so CLOCK_AHEAD=$work"
export STACK_ENV_director="$preload/director.clock" STACK_ENV_client="$preload/client.clock"
start_system

expect_newest() { # WHAT
    restore "select current"
    cmp "$tree/file" "$restored$tree/file" || fail "$1: the newest state isn't restored"
}

back_up_change() { # LEVEL WHAT [CLOCKS]: what both say when the job runs
    date +%N >"$tree/file"
    [[ ! ${3:-} ]] || set_clocks "$3" "$3"
    backup Incremental accurate=no
    [[ $(catalog "SELECT Level FROM Job WHERE JobId=$jobid") == "$1" ]] || fail "$2: the backup isn't of level $1"
    expect_newest "$2"
}

echo first >"$tree/file"
backup Full
back_up_change I "two hours later the director's clock is right, which was an hour ahead" 7200
set_clocks 0 0
expect_newest "the clocks are set back"
back_up_change F "the last backup lies in the future"
back_up_change I "a Full was made since"
