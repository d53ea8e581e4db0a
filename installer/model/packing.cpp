// Making media, once the files are gathered: archives, and folders for several disks.
#include <filesystem>
#include <fstream>

#include "installer/model/media.h"

namespace installer {

namespace {

namespace fs = std::filesystem;

// The archive gets a folder for each file group, with the files under the names that they are installed with.
class Packing {
  public:
    Packing(Package& package, Component& component)
        : package_(package),
          machine_(package.machine),
          component_(component),
          archive_(archivePath(package, component)) {}

    // Arranges the files in a temporary tree and packs that. The entries are marked with
    // sizeByTable only once the archive is complete.
    bool pack() {
        const std::string folder = machine_.files.pathPart(archive_);
        if (!machine_.files.makeFolder(folder) || !clear()) return false;
        // Lies beside the archive, below the media root, so that hard links to files of the same
        // file system are possible.
        const Result<std::string> tree = machine_.files.createTemporaryFolder(folder, "MIR_");
        if (!tree) return false;
        tree_ = machine_.files.ensureTrailingSlash(*tree);
        const bool packed = arrange() && machine_.archives.createFromPath(archive_, ".", tree_);
        // Deleted whether packing worked or not. Where the tree has hard links, only these names
        // go; the sources keep their contents.
        machine_.files.deleteFolder(tree_, true, true);
        if (packed)
            for (FileGroup& group : component_.fileGroups)
                for (FileEntry& entry : group.entries) entry.sizeByTable = true;
        return packed;
    }

  private:
    // True when there is no old archive or it could be deleted. Replacing one is logged as a
    // warning, failing to as an error.
    bool clear() {
        if (!machine_.files.fileExists(archive_)) return true;
        const bool cleared = machine_.files.deleteFile(archive_).has_value();
        machine_.log.toLogs(
            cleared ? Entry::Warning : Entry::Error,
            machine_.texts.format(cleared ? "IDS_WARN_COMPRESS_OVERWRITE" : "IDS_ERR_COMPRESS_FILEEXISTS", {archive_}));
        return cleared;
    }

    // Links are enough where the file system has them.
    bool arrange() {
        for (const FileGroup& group : component_.fileGroups)
            for (const FileEntry& entry : group.entries) {
                const std::string source =
                    mediaFolderOf(package_, component_, group) + machine_.macros.expandPath(entry.name);
                const std::string target = tree_ + archivedName(machine_, group, entry);
                std::error_code error;
                fs::create_directories(fs::path(target).parent_path(), error);
                // This sets the error anew, so its result alone decides whether to copy. A folder
                // that couldn't be made shows up here as well.
                fs::create_hard_link(source, target, error);
                if (error && !machine_.files.copy(source, target)) return false;
            }
        return true;
    }

    Package& package_;
    Machine& machine_;
    Component& component_;
    std::string archive_, tree_;
};

// Lays the components out over disks of one size, each behind what it has below it.
class DiskLayout {
  public:
    DiskLayout(Package& package, std::int64_t capacity)
        : package_(package), machine_(package.machine), capacity_(capacity) {
        // Beside the media root, not in it: for "/media/set/" the disks go to "/media/MultiCD/".
        root_ =
            machine_.files.ensureTrailingSlash(machine_.files.fullPath("../MultiCD", mediaRoot(package)).value_or(""));
    }

    // Disk 2 with a diskFolder "setup" gives "Disk2/setup/" below the root.
    std::string folder(int disk) const {
        const std::string own = machine_.macros.expandPath(package_.diskFolder);
        return root_ + "Disk" + std::to_string(disk) + "/" + (own.empty() ? "" : own + "/");
    }

