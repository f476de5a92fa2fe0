#!/usr/bin/env bash
# A fixed play with a MySQL server for each format of its logs, side by side.
plays=()
for format in ROW MIXED STATEMENT; do
    FORMATS=$format "$(dirname "$0")/mysql_play" 105 &
    plays+=($!)
done
status=0
for play in "${plays[@]}"; do wait "$play" || status=1; done
exit $status
