#!/usr/bin/env bash
# A daemon or the catalog dies in the middle of a migration.
command="job=Moves jobid=FULL"
source "$(dirname "$0")/killed_copies.sh"
