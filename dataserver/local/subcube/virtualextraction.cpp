// Subcubes of virtual cubes. A part of time within one member is a plain cube. Else each member that has a part gets a
// file of its own beside the new control cube, with a definition that names them.
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <optional>
#include <unordered_set>
#include <utility>

#include "dataserver/local/access/rowmask.h"
#include "dataserver/local/read/visibility.h"
#include "dataserver/local/subcube/extraction.h"
#include "dataserver/local/subcube/subcubeplan.h"
#include "dataserver/local/virtual/virtualcube.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

using Ids = std::vector<QmdsId>;

// A member by itself shows whole dimensions and every measure. While it is taken apart, its user sees of it only what
// the virtual cube shows, and is asked whether to go on. Measures that the whole goes without are missing in all
// members.
class SeenAsWhole {
  public:
    SeenAsWhole(const CubeConnection& whole, CubeConnection& member, const std::unordered_set<std::uint32_t>& leftOut)
        : member_(member), dimensions_(member.dimensions), measures_(member.measures) {
        for (DimensionEntry& one : member.dimensions) {
            const DimensionEntry* seen = whole.dimensions.find(one.id);
            one.visible = seen && seen->visible;
            if (seen && seen->effectiveRoot != seen->root) one.effectiveRoot = seen->effectiveRoot;
        }
        for (MeasureEntry& one : member.measures) {
            const MeasureEntry* seen = whole.measures.find(one.id);
            one.visible = seen && seen->visible && !leftOut.contains(one.id);
        }
        member.callbacks = whole.callbacks;
    }
    ~SeenAsWhole() {
        member_.dimensions = std::move(dimensions_);
        member_.measures = std::move(measures_);
        member_.callbacks.clear();
    }
    SeenAsWhole(const SeenAsWhole&) = delete;
    SeenAsWhole& operator=(const SeenAsWhole&) = delete;

  private:
    CubeConnection& member_;
    Table<DimensionEntry> dimensions_;
    Table<MeasureEntry> measures_;
};

std::string besideControl(const std::string& path) {
    const auto file = platform::splitPath(path);
    return "./" + file.name + file.extension;
}

class VirtualExtraction {
  public:
    VirtualExtraction(CubeConnection& cube, const Target& target)
        : cube_(cube), members_(cube.virtualCube->members), target_(target) {}

    Result<> run(std::span<const QmdsId> categories);
    // All lay within one member.
    bool isPlain() const { return isPlain_; }

  private:
    struct Part {
        std::size_t member;
        Ids chosen;  // as the member knows it
        std::string path;
    };

    Result<Ids> withEffectiveRoots(std::span<const QmdsId> categories);
    Result<bool> isInTime(std::size_t member, std::span<const QmdsId> categories);
    Result<std::optional<Ids>> chosenIn(std::size_t member, std::span<const QmdsId> categories);
    Result<> keepPeriod(Part& part, std::span<const QmdsId> categories);
    std::string pathFor(std::size_t member) const;
    Result<> extractMember(const Part& part);
    Result<> extractAll(std::span<const QmdsId> categories);
    Result<> writeDefinition();

    CubeConnection& cube_;
    Members& members_;
    const Target& target_;
    std::vector<Part> parts_;
    std::unordered_set<std::uint32_t> leftOut_;  // measures
    bool isPlain_ = false;
    std::string definition_;
    std::vector<std::string> made_;  // files that go when the rest fails
};

// The choice together with the tops that the user classes leave of dimensions in which nothing was chosen.
Result<Ids> VirtualExtraction::withEffectiveRoots(std::span<const QmdsId> categories) {
    Ids all(categories.begin(), categories.end());
    std::vector<std::uint32_t> named;
    for (const QmdsId id : categories) {
        auto category = TRY(cube_.categories.get(id));
        named.push_back(category.dimension);
    }
    for (const DimensionEntry& one : cube_.dimensions)
        if (one.visible && one.effectiveRoot != one.root && std::ranges::find(named, one.id) == named.end())
            all.push_back(one.effectiveRoot);
    return all;
}

