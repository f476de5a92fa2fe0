// The display names of the stream numbers, and which streams this build can restore.
#include "findlib/streams.h"

#include <libintl.h>

#include <iterator>

#include "lib/core/types.h"
#include "lib/text/format.h"

namespace {

// By number, from 0, from FIRST_ACL_STREAM and from FIRST_XATTR_STREAM on; null has no name.
constexpr const char* general_names[] = {
    nullptr,
    "Unix attributes",
    "File data",
    "MD5 digest",
    "GZIP data",
    "Extended attributes",
    "Sparse data",
    "GZIP sparse data",
    "Program names",
    "Program data",
    "SHA1 digest",
    "Win32 data",
    "Win32 GZIP data",
    "MacOS Fork data",
    "HFS+ attribs",
    "Standard Unix ACL attribs",
    "Default Unix ACL attribs",
    "SHA256 digest",
    "SHA512 digest",
    "Signed digest",
    "Encrypted File data",
    "Encrypted Win32 data",
    "Encrypted session data",
    "Encrypted GZIP data",
    "Encrypted Win32 GZIP data",
    "Encrypted MacOS fork data",
    "Plugin Name",
    "Plugin Data",
    "Restore Object",
    "Compressed data",
    "Compressed sparse data",
    "Win32 compressed data",
    "Encrypted compressed data",
    "Encrypted Win32 Compressed data",
};

// The place in the list gives the number: STREAM_ACL_SOLARIS_POSIX, 1012, is entry 12. The null at
// 1010 holds a place, and without it the names behind would shift by one.
constexpr int FIRST_ACL_STREAM = 1000;
constexpr const char* acl_names[] = {
    "AIX Specific ACL attribs",
    "Darwin Specific ACL attribs",
    "FreeBSD Specific Default ACL attribs",
    "FreeBSD Specific Access ACL attribs",
    "HPUX Specific ACL attribs",
    "Irix Specific Default ACL attribs",
    "Irix Specific Access ACL attribs",
    "Linux Specific Default ACL attribs",
    "Linux Specific Access ACL attribs",
    "TRU64 Specific Default ACL attribs",
    nullptr,
    "TRU64 Specific Access ACL attribs",
    "Solaris Specific POSIX ACL attribs",
    "Solaris Specific NFSv4/ZFS ACL attribs",
    "AFS Specific ACL attribs",
    "AIX Specific POSIX ACL attribs",
    "AIX Specific NFSv4 ACL attribs",
    "FreeBSD Specific NFSv4/ZFS ACL attribs",
    "GNU Hurd Specific Default ACL attribs",
    "GNU Hurd Specific Access ACL attribs",
};

// Counted in the same way: STREAM_XATTR_SOLARIS, 1995, is entry 6.
constexpr int FIRST_XATTR_STREAM = 1989;
constexpr const char* xattr_names[] = {
    "GNU Hurd Specific Extended attribs", "IRIX Specific Extended attribs",
    "TRU64 Specific Extended attribs",    "AIX Specific Extended attribs",
    "OpenBSD Specific Extended attribs",  "Solaris Specific Extensible attribs or System Extended attribs",
    "Solaris Specific Extended attribs",  "Darwin Specific Extended attribs",
    "FreeBSD Specific Extended attribs",  "Linux Specific Extended attribs",
    "NetBSD Specific Extended attribs",
};

// The size comes from the array itself. An index outside gives null just as a gap does, so callers
// can try one list after the other; kind 2 asks the ACL list for -998.
template<int SIZE>
const char* name_in(const char* const (&names)[SIZE], int index) {
    return index >= 0 && index < SIZE ? names[index] : nullptr;
}

// 34 names for 0 to 33, and below 11 for 1989 to 1999. This catches a name left out, or two joined
// by a missing comma, but not two that have changed places.
static_assert(std::size(general_names) == STREAM_ENCRYPTED_WIN32_COMPRESSED_DATA + 1);
static_assert(std::size(xattr_names) == 1999 - FIRST_XATTR_STREAM + 1);

} // namespace

// The three ranges don't overlap, so at most one list has a name. With a flag bit set, 2050 is
// still kind 2, "File data".
const char* stream_to_ascii(int stream) {
    int kind = stream & STREAMMASK_TYPE;
    const char* name = name_in(general_names, kind);
    if (!name) name = name_in(acl_names, kind - FIRST_ACL_STREAM);
    if (!name) name = name_in(xattr_names, kind - FIRST_XATTR_STREAM);
    if (name) return gettext(name);
    // The next unnamed number in the same thread overwrites this, so a caller that needs two at
    // once must copy the first.
    thread_local char number[20];
    // Writes the whole number with its flags: 3000 has kind 952, which has no name, and appears as
    // "3000".
    bsnprintf(number, sizeof(number), "%d", stream);
    return number;
}

bool is_win32_stream(int stream) {
    // Compared without STREAMMASK_TYPE: 11 matches, but 2059, the same kind with a flag bit,
    // doesn't.
    switch (stream) {
    case STREAM_WIN32_DATA:
    case STREAM_WIN32_GZIP_DATA:
    case STREAM_ENCRYPTED_WIN32_DATA:
    case STREAM_ENCRYPTED_WIN32_GZIP_DATA:
    case STREAM_WIN32_COMPRESSED_DATA:
    case STREAM_ENCRYPTED_WIN32_COMPRESSED_DATA: return true;
    default: return false;
    }
}

bool is_restore_stream_supported(int stream) {
    // Relies on the order of the numbers: 0 to 12 pass. Whatever lies above doesn't, such as
    // encrypted data from 20 on, the ACL and attribute streams, or a low kind with a flag bit.
    return stream >= STREAM_NONE && stream <= STREAM_WIN32_GZIP_DATA;
}
