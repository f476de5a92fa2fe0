// The stat packet: a file's status as text, as it travels in attribute records and stands in the catalog; and the
// restore step that gives a file its owner, mode and times.
//
// The packet is sixteen numbers in the base64 form of lib/text/codec.h, separated by single blanks and ended by a NUL:
//   dev ino mode nlink uid gid rdev size blksize blocks atime mtime ctime LinkFI flags data_stream
// Older packets end after the 13th or the 14th number.
#pragma once

#include <sys/stat.h>

#include <functional>
#include <string>

#include "findlib/streams.h"
#include "lib/core/types.h"

inline constexpr int STAT_PACKET_SIZE = 16 * 12 + 15 + 1; // room that encode_stat needs

// `stat_size` is sizeof(struct stat) of the caller: a library built for another layout is found out at once.
void encode_stat(char* buffer, const struct stat* statp, int stat_size, int32_t LinkFI, int data_stream);
int decode_stat(const char* buffer, struct stat* statp, int stat_size, int32_t* LinkFI); // the data stream, or 0
int32_t decode_LinkFI(const char* buffer, struct stat* statp, int stat_size);            // fills st_mode only

// Puts another file index into a packet, for a file that stands in another job now.
void replace_LinkFI(std::string& packet, int32_t LinkFI);

// Stream of the data that will follow for the packet's file. May clear option bits that don't go together.
int select_data_stream(FF_PKT* ff_pkt);

// Writes the extended-attribute text; returns the stream of the attribute record.
int encode_attribsEx(JCR* jcr, char* attribsEx, FF_PKT* ff_pkt);

// Gives the restored file attr->ofname its owner, mode and times, puts it in its place (take_place in create_file.h) and
// closes `ofd`. False when something failed, a late write error included; the job has a message then.
bool set_attributes(JCR* jcr, ATTR* attr, BFILE* ofd);

// Sets what else it has, its lists and attributes, on restored_entry (target_folder.h). The owner is set by then, since a new one
// takes such rights away, and the mode isn't, since a list may keep somebody out whom the mode lets in; it may be changed. False:
// the disk has no room for them, so the file isn't whole.
using SetRest = std::function<bool(mode_t& mode)>;
bool set_attributes(JCR* jcr, ATTR* attr, BFILE* ofd, const SetRest& set_rest);
// Owner, mode and times alone, of what was restored last (restored_entry in target_folder.h).
bool set_mod_own_time(JCR* jcr, BFILE* ofd, ATTR* attr);
