// The volumes that a job is going to read, in the order in which it needs them. While they stand here, the daemon's
// read list keeps every other job from appending to them.
//
// Who gets the records takes one file after the other. Backups that ran at the same time lie between each other, though,
// on one volume or over several, so each of them is read in a walk over the volumes of its own. Backups that follow each
// other share one.
#include <algorithm>
#include <cstring>
#include <map>
#include <string_view>
#include <utility>
#include <vector>

#include "lib/core/system.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/storage.h"
#include "storage/volume/restore/bootstrap.h"

VOL_LIST* new_restore_volume() {
    return static_cast<VOL_LIST*>(bcalloc(1, sizeof(VOL_LIST)));
}

bool add_restore_volume(SD_JCR* jcr, VOL_LIST* volume) {
    add_read_volume(jcr, volume->VolumeName);
    VOL_LIST** place = &jcr->VolList;
    for (; *place; place = &(*place)->next) {
        if ((*place)->walk != volume->walk || strcmp((*place)->VolumeName, volume->VolumeName) != 0) continue;
        (*place)->start_file = std::min((*place)->start_file, volume->start_file);
        return false;
    }
    volume->next = nullptr;
    *place = volume;
    return true;
}

// --- Walks ----------------------------------------------------------------------------------------------------------

namespace {

using Session = std::vector<BSR*>; // its stretches, in their order

class Walk {
public:
    // Whether the session can be read in this walk, behind all that it reads of the same volumes. `keep_order`: behind
    // everything else too.
    bool takes(const Session& session, bool keep_order) const {
        const Place* first = find(session.front());
        const bool is_last = !first || first == &places_.back();
        const bool is_behind = !first || (!first->goes_on && first->end < session.front()->voladdr->saddr);
        if (!is_behind || (!is_last && (keep_order || volume_of(session.front()) != volume_of(session.back())))) {
            return false;
        }
        return std::all_of(session.begin(), session.end(), [&](const BSR* stretch) {
            return volume_of(stretch) == volume_of(session.front()) || !find(stretch);
        });
    }

    void add(const Session& session) {
        for (const BSR* stretch : session) {
            auto* place = const_cast<Place*>(find(stretch));
            if (!place) place = &places_.emplace_back(Place{volume_of(stretch), 0, false});
            place->end = std::max(place->end, stretch->voladdr->eaddr);
            place->goes_on = volume_of(stretch) != volume_of(session.back());
        }
    }

private:
    struct Place {
        std::string_view volume;
        uint64 end;
        bool goes_on; // the session that was read last goes on on the next volume
    };

    static std::string_view volume_of(const BSR* stretch) { return stretch->volume->VolumeName; }
    const Place* find(const BSR* stretch) const {
        auto place = std::find_if(places_.begin(), places_.end(),
                                  [&](const Place& other) { return other.volume == volume_of(stretch); });
        return place == places_.end() ? nullptr : &*place;
    }

