#!/usr/bin/env bash
# What each change of a management console means for the next backup: one that can't come into force is refused, and the
# jobs go on as before it, also after a restart.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/managed_functions.sh"
random_files "$tree" 4 3000
echo left out >"$tree/one.tmp"
start_managed_system
answers 0 "a policy" "$(policy_request Add policy pool "$tree")"

backups=0
still_backs_up() { # AFTER WHAT
    answers 0 "a run after $1" 'RunBackupPolicyReq { backuppolicyname: "policy" level: 70 }'
    ((backups += 1))
    ended() { (($(catalog "SELECT COUNT(*) FROM Job WHERE Type='B' AND JobStatus='T' AND JobFiles=5") == backups)); }
    wait_until 100 "a whole backup after $1" ended
}
still_backs_up "the first changes"

# Refused changes
answers 1005 "a port that is none" "$(client_request Mod host many)"
answers 1005 "a pool that isn't there" "$(policy_request Mod policy typo "$tree")"
answers 1005 "a type that no job has" "$(policy_request Add odd pool "$tree" 90)"
answers 1005 "folders without a path" "$(policy_request Mod policy pool "home;etc")"
answers 1005 "a schedule that never comes" "$(policy_request Add never pool "$tree" 66 "type=3 level=F time=25:00 info=")"
still_backs_up "refused changes"
shown() { console "show jobs" | grep "name=policy "; }
for state in 0 1; do
    answers 0 "state $state" "ChangeBackupPolicyStateReq { backuppolicyname: \"policy\" state: $state }"
    [[ $(shown) == *"Enabled=$state"* ]] || fail "a policy with a mistake can't be switched to $state: $(shown)"
done
answers 0 "a change behind them" "$(pool_request Add other 30)"
kill_daemon director
start_daemon director
still_backs_up "a restart"
answers 0 "the port put right" "$(client_request Mod host "$client_port")"
answers 0 "the pool put right" "$(policy_request Mod policy pool "$tree")"

# A server that moves takes its units along.
answers 0 "another address" "$(server_request Mod localhost)"
[[ $(console "show storages") == *"name=unit address=localhost "* ]] || fail "the unit is still looked for at the old place: $(console "show storages")"

# A policy that was switched off or on stays so when the configuration is read again.
for state in 0 1; do
    answers 0 "state $state" "ChangeBackupPolicyStateReq { backuppolicyname: \"policy\" state: $state }"
    console reload >/dev/null
    [[ $(shown) == *"Enabled=$state"* ]] || fail "a reload undoes the policy's state $state: $(shown)"
done
still_backs_up "changes that came into force"

# A pool that was changed before it had a volume keeps the first one as long as it says now.
answers 1006 "a pool without volumes" "$(pool_request Mod other 3650)"
answers 0 "its first volume" "$(volume_request other late)"
[[ $(catalog "SELECT VolRetention DIV 86400 FROM Media WHERE VolumeName='late'") == 3650 ]] || fail "the new volume doesn't follow its pool"

# What others need is missed when it goes.
answers 1005 "a pool that a policy needs" 'DelResPoolReq { respoolname: "pool" }'
answers 0 "one that nobody needs" 'DelResPoolReq { respoolname: "other" }'