    // Disks are filled in the order of the calls, and an earlier one isn't returned to. A
    // component that already has a disk takes no further space.
    bool place(Component& component) {
        if (component.hasDisk) return true;
        component.hasDisk = true;
        // A mediaSize below 1 counts as not given, and the installed size stands in.
        const std::int64_t bytes = component.mediaSize < 1 ? component.size : component.mediaSize;
        // A component isn't split, so one that is larger than an empty disk can't be placed at
        // all.
        if (bytes > capacity_) {
            machine_.log.toLogs(Entry::Error, machine_.texts.format("IDS_ERR_COMPONENT_TOO_LARGE", {component.name}));
            return false;
        }
        // With a capacity of 700 and 500 used, 200 bytes still fit; 201 open the next disk, where
        // counting starts from 0.
        if (used_ + bytes > capacity_) {
            ++disk_;
            used_ = 0;
        }
        used_ += bytes;
        // Has to follow the possible change of disk, since mark() and folder() use the present
        // number.
        mark(component);
        for (FileGroup& group : component.fileGroups) {
            mark(group);
            group.diskFolder = folder(disk_);
        }
        const std::string archive = archivePath(package_, component);
        // An existing archive is copied instead of the single files, for no particular group. A
        // packed component without one is copied file by file.
        if (component.isPacked && machine_.files.fileExists(archive)) return copy(component, nullptr, archive);
        for (const FileGroup& group : component.fileGroups)
            for (const FileEntry& entry : group.entries) {
                // Without a media folder there is no source to copy from, and the entry is passed
                // over.
                const std::string media = mediaFolderOf(package_, component, group);
                if (!media.empty() && !copy(component, &group, media + machine_.macros.expandPath(entry.name)))
                    return false;
            }
        return true;
    }

  private:
    void mark(Common& common) const {
        common.disk = disk_;
        common.diskLabel = "Disk" + std::to_string(disk_);
    }

    bool copy(const Component& component, const FileGroup* group, const std::string& source) const {
        const std::string root = mediaRoot(package_);
        // The path below the root is kept on the disk, so the source has to start with it: with
        // the root "/m/", "/m/bin/tool" becomes "bin/tool" in the disk's folder.
        if (!source.starts_with(root)) {
            machine_.log.toLogs(Entry::Error, machine_.texts.format("IDS_ERR_OUTSIDE_MEDIA", {source}));
            return false;
        }
        const std::string target = folder(disk_) + source.substr(root.size());
        const bool copied =
            machine_.files.makeFolder(machine_.files.pathPart(target)) && machine_.files.copy(source, target);
        // Written for failed copies too. The stream is a temporary, so the file is closed again
        // after each entry.
        std::ofstream(root_ + "multicd.log", std::ios::app)
            << "Component: " << component.name << "\nFilegroup: " << (group ? group->name : "") << "\nDiskID #" << disk_
            << "\nSource File: " << source << "\nDestination File: " << target << "\n\n";
        return copied;
    }

    Package& package_;
    Machine& machine_;
    std::int64_t capacity_, used_ = 0;
    std::string root_;
    int disk_ = 1;
};

}  // namespace

// Stops at the first component that can't be packed; archives made before it stay.
bool Package::compress() {
    for (auto& [name, entry] : components)
        if (entry.component.isPacked && !Packing(*this, entry.component).pack()) return false;
    return true;
}

std::string Package::prepareDisks(std::int64_t capacity) {
    // The layout calculates with sizes, so without them the user gets a message and the answer is
    // "".
    if (!size) {
        const Texts& texts = machine.texts;
        machine.user.ask({texts.text("IDS_INSTALLATION_WIZARD_TITLE"),
                          "Run -setsizes before running -xcd " + std::to_string(capacity) + "\n",
                          {texts.text("IDS_OK")}});
        return {};
    }
    DiskLayout disks(*this, capacity);
    bool succeeded = true;
    // A walk can't be broken off, so after a failure the remaining components are visited but not
    // placed.
    walk(Order::ChildrenFirst, [&](Component& component) { succeeded = succeeded && disks.place(component); });
    if (!succeeded) return {};
    // Set only when each component has found its place.
    isOnDisks = true;
    return disks.folder(1);
}

}  // namespace installer
