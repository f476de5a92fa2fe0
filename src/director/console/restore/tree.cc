// The tree of a restore: how the catalog's rows become nodes, and how marks spread and become bootstrap records.
#include <sys/stat.h>

#include <algorithm>
#include <set>

#include "director/console/console.h"
#include "director/console/restore/tree.h"
#include "findlib/attribs.h"
#include "lib/text/numbers.h"

// --- Filling --------------------------------------------------------------------------------------------------------

bool is_object(const TREE_ROOT* root, const TREE_NODE* node) {
    return node->soft_link && !S_ISLNK(tree_kind_of(root, node).mode);
}

namespace {

uint64 link_key(uint32_t JobId, int32_t file_index) {
    return static_cast<uint64>(JobId) << 32 | static_cast<uint32_t>(file_index);
}

// A file with several names, found by the number under which it was saved.
struct LinkedFile : HL_ENTRY {
    int32_t data; // file index of the record with its data; `node` is the one that this record made, or null
};

const LinkedFile* linked_file(const TREE_ROOT* root, uint32_t JobId, int32_t file_index) {
    return static_cast<LinkedFile*>(const_cast<TREE_ROOT*>(root)->hardlinks.lookup(link_key(JobId, file_index)));
}

void note_link(TREE_ROOT* root, TREE_NODE* node, int32_t data) {
    const LinkedFile* first = data == node->FileIndex ? nullptr : linked_file(root, node->JobId, data);
    auto* entry = static_cast<LinkedFile*>(root->hardlinks.hash_malloc(sizeof(LinkedFile)));
    entry->key = link_key(node->JobId, node->FileIndex);
    entry->node = data == node->FileIndex ? node : first ? first->node : nullptr;
    entry->data = data;
    root->hardlinks.insert(entry->key, entry);
}

// The file index of the record with the file's data.
int32_t data_index(const TREE_ROOT* root, const TREE_NODE* file) {
    const LinkedFile* entry = linked_file(root, file->JobId, file->FileIndex);
    return entry ? entry->data : file->FileIndex;
}

// The node with the link's data. Null: the name under which they were saved isn't in the tree, or belongs to a later file.
TREE_NODE* data_of(const TREE_ROOT* root, const TREE_NODE* link) {
    const LinkedFile* entry = linked_file(root, link->JobId, link->FileIndex);
    if (!entry || !entry->node) return nullptr;
    TREE_NODE* data = entry->node;
    return data->type == TREE_TYPE_FILE && data->JobId == link->JobId && data->FileIndex == entry->data ? data
                                                                                                        : nullptr;
}

// How many jobs came before this one.
size_t job_number(const TREE_CTX* tree, uint32_t JobId) {
    return static_cast<size_t>(std::find(tree->jobs.begin(), tree->jobs.end(), JobId) - tree->jobs.begin());
}

// A folder may be replaced while a job reads it, before it has a record. So a file, but no link, may stand above others
// without a record that tells of the change. True for the node of such a file.
bool needs_look(const TREE_CTX* tree, const TREE_NODE* node) {
    return node && node->type == TREE_TYPE_FILE && !node->soft_link && !node->child.empty() &&
           (tree->files_above_others.empty() || tree->files_above_others.back() != node);
}

// Takes out what lies below the node and was saved before `place`: a number of a job, and a file index in it. True: the
// node has nothing left.
using Place = std::pair<size_t, int32_t>;
bool drop_older(TREE_CTX* tree, TREE_NODE* node, const Place& place) {
    std::vector<TREE_NODE*> gone;
    for (void* item = node->child.first(); item; item = node->child.next(item)) {
        auto* child = static_cast<TREE_NODE*>(item);
        if (drop_older(tree, child, place) &&
            (!is_entry(child) || Place(job_number(tree, child->JobId), child->FileIndex) < place)) {
            gone.push_back(child);
        }
    }
    for (TREE_NODE* child : gone) {
        tree_remove_node(tree->root, child);
        child->type = 0;
        child->extract = child->extract_dir = false;
    }
    return node->child.empty();
}

// Puts a difference behind the parts that the node has. False: the row is of no use.
bool continue_chain(TREE_CTX* tree, TREE_NODE* node, const char* name, int32_t delta_seq) {
    if (delta_seq == node->delta_seq + 1) {
        tree_add_delta_part(tree->root, node, node->JobId, node->FileIndex);
        return true;
    }
    if (node->delta_seq != -1) {
        tree->ua->warning_msg("Something is wrong with the Delta sequence of %s, skiping new parts. Current sequence "
                              "is %d\n",
                              name, node->delta_seq);
    } else if (node->inserted) {
        tree_remove_node(tree->root, node); // its beginning isn't there
    }
    return false;
}

// Within one job the last record of a name counts, but not one that only links to what the name has already.
bool takes_row(const TREE_CTX* tree, const TREE_NODE* node, uint32_t JobId, int32_t file_index, int32_t link) {
    if (node->inserted || node->JobId != JobId) return true;
    if (link != 0 && link == data_index(tree->root, node)) return file_index <= node->FileIndex;
    return file_index >= node->FileIndex;
}

} // namespace

