// The Jobs of policies: run at once, and taken out of the schedule or put back.
#pragma once

#include <string>

#include "director/console/console.h"
#include "lib/core/times.h"

// Starts the policy's Job at that level, also a disabled one. `kind` is for the log. Returns the reply's error number.
int run_policy(UAContext* ua, const char* kind, const std::string& name, int32_t level);

bool has_job(const char* policy); // the configuration in force has its Job

// In the configuration in force, and in its file, once the catalog has the new state: a reload would bring the old one back.
void enable_job(const char* policy, bool enable);

// Notes in a policy's record that it was made now.
template<class Record>
void take_time(Record& policy) {
    get_current_time(policy.CreateTime, sizeof policy.CreateTime);
}
