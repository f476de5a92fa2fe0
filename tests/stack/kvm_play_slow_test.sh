#!/usr/bin/env bash
# A fixed short play with virtual machines.
STEPS=10 exec "$(dirname "$0")/kvm_play" 4
