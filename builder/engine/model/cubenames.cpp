// Where cubes are written.
//
// A result file name tells the way to the file without saying where the directory for cubes is:
//
//     <ClientDefaultCubeSavePath>::Sales.mdc                a cube on its own
//     <ClientDefaultCubeSavePath>::Regions::East            a member of a group
#include <algorithm>

#include "builder/engine/model/cubeedit.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/paths.h"
#include "builder/language/preferences.h"
#include "platform/text/text.h"

namespace engine {
namespace {

constexpr std::string_view Divider = "::";
// Both prefixes must keep the same length: CubeGetOutputName cuts off either of them by the size
// of OnClient.
constexpr std::string_view OnServer = "<ServerDefaultCubeSavePath>::", OnClient = "<ClientDefaultCubeSavePath>::";

std::string extension() {
    return language::LoadStringT(MessageId::ExtensionCube);
}
bool hasExtension(std::string_view name) {
    const std::string wanted = extension();
    return name.size() >= wanted.size() &&
           platform::equalIgnoringCase(name.substr(name.size() - wanted.size()), wanted);
}
// Relies on the extension beginning with a dot. With .mdc, both Sales and Sales. become Sales.mdc,
// and Sales.MDC stays as it is.
std::string withExtension(std::string name) {
    if (hasExtension(name)) return name;
    return name.ends_with('.') ? name + extension().substr(1) : name + extension();
}
// What names the same file has the same stem.
std::string stemOf(std::string_view name) {
    // Sales.mdc, Sales. and Sales all give Sales.
    if (hasExtension(name)) name.remove_suffix(extension().size());
    while (name.ends_with('.')) name.remove_suffix(1);
    return std::string(name);
}

bool isSeparator(char c) {
    return c == '/' || c == '\\';
}
bool namesDirectory(std::string_view path) {
    return !path.empty() && (isSeparator(path.back()) || path.back() == ':');
}
bool isFull(std::string_view path) {
    return !path.empty() && isSeparator(path.front());
}
// A path of the user: its variables in place, and with a name when it names only a directory.
std::string expanded(std::string_view path, const std::string& name) {
    std::string result;
    if (expandPath(path, result) != MessageId::None) result = path;
    // Done after the expansion so that backslashes from the variables are turned too; later code
    // looks for forward slashes only.
    std::ranges::replace(result, '\\', '/');
    // For the name Sales, out/June stays as it is, out/ becomes out/Sales and D: becomes D:/Sales.
    if (!namesDirectory(result)) return result;
    if (!isSeparator(result.back())) result += '/';
    return result + name;
}
std::string absolute(const std::string& path) {
    return completePath(language::GetPrefStructPtr()->dataOutputDirectory, path);
}

// Compares stems, so Sales.mdc collides with Sales. The prefix is part of the stem, which keeps
// server and client names apart. The file of the cube itself does not count.
bool isTaken(Ref<CubeDefinition> cube, const std::string& resultFileName) {
    const Ref<CubeDefinition> other = cubesByFile.find(Key(findTag(stemOf(resultFileName))));
    return other && other != cube;
}

std::string nameOf(Ref<CubeDefinition> cube) {
    const Ref<Cube> single = as<Cube>(cube);
    return single ? cubeEffectiveName(single) : CubyGetName(cube);
}

// The path of the group that a cube's file lies below; empty for a cube on its own.
std::string groupPath(Ref<CubeDefinition> cube, std::string_view groupPart) {
    const Ref<Cube> member = as<Cube>(cube);
    const Ref<CubeGroup> group = member ? member->group : as<CubeGroup>(cube);
    if (!group) return {};
    const std::string name = legalFileName(CubyGetName(group));
    // A part taken from a stored result name goes before the file name specified for the group,
    // and that before the name of the group.
    const std::string given = groupPart.empty() ? CubyGetSpecifiedFileName(group) : std::string(groupPart);
    return absolute(given.empty() ? name : expanded(given, name));
}

}  // namespace

std::string legalFileName(std::string_view name) {
    // Forbidden characters are dropped, not replaced: East/West: 2 becomes EastWest 2. A name made
    // only of such characters comes out empty, which callers must expect.
    constexpr std::string_view Forbidden = "\\/!:?\"`<>*|";
    std::string legal;
    for (const char c : name)
        if (static_cast<unsigned char>(c) >= ' ' && Forbidden.find(c) == std::string_view::npos) legal += c;
    return legal;
}

bool isLocalContainer(std::string_view container) {
    // The kind is what stands before the first semicolon, or the whole text when there is none.
    const std::string_view kind = container.substr(0, container.find(';'));
    return kind.empty() || platform::equalIgnoringCase(kind, language::LoadStringT(MessageId::ContainerLocal));
}

Outcome setResultFile(Ref<CubeDefinition> cube, std::string_view name) {
    if (cube->resultFileName.view() == name) return MessageId::None;
    if (isTaken(cube, std::string(name))) return Outcome(MessageId::CubeFileNameTaken, std::string(name));
    // The index must let go of the cube while the old file tag still stands, because that tag is
    // its key.
    cubesByFile.remove(cube);
    setTag(edit(cube).resultFileName, name);
    setTag(edit(cube).file, stemOf(name));
    cubesByFile.add(cube);
    return MessageId::None;
}

// Builds the stored form of the name: prefix, group if any, then the cube. A specified name that
// is taken is refused, while a made one gets a number. The result is filled in even on refusal,
// and plannedOutputName counts on that.
Outcome ConstructResultFileName(std::string& result, Ref<CubeDefinition> cube, const ResultFileName& parts) {
    constexpr std::size_t LongestMade = 255;
    result = parts.onServer ? OnServer : OnClient;
    if (parts.group) {
        std::string group = parts.groupFileName.empty() ? CubyGetSpecifiedFileName(parts.group) : parts.groupFileName;
        if (group.empty()) group = legalFileName(CubyGetName(parts.group));
        // The group is a directory here, so Regions.mdc with the member East gives Regions::East.
        if (hasExtension(group)) group.resize(group.size() - extension().size());
        result += group;
        result += Divider;
    }
    if (!parts.specifiedName.empty()) {
        result += parts.specifiedName;
        while (result.ends_with(' ')) result.pop_back();
        return isTaken(cube, result) ? Outcome(MessageId::CubeFileNameTaken, parts.specifiedName) : MessageId::None;
    }
    std::string name = legalFileName(parts.cubeName.empty() ? nameOf(cube) : parts.cubeName);
    if (name.empty()) name = language::LoadStringT(MessageId::DefaultCubeName);
    const std::string base = NormalizeName(result + name);
    result = base;
    // If Sales and Sales1 are taken, the result is Sales2. The number counts towards the longest
    // length: with 12 at the end, at most 253 characters of the base are kept.
    for (std::uint32_t number = 1; isTaken(cube, result); ++number) {
        const std::string suffix = std::to_string(number);
        if (suffix.size() > 8) return Outcome(MessageId::CubeFileNameTaken, std::string(name));
        result = TagShorten(base, LongestMade - suffix.size()) + suffix;
    }
    return MessageId::None;
}

// Turns the parts into a real path. A part that is passed in goes before the specified file name,
// and that before the name of the cube.
std::string CubyConstructOutputName(Ref<CubeDefinition> cube, std::string_view groupPart, std::string_view cubePart) {
    const Ref<CubeGroup> asGroup = as<CubeGroup>(cube);
    const std::string name = legalFileName(nameOf(cube));
    // Such a group names the directory of its members, so no extension is added.
    if (asGroup && !asGroup->timePartitioned) {
        if (!groupPart.empty()) return groupPath(cube, groupPart);
        const std::string given = CubyGetSpecifiedFileName(cube);
        return given.empty() ? name : expanded(given, name);
    }
    const std::string group = groupPath(cube, groupPart);
    const std::string given = cubePart.empty() ? CubyGetSpecifiedFileName(cube) : std::string(cubePart);
    const std::string own = given.empty() ? name : expanded(given, name);
    // A member whose own path begins with a separator leaves the directory of its group. Otherwise
    // Regions and East give Regions/East.mdc below the output directory.
    if (group.empty() || isFull(own)) return withExtension(absolute(own));
    // A partitioned group's own file lies among its members: its directories are in the group's path already.
    return withExtension(stemOf(group) + '/' + (asGroup ? fileNameOf(own) : own));
}

std::string CubeGetOutputName(Ref<CubeDefinition> cube) {
    std::string_view parts = cube->resultFileName.view();
    // An empty result name has no prefix to cut; the minimum keeps the cut within the text.
    parts.remove_prefix(std::min(parts.size(), OnClient.size()));
    const std::size_t divided = parts.rfind(Divider);
    if (divided == std::string_view::npos) return CubyConstructOutputName(cube, {}, parts);
    const std::string_view before = parts.substr(0, divided);
    // With more than two parts only the nearest group counts: World::Regions::East is read as
    // group Regions and cube East.
    const std::size_t begin = before.rfind(Divider);
    return CubyConstructOutputName(cube,
                                   begin == std::string_view::npos ? before : before.substr(begin + Divider.size()),
                                   parts.substr(divided + Divider.size()));
}

// Follows the rules of CubyConstructOutputName, but with the typed name and file, and stores
// nothing.
std::string plannedOutputName(Ref<CubeDefinition> cube, const PlannedCube& planned) {
    const Ref<Cube> member = as<Cube>(cube);
    std::string result;
    // A name that another cube has is refused when the cube is stored; until then it is shown.
    ConstructResultFileName(result, cube,
                            {.specifiedName = planned.file,
                             .cubeName = planned.name,
                             .group = member ? member->group : Ref<CubeGroup>(),
                             .groupFileName = {},
                             .onServer = false});
    const std::string own =
        expanded(result.substr(result.rfind(Divider) + Divider.size()), legalFileName(planned.name));
    if (planned.group && !planned.timePartitioned) return absolute(own);
    // A partitioned group lies in a directory named after itself: Months gives Months/Months.mdc.
    // For a member the path comes from the stored group.
    std::string above = planned.group ? absolute(own) : groupPath(cube, {});
    if (above.empty() || isFull(own)) return withExtension(absolute(own));
    return withExtension(stemOf(above) + '/' + (planned.group ? fileNameOf(own) : own));
}

std::string cubeAlternateOutputName(Ref<CubeDefinition> cube) {
    const std::string output = CubeGetOutputName(cube);
    const std::string given = CubyGetAltFileName(cube);
    if (given.empty()) {
        constexpr std::size_t LongestName = 254;
        // Beyond this length nothing is added, and the alternate name is the same as the output
        // name.
        if (output.size() > LongestName) return output;
        // Sales.mdc becomes Sales~1.mdc.
        return output.substr(0, output.size() - extension().size()) + "~1" + extension();
    }
    const std::string path = expanded(given, fileNameOf(output));
    // A bare name goes beside the normal output file. One with a directory is completed from the
    // output directory of the preferences instead.
    const bool hasDirectory = path.find('/') != std::string::npos;
    return withExtension(hasDirectory ? absolute(path) : directoryOf(output) + path);
}

}  // namespace engine
