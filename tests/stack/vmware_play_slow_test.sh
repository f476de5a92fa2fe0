#!/usr/bin/env bash
# A fixed short play with a vSphere machine.
STEPS=20 exec "$(dirname "$0")/vmware_play" 3
