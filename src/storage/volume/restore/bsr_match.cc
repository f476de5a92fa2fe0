// Which records a bootstrap wants, when all of them have been read, and where on the volume the next ones begin.
//
// A record is wanted when an entry that isn't done wants it. What the position, the session time or the file index have
// passed becomes done, for good. So a restore of many single files needn't look at all of them for each record: of a
// list of file indexes the part that is done is never looked at again, and among the entries of the mounted volume only
// those are asked whose stretch the position has reached.
#include <algorithm>
#include <cstring>
#include <vector>

#include "lib/core/system.h"
#include "lib/job/attr.h"
#include "storage/storage.h"
#include "storage/volume/restore/bootstrap.h"

// --- The entries that can matter ------------------------------------------------------------------------------------

// Made for the whole chain by its first match. `ahead` and `reached` are for one volume and begin anew when the
// position goes back. `first_open` serves chains that don't give an address for every entry.
struct BsrSearch {
    struct Place {
        uint64 start;
        uint32_t order; // in the chain
        BSR* bsr;
    };
    uint32_t open = 0; // entries that aren't done
    bool by_address = true;
    BSR* first_open = nullptr; // all before it are done
    char volume[MAX_NAME_LENGTH] = {};
    uint32_t walk = 0;
    uint64 position = 0;
    std::vector<Place> ahead; // by address
    size_t next_ahead = 0;
    std::vector<Place> reached; // not done as far as known, in the chain's order
};

void free_bsr_search(BSR* root) {
    delete root->search;
    root->search = nullptr;
}

static bool ascends(const BSR_FINDEX* item) {
    for (; item; item = item->next) {
        if (item->findex > item->findex2 || (item->next && item->next->findex <= item->findex2)) return false;
    }
    return true;
}

static BsrSearch* search_of(BSR* root) {
    if (root->search) return root->search;
    BsrSearch* search = root->search = new BsrSearch;
    search->first_open = root;
    for (BSR* bsr = root; bsr; bsr = bsr->next) {
        if (!bsr->done) search->open++;
        if (!bsr->voladdr || bsr->volfile) search->by_address = false;
        bsr->next_findex = ascends(bsr->FileIndex) ? bsr->FileIndex : nullptr;
    }
    return search;
}

static void set_done(BSR* root, BSR* bsr) {
    if (!bsr->done) search_of(root)->open--;
    bsr->done = true;
    root->reposition = true;
}

static bool is_on_volume(const BSR* bsr, const char* volume) {
    for (const BSR_VOLUME* item = bsr->volume; item; item = item->next) {
        if (strcmp(item->VolumeName, volume) == 0) return true;
    }
    return false;
}

// What another walk reads doesn't count in this one.
static bool is_wanted_on(const BSR* root, const BSR* bsr, const char* volume) {
    return !bsr->done && bsr->walk == root->current_walk && is_on_volume(bsr, volume);
}

static uint64 get_smallest_voladdr(const BSR* bsr, bool& found) {
    uint64 smallest = 0;
    found = false;
    for (const BSR_VOLADDR* item = bsr->voladdr; item; item = item->next) {
        if (item->done || (found && item->saddr >= smallest)) continue;
        smallest = item->saddr;
        found = true;
    }
    return smallest;
}

// The search stands on this volume, in the walk that is going on.
static bool is_searched(const BSR* root, const char* volume) {
    return root->search->walk == root->current_walk && strcmp(root->search->volume, volume) == 0;
}

// Brings `reached` to the position. Only for chains that are searched by address.
static void move_to(BSR* root, const char* volume, uint64 position) {
    BsrSearch* search = root->search;
    if (position < search->position || !is_searched(root, volume)) {
        bstrncpy(search->volume, volume);
        search->walk = root->current_walk;
        search->ahead.clear();
        search->reached.clear();
        search->next_ahead = 0;
        uint32_t order = 0;
        for (BSR* bsr = root; bsr; bsr = bsr->next, order++) {
            bool found;
            uint64 start = get_smallest_voladdr(bsr, found);
            if (is_wanted_on(root, bsr, volume)) search->ahead.push_back({found ? start : 0, order, bsr});
        }
        std::stable_sort(search->ahead.begin(), search->ahead.end(),
                         [](const auto& one, const auto& other) { return one.start < other.start; });
    }
    search->position = position;
    while (search->next_ahead < search->ahead.size() && search->ahead[search->next_ahead].start <= position) {
        const BsrSearch::Place& place = search->ahead[search->next_ahead++];
        auto behind = std::find_if(search->reached.begin(), search->reached.end(),
                                   [&](const auto& other) { return other.order > place.order; });
        search->reached.insert(behind, place);
    }
}

