#!/usr/bin/env bash
# Two weeks of an office whose volumes take turns: daemons are killed, and the disk with the copies is away for some nights. And four
# on a disk that is too small for a month, and in a pool: who loses its Full runs again in the same night.
cd "$(dirname "$0")" && COPIES=1 KILLED=1 ./year_play turns 1 14 && ./year_play brim 51 28 && exec ./year_play capped 1 28
