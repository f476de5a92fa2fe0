// Between a daemon that is starting and the process that has started it, which waits at a terminal or for a script: it
// shows what is wrong, and its exit status says whether there is a daemon now. A daemon in the foreground has none, but
// systemd may have started it, and wait for it.
#pragma once

// Shows the text of a message.
void show_to_starter(const char* text);

// The daemon does its work from now on; the starting process ends with status 0, or systemd learns it.
void tell_starter_of_success();
