// Questions to the storage daemon about an autochanger: how many slots and drives it has and what lies in the slots;
// and the console's way to name slots.
#include "director/console/volumes/changer.h"
#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"

#include <algorithm>
#include <cstring>

// Asks the storage daemon about the slots and drives of the session's write storage, and turns the
// console's slot argument into a map with one byte per slot. The questions take their storage from
// jcr->wstore, so use_storage has to run before them. Each opens the daemon connection, and closes
// it again once it has its answer. get_user_slot_list needs the number of slots for its range
// checks, so a caller asks for that number first and sizes the map by it.
void use_storage(UAContext* ua, STORE* store) {
    USTORE choice;
    choice.store = store;
    pm_strcpy(choice.store_source, "command line");
    set_wstorage(ua->jcr, &choice);
}

std::string device_word(const STORE* store) {
    // bash_spaces changes the text in place, so it works on a copy and the resource keeps its
    // name.
    std::string name = static_cast<const char*>(store->device->get(0));
    bash_spaces(name.data());
    return name;
}

// --- Slots that the console names -----------------------------------------------------------------------------------

namespace {

// Selects one piece of the list, "3" or "3-7". Null, or what is wrong with it.
const char* select_piece(const std::string& piece, char* slot_list, int num_slots) {
    size_t dash = piece.find('-');
    // Without a dash substr takes the whole piece, and "3" becomes the range 3 to 3.
    std::string first = piece.substr(0, dash);
    first.erase(0, first.find_first_not_of(" \t"));
    std::string last = first;
    if (dash == 0) return "Negative numbers not permitted\n";
    if (dash != std::string::npos) {
        last = piece.substr(dash + 1);
        if (!is_an_integer(last.c_str())) return "Range end is not integer.\n";
        if (!is_an_integer(first.c_str())) return "Range start is not an integer.\n";
    } else if (!is_an_integer(first.c_str())) {
        return "Input value is not an integer.\n";
    }
    int64 begin = str_to_int64(first.c_str());
    int64 end = str_to_int64(last.c_str());
    if (end < begin) return "Range end not bigger than start.\n";
    if (begin <= 0) return "Values must be be greater than zero.\n";
    if (end > num_slots) return "Slot too large.\n";
    // The checks leave 1 <= begin <= end <= num_slots, so the write stays inside the map. "3-7"
    // sets 7 - 3 + 1 = 5 bytes, entries 3 to 7.
    memset(slot_list + begin, 1, static_cast<size_t>(end - begin + 1));
    return nullptr;
}

// The value of the first such argument that has one: "update slots slots=3" means slot 3.
const char* argument_value(UAContext* ua, const char* keyword) {
    for (int i = 1; i < ua->argc; i++) {
        if (ua->argv[i] && strcasecmp(ua->argk[i], keyword) == 0) return ua->argv[i];
    }
    return nullptr;
}

} // namespace

bool get_user_slot_list(UAContext* ua, char* slot_list, int num_slots) {
    memset(slot_list, 0, static_cast<size_t>(num_slots) + 1);
    const char* value = argument_value(ua, "slots");
    if (!value) value = argument_value(ua, "slot");
    if (!value) {
        memset(slot_list + 1, 1, static_cast<size_t>(num_slots));
        return true;
    }
    std::string list = value;
    strip_trailing_junk(list.data());
    // The stripping shortens the text inside the buffer only. Without the new size the last piece
    // would still carry the terminator and what follows it.
    list.resize(strlen(list.c_str()));
    // "1,3-5" gives "1" at 0, then "3-5" at 2, where no comma is left and npos ends the loop.
    // After a trailing comma the offset equals the length, which substr accepts: the piece is
    // empty.
    for (size_t at = 0; at != std::string::npos;) {
        size_t comma = list.find(',', at);
        const char* fault = select_piece(list.substr(at, comma - at), slot_list, num_slots);
        if (fault) {
            DMSG(100, "Problem with user selection ERR=%s\n", fault);
            // Pieces before the faulty one are already marked, so the map is of no use after
            // false.
            return false;
        }
        at = comma == std::string::npos ? comma : comma + 1;
    }
    return true;
}

// --- Questions to the storage daemon --------------------------------------------------------------------------------

int get_num_slots_from_SD(UAContext* ua) {
    int32_t slots = 0;
    BSOCK* sd = open_sd_bsock(ua);
    if (!sd) return 0;
    const STORE* store = ua->jcr->wstore;
    sd->fsend("autochanger slots %s\n", device_word(store).c_str());
    while (bget_msg(sd) >= 0 && bsscanf(sd->msg, "slots=%d\n", &slots) != 1) ua->send_msg("%s", sd->msg);
    close_sd_bsock(ua);
    ua->send_msg("Device \"%s\" has %d slots.\n", static_cast<const char*>(store->device->get(0)), slots);
    return slots;
}

int get_num_drives_from_SD(UAContext* ua) {
    BSOCK* sd = open_sd_bsock(ua);
    if (!sd) return 0;
    int32_t drives = ask_drives(sd, ua->jcr->wstore, ua);
    close_sd_bsock(ua);
    return drives;
}

bool is_daemon_message(const char* line) {
    // Exactly four digits and a blank: "3306 x" passes, while the slot line "3:ABC" has only one
    // leading digit.
    return line[0] == '3' && strspn(line, "0123456789") == 4 && line[4] == ' ';
}

namespace {

// One line "slot:barcode". False: it adds nothing to the list.
bool read_slot_line(UAContext* ua, char* line, bool scan, s_vol_list* entry) {
    // The first colon separates, because a volume name may contain colons too: "5:AB:1" is slot 5
    // with "AB:1".
    char* colon = strchr(line, ':');
    if (!colon) {
        DMSG(100, "No colon in the changer's line: %s\n", line);
        return false;
    }
    if (!scan && !colon[1]) return false;
    std::string number(line, colon);
    int64 slot = str_to_int64(number.c_str());
    // The upper bound keeps the cast to int below from changing the number.
    if (slot <= 0 || slot > INT32_MAX || (!scan && !is_an_integer(number.c_str()))) {
        ua->error_msg("Invalid Slot number: %s\n", line);
        return false;
    }
    if (!scan && !is_volume_name_legal(ua, colon + 1)) {
        ua->error_msg("Invalid Volume name: %s\n", line);
        return false;
    }
    *entry = {static_cast<int>(slot), colon + 1};
    return true;
}

} // namespace

std::vector<s_vol_list> get_vol_list_from_SD(UAContext* ua, bool scan) {
    std::vector<s_vol_list> list;
    BSOCK* sd = open_sd_bsock(ua);
    if (!sd) return list;
    sd->fsend("autochanger list %s \n", device_word(ua->jcr->wstore).c_str());
    int32_t length;
    // The last return value outlives the loop, since it decides below whether the list is whole.
    while ((length = bget_msg(sd)) >= 0) {
        strip_trailing_junk(sd->msg);
        s_vol_list entry;
        if (is_daemon_message(sd->msg)) {
            ua->send_msg("%s\n", sd->msg);
        } else if (read_slot_line(ua, sd->msg, scan, &entry)) {
            list.push_back(std::move(entry));
        }
    }
    // A slot that is missing here counts as empty, so half a list would take volumes out of the changer.
    if (length != -1 || sd->is_stop()) list.clear();
    close_sd_bsock(ua);
    // Stable, so two lines for the same slot keep the order in which they came.
    std::stable_sort(list.begin(), list.end(),
                     [](const s_vol_list& a, const s_vol_list& b) { return a.Slot < b.Slot; });
    return list;
}
