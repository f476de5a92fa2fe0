// What this director has asked daemons and consoles in logins that aren't over. Each of its logins takes part: whoever
// stands at a daemon's address must not get answers that let him in elsewhere.
#pragma once

#include "lib/net/login.h"

extern OpenChallenges& own_challenges; // dauth.cc
