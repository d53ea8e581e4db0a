// The exported operations that take a part of an open cube away as a cube of its own.
#include <algorithm>
#include <cstdio>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "dataserver/local/build/buildcommit.h"
#include "dataserver/local/engine/cells.h"
#include "dataserver/local/engine/idlist.h"
#include "dataserver/local/operation.h"
#include "dataserver/local/read/visibility.h"
#include "dataserver/local/session/cubes.h"
#include "dataserver/local/subcube/subcubewriter.h"
#include "dataserver/local/virtual/virtualcube.h"
#include "platform/paths/paths.h"
#include "platform/stream/stream.h"
#include "platform/text/text.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

// A message of grammar 4: descriptions, of which the last one counts.
Result<std::string> descriptionIn(const std::uint8_t* options) {
    constexpr std::uint8_t Grammar = 4;
    constexpr std::uint32_t MessageVersion = 1;
    constexpr unsigned Description = 1, End = static_cast<unsigned>(platform::StreamTag::End);
    std::string description;
    if (!options) return description;
    auto message = platform::StreamReader::fromPointer(options);
    switch (message.checkHeader(Grammar, MessageVersion)) {
        case platform::StreamStatus::Ok:
            break;
        case platform::StreamStatus::WrongGrammar:
            return fail(Error::OptionGrammarWrong, Location::Subcube);
        case platform::StreamStatus::VersionTooLow:
        case platform::StreamStatus::VersionTooHigh:
            return fail(Error::OptionVersionWrong, Location::Subcube);
        default:
            return fail(Error::StreamDamaged, Location::Subcube);
    }
    for (unsigned token = message.getToken(); token != End; token = message.getToken()) {
        if (token != Description) return fail(Error::OptionUnknown, Location::Subcube);
        if (message.getString(description) != platform::StreamStatus::Ok)
            return fail(Error::OptionTextDamaged, Location::Subcube);
    }
    return description;
}

struct Target {
    std::string path, description;
    bool mayBeWhole = false;
    bool isControl = false;  // only what a virtual cube has beside its members
};

// A cube that isn't complete is no cube: its files go.
Result<> extract(CubeConnection& source, std::span<const QmdsId> categories, const Target& target) {
    LOCAL_TRY(cellsOf(source).begin());
    auto plan = SubcubePlan::make(source, categories, target.mayBeWhole);
    if (!plan) return failed(plan);
    if (target.isControl) LOCAL_TRY(plan->keepControl());

    const auto client = static_cast<QmdsClient>(source.file ? source.file.session()->client : 0);
    auto cube = createCube(source.context, {client, "Local;" + target.path, "", ""});
    if (!cube) return failed(cube);
    const auto fill = [&]() -> Result<> {
        try {
            SubcubeWriter writer(source, *plan, **cube);
            LOCAL_TRY(writer.writeRecords(target.path, target.description));
            if (target.isControl)
                (**cube).main.format |= qmds::CreateVirtualControl;
            else
                LOCAL_TRY(writer.writeRows());
            return commitBuild(**cube);
        } catch (const std::bad_alloc&) {
            return fail(Error::OutOfMemory, Location::Subcube);
        }
    };
    if (auto filled = fill(); !filled) {
        (void)destroyCube(**cube);
        return filled;
    }
    LOCAL_TRY(closeCube(**cube));
    return plan->replacedSpecial() ? fail(Error::SpecialReplaced, Location::Subcube) : Result<>();
}

// ---- Virtual cubes

// What was chosen, as a member knows it; nothing: it has no part in the subcube.
Result<std::optional<std::vector<QmdsId>>> chosenIn(CubeConnection& cube, std::size_t number,
                                                    std::span<const QmdsId> categories) {
    const Member& member = cube.virtualCube->members[number];
    std::vector<QmdsId> its;
    for (const QmdsId id : categories) {
        auto known = cube.virtualCube->categories.find(id);
        if (!known) return failed(known);
        if (!*known) return fail(Error::SubcubeCategories, Location::Subcube, id);
        const std::uint32_t dimension = (*known)->record.dimension;
        const DimensionEntry* entry = cube.dimensions.find(dimension);
        if (cube.virtualCube->members.isTime(dimension) && member.isWithin(id)) {
            its.push_back(member.anchor);
            continue;
        }
        if (cube.virtualCube->members.isShared(dimension) && entry && entry->root == id) continue;
        const bool holds = std::ranges::binary_search((*known)->members, number);
        if (!holds && dimension != cube.main.measureDimension) return std::nullopt;
        if (holds) its.push_back(id);
    }
    return its;
}

