// Parts of cubes that follow their original.
//
// A cube made by Cube::extract knows where it came from and has the stamp of its original. When that one has a newer
// stamp, the same part is taken again and replaces the file in one step: whoever opens the file meanwhile, or after a
// kill, finds the old part or the new one.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "client/cube/contexts.h"
#include "client/cube/opening.h"
#include "client/support/texts/texts.h"
#include "platform/paths/paths.h"

namespace cube {

namespace {

using support::TextId;

std::string textOfCube(const Opened& opened, qmds::TextKind kind) {
    constexpr QmdsId cubeItself = 1;
    constexpr std::uint16_t longest = 4096;
    std::string text(longest, '\0');
    const bool has =
        opened.connection->ask(qmdsGetText, cubeItself, static_cast<std::uint16_t>(kind), text.data(), longest);
    return has ? text.substr(0, text.find('\0')) : std::string();
}

std::string said(TextId id) {
    return std::string(support::text(id));
}

// A folder beside a file, for what shall take its place. It goes with all that is in it.
class FolderBeside {
  public:
    explicit FolderBeside(const std::string& file)
        : path_(platform::joinPath(platform::splitPath(file).folder, ".refresh.XXXXXX")) {
        if (::mkdtemp(path_.data()) == nullptr) path_.clear();
    }
    ~FolderBeside() {
        std::error_code ignored;
        if (!path_.empty()) std::filesystem::remove_all(path_, ignored);
    }
    FolderBeside(const FolderBeside&) = delete;
    FolderBeside& operator=(const FolderBeside&) = delete;

    const std::string& path() const { return path_; }  // empty: it couldn't be made

  private:
    std::string path_;
};

bool flush(const std::string& path) {
    const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return false;
    const bool done = ::fsync(file) == 0;
    return ::close(file) == 0 && done;
}

class Refresh {
  public:
    Refresh(const DataServer& server, Opened& part, const Opened& original, CubeHost& host)
        : server_(server), part_(part), original_(original), host_(host) {}

    // The part as it is to be used.
    Opened run() {
        if (!findCategories()) return std::move(part_);
        std::error_code error;
        const std::string path = std::filesystem::canonical(part_.source.path(), error).string();  // behind links
        const FolderBeside folder(path);
        const std::string next = platform::joinPath(folder.path(), std::filesystem::path(path).filename().string());
        if (folder.path().empty() || ::access(path.c_str(), W_OK) != 0) return asBefore(TextId::SubcubeInUse);
        if (!extractTo(next) || !takeName(next, path)) return asBefore(TextId::RefreshFailed);
        if (!flush(next) || std::rename(next.c_str(), path.c_str()) != 0) return asBefore(TextId::SubcubeInUse);
        flush(platform::splitPath(path).folder);
        auto opened = connect(server_, part_.source, host_);
        return opened ? std::move(*opened) : asBefore(TextId::RefreshFailed);
    }

  private:
    Opened asBefore(TextId reason) {
        host_.tell(said(reason));
        return std::move(part_);
    }

    // The tops of the part's dimensions, as the original knows them. No: the part stays as it is.
    bool findCategories() {
        std::vector<QmdsId> tops, measures;
        for (const QmdsDimension& each : part_.dimensions)
            ((each.flags & qmds::FlagMeasure) != 0 ? measures : tops).push_back(each.rootCategory);
        tops.push_back(part_.measures.size() < 2 || measures.empty() ? part_.measures.front().id : measures.front());
        try {
            categories_ = decodeContext(*original_.connection, encodeContext(*part_.connection, tops));
        } catch (const CubeError&) {
            host_.tell(said(TextId::RefreshFailed));
            return false;
        }
        const bool lacksDimensions = part_.dimensions.size() < original_.dimensions.size();
        const bool hasChanged = lacksDimensions || std::ranges::find(categories_, QmdsId{0}) != categories_.end();
        return !hasChanged || mayApplyChanges();
    }

    // The original has other dimensions now, or lacks some of the part's tops.
    bool mayApplyChanges() {
        using Answer = CubeHost::Answer;
        const CubeError changed(Cause::Incompatible, static_cast<std::uint32_t>(TextId::OriginalHasChanged),
                                said(TextId::OriginalHasChanged));
        if (original_.dimensions.size() >= part_.dimensions.size()) {
            if (!host_.tell(support::text(TextId::SubcubeMustBeRecreated, {original_.source.shown()}))) throw changed;
            return false;
        }
        const Answer answer = host_.ask(said(TextId::ApplyChangesToSubcube));
        if (answer == Answer::Nobody) throw changed;
        std::erase(categories_, QmdsId{0});
        return answer == Answer::Yes;
    }

    bool extractTo(const std::string& path) const {
        try {
            extract(*original_.connection, categories_, path, textOfCube(part_, qmds::TextKind::Format));
        } catch (const CubeError&) {
            return false;
        }
        // A part of a cube in several files has several files, too: they can't take their places in one step.
        const auto files = std::filesystem::directory_iterator(platform::splitPath(path).folder);
        return std::distance(begin(files), end(files)) == 1;
    }

    // The new file names itself and its place inside, and may be read by whoever could read the old one.
    bool takeName(const std::string& file, const std::string& path) const {
        std::error_code error;
        std::filesystem::permissions(file, std::filesystem::status(path, error).permissions(), error);
        return !error && qmdsUpdateHeader(file.c_str(), ("local;" + path).c_str(),
                                          textOfCube(part_, qmds::TextKind::Label).c_str()) == qmds::StatusOk;
    }

    const DataServer& server_;
    Opened& part_;
    const Opened& original_;
    CubeHost& host_;
    std::vector<QmdsId> categories_;
};

}  // namespace

Opened refreshed(const DataServer& server, Opened part, CubeHost& host) {
    if (part.source.isRemote()) return part;
    const Source origin(textOfCube(part, qmds::TextKind::Format));
    if (origin.empty() || textOfCube(part, qmds::TextKind::Calculation).empty()) return part;
    const auto original = connect(server, origin, host, Packed::StaysSo, textOfCube(part, qmds::TextKind::ByteCode));
    if (!original) {
        if (host.tell(said(TextId::OriginalNotRead))) return part;
        throw CubeError(Cause::NotOpened, static_cast<std::uint32_t>(TextId::OriginalMissing),
                        said(TextId::OriginalMissing));
    }
    if (original->status.creationStamp <= part.status.creationStamp ||
        host.ask(said(TextId::RefreshSubcube)) == CubeHost::Answer::No)
        return part;
    return Refresh(server, part, *original, host).run();
}

}  // namespace cube