    std::vector<Place> places_;
};

bool is_one_stretch(const BSR* bsr) {
    return bsr->volume && !bsr->volume->next && bsr->voladdr && !bsr->voladdr->next && bsr->sesstime &&
           !bsr->sesstime->next && bsr->sessid && !bsr->sessid->next && bsr->sessid->sessid == bsr->sessid->sessid2;
}

// All files of the backup are wanted: one range of indexes, which goes on from stretch to stretch.
bool is_whole_backup(const Session& session) {
    int32_t last = 0;
    for (const BSR* stretch : session) {
        const BSR_FINDEX* range = stretch->FileIndex;
        if (!range || range->next || (range->findex != last && range->findex != last + 1)) return false;
        last = range->findex2;
    }
    return true;
}

// Sets the walk of each entry. Bootstraps that don't say what lies where are read in one.
//
// Tapes are changed as seldom as possible. But where the catalog has no file records any more, whole backups are
// restored, with the same files in several of them: there, as always on disks, what was saved later comes later.
void plan_walks(BSR* root, bool is_tape) {
    std::vector<Session> sessions;
    std::map<std::pair<uint32_t, uint32_t>, size_t> numbers;
    for (BSR* bsr = root; bsr; bsr = bsr->next) {
        if (!is_one_stretch(bsr)) return;
        auto [number, is_new] = numbers.try_emplace({bsr->sesstime->sesstime, bsr->sessid->sessid}, sessions.size());
        if (is_new) sessions.emplace_back();
        sessions[number->second].push_back(bsr);
    }
    const bool keep_order = !is_tape || std::count_if(sessions.begin(), sessions.end(), is_whole_backup) > 1;
    std::vector<Walk> walks(1);
    for (const Session& session : sessions) {
        auto walk = keep_order ? walks.end() - 1 : walks.begin();
        while (walk != walks.end() && !walk->takes(session, keep_order)) ++walk;
        if (walk == walks.end()) walk = walks.insert(walk, Walk());
        walk->add(session);
        for (BSR* stretch : session) stretch->walk = static_cast<uint32_t>(walk - walks.begin());
    }
}

std::vector<const BSR*> in_order_of_reading(const BSR* root) {
    std::vector<const BSR*> entries;
    for (const BSR* bsr = root; bsr; bsr = bsr->next) entries.push_back(bsr);
    std::stable_sort(entries.begin(), entries.end(),
                     [](const BSR* one, const BSR* other) { return one->walk < other->walk; });
    return entries;
}

} // namespace

// --- The list -------------------------------------------------------------------------------------------------------

static void add_and_count(SD_JCR* jcr, VOL_LIST* volume) {
    if (add_restore_volume(jcr, volume)) {
        jcr->NumReadVolumes++;
    } else {
        bfree(volume);
    }
}

static void add_volumes_of(SD_JCR* jcr, const BSR* bsr) {
    uint32_t start_file = UINT32_MAX;
    for (const BSR_VOLFILE* file = bsr->volfile; file; file = file->next) {
        start_file = std::min(start_file, file->sfile);
    }
    for (const BSR_VOLUME* wanted = bsr->volume; wanted; wanted = wanted->next) {
        VOL_LIST* volume = new_restore_volume();
        bstrncpy(volume->VolumeName, wanted->VolumeName);
        bstrncpy(volume->MediaType, wanted->MediaType);
        bstrncpy(volume->Device, wanted->Device);
        volume->Slot = wanted->Slot;
        volume->start_file = start_file;
        volume->walk = bsr->walk;
        start_file = 0; // the data goes on at the beginning of the next volume
        add_and_count(jcr, volume);
    }
}

// Without a bootstrap the job names its volumes itself: "first|second|third".
static void add_volumes_of(SD_JCR* jcr, DCR* dcr) {
    char* rest = dcr->VolumeName;
    while (rest && *rest) {
        char* name = strsep(&rest, "|");
        VOL_LIST* volume = new_restore_volume();
        bstrncpy(volume->VolumeName, name);
        bstrncpy(volume->MediaType, dcr->media_type);
        add_and_count(jcr, volume);
    }
}

void create_restore_volume_list(SD_JCR* jcr) {
    jcr->NumReadVolumes = 0;
    jcr->CurReadVolume = 0;
    if (!jcr->bsr) {
        if (DCR* dcr = jcr->read_dcr ? jcr->read_dcr : jcr->dcr) add_volumes_of(jcr, dcr);
    } else if (jcr->bsr->volume && jcr->bsr->volume->VolumeName[0]) {
        plan_walks(jcr->bsr, jcr->read_dcr && jcr->read_dcr->dev && jcr->read_dcr->dev->is_tape());
        for (const BSR* bsr : in_order_of_reading(jcr->bsr)) add_volumes_of(jcr, bsr);
    }
}

void free_restore_volume_list(SD_JCR* jcr) {
    while (VOL_LIST* volume = jcr->VolList) {
        jcr->VolList = volume->next;
        remove_read_volume(jcr, volume->VolumeName);
        bfree(volume);
    }
}
