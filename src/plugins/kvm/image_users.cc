// Looks through machines and folders for those that use an image.
#include "plugins/kvm/image_users.h"

#include <libvirt/virterror.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <set>

#include "plugins/kvm/domain_xml.h"

// An image has as many names as there are links to it and to its folders.
using FileId = std::pair<dev_t, ino_t>;

static FileId id_of(const std::string& path) {
    struct stat now;
    return stat(path.c_str(), &now) == 0 ? FileId{now.st_dev, now.st_ino} : FileId{};
}

namespace {

class Search {
public:
    Search(virConnect* connection, const std::string& path) : connection_(connection), path_(path), id_(id_of(path)) {}

    void look_at_machine(virDomain* domain) {
        const std::string name = virDomainGetName(domain);
        for (unsigned flags : {0U, unsigned{VIR_DOMAIN_XML_INACTIVE}}) {
            look_at_text(virDomainGetXMLDesc(domain, flags), {name, "", "", false});
        }
        virDomainSnapshot** snapshots = nullptr;
        const int count = virDomainListAllSnapshots(domain, &snapshots, 0);
        for (int i = 0; i < count; i++) {
            const DomainSnapshot snapshot(snapshots[i]);
            look_at_text(virDomainSnapshotGetXMLDesc(snapshot.get(), 0),
                         {name, virDomainSnapshotGetName(snapshot.get()), "", false});
        }
        free(snapshots);
    }

    // After all machines: what a file of theirs stands on is theirs, and only they know which ones are raw.
    void look_at_folder() {
        std::error_code error, none;
        const auto folder = std::filesystem::path(path_).parent_path();
        std::filesystem::directory_iterator entry(folder, error);
        for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
            const std::string file = entry->path();
            if (!entry->is_regular_file(none) || is_overlay(file) || of_machines_.contains(id_of(file))) continue;
            look_at_image({file, "qcow2"}, {"", "", file, true});
        }
        if (error && error != std::errc::no_such_file_or_directory) {
            found.push_back({"", "", "a file in " + folder.string() + ", maybe: " + error.message(), true});
        }
    }

    std::vector<ImageUse> found;

private:
    void look_at_text(char* text, ImageUse use) {
        DomainXml description;
        const bool is_read = text && description.read(text);
        free(text);
        if (!is_read) {
            const int error = virGetLastErrorCode(); // it may have gone since the machines were listed
            use.is_above = true;
            if (error != VIR_ERR_NO_DOMAIN && error != VIR_ERR_NO_DOMAIN_SNAPSHOT) found.push_back(use);
            return;
        }
        for (const Disk& disk : description.disks()) {
            use.image = disk.type == "volume" ? path_in_pool(disk) : disk.type == "file" ? disk.source : "";
            if (!use.image.empty()) look_at_image({use.image, disk.format}, use);
        }
    }

    // Many machines may have their disks in one pool: it is asked once. It need not be on. Empty: it has no folder.
    std::string path_in_pool(const Disk& disk) {
        const auto [pool, is_new] = folders_.try_emplace(disk.pool);
        if (is_new) {
            const StoragePool found(virStoragePoolLookupByName(connection_, disk.pool.c_str()));
            char* text = found ? virStoragePoolGetXMLDesc(found.get(), 0) : nullptr;
            if (DomainXml description; text && description.read(text))
                description.getXmlNodeValue("/pool/target/path", pool->second);
            free(text);
        }
        return pool->second.empty() ? "" : pool->second + "/" + disk.source;
    }

    void look_at_image(const Image& top, ImageUse use) {
        Chain chain, lower;
        read_chain(top, chain); // as far as it is there
        // An overlay that is attached as raw still needs those below it. But a guest may have written which ones these are: they may
        // be another one's.
        const size_t certain = chain.size();
        if (is_misread(chain.back())) {
            read_chain(overlay_at(chain.back().path), lower);
            chain.insert(chain.end(), lower.begin() + 1, lower.end());
        }
        for (size_t i = 0; i < chain.size(); i++) {
            const Image& image = chain[i];
            const FileId id = id_of(image.path);
            if (!use.machine.empty() && i < certain) of_machines_.insert(id);
            if (image.path != path_ && (id != id_ || id == FileId{})) continue;
            use.is_above = image.path != top.path;
            if (use.is_above || !use.machine.empty()) found.push_back(use);
        }
    }

    virConnect* const connection_;
    const std::string path_;
    const FileId id_;
    std::map<std::string, std::string> folders_; // by pool
    std::set<FileId> of_machines_;
};

} // namespace

std::string ImageUse::text() const {
    if (machine.empty()) return image;
    return (snapshot.empty() ? "" : "snapshot " + snapshot + " of ") + "machine " + machine;
}

std::vector<ImageUse> uses_of_image(virConnect* connection, const std::string& path) {
    Search search(connection, path);
    virDomain** domains = nullptr;
    const int count = virConnectListAllDomains(connection, &domains, 0);
    if (count < 0) return {{"", "", "a machine, maybe: " + libvirt_error(), true}};
    for (int i = 0; i < count; i++) search.look_at_machine(Domain(domains[i]).get());
    free(domains);
    search.look_at_folder();
    return search.found;
}

std::string other_user(virConnect* connection, const std::string& path, const std::string& machine, Change change) {
    const std::vector<ImageUse> uses = uses_of_image(connection, path);
    const auto minds = std::find_if(uses.begin(), uses.end(), [&](const ImageUse& use) {
        if (use.machine == machine) return change == Change::REMOVE && !use.snapshot.empty();
        if (change == Change::START) return use.image.empty() || (!use.machine.empty() && !use.is_above);
        return change != Change::MERGE || use.is_above;
    });
    return minds == uses.end() ? "" : minds->text();
}