int insert_tree_handler(void* context, int, char** row) {
    auto* tree = static_cast<TREE_CTX*>(context);
    const std::string_view path = row[0];
    const char* name = row[1];
    const bool is_object = path.starts_with("/@OBJSTORE/");
    auto file_index = static_cast<int32_t>(str_to_int64(row[2]));
    auto JobId = static_cast<uint32_t>(str_to_uint64(row[3]));
    auto delta_seq = static_cast<int32_t>(str_to_int64(row[5]));
    uint8_t type = *name || is_object ? TREE_TYPE_FILE : path.starts_with('/') ? TREE_TYPE_DIR : TREE_TYPE_TOPDIR;
    struct stat status;
    int32_t link = 0;
    decode_stat(row[4], &status, sizeof(status), &link);

    // "a/" isn't the same object as "a", and has no name below it.
    TREE_NODE* above = is_object && !*name ? make_tree_path(path.substr(0, path.size() - 1), tree->root) : nullptr;
    TREE_NODE* node = insert_tree_node(above ? "" : path, name, type, tree->root, above);
    if (delta_seq > 0 && !continue_chain(tree, node, name, delta_seq)) return 0;
    if (node->inserted) tree->files_inserted++;
    if (!takes_row(tree, node, JobId, file_index, link)) return 0;
    // Both are there: a file set may name a link and the folder behind it.
    if (node->JobId == JobId && node->type == TREE_TYPE_DIR && S_ISLNK(status.st_mode)) return 0;
    if (tree->jobs.empty() || tree->jobs.back() != JobId) tree->jobs.push_back(JobId);
    const bool was_folder = node->type == TREE_TYPE_DIR || node->type == TREE_TYPE_TOPDIR;
    if (node->JobId != JobId && was_folder && type == TREE_TYPE_FILE) tree->files_above_others.push_back(node);
    if (delta_seq == 0) node->delta_list = nullptr;
    node->JobId = JobId;
    node->FileIndex = file_index;
    node->type = type;
    node->delta_seq = delta_seq;
    node->hard_link = link != 0;
    node->soft_link = S_ISLNK(status.st_mode) || is_object; // others may lie below it
    node->size = status.st_size;
    node->time = std::max(status.st_mtime, status.st_ctime);
    tree_set_kind(tree->root, node,
                  {status.st_mode, static_cast<uint32_t>(status.st_nlink), status.st_uid, status.st_gid});
    for (TREE_NODE* file : {node, node->parent}) {
        if (needs_look(tree, file)) tree->files_above_others.push_back(file);
    }
    if (tree->mark_all) {
        node->extract = true;
        node->extract_dir = type != TREE_TYPE_FILE;
    }
    if (link != 0 || (type == TREE_TYPE_FILE && status.st_nlink > 1)) {
        note_link(tree->root, node, link == 0 ? file_index : link);
    }
    return 0;
}

void settle_kinds(TREE_CTX* tree) {
    for (TREE_NODE* node : tree->files_above_others) {
        if (node->type != TREE_TYPE_FILE) continue;
        // A job may be told to save the link and, by their full names, some of what lies behind it.
        drop_older(tree, node, {job_number(tree, node->JobId), node->soft_link ? 0 : node->FileIndex});
        if (node->soft_link || node->child.empty()) continue;
        node->type = TREE_TYPE_PATHDIR;
        node->extract = node->extract_dir = node->hard_link = false;
    }
    tree->files_above_others.clear();
}