// sales.mdc and its member 2024.mdc -> sales2024.mdc
std::string memberPath(const std::string& path, const std::string& source) {
    const auto whole = platform::splitPath(path), member = platform::splitPath(Source::of(source).path);
    return platform::joinPath(whole.folder, whole.name + member.name + member.extension);
}

// A member by itself shows whole dimensions and every measure. While it is taken apart, its user sees of it only what
// the virtual cube shows.
class SeenAsWhole {
  public:
    SeenAsWhole(const CubeConnection& whole, CubeConnection& member)
        : member_(member), dimensions_(member.dimensions), measures_(member.measures) {
        for (DimensionEntry& one : member.dimensions) {
            const DimensionEntry* seen = whole.dimensions.find(one.id);
            one.visible = seen && seen->visible;
            if (seen && seen->effectiveRoot != seen->root) one.effectiveRoot = seen->effectiveRoot;
        }
        for (MeasureEntry& one : member.measures) {
            const MeasureEntry* seen = whole.measures.find(one.id);
            one.visible = seen && seen->visible;
        }
    }
    ~SeenAsWhole() {
        member_.dimensions = std::move(dimensions_);
        member_.measures = std::move(measures_);
    }
    SeenAsWhole(const SeenAsWhole&) = delete;
    SeenAsWhole& operator=(const SeenAsWhole&) = delete;

  private:
    CubeConnection& member_;
    Table<DimensionEntry> dimensions_;
    Table<MeasureEntry> measures_;
};

// The choice together with the tops that the user classes leave of dimensions in which nothing was chosen.
Result<std::vector<QmdsId>> withEffectiveRoots(CubeConnection& cube, std::span<const QmdsId> categories) {
    std::vector<QmdsId> all(categories.begin(), categories.end());
    std::vector<std::uint32_t> named;
    for (const QmdsId id : categories) {
        auto category = cube.categories.get(id);
        if (!category) return failed(category);
        named.push_back(category->dimension);
    }
    for (const DimensionEntry& one : cube.dimensions)
        if (one.visible && one.effectiveRoot != one.root && std::ranges::find(named, one.id) == named.end())
            all.push_back(one.effectiveRoot);
    return all;
}

// Special categories give way to what they hang on.
Result<std::vector<QmdsId>> withoutSpecials(CubeConnection& cube, std::span<const QmdsId> categories) {
    std::vector<QmdsId> all;
    for (const QmdsId id : categories) {
        auto category = cube.categories.get(id);
        if (!category) return failed(category);
        all.push_back(id);
        if ((category->linkFlags & LinkFlag::ClassBits) != LinkFlag::Special) continue;
        for (const Link link : {Link::Main, Link::Alternate}) {
            auto parents = cube.links.parents(*category, link);
            if (!parents) return failed(parents);
            if (!parents->empty()) all.back() = parents->front();
        }
        if (all.back() == id) return fail(Error::SubcubeCategories, Location::Subcube, id);
    }
    return all;
}

