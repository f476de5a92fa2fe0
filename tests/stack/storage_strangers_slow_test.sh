#!/usr/bin/env bash
# Strangers at the storage daemon's port while a job writes: without the key, with odd names, with rubbish, or silent. None
# gets in, and the job doesn't notice.
source "$(dirname "$0")/functions.sh"
cat >"$dir/etc/more-director.conf" <<CONF
Job { Name = Slow; Type = Backup; Agent Type = file_system; Client = client; FileSet = Listed; Storage = storage
  Pool = Default; Messages = Standard; Maximum Concurrent Jobs = 50; Allow Duplicate Jobs = yes
  Maximum Bandwidth = 2 mb/s }
CONF
start_system
random_files "$tree" 100 2000
entries "$tree" >"$work/saved"

jobid=$(start_job "run job=Slow level=Full yes")
wait_until 60 "a job that writes" test -s "$volumes/Volume-0001"
name=$(sed -n "s/.*Start Backup JobId $jobid, Job=//p" "$dir/log/director.log")

# Everybody calls at once and stays until the daemon hangs up, or for ten seconds.
timeout 60 perl -MIO::Socket::INET -MIO::Select -MTime::HiRes=time - "$storage_port" "$name" >"$work/answers" <<'PERL'
my ($port, $job) = @ARGV;
my @first = map { pack('N/a*', $_) } (
    "Hello Dozuze SD: Start Job $job 10 3\n", "Hello Start Job $job", "Hello FD: Dozuze Storage calling Start Job $job 3",
    (map { "Hello Dozuze SD: Start Job $_ 10 3\n" } '*System*', '', '../../x', '%s%n%s', "$job\x01", 'x' x 400, "\xff\0\xfe"),
    "Hello SD: Dozuze Director director calling 4\n", "Hello SD: Dozuze Director  calling 4\n",
    "Hello SD: Dozuze Director ../x calling 4\n", 'status', 'GET / HTTP/1.1', "JobId=1 job=$job run", '', 'x' x 600, 'short');
push @first, '', pack('N', 0x7fffffff) . 'x', pack('N', 0x80000000), pack('N', 1000) . 'half', "\x16\x03\x01\x02\x00";
srand(1);
push @first, join('', map { chr(int(rand(256))) } 1 .. int(rand(300))) for 1 .. 40;
push @first, '' for 1 .. 40;
my $select = IO::Select->new;
my %number;
for (@first) {
    my $peer = IO::Socket::INET->new(PeerAddr => '127.0.0.1', PeerPort => $port) or die "the daemon takes no calls: $!\n";
    $number{$peer} = keys %number;
    syswrite($peer, $_);
    $select->add($peer);
}
$SIG{PIPE} = 'IGNORE';
my $end = time + 10;
while ($select->count && (my $left = $end - time) > 0) {
    for my $peer ($select->can_read($left)) {
        my $count = sysread($peer, my $answer, 4096);
        if (!$count) { $select->remove($peer); next }
        $answer =~ s/[^ -~]//g;
        print "$number{$peer}: $answer\n";
        # To the challenge: a wrong response, and then as if all was well
        syswrite($peer, pack('N/a*', 'AAAAAAAAAAAAAAAAAAAAAA')) . syswrite($peer, pack('N/a*', "append open session\n"));
    }
}
PERL
grep -q 'auth cram-md5' "$work/answers" || fail "the daemon asked nobody for a password"
! grep ' OK' "$work/answers" || fail "a stranger got in"
expect_ok "$jobid" "the backup among strangers"
restore "jobid=$jobid"
expect_same "$work/saved" "$restored$tree" "the backup among strangers"