// Whether some periods of a member were chosen that the user may see.
Result<bool> VirtualExtraction::isInTime(std::size_t number, std::span<const QmdsId> categories) {
    const Member& member = members_[number];
    auto head = TRY(cube_.categories.get(member.head));
    auto shutOut = hiddenRows(cube_).hides(head);
    if (!shutOut || *shutOut) return shutOut ? Result<bool>(false) : shutOut;
    for (const QmdsId id : categories) {
        auto known = TRY(cube_.virtualCube->categories.find(id));
        if (!known) return fail(Error::SubcubeCategories, Location::Subcube, id);
        if (members_.isTime(known->record.dimension) && !member.isWithin(id) &&
            !std::ranges::binary_search(known->members, number))
            return false;
    }
    return true;
}

// Nothing: the member lacks a category, so it has no rows.
Result<std::optional<Ids>> VirtualExtraction::chosenIn(std::size_t number, std::span<const QmdsId> categories) {
    const Member& member = members_[number];
    Ids its;
    for (const QmdsId id : categories) {
        auto known = TRY(cube_.virtualCube->categories.find(id));
        const std::uint32_t dimension = known->record.dimension;
        const DimensionEntry* entry = cube_.dimensions.find(dimension);
        if (members_.isTime(dimension) && member.isWithin(id)) {
            its.push_back(member.anchor);
            continue;
        }
        if (members_.isShared(dimension) && entry && entry->root == id) continue;
        const bool holds = std::ranges::binary_search(known->members, number);
        if (!holds && dimension != cube_.main.measureDimension) return std::nullopt;
        if (holds) its.push_back(id);
    }
    return its;
}

// Each part has the chosen period for its root, if the member knows it, and not the member's head below: the member may
// file rows at the period itself.
Result<> VirtualExtraction::keepPeriod(Part& part, std::span<const QmdsId> categories) {
    auto member = TRY(members_.open(part.member));
    for (const QmdsId id : categories) {
        if (!members_[part.member].isWithin(id)) continue;
        auto category = TRY(ifPresent((*member).categories.get(id)));
        if (category) std::ranges::replace(part.chosen, members_[part.member].anchor, id);
    }
    return {};
}

// sales.mdc and its member 2024.mdc -> sales2024.mdc. Members of one name in different folders are numbered.
std::string VirtualExtraction::pathFor(std::size_t number) const {
    const auto whole = platform::splitPath(target_.path),
               member = platform::splitPath(Source::of(members_[number].source).path);
    std::string name = whole.name + member.name;
    std::ranges::replace(name, VirtualCube::BetweenMembers, '_');
    const std::string start = platform::joinPath(whole.folder, name);
    std::string path = start + member.extension;
    const auto isTaken = [&] { return std::ranges::find(parts_, path, &Part::path) != parts_.end(); };
    for (int next = 2; isTaken(); ++next) path = start + "-" + std::to_string(next) + member.extension;
    return path;
}

Result<> VirtualExtraction::extractMember(const Part& part) {
    auto member = TRY(members_.open(part.member));
    const SeenAsWhole seenAsWhole(cube_, *member, leftOut_);
    return extract(*member, part.chosen,
                   {.path = part.path,
                    .description = target_.description,
                    .mayBeWhole = true,
                    .creationStamp = target_.creationStamp});
}

Result<> VirtualExtraction::writeDefinition() {
    const auto call = [&](QmdsStatus status) {
        return status == qmds::StatusOk ? Result<>() : tl::unexpected(cube_.context.error);
    };
    TRY(call(qmdsmvCreateVCD(&cube_.context, definition_.c_str())));
    made_.push_back(definition_);
    for (const Part& part : parts_) {
        auto name = TRY(cube_.texts.get(members_[part.member].head, TextKind::Code));
        TRY(call(qmdsmvInsertCubeRecordToVCD(&cube_.context, name.c_str(), besideControl(part.path).c_str())));
    }
    return call(qmdsmvCloseVCD(&cube_.context));
}

