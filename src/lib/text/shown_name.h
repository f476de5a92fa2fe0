// Names of files in messages. Anybody may have chosen them.
#pragma once

// The name as a message may show it: control characters as \n or \x1B, so that none begins a line of its own in a log or
// a mail, and of a very long one its beginning and its end. It is the name itself where nothing needs a change; else it
// lasts until the calling thread has asked for two others.
const char* shown_name(const char* name);
