#!/usr/bin/env bash
# A fixed play with a MySQL server, in all three formats of its logs.
exec "$(dirname "$0")/mysql_play" 1