Result<> VirtualExtraction::extractAll(std::span<const QmdsId> categories) {
    Target control = target_;
    control.mayBeWhole = control.isControl = true;
    for (const Part& part : parts_) {
        auto extracted = extractMember(part);
        if (extracted || extracted.error().number == Error::SpecialReplaced) made_.push_back(part.path);
        if (!extracted) return extracted;
        control.members.push_back(part.member);
        control.memberFiles.emplace_back(members_[part.member].head, besideControl(part.path));
    }
    TRY(extract(cube_, categories, control));
    made_.push_back(target_.path);
    // The caller may be writing a definition of his own.
    std::ofstream theirs = std::exchange(cube_.context.definition, std::ofstream());
    auto written = writeDefinition();
    cube_.context.definition = std::move(theirs);
    return written;
}

Result<> VirtualExtraction::run(std::span<const QmdsId> categories) {
    auto plan = TRY(SubcubePlan::make(cube_, categories));  // it is no part
    leftOut_ = plan.leftOut();
    auto seen = TRY(withEffectiveRoots(categories));
    std::size_t inTime = 0;
    for (std::size_t number = 0; number < members_.size(); ++number) {
        auto taken = TRY(isInTime(number, seen));
        if (!taken) continue;
        ++inTime;
        auto chosen = TRY(chosenIn(number, seen));
        if (chosen) parts_.push_back({number, std::move(*chosen), pathFor(number)});
    }
    if (parts_.empty()) return fail(Error::SubcubeCategories, Location::Subcube);
    for (Part& part : parts_) TRY(keepPeriod(part, seen));
    isPlain_ = inTime == 1;
    if (isPlain_) {
        parts_.front().path = target_.path;
        return extractMember(parts_.front());
    }
    // The definition names each member's head, so the new control cube must have it.
    for (const Part& part : parts_) {
        const std::uint32_t head = members_[part.member].head;
        auto visible = TRY(isObjectVisible(cube_, head));
        if (!visible) return fail(Error::NotVisible, Location::Subcube, head);
    }
    const auto parted = platform::splitPath(target_.path);
    if (!platform::equalIgnoringCase(parted.extension, ".mdc"))
        return fail(Error::PathUnusable, Location::Subcube, 0, target_.path);
    definition_ = platform::joinPath(parted.folder, parted.name + ".vcd");
    std::error_code ignored;
    if (std::filesystem::exists(definition_, ignored))
        return fail(Error::CubeExists, Location::Subcube, 0, definition_);
    auto done = extractAll(categories);
    if (!done)
        for (const std::string& path : made_) std::remove(path.c_str());
    return done;
}

// Special categories give way to what they hang on.
Result<Ids> withoutSpecials(CubeConnection& cube, std::span<const QmdsId> categories) {
    Ids all;
    for (const QmdsId id : categories) {
        auto category = TRY(cube.categories.get(id));
        all.push_back(id);
        if (!isSpecial(category)) continue;
        for (const Link link : {Link::Main, Link::Alternate}) {
            auto parents = TRY(cube.links.parents(category, link));
            if (!parents.empty()) all.back() = parents.front();
        }
        if (all.back() == id) return fail(Error::SubcubeCategories, Location::Subcube, id);
    }
    return all;
}

}  // namespace

Result<> extractVirtual(CubeConnection& source, std::span<const QmdsId> categories, const Target& target) {
    VirtualExtraction extraction(source, target);
    auto done = extraction.run(categories);
    if (done || done.error().number != Error::SpecialReplaced || extraction.isPlain()) return done;
    // All members and the control cube must have the same root.
    auto replaced = TRY(withoutSpecials(source, categories));
    auto again = extractVirtual(source, replaced, target);
    return again ? done : again;
}

}  // namespace local
