#!/usr/bin/env bash
# Everything at once on one system: jobs of all kinds, copies, migrations, verifies, consoles and a management session that
# changes the configuration, while each daemon and the catalog's server are killed and started again. Every job that has said
# OK comes back whole, as of its own point; afterwards everything works again, and nothing is left behind.
#   tests/stack/everything_slow_test.sh [SECONDS]     goes on for so long, and kills them again and again
#   KINDS="exact mysql" takes only these kinds of jobs; PATIENCE is how many seconds may pass before something hangs
source "$(dirname "$0")/kvm_functions.sh"
stack=$top/tests/stack
seconds=${1:-0}
source "$stack/everything_functions.sh"

tell() { echo "$SECONDS s: $*"; }
start_everything
tell "the storm begins"
background() { # FUNCTION ...: until the storm is over
    "$@" &
    working+=($!)
}
working=()
touch "$work/storm"
for kind in $kinds; do background go_on_with "$kind"; done
for other in copy_jobs verify_jobs restore_jobs look_around change_configuration; do background $other; done

wait_until 400 "the first job of each kind" each_has_saved
began=$SECONDS
for ((round = 0; round == 0 || SECONDS < began + seconds; round++)); do
    for victim in $(shuf -e storage client director catalog); do
        sleep "$((RANDOM % (round == 0 ? 4 : 16) + 1)).$((RANDOM % 10))"
        tell "the end of the $victim"
        kill_and_start "$victim"
    done
done
rm "$work/storm"
tell "the storm is over"
wait_for "${working[@]}"
expect_calm

# One more round of all kinds, and then everything that has said OK comes back.
tell "one more job of each kind"
working=()
for kind in $kinds; do background last_job "$kind"; done
wait_for "${working[@]}"
check_management
tell "all comes back"
working=()
for kind in $kinds; do background check "$kind"; done
wait_for "${working[@]}"
expect_calm
expect_nothing_left
