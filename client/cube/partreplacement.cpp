#include "client/cube/partreplacement.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <iterator>
#include <optional>
#include <sstream>
#include <string_view>
#include <utility>

#include "dataserver/util/value.h"
#include "platform/paths/paths.h"

namespace cube {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view AnySix = "XXXXXX";  // as mkdtemp takes it
constexpr char BetweenMembers = '|';           // in a part's list of them; their names have '_' in its place

int lock(const std::string& folder) {
    const int descriptor = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0 || ::flock(descriptor, LOCK_EX | LOCK_NB) == 0) return descriptor;
    ::close(descriptor);
    return -1;
}

// What killed programs left: nobody has locked it any more.
void removeRemains(const fs::path& parent, const std::string& start) {
    std::error_code ignored;
    for (const auto& entry : fs::directory_iterator(parent, ignored)) {
        const std::string name = entry.path().filename().string();
        if (!name.starts_with(start) || name.size() != start.size() + AnySix.size()) continue;
        const int left = lock(entry.path());
        if (left < 0) continue;
        fs::remove_all(entry.path(), ignored);
        ::close(left);
    }
}

bool isMadeOfOthers(const Connection& cube) {
    QmdsCubeInfo info{};
    return cube.ask(qmdsGetInfo, &info) && (info.format & qmds::CreateVirtualControl) != 0;
}

// It names the members, too, when a part was taken to a place where nothing was.
fs::path definitionOf(const std::string& part) {
    return fs::path(part).replace_extension(".vcd");
}

bool flush(const std::string& path) {
    const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return false;
    const bool done = ::fsync(file) == 0;
    return ::close(file) == 0 && done;
}

struct Move {
    std::string file, place;
};

// A file names its place inside, and whoever could read the old version may read the new one.
bool prepare(const Move& move, fs::perms rights) {
    std::error_code error;
    fs::permissions(move.file, rights, error);
    const std::string source = "local;" + move.place, name = platform::splitPath(move.place).name;
    return !error && qmdsUpdateHeader(move.file.c_str(), source.c_str(), name.c_str()) == qmds::StatusOk &&
           flush(move.file);
}

bool rename(const Move& move) {
    return std::rename(move.file.c_str(), move.place.c_str()) == 0;
}

// They lie beside the part, whatever folder it names.
std::vector<fs::path> membersOf(QmdsConnection part, const fs::path& folder) {
    constexpr QmdsId memberList = 0x80000001;
    constexpr auto kind = static_cast<std::uint16_t>(qmds::TextKind::Database);
    std::string list(UINT16_MAX, '\0');
    if (qmdsGetText(part, memberList, kind, list.data(), UINT16_MAX) != qmds::StatusOk) return {};
    std::vector<fs::path> members;
    std::istringstream names(list.substr(0, list.find('\0')));
    for (std::string name; std::getline(names, name, BetweenMembers);)
        members.push_back(folder / fs::path(name).filename());
    return members;
}

// Whether a cube that can't be opened may need a member. This begins with the name of the part that it was made for,
// which a copy that asks for a password still has inside; one that is packed or being changed tells nothing.
bool mayNeed(const fs::path& cube, const fs::path& member) {
    constexpr std::size_t maxSource = 4097, maxName = 129;
    std::string source(maxSource, '\0'), name(maxName, '\0');
    if (qmdsGetHeader(cube.c_str(), source.data(), name.data()) != qmds::StatusOk)
        return cube.extension() == member.extension();
    std::ranges::replace(name, BetweenMembers, '_');
    return member.filename().string().starts_with(name.c_str());
}

// The members that a part names; nothing when it can't be opened.
std::optional<std::vector<fs::path>> membersOf(QmdsClient client, const fs::path& part) {
    const QmdsConnection opened = qmdsOpen(client, part.c_str(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    if (opened == 0) return std::nullopt;
    auto members = membersOf(opened, part.parent_path());
    qmdsClose(opened);
    return members;
}

// Copies of the part that somebody made by hand share its members, and so does the part when a copy is replaced.
void leaveWhatOthersNeed(QmdsClient client, const fs::path& target, std::vector<fs::path>& members) {
    std::error_code error;
    for (fs::directory_iterator file(target.parent_path(), error), end; file != end && !error; file.increment(error)) {
        if (members.empty()) return;
        const fs::path& other = file->path();
        if (!file->is_regular_file(error) || other == target || other == definitionOf(target)) continue;
        if (std::ranges::find(members, other) != members.end()) continue;
        const auto needed = membersOf(client, other);
        std::erase_if(members, [&](const fs::path& one) {
            return needed ? std::ranges::find(*needed, one) != needed->end() : mayNeed(other, one);
        });
    }
    if (error) members.clear();  // nobody knows what else is there
}

}  // namespace

PartReplacement::PartReplacement(const Connection& source, std::string target)
    : client_(source.client()), target_(std::move(target)) {
    const fs::path file(target_);
    const std::string start = "." + file.filename().string() + ".replacing-";
    removeRemains(file.parent_path(), start);
    folder_ = file.parent_path() / (start + std::string(AnySix));
    if (::mkdtemp(folder_.data()) != nullptr) lock_ = lock(folder_);
    // Members are called after the part. Those of the old version keep their names until the new one is there.
    const std::string mark = folder_.substr(folder_.size() - AnySix.size());
    const std::string marked = file.stem().string() + "-" + mark + "-" + file.extension().string();
    path_ = fs::path(folder_) / (isMadeOfOthers(source) ? fs::path(marked) : file.filename());
}

PartReplacement::~PartReplacement() {
    std::error_code ignored;
    if (lock_ < 0) return;
    fs::remove_all(folder_, ignored);
    ::close(lock_);
}

PartReplacement::operator bool() const {
    return lock_ >= 0 && ::access(target_.c_str(), W_OK) == 0;
}

std::vector<std::string> PartReplacement::newMembers() const {
    std::vector<std::string> members;
    for (const auto& entry : fs::directory_iterator(folder_))
        if (entry.path() != path_ && entry.path() != definitionOf(path_)) members.push_back(entry.path());
    return members;
}

bool PartReplacement::takePlace(const Connection* replaced) {
    std::error_code error;
    const auto rights = fs::status(target_, error).permissions();
    if (error) return false;
    const fs::path parent = fs::path(target_).parent_path();
    std::vector<fs::path> old = replaced != nullptr ? membersOf(replaced->number(), parent)
                                                    : membersOf(client_, target_).value_or(std::vector<fs::path>());
    std::vector<Move> members;
    for (const std::string& file : newMembers()) members.push_back({file, parent / fs::path(file).filename()});
    const Move part{path_, target_};

    const auto isReady = [rights](const Move& move) { return prepare(move, rights); };
    const bool done = std::ranges::all_of(members, isReady) && isReady(part) && std::ranges::all_of(members, rename) &&
                      platform::flushFolder(parent) && rename(part);
    (void)platform::flushFolder(parent);  // only a power cut could undo it
    std::vector<fs::path> useless;
    if (done && !old.empty()) {
        useless.push_back(definitionOf(target_));
        leaveWhatOthersNeed(client_, target_, old);
        std::ranges::copy(old, std::back_inserter(useless));
    }
    if (!done)
        for (const Move& member : members) useless.emplace_back(member.place);
    for (const fs::path& file : useless) fs::remove(file, error);
    return done;
}

}  // namespace cube
