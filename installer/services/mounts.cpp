// Mounted file systems, which take the place of drives.
#include <libmount/libmount.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <memory>

#include "installer/services/files.h"
#include "installer/services/paths.h"
#include "platform/paths/paths.h"

namespace installer {
namespace {

struct Mount {
    std::string path, type;
    dev_t device = 0;
    bool isTypeOf(std::initializer_list<const char*> types) const {
        return std::ranges::any_of(types, [&](const char* other) { return type == other; });
    }
};

// The last one of a path counts, as it hides those before.
std::vector<Mount> mounts() {
    std::vector<Mount> all;
    const std::unique_ptr<libmnt_table, void (*)(libmnt_table*)> table(mnt_new_table_from_file("/proc/self/mountinfo"),
                                                                       mnt_unref_table);
    const std::unique_ptr<libmnt_iter, void (*)(libmnt_iter*)> each(mnt_new_iter(MNT_ITER_FORWARD), mnt_free_iter);
    libmnt_fs* found = nullptr;
    while (table && each && !mnt_table_next_fs(table.get(), each.get(), &found)) {
        const char *path = mnt_fs_get_target(found), *type = mnt_fs_get_fstype(found);
        if (!path || !type) continue;
        std::erase_if(all, [&](const Mount& other) { return other.path == path; });
        all.push_back({path, type, mnt_fs_get_devno(found)});
    }
    return all;
}

std::string nearestFolder(const std::string& path) {
    std::string folder = paths::stripSlash(paths::full(path).value_or("/"));
    struct stat found;
    while (folder != "/" && (stat(folder.c_str(), &found) || !S_ISDIR(found.st_mode)))
        folder = paths::stripSlash(std::string(paths::folder(folder)));
    std::error_code error;
    const std::string real = std::filesystem::canonical(folder, error).string();
    return error ? folder : real;
}

Mount mountOf(const std::string& path) {
    const std::string folder = paths::ensureSlash(nearestFolder(path));
    Mount nearest{"/", "", 0};
    for (const Mount& mount : mounts())
        if (folder.starts_with(paths::ensureSlash(mount.path)) && mount.path.size() >= nearest.path.size())
            nearest = mount;
    return nearest;
}

// Whether there is room for files of people: not what the system only makes up, or keeps in memory.
bool isReal(const Mount& mount) {
    struct stat found;
    struct statvfs space;
    return !mount.isTypeOf({"squashfs", "tmpfs", "devtmpfs", "ramfs", "efivarfs"}) &&
           !stat(mount.path.c_str(), &found) && S_ISDIR(found.st_mode) && !statvfs(mount.path.c_str(), &space) &&
           space.f_blocks > 0;
}

// The shortest path of each device.
std::vector<Mount> realMounts() {
    std::vector<Mount> real;
    for (const Mount& mount : mounts()) {
        if (!isReal(mount)) continue;
        const auto same = std::ranges::find(real, mount.device, &Mount::device);
        if (same == real.end())
            real.push_back(mount);
        else if (mount.path.size() < same->path.size())
            *same = mount;
    }
    std::ranges::sort(real, {}, &Mount::path);
    return real;
}

bool isRemovable(dev_t device) {
    const std::string folder = "/sys/dev/block/" + std::to_string(major(device)) + ":" + std::to_string(minor(device));
    for (const char* name : {"/removable", "/../removable"})  // of the disk, or of the one that has the partition
        if (const auto content = platform::readFile(folder + name)) return content->starts_with('1');
    return false;
}

// Labels are file names there, in which "\x20" stands for a blank.
std::string withoutEscapes(std::string_view name) {
    std::string label;
    for (; !name.empty(); name.remove_prefix(1)) {
        unsigned char byte = name[0];
        if (name.starts_with("\\x") && name.size() >= 4) {
            std::from_chars(name.data() + 2, name.data() + 4, byte, 16);
            name.remove_prefix(3);
        }
        label += static_cast<char>(byte);
    }
    return label;
}

}  // namespace

std::string Files::mountPoint(const std::string& path) const {
    const Mount mount = mountOf(path);
    for (const Mount& listed : realMounts())
        if (listed.device == mount.device) return listed.path;
    return mount.path;
}

std::vector<std::string> Files::mountPoints() const {
    std::vector<std::string> points;
    for (const Mount& mount : realMounts()) points.push_back(mount.path);
    return points;
}

bool Files::isMountPoint(const std::string& path) const {
    return std::ranges::count(mountPoints(), paths::stripSlash(paths::withSlashes(path))) > 0;
}

MountKind Files::mountKind(const std::string& path) const {
    const Mount mount = mountOf(path);
    if (mount.isTypeOf({"nfs", "nfs4", "cifs", "smb3", "fuse.sshfs"})) return MountKind::Network;
    if (mount.isTypeOf({"iso9660", "udf"})) return MountKind::Disc;
    if (isRemovable(mount.device)) return MountKind::Removable;
    return isReal(mount) ? MountKind::Fixed : MountKind::Other;
}

std::string Files::volumeName(const std::string& path) const {
    const dev_t device = mountOf(path).device;
    std::error_code error;
    for (const auto& label : std::filesystem::directory_iterator("/dev/disk/by-label", error)) {
        struct stat found;
        if (stat(label.path().c_str(), &found) || found.st_rdev != device) continue;
        return withoutEscapes(label.path().filename().string());
    }
    return {};
}

std::optional<std::uint64_t> Files::freeSpace(const std::string& path) const {
    struct statvfs space;
    if (statvfs(nearestFolder(path).c_str(), &space)) return {};
    return std::uint64_t{space.f_bavail} * space.f_frsize;
}

}  // namespace installer
