#!/usr/bin/env bash
# Two weeks of an office whose volumes take turns: daemons are killed, and the disk with the copies is away for some nights.
COPIES=1 KILLED=1 exec "$(dirname "$0")/year_play" turns 1 14
