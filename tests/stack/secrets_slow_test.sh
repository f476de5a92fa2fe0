#!/usr/bin/env bash
# With every debug line switched on, a backup, a restore and refused logins show no secret anywhere: neither passwords,
# nor their digests, by which the logins are made, nor the keys of jobs.
source "$(dirname "$0")/functions.sh"
export STACK_DEBUG=9999,all-memory
start_system

printf 'data\n' >"$tree/file"
backup Full
restore "select current"
answers=$work/answers
console "status director" "status client=client" "status storage=storage" "show all" "messages" >"$answers"

mkdir "$work/stranger"
for guess in "" "a wrong guess"; do
    sed "s/^\(console_password\)=.*/\1=$guess/" "$dir/env" >"$work/stranger/env"
    ! "$build/tests/tools/console" "$work/stranger" "status director" >>"$answers" 2>&1 || fail "'$guess' logs in"
done
grep -q 'Authorization error with Director' "$answers" || fail "nobody tells why the login failed"
mariadb --no-defaults --socket="$catalog_socket" --user=root "$catalog_db" -e 'SELECT LogText FROM Log' >>"$answers"

while read -r password; do
    echo "$password"
    printf '%s' "$password" | md5sum | cut -d ' ' -f 1
done < <(sed -n 's/.*Password = "\([^"]*\)".*/\1/p' "$dir"/etc/*.conf | sort -u) >"$work/secrets"
(($(wc -l <"$work/secrets") == 8)) || fail "these aren't the four passwords and their digests: $(<"$work/secrets")"
grep -rahoE -f "$work/secrets" -e '.*Auth[a-z]*=[0-9A-Za-z-]{8,}' "$dir/log" "$dir/working" "$answers" |
    cut -c 1-200 | sort | uniq -c >"$work/shown" || true
[[ ! -s $work/shown ]] || fail "secrets are shown: $(<"$work/shown")"