// --- Marking --------------------------------------------------------------------------------------------------------

namespace {

void mark_data(TREE_CTX* tree, const TREE_NODE* link) {
    TREE_NODE* data = data_of(tree->root, link);
    if (!data) return;
    auto links = tree->came_along.find(data);
    if (!data->extract && links == tree->came_along.end()) links = tree->came_along.try_emplace(data).first;
    if (links != tree->came_along.end()) links->second.insert(link);
    data->extract = true;
}

// Takes the mark back that came with the link, when no other one needs it.
void unmark_data(TREE_CTX* tree, const TREE_NODE* link) {
    TREE_NODE* data = data_of(tree->root, link);
    auto links = tree->came_along.find(data);
    if (links == tree->came_along.end() || links->second.erase(link) == 0 || !links->second.empty()) return;
    tree->came_along.erase(links);
    data->extract = data->extract_dir = false;
}

std::string path_of(const TREE_NODE* node) {
    constexpr size_t longest = 65535 + 256; // in the catalog
    std::string path(longest, 0);
    tree_getpath(node, path.data(), static_cast<int>(path.size()));
    return path.c_str();
}

} // namespace

int set_extract(TREE_CTX* tree, TREE_NODE* node, bool extract) {
    bool is_folder = node->type == TREE_TYPE_DIR || node->type == TREE_TYPE_TOPDIR;
    node->extract = extract;
    if (!tree->came_along.empty()) tree->came_along.erase(node);
    if (is_folder) node->extract_dir = extract;
    int count = is_entry(node) ? 1 : 0;

    bool is_file = node->type == TREE_TYPE_FILE;
    if (is_file && node->hard_link) extract ? mark_data(tree, node) : unmark_data(tree, node);
    if (!is_file || (node->soft_link && !node->child.empty())) {
        for (void* item = node->child.first(); item; item = node->child.next(item)) {
            count += set_extract(tree, static_cast<TREE_NODE*>(item), extract);
        }
    }
    if (extract) {
        for (TREE_NODE* above = node->parent; above && !above->extract_dir; above = above->parent) {
            above->extract_dir = !is_object(tree->root, above);
        }
    }
    return count;
}

uint64 marked_bytes(const TREE_CTX* tree) {
    uint64 bytes = 0;
    std::set<std::pair<uint32_t, int32_t>> shared;
    for (const TREE_NODE* node = tree->root->first; node; node = node->next) {
        const tree_kind& kind = tree_kind_of(tree->root, node);
        if (!node->extract || !is_entry(node) || !S_ISREG(kind.mode) || node->size <= 0) continue;
        if (kind.links > 1 && !shared.insert({node->JobId, data_index(tree->root, node)}).second) continue;
        bytes += static_cast<uint64>(node->size);
    }
    return bytes;
}

// --- Into the bootstrap records -------------------------------------------------------------------------------------

uint32_t add_marked_files(TREE_CTX* tree, RBSR* bsr, std::vector<SavedFile>& unasked) {
    // A link whose data was unmarked later still needs it.
    for (const TREE_NODE* node = tree->root->first; node; node = node->next) {
        if (node->extract && node->hard_link) mark_data(tree, node);
    }
    std::vector<SavedFile> chosen;
    uint32_t files = 0;
    for (const TREE_NODE* node = tree->root->first; node; node = node->next) {
        if (!is_marked(node) || !is_entry(node)) continue;
        for (const delta_part* part = node->delta_list; part; part = part->next) {
            chosen.push_back({part->JobId, part->FileIndex});
        }
        if (node->hard_link && !data_of(tree->root, node)) {
            const int32_t data = data_index(tree->root, node);
            add_linked_data(bsr, node->JobId, data, path_of(node));
            unasked.push_back({node->JobId, data});
        }
        if (auto links = tree->came_along.find(node); links != tree->came_along.end()) {
            add_linked_data(bsr, node->JobId, node->FileIndex, path_of(*links->second.begin()));
            unasked.push_back({node->JobId, node->FileIndex});
        }
        chosen.push_back({node->JobId, node->FileIndex});
        if (node->extract) files++;
    }
    add_chosen(bsr, std::move(chosen));
    return files;
}