// --- The rules ------------------------------------------------------------------------------------------------------

// An empty list restricts nothing. Otherwise one item must match; when all of them have been passed, the entry is done.
template<class T, class M, class P>
static bool match_and_pass(BSR* root, BSR* bsr, T* first, M matches, P is_passed) {
    if (!first) return true;
    bool all_done = true;
    for (T* item = first; item; item = item->next) {
        if (matches(*item)) return true;
        if (is_passed(*item)) item->done = true;
        all_done = all_done && item->done;
    }
    if (all_done) set_done(root, bsr);
    return false;
}

template<class T, class M>
static bool match_any(const T* first, M matches) {
    if (!first) return true;
    for (const T* item = first; item; item = item->next) {
        if (matches(*item)) return true;
    }
    return false;
}

static bool match_volfile(BSR* root, BSR* bsr, const DEV_RECORD* record) {
    return match_and_pass(
        root, bsr, bsr->volfile,
        [&](const BSR_VOLFILE& item) { return item.sfile <= record->File && record->File <= item.efile; },
        [&](const BSR_VOLFILE& item) { return item.efile < record->File; });
}

static bool match_voladdr(BSR* root, BSR* bsr, uint64 address) {
    return match_and_pass(
        root, bsr, bsr->voladdr,
        [&](const BSR_VOLADDR& item) { return item.saddr <= address && address <= item.eaddr; },
        [&](const BSR_VOLADDR& item) { return item.eaddr < address; });
}

static bool match_sesstime(BSR* root, BSR* bsr, const DEV_RECORD* record) {
    return match_and_pass(
        root, bsr, bsr->sesstime, [&](const BSR_SESSTIME& item) { return item.sesstime == record->VolSessionTime; },
        [&](const BSR_SESSTIME& item) { return item.sesstime < record->VolSessionTime; });
}

static bool match_sessid(const BSR* bsr, uint32_t VolSessionId) {
    return match_any(bsr->sessid, [&](const BSR_SESSID& item) {
        return item.sessid <= VolSessionId && VolSessionId <= item.sessid2;
    });
}

static bool match_findex(BSR* root, BSR* bsr, const DEV_RECORD* record) {
    int32_t index = record->FileIndex;
    if (!bsr->next_findex) {
        return match_and_pass(
            root, bsr, bsr->FileIndex,
            [&](const BSR_FINDEX& item) { return !item.done && item.findex <= index && index <= item.findex2; },
            [&](const BSR_FINDEX& item) { return item.findex2 < index; });
    }
    BSR_FINDEX* item = bsr->next_findex;
    while (item && item->findex2 < index) {
        item->done = true;
        item = item->next;
    }
    bsr->next_findex = item;
    if (!item) set_done(root, bsr);
    return item && item->findex <= index;
}

// The name comes with the attributes and counts for all records of the file, also for those behind a change to another
// entry. A name that isn't complete yet is tested when it is, and one whose beginning is on no volume never is.
static bool match_fileregex(BSR* bsr, DEV_RECORD* record, SD_JCR* jcr) {
    if (!bsr->fileregex_re) return true;
    bool has_name = record->StreamType == STREAM_UNIX_ATTRIBUTES || record->StreamType == STREAM_UNIX_ATTRIBUTES_EX;
    if (!has_name) {
        if (record->named_FileIndex == record->FileIndex) bsr->skip_file = record->is_name_unwanted;
        return !bsr->skip_file;
    }
    bsr->skip_file = false;
    if (record->state_bits & (REC_PARTIAL | REC_LOST)) return true;
    if (!bsr->attr) bsr->attr = new_attr(jcr);
    record->data = check_pool_memory_size(record->data, static_cast<int32_t>(record->data_len) + 1);
    record->data[record->data_len] = 0;
    if (unpack_attributes_record(jcr, record->Stream, record->data, static_cast<int32_t>(record->data_len),
                                 bsr->attr)) {
        bsr->skip_file = !bsr->fileregex_re->is_in(bsr->attr->fname);
    }
    record->named_FileIndex = record->FileIndex;
    record->is_name_unwanted = bsr->skip_file;
    return !bsr->skip_file;
}

