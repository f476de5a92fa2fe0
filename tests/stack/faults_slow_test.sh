#!/usr/bin/env bash
# What fails while data flows: a daemon, the catalog, the disk, a connection. A job that said OK restores whole, every
# other one says that it failed, and the next job works again.
source "$(dirname "$0")/functions.sh"
mkdir -p "$dir/etc" "$work/tiny"
if mount -t tmpfs -o size=8m tmpfs "$work/tiny" 2>/dev/null; then
    clean_up() { "$top/tests/stack/down" "$dir"; umount "$work/tiny"; kill "$cutter"; }
else
    clean_up() { kill "$cutter"; }
    echo "No file system of its own can be mounted here: without the full disk." >&2
    tiny=none
fi

# Passes connections on to the storage daemon and cuts them in the middle of a message, once 3 MB went through.
cat >"$work/cutter" <<'PERL'
use IO::Socket::INET; use IO::Select;
my ($target, $report) = @ARGV;
my $door = IO::Socket::INET->new(Listen => 20, LocalAddr => "127.0.0.1") or die;
open my $out, ">", $report; print $out $door->sockport, "\n"; close $out;
while (my $in = $door->accept) {
    next if fork;
    open my $port, "<", $target; chomp(my $number = <$port>);
    my $to = IO::Socket::INET->new("127.0.0.1:$number") or exit;
    my ($both, $sum) = (IO::Select->new($in, $to), 0);
    while (my @ready = $both->can_read) {
        for my $from (@ready) {
            my $size = sysread($from, my $data, 65536) or exit;
            $sum += $size; exit if $sum > 3e6;
            my $other = $from == $in ? $to : $in;
            for (my $done = 0; $done < $size;) { $done += syswrite($other, $data, $size - $done, $done) // exit }
        }
    }
    exit;
}
PERL
perl "$work/cutter" "$work/storage_port" "$work/cutter_port" &
cutter=$!
wait_until 60 "the cutter" test -s "$work/cutter_port"

cat >"$dir/etc/more-storage.conf" <<CONF
Device { Name = tiny; Media Type = Tiny; Device Type = File; Archive Device = "$work/tiny"; Label Media = yes
  Random Access = yes; Automatic Mount = yes; Removable Media = no; Always Open = no }
CONF
start_system
printf '%s\n' "$storage_port" >"$work/storage_port"
storage_password=$(sed -n 's/^Storage {.*Password = "\([^"]*\)".*/\1/p' "$dir/etc/director.conf")
cat >"$dir/etc/more-director.conf" <<CONF
Storage { Name = cut; Address = 127.0.0.1; SD Port = $(<"$work/cutter_port"); Password = "$storage_password"; Media Type = Disk
  Device = disk1; Maximum Concurrent Jobs = 5 }
Storage { Name = tiny; Address = 127.0.0.1; SD Port = $storage_port; Password = "$storage_password"; Media Type = Tiny
  Device = tiny; Maximum Concurrent Jobs = 5 }
Pool { Name = Cut; Pool Type = Backup; Label Format = "Cut-"; Storage = cut }
Pool { Name = Tiny; Pool Type = Backup; Label Format = "Tiny-"; Storage = tiny }
Job { Name = Slow; Type = Backup; Agent Type = file_system; Level = Full; Client = client; FileSet = Listed; Storage = storage
  Pool = Default; Messages = Standard; Maximum Bandwidth = 400 kb/s; Maximum Concurrent Jobs = 9; Allow Duplicate Jobs = yes }
CONF
console reload

for ((i = 0; i < 30; i++)); do head -c 1000000 /dev/urandom >"$tree/$i"; done
entries "$tree" >"$work/saved"

must_fail() { # JOBID WHAT
    local status
    status=$(end_of_job "$1")
    [[ $status == [fEe] ]] || fail "$2: the job ended with '$status'"
}

next_job_works() { # AFTER WHAT
    backup Full
    restore "jobid=$jobid"
    expect_same "$work/saved" "$restored$tree" "the tree after $1"
}

data_flows() { console "status client=client" | grep -Eq 'Files=[1-9]'; }

for victim in client storage; do
    slow=$(start_job "run job=Slow yes")
    wait_until 60 "data of the slow job" data_flows
    kill_daemon $victim
    must_fail "$slow" "the $victim was killed"
    start_daemon $victim
    next_job_works "the $victim was killed"
done

slow=$(start_job "run job=Slow yes")
wait_until 60 "data of the slow job" data_flows
kill_daemon director
start_daemon director
must_fail "$slow" "the director was killed"
grep -q "have failed: Slow (JobId $slow)" "$dir/log/director.log" || fail "nobody was told that JobId $slow has failed"
next_job_works "the director was killed"

cut=$(start_job "run job=Backup level=Full pool=Cut yes")
must_fail "$cut" "a connection was cut"
next_job_works "a connection was cut"

if [[ ${tiny:-} != none ]]; then
    full=$(start_job "run job=Backup level=Full pool=Tiny yes")
    must_fail "$full" "the disk is full"
    next_job_works "the disk was full"
fi

slow=$(start_job "run job=Slow yes")
wait_until 60 "data of the slow job" data_flows
server=$(<"$dir/database/pid")
kill -KILL "$server"
while kill -0 "$server" 2>/dev/null; do sleep 0.05; done
"$top/tests/stack/database" start "$dir/database"
wait_until 60 "a console with a catalog" eval 'console "list jobs" | grep -q Backup'
console "setbandwidth limit=0 jobid=$slow" >/dev/null
status=$(end_of_job "$slow")
[[ $status != T ]] || { restore "jobid=$slow"; expect_same "$work/saved" "$restored$tree" "a job that outlived its catalog"; }
next_job_works "the catalog was killed"
