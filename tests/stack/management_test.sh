#!/usr/bin/env bash
# A management console at the director's port: what it may do before and after its login, and that every request gets one
# reply of its type, whatever it holds.
source "$(dirname "$0")/functions.sh"

STACK_DAEMONS=director start_system
manage() { "$build/tests/tools/manage" "$dir" "$@"; }
sql() { mariadb --no-defaults --socket="$catalog_socket" --user=root "$catalog_db" -N -e "$1"; }
sql "INSERT INTO User (Name, PassWord) VALUES ('anna', 'Secret 1'), ('open', '')"

expect() { # WHAT PATTERN TEXT
    [[ $3 == *$2* ]] || fail "$1: expected '$2' in: $3"
}

answer=$(manage 'KeepAliveReq { keep_alive: 7 sequence: "a1" }' 'KeepAliveReq' 'LoginReq { name: "anna" }' \
    'LoginReq { name: "anna" pwd: "Secret 1" sequence: "x" }' 'ListUserReq { list_req: 1 sequence: "y" }' 'ListUserReq {}')
expect "a keep-alive" $'keep_alive: 1\nsequence: "a1"' "$answer"
expect "an unreadable keep-alive" $'keep_alive: 0\nsequence: ""' "$answer"
expect "a login without a password" $'login_status: 1\nerrornum: 1001' "$answer"
expect "the login" $'login_status: 0\nuserid: 2\nerrornum: 0\nsequence: "x"' "$answer"
[[ $answer != *'| '* ]] || fail "texts come between the replies: $answer"

# Before the login anything else ends the connection, and who can't log in learns nothing of the reason.
requests=$(sed -n 's|^message \([A-Za-z]*\)Req {.*|\1|p' "$top/src/director/proto/net_proto.proto")
for request in $requests; do
    [[ $request != @(KeepAlive|Login) ]] || continue
    ! manage "${request}Req" >"$work/out" 2>&1 || fail "$request is answered before the login"
done
n=0
for user in 'name: "anna" pwd: "secret 1"' 'name: "nobody" pwd: "Secret 1"' 'name: "open" pwd: ""'; do
    n=$((n + 1))
    { manage "LoginReq { $user }" 'ListUserReq { list_req: 1 }' || true; } >"$work/out.$n" 2>&1 &
done
wait
for i in 1 2 3; do
    expect "a refused login" $'login_status: 1\nerrornum: 1003\nsequence: ""' "$(<"$work/out.$i")"
    expect "the request behind it" "no reply to ListUserReq" "$(<"$work/out.$i")"
done

# Every request without a body: one reply of the right type, and the director lives.
printf 'management_user=anna\nmanagement_password=Secret 1\n' >>"$dir/env"
for request in $requests; do
    answer=$(manage "${request}Req") || fail "$request without a body has no reply"
    expect "$request without a body" "${request}Resp {" "$answer"
done

# Who is deleted or gets a new password is out at once, also where he is logged in. Who changes his own there goes on.
bert() { # PASSWORD
    echo "user { userid: 0 name: \"bert\" usergroupid: 0 usergroupname: \"\" password: \"$1\" permission: \"\" usertype: 0
        company: \"\" phonenumber: \"\" email: \"\" rdate: \"\" description: \"\" }"
}
reply_to() { # REQUEST: its bytes; shows the length of the reply's frame, nothing when the connection has ended
    printf "$1" >&"$open"
    local length
    length=$(timeout 60 head -c 4 <&"$open" | od -An -tx1 | tr -d ' \n')
    [[ ! $length ]] || timeout 60 head -c $((16#$length)) <&"$open" >/dev/null
    echo "$length"
}
login='\0\0\0\x18\x0d\1\0\0\0\x15\x09\0\0\0\x1d\2\0\0\0\x0a\4bert\x12\1x'
list='\0\0\0\x11\x0d\1\0\0\0\x15\2\0\0\0\x1d\7\0\0\0\x08\1'
for change in 'DelUserReq { username: "bert" }' "ModUserReq { $(bert y) }"; do
    manage "AddUserReq { $(bert y) }" >/dev/null
    expect "his own new password" "list_status: 1" \
        "$(manage 'LoginReq { name: "bert" pwd: "y" }' "ModUserReq { $(bert x) }" 'ListUserReq { list_req: 1 }' || true)"
    exec {open}<>"/dev/tcp/127.0.0.1/$director_port"
    [[ $(reply_to "$login") && $(reply_to "$list") ]] || fail "bert can't log in"
    expect "a change of bert" "oper_status: 1" "$(manage "$change")"
    [[ ! $(reply_to "$list") ]] || fail "bert is served after $change"
done

# Those who keep alive and never log in take no places from others.
for ((i = 0; i < 150; i++)); do
    exec {stranger}<>"/dev/tcp/127.0.0.1/$director_port"
    printf '\0\0\0\x0f\x0d\1\0\0\0\x15\0\0\0\0\x1d\1\0\0\0' >&"$stranger"
    [[ $(timeout 60 head -c 4 <&"$stranger" | wc -c) == 4 ]] || fail "a keep-alive has no reply"
done
expect "a text console beside them" "Version" "$(console version)"
! grep -r "Secret 1" "$dir"/log "$dir"/working || fail "the log holds a password"
