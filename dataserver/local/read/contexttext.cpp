// The categories of a report's context as a text that outlives a new build of the cube, in which ids change.
//
// Each category is a line:
//
//   dimension TAB  level TAB  category 0x1C  { level of an ancestor TAB  ancestor TAB }  LF
//
// Names are codes; a missing one is empty. The ancestors end with the first whose level has unique categories. A mark
// inside a name is written as 0x1B and the mark + 0x40.
#include <algorithm>
#include <string>

#include "dataserver/local/engine/idlist.h"
#include "dataserver/local/operation.h"
#include "dataserver/local/read/answers.h"
#include "dataserver/local/read/visibility.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

constexpr char NameEnd = '\t', CategoryEnd = 0x1c, LineEnd = '\n', Escape = 0x1b, Escaped = 0x40;
constexpr char Marks[] = {NameEnd, CategoryEnd, LineEnd, Escape, 0};

void appendEscaped(std::string_view name, std::string& text) {
    for (const char letter : name) {
        const bool isMark = std::string_view(Marks).find(letter) != std::string_view::npos;
        if (isMark) text += Escape;
        text += isMark ? static_cast<char>(letter + Escaped) : letter;
    }
}

std::string withoutEscapes(std::string_view text) {
    std::string name;
    for (std::size_t i = 0; i < text.size(); ++i)
        name += text[i] == Escape && i + 1 < text.size() ? static_cast<char>(text[++i] - Escaped) : text[i];
    return name;
}

Result<> appendName(CubeConnection& cube, std::uint32_t object, char end, std::string& text) {
    if (object != 0) {
        auto name = TRY(ifPresent(cube.texts.get(object, TextKind::Code)));
        if (name) appendEscaped(*name, text);
    }
    text += end;
    return {};
}

Result<> appendLine(CubeConnection& cube, std::uint32_t id, std::string& text) {
    std::vector<std::uint32_t> path;
    while (true) {
        auto category = TRY(visibleCategory(cube, id));
        if (path.empty()) TRY(appendName(cube, category.dimension, NameEnd, text));
        TRY(appendName(cube, category.level, NameEnd, text));
        TRY(appendName(cube, id, path.empty() ? CategoryEnd : NameEnd, text));
        path.push_back(id);

        const LevelEntry* level = cube.levels.find(category.level);
        if (level && (level->flags & qmds::FlagUnique)) break;
        auto parents = TRY(cube.links.parents(category, Link::Main));
        TRY(keepShown(cube, parents));
        // Only in a damaged cube does a category lie above itself.
        if (parents.empty() || std::ranges::find(path, parents.front()) != path.end()) break;
        id = parents.front();
    }
    text += LineEnd;
    return {};
}

Result<std::string> encode(CubeConnection& cube, const QmdsId* categories) {
    std::string text;
    for (const QmdsId id : idList(categories)) TRY(appendLine(cube, id, text));
    return text;
}

// The text up to a mark, or to the end; `line` goes on behind it.
std::string_view take(std::string_view& line, char mark) {
    const auto end = line.find(mark);
    const auto field = line.substr(0, end);
    line.remove_prefix(end == line.npos ? line.size() : end + 1);
    return field;
}

// 0xFFFFFFFF when the cube has no such category any more, or doesn't show it.
Result<QmdsId> decodeLine(CubeConnection& cube, std::string_view line) {
    constexpr QmdsId Gone = UINT32_MAX;
    auto dimension = findDimension(cube, withoutEscapes(take(line, NameEnd)));
    if (!dimension) return dimension.error().number == Error::NameNotFound ? Result<QmdsId>(Gone) : dimension;
    take(line, NameEnd);
    auto id = cube.categories.find(*dimension, withoutEscapes(take(line, CategoryEnd)));
    if (!id) return id.error().notFound() ? Result<QmdsId>(Gone) : id;
    auto category = visibleCategory(cube, *id);
    if (category) return category->id;
    return category.error().notFound() || category.error().number == Error::NotVisible ? Result<QmdsId>(Gone)
                                                                                       : failed(category);
}

}  // namespace
}  // namespace local

using namespace local;

extern "C" {

QmdsStatus qmdsmvEncodeContext(void* driver, QmdsConnection connection, const QmdsId* categories, std::uint16_t size,
                               char* buffer, std::uint16_t* length) {
    return failedIfNotFound(operation(driver, connection, Location::General, [&](CubeConnection& cube) -> Result<> {
        if (!length) return fail(Error::InvalidArgument, Location::General);
        auto text = TRY(encode(cube, categories));
        if (text.size() > UINT16_MAX) return fail(Error::InvalidArgument, Location::General);
        *length = static_cast<std::uint16_t>(text.size());
        const bool fits = text.size() < size;
        if (buffer && size > 0) buffer[fits ? text.copy(buffer, size) : 0] = 0;
        return {};
    }));
}

QmdsStatus qmdsmvDecodeContext(void* driver, QmdsConnection connection, const char* text, std::uint16_t capacity,
                               QmdsId* ids, std::uint16_t* count) {
    return operation(driver, connection, Location::General, [&](CubeConnection& cube) -> Result<> {
        if (!count || (!ids && capacity > 0)) return fail(Error::InvalidArgument, Location::General);
        *count = 0;
        std::string_view rest = text ? text : "";
        while (*count < capacity && rest.find(LineEnd) != rest.npos) {
            const auto line = take(rest, LineEnd);
            if (line.empty()) continue;
            auto id = TRY(decodeLine(cube, line));
            ids[(*count)++] = id;
        }
        return {};
    });
}

}  // extern "C"
