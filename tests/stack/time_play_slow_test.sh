#!/usr/bin/env bash
# Fixed plays of time_play: backups of all levels, some with files that can't be read, and each state comes back, also when
# backups were removed, copied and merged, when they stand on base jobs, and when the catalog has forgotten their files.
cd "$(dirname "$0")" || exit 1
CALM=1 ./time_play 5 9 &&
    CALM=1 REMOVE=1 ./time_play 2 &&
    CALM=1 UPSET=1 BASES=1 ./time_play 34
