#!/usr/bin/env bash
# A daemon or the catalog dies in the middle of a virtual full.
command="job=Saved level=VirtualFull"
source "$(dirname "$0")/killed_copies.sh"
