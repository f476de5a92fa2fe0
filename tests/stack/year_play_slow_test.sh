#!/usr/bin/env bash
# Twelve nights of an office, in some of which a daemon is killed.
KILLED=1 exec "$(dirname "$0")/year_play" levels 1 12