static bool match_session_label(const BSR* bsr, const Session_Label* label) {
    return match_any(
               bsr->JobId,
               [&](const BSR_JOBID& item) { return item.JobId <= label->JobId && label->JobId <= item.JobId2; }) &&
           match_any(bsr->job, [&](const BSR_JOB& item) { return strcmp(item.Job, label->Job) == 0; }) &&
           match_any(bsr->client,
                     [&](const BSR_CLIENT& item) { return strcmp(item.ClientName, label->ClientName) == 0; }) &&
           match_any(bsr->JobType, [&](const BSR_JOBTYPE& item) { return item.JobType == label->JobType; }) &&
           match_any(bsr->JobLevel, [&](const BSR_JOBLEVEL& item) { return item.JobLevel == label->JobLevel; });
}

// The entry isn't done and names the mounted volume.
static bool match_entry(BSR* root, BSR* bsr, DEV_RECORD* record, const Session_Label* session_label, SD_JCR* jcr) {
    if (!match_volfile(root, bsr, record) || !match_voladdr(root, bsr, get_record_address(record)) ||
        !match_sesstime(root, bsr, record) || !match_sessid(bsr, record->VolSessionId) ||
        !match_findex(root, bsr, record)) {
        return false;
    }
    // The name comes last: the rest of a record whose beginning was dropped for its session has none.
    if (bsr->count != 0 && bsr->FileIndex) {
        if (!match_fileregex(bsr, record, jcr)) return false;
        record->bsr = bsr;
        return true;
    }
    return match_session_label(bsr, session_label) && match_fileregex(bsr, record, jcr) &&
           match_any(bsr->stream, [&](const BSR_STREAM& item) { return item.stream == record->Stream; });
}

// --- Records --------------------------------------------------------------------------------------------------------

static bool match_by_address(BSR* root, DEV_RECORD* record, const char* volume, const Session_Label* session_label,
                             SD_JCR* jcr) {
    BsrSearch* search = root->search;
    move_to(root, volume, get_record_address(record));
    for (size_t i = 0; i < search->reached.size();) {
        BSR* bsr = search->reached[i].bsr;
        if (!bsr->done && match_entry(root, bsr, record, session_label, jcr)) return true;
        if (bsr->done) {
            search->reached.erase(search->reached.begin() + static_cast<ptrdiff_t>(i));
        } else {
            i++;
        }
    }
    return false;
}

static bool match_in_order(BSR* root, DEV_RECORD* record, const char* volume, const Session_Label* session_label,
                           SD_JCR* jcr) {
    BSR*& first = root->search->first_open;
    while (first && first->done) first = first->next;
    for (BSR* bsr = first; bsr; bsr = bsr->next) {
        if (is_wanted_on(root, bsr, volume) && match_entry(root, bsr, record, session_label, jcr)) return true;
    }
    return false;
}

int match_bsr(BSR* root, DEV_RECORD* record, Volume_Label* volume_label, Session_Label* session_label, SD_JCR* jcr) {
    if (!root) return 1;
    root->reposition = false;
    BsrSearch* search = search_of(root);
    const char* volume = volume_label->VolName;
    bool wanted = search->by_address ? match_by_address(root, record, volume, session_label, jcr)
                                     : match_in_order(root, record, volume, session_label, jcr);
    int result = wanted ? 1 : search->open == 0 ? -1 : 0;
    if (result != 0 || !root->use_positioning) root->reposition = false;
    return result;
}

bool is_this_bsr_done(BSR* root, DEV_RECORD* record) {
    BSR* bsr = record->bsr;
    record->bsr = nullptr;
    if (!bsr) return false;
    bsr->found++;
    if (bsr->count == 0 || bsr->found < bsr->count) return false;
    set_done(root, bsr);
    return true;
}

// --- Positions ------------------------------------------------------------------------------------------------------

// Smallest value of a list; 0 for an empty one.
template<class T, class V>
static uint32_t smallest(const T* item, V value) {
    if (!item) return 0;
    uint32_t least = value(*item);
    while ((item = item->next)) least = std::min(least, value(*item));
    return least;
}

static bool starts_before(const BSR* one, const BSR* other) {
    bool one_has, other_has;
    uint64 one_start = get_smallest_voladdr(one, one_has);
    uint64 other_start = get_smallest_voladdr(other, other_has);
    if (one_has && other_has) return one_start < other_start;
    auto file = [](const BSR* bsr) {
        return smallest(bsr->volfile, [](const BSR_VOLFILE& item) { return item.sfile; });
    };
    auto block = [](const BSR* bsr) {
        return smallest(bsr->volblock, [](const BSR_VOLBLOCK& item) { return item.sblock; });
    };
    return file(one) != file(other) ? file(one) < file(other) : block(one) < block(other);
}

