#!/usr/bin/env bash
# Starts, stops and restarts the storage daemon of this installation. The daemon calls it for a restart that the management
# console asks for.
#   scripts/device.sh start | stop | restart | status
set -u
program=dozuzedevice
base=$(cd "$(dirname "$(readlink -f "$0")")/.." && pwd)
arguments=(-c "$base/etc/$program.conf")
folder=$base/bin

# The daemon of this installation, whoever started it.
find_daemon() {
    local process
    for process in $(pgrep -x "$program"); do
        [[ $(readlink "/proc/$process/exe") == "$(readlink -f "$base/bin/$program")" ]] && echo "$process" && return
    done
    return 1
}

start() {
    find_daemon >/dev/null && return
    (cd "$folder" && exec setsid "$base/bin/$program" "${arguments[@]}" </dev/null >/dev/null 2>&1)
}

# As it was started, but always in the background: it may follow another configuration.
restart() {
    local process argument
    if process=$(find_daemon); then
        [[ $(ps -o unit= -p "$process") == dozuze-storage.service ]] && exec systemctl restart dozuze-storage
        folder=$(readlink "/proc/$process/cwd")
        arguments=()
        while IFS= read -r -d '' argument; do
            [[ $argument == -f ]] || arguments+=("$argument")
        done < <(tail -z -n +2 "/proc/$process/cmdline")
    fi
    stop && start
}

stop() {
    local process
    process=$(find_daemon) || return 0
    kill -TERM "$process"
    for ((i = 0; i < 600; i++)); do
        kill -0 "$process" 2>/dev/null || return 0
        sleep 0.1
    done
    echo "$program doesn't stop" >&2
    return 1
}

case ${1:-} in
start) start ;;
stop) stop ;;
restart) restart ;;
status) find_daemon ;;
*)
    sed -n '2,/^set /{/^set /d;s/^# \?//p}' "$0" >&2
    exit 2
    ;;
esac
