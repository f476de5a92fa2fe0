// The folders of this host for the management console's file picker.
#pragma once

#include "lib/core/types.h"

// Sends a message for each entry of the folder, in JSON and with a newline at its end:
//
//    {"file_attr":"-rw-r--r--","file_mtime":"Thu Nov  2 10:00:00 2017\n","file_name":"a","file_size":"1.512 KB","type":0}
//
// `type` is 1 for a folder, else 0. Links show what they lead to, those that lead nowhere themselves. Names are sent byte
// by byte as they are. For an empty path the answer is where to begin: {"fileinfo":"/","ostype":1}. False when the folder
// can't be read.
bool get_file_list(BSOCK* socket, const char* path);