// A part within one member is a plain cube. Else each member that has a part gets a file of its own beside the new
// control cube, with a definition that names them.
Result<> extractVirtual(CubeConnection& cube, std::span<const QmdsId> categories, const Target& target) {
    LOCAL_TRY(SubcubePlan::make(cube, categories));  // refuses what is no part
    VirtualCube& whole = *cube.virtualCube;
    auto seen = withEffectiveRoots(cube, categories);
    if (!seen) return failed(seen);
    std::vector<std::pair<std::size_t, std::vector<QmdsId>>> parts;
    for (std::size_t number = 0; number < whole.members.size(); ++number) {
        auto chosen = chosenIn(cube, number, *seen);
        if (!chosen) return failed(chosen);
        if (*chosen) parts.emplace_back(number, std::move(**chosen));
    }
    if (parts.empty()) return fail(Error::SubcubeCategories, Location::Subcube);
    const auto extractMember = [&](std::size_t number, std::span<const QmdsId> chosen, const std::string& path) {
        auto member = whole.members.open(number);
        if (!member) return Result<>(failed(member));
        const SeenAsWhole seenAsWhole(cube, **member);
        return extract(**member, chosen, {path, target.description, true, false});
    };
    if (parts.size() == 1) return extractMember(parts[0].first, parts[0].second, target.path);
    // The definition names each member's head, so the new control cube must have it.
    for (const auto& [number, chosen] : parts) {
        const std::uint32_t head = whole.members[number].head;
        auto visible = isObjectVisible(cube, head);
        if (!visible) return failed(visible);
        if (!*visible) return fail(Error::NotVisible, Location::Subcube, head);
    }

    const auto parted = platform::splitPath(target.path);
    if (!platform::equalIgnoringCase(parted.extension, ".mdc"))
        return fail(Error::PathUnusable, Location::Subcube, 0, target.path);
    const std::string definition = platform::joinPath(parted.folder, parted.name + ".vcd");
    std::vector<std::string> made;
    const auto extractAll = [&]() -> Result<> {
        for (const auto& [number, chosen] : parts) {
            const std::string path = memberPath(target.path, whole.members[number].source);
            auto extracted = extractMember(number, chosen, path);
            if (extracted || extracted.error().number == Error::SpecialReplaced) made.push_back(path);
            if (!extracted) return extracted;
        }
        Target control = target;
        control.mayBeWhole = control.isControl = true;
        LOCAL_TRY(extract(cube, categories, control));
        made.push_back(target.path);
        made.push_back(definition);
        const auto call = [&](QmdsStatus status) {
            return status == qmds::StatusOk ? Result<>() : tl::unexpected(cube.context.error);
        };
        LOCAL_TRY(call(qmdsmvCreateVCD(&cube.context, definition.c_str())));
        for (const auto& [number, chosen] : parts) {
            auto name = cube.texts.get(whole.members[number].head, TextKind::Code);
            if (!name) return failed(name);
            const auto file = platform::splitPath(memberPath(target.path, whole.members[number].source));
            const std::string path = "./" + file.name + file.extension;
            LOCAL_TRY(call(qmdsmvInsertCubeRecordToVCD(&cube.context, name->c_str(), path.c_str())));
        }
        return call(qmdsmvCloseVCD(&cube.context));
    };
    auto done = extractAll();
    if (done) return done;
    for (const std::string& path : made) std::remove(path.c_str());
    if (done.error().number != Error::SpecialReplaced) return done;
    // All members and the control cube must have the same root.
    auto replaced = withoutSpecials(cube, categories);
    if (!replaced) return failed(replaced);
    auto again = extractVirtual(cube, *replaced, target);
    return again ? done : again;
}

}  // namespace
}  // namespace local

using namespace local;

extern "C" {

QmdsStatus qmdsmvExtractSubcubeEx(void* driver, QmdsConnection connection, const QmdsId* categories, const char* path,
                                  const std::uint8_t* options) {
    return failedIfNotFound(operation(driver, connection, Location::Subcube, [&](CubeConnection& cube) -> Result<> {
        if (!path || *path == '\0') return fail(Error::InvalidArgument, Location::Subcube);
        auto description = descriptionIn(options);
        if (!description) return failed(description);
        const Target target{path, std::move(*description), false, false};
        const auto chosen = idList(categories);
        return cube.virtualCube ? extractVirtual(cube, chosen, target) : extract(cube, chosen, target);
    }));
}

QmdsStatus qmdsmvExtractSubcube(void* driver, QmdsConnection connection, const QmdsId* categories, const char* path) {
    return qmdsmvExtractSubcubeEx(driver, connection, categories, path, nullptr);
}

}  // extern "C"
