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
    N_("Unix attributes"),
    N_("File data"),
    N_("MD5 digest"),
    N_("GZIP data"),
    N_("Extended attributes"),
    N_("Sparse data"),
    N_("GZIP sparse data"),
    N_("Program names"),
    N_("Program data"),
    N_("SHA1 digest"),
    N_("Win32 data"),
    N_("Win32 GZIP data"),
    N_("MacOS Fork data"),
    N_("HFS+ attribs"),
    N_("Standard Unix ACL attribs"),
    N_("Default Unix ACL attribs"),
    N_("SHA256 digest"),
    N_("SHA512 digest"),
    N_("Signed digest"),
    N_("Encrypted File data"),
    N_("Encrypted Win32 data"),
    N_("Encrypted session data"),
    N_("Encrypted GZIP data"),
    N_("Encrypted Win32 GZIP data"),
    N_("Encrypted MacOS fork data"),
    N_("Plugin Name"),
    N_("Plugin Data"),
    N_("Restore Object"),
    N_("Compressed data"),
    N_("Compressed sparse data"),
    N_("Win32 compressed data"),
    N_("Encrypted compressed data"),
    N_("Encrypted Win32 Compressed data"),
};

constexpr int FIRST_ACL_STREAM = 1000;
constexpr const char* acl_names[] = {
    N_("AIX Specific ACL attribs"),
    N_("Darwin Specific ACL attribs"),
    N_("FreeBSD Specific Default ACL attribs"),
    N_("FreeBSD Specific Access ACL attribs"),
    N_("HPUX Specific ACL attribs"),
    N_("Irix Specific Default ACL attribs"),
    N_("Irix Specific Access ACL attribs"),
    N_("Linux Specific Default ACL attribs"),
    N_("Linux Specific Access ACL attribs"),
    N_("TRU64 Specific Default ACL attribs"),
    nullptr,
    N_("TRU64 Specific Access ACL attribs"),
    N_("Solaris Specific POSIX ACL attribs"),
    N_("Solaris Specific NFSv4/ZFS ACL attribs"),
    N_("AFS Specific ACL attribs"),
    N_("AIX Specific POSIX ACL attribs"),
    N_("AIX Specific NFSv4 ACL attribs"),
    N_("FreeBSD Specific NFSv4/ZFS ACL attribs"),
    N_("GNU Hurd Specific Default ACL attribs"),
    N_("GNU Hurd Specific Access ACL attribs"),
};

constexpr int FIRST_XATTR_STREAM = 1989;
constexpr const char* xattr_names[] = {
    N_("GNU Hurd Specific Extended attribs"), N_("IRIX Specific Extended attribs"),
    N_("TRU64 Specific Extended attribs"),    N_("AIX Specific Extended attribs"),
    N_("OpenBSD Specific Extended attribs"),  N_("Solaris Specific Extensible attribs or System Extended attribs"),
    N_("Solaris Specific Extended attribs"),  N_("Darwin Specific Extended attribs"),
    N_("FreeBSD Specific Extended attribs"),  N_("Linux Specific Extended attribs"),
    N_("NetBSD Specific Extended attribs"),
};

template<int SIZE>
const char* name_in(const char* const (&names)[SIZE], int index) {
    return index >= 0 && index < SIZE ? names[index] : nullptr;
}

static_assert(std::size(general_names) == STREAM_ENCRYPTED_WIN32_COMPRESSED_DATA + 1);
static_assert(std::size(xattr_names) == 1999 - FIRST_XATTR_STREAM + 1);

} // namespace

const char* stream_to_ascii(int stream) {
    int kind = stream & STREAMMASK_TYPE;
    const char* name = name_in(general_names, kind);
    if (!name) name = name_in(acl_names, kind - FIRST_ACL_STREAM);
    if (!name) name = name_in(xattr_names, kind - FIRST_XATTR_STREAM);
    if (name) return gettext(name);
    thread_local char number[20];
    bsnprintf(number, sizeof(number), "%d", stream);
    return number;
}

bool is_restore_stream_supported(int stream) {
    return stream >= STREAM_NONE && stream <= STREAM_WIN32_GZIP_DATA;
}
