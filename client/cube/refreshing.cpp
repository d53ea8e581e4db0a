// Parts of cubes that follow their original.
//
// A cube made by Cube::extract knows where it came from and has the stamp of its original. When that one has a newer
// stamp, the same part is taken again in place of the old one.
#include <algorithm>

#include "client/cube/contexts.h"
#include "client/cube/extraction.h"
#include "client/cube/opening.h"
#include "client/support/texts/texts.h"
#include "dataserver/messages/messages.h"

namespace cube {

namespace {

using support::TextId;

// Reads a text of the cube as a whole. The buffer comes back cut at its first zero; without one,
// find() gives npos and substr() keeps it all. A failed query gives an empty text, which the
// callers treat like a missing one.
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

// Takes the part again from its original. The arguments are kept by reference, so part, original
// and host must outlive run(). Since run() moves the part out on its way back, an object serves
// for one run.
class Refresh {
  public:
    Refresh(const DataServer& server, Opened& part, const Opened& original, CubeHost& host)
        : server_(server), part_(part), original_(original), host_(host) {}

    // The part as it is to be used.
    Opened run() {
        if (!findCategories()) return std::move(part_);
        try {
            extract(*original_.connection, categories_, part_.source.path(), textOfCube(part_, qmds::TextKind::Format),
                    part_.connection.get());
        } catch (const CubeError& failure) {
            const bool isInUse = failure.number == static_cast<std::uint32_t>(TextId::SubcubeInUse);
            // This number counts as done: the part is opened again below, as after a success. With
            // any other failure the old part stays in use and the user is told.
            const bool isDone = failure.number == static_cast<std::uint32_t>(qmds::Error::SpecialReplaced);
            if (!isDone) return asBefore(isInUse ? TextId::SubcubeInUse : TextId::RefreshFailed);
        }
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
        // The measure goes last. A part with a single measure passes that one, not the root of its
        // dimension, which would ask the original for all measures below it.
        tops.push_back(part_.measures.size() < 2 || measures.empty() ? part_.measures.front().id : measures.front());
        try {
            // Ids hold within one cube only, so the tops are encoded with the part's connection
            // and decoded with the original's. A top that the original lacks comes back as 0.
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
        // With 3 dimensions in the part and 3 or 4 in the original, nothing can be applied and the
        // user is told to make the part anew. With 2 in the original, the tops marked 0 can be
        // dropped and the rest taken.
        if (original_.dimensions.size() >= part_.dimensions.size()) {
            if (!host_.tell(support::text(TextId::SubcubeMustBeRecreated, {original_.source.shown()}))) throw changed;
            return false;
        }
        const Answer answer = host_.ask(said(TextId::ApplyChangesToSubcube));
        if (answer == Answer::Nobody) throw changed;
        // Without this the zeros would reach extract() as categories.
        std::erase(categories_, QmdsId{0});
        return answer == Answer::Yes;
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
        // If the host returns true, work goes on with the old part; otherwise the open fails.
        if (host.tell(said(TextId::OriginalNotRead))) return part;
        throw CubeError(Cause::NotOpened, static_cast<std::uint32_t>(TextId::OriginalMissing),
                        said(TextId::OriginalMissing));
    }
    // Equal stamps mean that nothing is newer, and the host isn't asked then. Only a No keeps the
    // old part: with Nobody to answer, the refresh goes ahead.
    if (original->status.creationStamp <= part.status.creationStamp ||
        host.ask(said(TextId::RefreshSubcube)) == CubeHost::Answer::No)
        return part;
    return Refresh(server, part, *original, host).run();
}

}  // namespace cube