static BSR* first_on_volume(BSR* root, const char* volume) {
    BsrSearch* search = search_of(root);
    BSR* first = nullptr;
    auto consider = [&first](BSR* bsr) {
        if (!bsr->done && (!first || starts_before(bsr, first))) first = bsr;
    };
    if (!search->by_address) {
        for (BSR* bsr = root; bsr; bsr = bsr->next) {
            if (is_wanted_on(root, bsr, volume)) consider(bsr);
        }
        return first;
    }
    move_to(root, volume, is_searched(root, volume) ? search->position : 0);
    for (const BsrSearch::Place& place : search->reached) consider(place.bsr);
    while (search->next_ahead < search->ahead.size() && search->ahead[search->next_ahead].bsr->done) {
        search->next_ahead++;
    }
    if (search->next_ahead < search->ahead.size()) consider(search->ahead[search->next_ahead].bsr);
    return first;
}

BSR* find_next_bsr(BSR* root, DEVICE* dev) {
    if (!root || !root->use_positioning || !root->reposition || !dev->has_cap(CAP_POSITIONBLOCKS)) return nullptr;
    BSR* first = first_on_volume(root, dev->VolHdr.VolName);
    root->next_volume_needed = !first;
    return first;
}

uint64 get_bsr_start_addr(const BSR* bsr, uint32_t* file, uint32_t* block) {
    uint64 address = 0;
    if (bsr && bsr->voladdr) {
        address = UINT64_MAX;
        for (const BSR_VOLADDR* item = bsr->voladdr; item; item = item->next) address = std::min(address, item->saddr);
    } else if (bsr && bsr->volfile && bsr->volblock) {
        address = uint64{bsr->volfile->sfile} << 32 | bsr->volblock->sblock;
    }
    if (file && block) {
        *file = static_cast<uint32_t>(address >> 32);
        *block = static_cast<uint32_t>(address);
    }
    return address;
}

uint64 get_bsr_end_addr(const BSR* root, const char* volume) {
    uint64 end = 0;
    for (const BSR* bsr = root; bsr; bsr = bsr->next) {
        if (bsr->count == 0 || !is_wanted_on(root, bsr, volume)) continue;
        for (const BSR_VOLADDR* item = bsr->voladdr; item; item = item->next) end = std::max(end, item->eaddr);
    }
    return end;
}

uint64 get_bsr_limit(const BSR* root, const char* volume) {
    uint64 limit = 0;
    for (const BSR* bsr = root; bsr; bsr = bsr->next) {
        if (!is_wanted_on(root, bsr, volume)) continue;
        if (!bsr->voladdr) return UINT64_MAX;
        for (const BSR_VOLADDR* item = bsr->voladdr; item; item = item->next) limit = std::max(limit, item->eaddr);
    }
    return limit == 0 ? UINT64_MAX : limit;
}

// A file that goes on in the next stretch of its session stands in both entries.
uint32_t count_wanted_files(const BSR* root) {
    uint32_t files = 0;
    int32_t last = 0; // index of the entry before
    const BSR* previous = nullptr;
    for (const BSR* bsr = root; bsr; previous = bsr, bsr = bsr->next) {
        if (bsr->count == 0 || !bsr->FileIndex || !bsr->sessid || !bsr->sesstime || bsr->fileregex) return 0;
        const bool goes_on = previous && previous->sessid->sessid == bsr->sessid->sessid &&
                             previous->sesstime->sesstime == bsr->sesstime->sesstime && bsr->FileIndex->findex == last;
        files += bsr->count - goes_on;
        for (const BSR_FINDEX* range = bsr->FileIndex; range; range = range->next) last = range->findex2;
    }
    return files;
}

// --- Blocks ---------------------------------------------------------------------------------------------------------

bool match_bsr_block(const BSR* root, const DEV_BLOCK* block) {
    if (!root || !root->use_fast_rejection || block->BlockVer < 2) return true;
    for (const BSR* bsr = root; bsr; bsr = bsr->next) {
        bool is_time =
            match_any(bsr->sesstime, [&](const BSR_SESSTIME& item) { return item.sesstime == block->VolSessionTime; });
        if (is_time && match_sessid(bsr, block->VolSessionId)) return true;
    }
    return false;
}
