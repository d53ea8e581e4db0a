/*
 * Leads from a cell of a cube to the reports and files that show more about it: lists the targets,
 * and builds a link from a target and a filter for the cell. The list and link calls are offered
 * to the connection's driver first, and only without an answer from it does DrillThrough do the
 * work. It collects targets from the texts of the measure and the cube and from the pointer file.
 * For the filter, the cell's categories become either an encoded context or SQL conditions,
 * depending on the type of target. The result leaves through give, which reports the length even
 * when the buffer is too small.
 */
#include "dataserver/api/drillthrough.h"

#include <algorithm>
#include <cstring>

#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "dataserver/api/query/textsearch.h"
#include "dataserver/util/value.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace qmds::api {

namespace {

constexpr QmdsId CubeItself = 1;
constexpr unsigned Query = static_cast<unsigned>(TextKind::Query);

// These numbers go to clients in the records of the list and come back as the target type of a
// link, so they must not change. typeOf doesn't yield LinkedPartition or OtherCrosstabReport; they
// matter when a caller passes them.
enum TargetType : std::uint16_t {
    QueryReport = 1,
    CrosstabReport = 2,
    CubeFile = 3,
    Macro = 4,
    LinkedPartition = 6,
    OtherFile = 7,
    OtherCrosstabReport = 8,
};
enum TargetScope : std::uint16_t { WholeCube = 1, OneMeasure = 2 };

// Compares in lower case, so "Sales.MDC" is a CubeFile. Unknown or missing extensions give
// OtherFile.
TargetType typeOf(const std::string& file) {
    static constexpr std::pair<std::string_view, TargetType> types[] = {
        {".rvr", QueryReport}, {".qmr", CrosstabReport}, {".qmx", CrosstabReport}, {".mdc", CubeFile}, {".mac", Macro}};
    const auto extension = platform::toLower(platform::splitPath(file).extension);
    for (const auto& [ending, type] : types)
        if (extension == ending) return type;
    return OtherFile;
}

// These targets find the cell by its context; the others by database conditions.
bool readsContext(std::uint16_t type) {
    return type == CrosstabReport || type == CubeFile || type == LinkedPartition || type == OtherCrosstabReport;
}

// Doubles the quote inside the text, so that it can't end the literal early: O'Neil becomes
// 'O''Neil'.
std::string quoted(std::string_view text, char quote) {
    std::string result(1, quote);
    for (const char c : text) result.append(c == quote ? 2 : 1, c);
    return result + quote;
}

std::string joined(const std::vector<std::string>& parts, const char* between) {
    std::string result;
    for (const auto& part : parts) result.append(result.empty() ? "" : between).append(part);
    return result;
}

// The first or last eight digits of a text as a date, "20240131" as "2024-01-31"; empty when it holds fewer.
std::string dateIn(std::string_view text, bool last) {
    std::string digits;
    std::copy_if(text.begin(), text.end(), std::back_inserter(digits), [](char c) { return c >= '0' && c <= '9'; });
    constexpr std::size_t length = 8;
    if (digits.size() < length) return {};
    // For "20240101-20240131" the digits are sixteen; the first eight give the start and the last
    // eight the end of the range.
    digits = digits.substr(last ? digits.size() - length : 0, length);
    // The later position goes first, so that the earlier one doesn't shift: "20240131" becomes
    // "202401-31", then "2024-01-31".
    return digits.insert(6, "-").insert(4, "-");
}

// Fields end with 0x1C, records are separated by 0x1E: type, scope, file, description, and options as key=value.
void addRecords(std::string& records, std::uint16_t& count, const std::vector<DrillTarget>& targets,
                TargetScope scope) {
    constexpr char fieldEnd = 0x1C, recordEnd = 0x1E;
    for (const auto& [file, description] : targets) {
        // The separator goes before a record and not after it, so several calls can add to the
        // same text and no separator is left at the end.
        if (!records.empty()) records += recordEnd;
        const auto name = platform::splitPath(file).name;
        for (const auto& field :
             {std::to_string(typeOf(file)), std::to_string(scope), file, description, "Name=" + name})
            records.append(field) += fieldEnd;
        ++count;
    }
}

}  // namespace

// Reads pairs of quoted file and description, then an optional map of levels to columns. From
// "a.mdc","Sales",LEVEL_MAP:2=YEAR:3=MONTH come one target and the columns 2 to YEAR and 3 to
// MONTH. Other text is skipped up to the next comma, and a file without a description is dropped.
DrillTargets parseDrillTargets(std::string_view text) {
    constexpr std::string_view map = "LEVEL_MAP:";
    DrillTargets found;
    std::vector<std::string> fields;  // of the target being read
    while (!text.empty()) {
        if (text.front() == '"') {
            // A missing closing quote lets the field run to the end of the text. The limits here
            // keep substr and remove_prefix within the text.
            const auto end = std::min(text.find('"', 1), text.size());
            fields.emplace_back(text.substr(1, end - 1));
            text.remove_prefix(std::min(end + 1, text.size()));
            if (fields.size() == 2) {
                found.targets.push_back({fields[0], fields[1]});
                fields.clear();
            }
        } else if (text.starts_with(map)) {
            // The map takes all the rest of the text, so targets after it would not be found.
            // Entries without an equals sign are passed over.
            for (text.remove_prefix(map.size()); !text.empty();) {
                const auto end = std::min(text.find(':'), text.size());
                const auto entry = text.substr(0, end);
                if (const auto equals = entry.find('='); equals != entry.npos)
                    found.columns.emplace(entry.substr(0, equals), entry.substr(equals + 1));
                text.remove_prefix(std::min(end + 1, text.size()));
            }
        } else {
            const auto next = text.find(',');
            text.remove_prefix(next == text.npos ? text.size() : next + 1);
        }
    }
    return found;
}

// A text that can't be read counts as empty, so callers need to test for emptiness only.
std::string DrillThrough::text(QmdsId object, unsigned kind) const {
    return readText(connection_, object, static_cast<std::uint16_t>(kind)).value_or(ObjectText()).text;
}

DrillTargets DrillThrough::pointerFileTargets() const {
    std::uint16_t length = 0;
    const auto& file = connection_.pointerFile;
    // The first call has no buffer and only asks for the length.
    if (file.empty() || qmdsGetDrillTargets(file.c_str(), nullptr, &length) != StatusOk || length == 0) return {};
    // One character more than the length, so that a zero follows even if the driver fills the
    // whole length; parsing stops at the first zero.
    std::string targets(length + 1u, '\0');
    if (qmdsGetDrillTargets(file.c_str(), targets.data(), &length) != StatusOk) return {};
    return parseDrillTargets(targets.c_str());
}

// Targets of the measure come first, then those of the cube, then those of the pointer file. The
// same target in two places is listed twice.
std::string DrillThrough::list(QmdsId measure, std::uint16_t& count) const {
    std::string records;
    count = 0;
    addRecords(records, count, parseDrillTargets(text(measure, Query)).targets, OneMeasure);
    addRecords(records, count, parseDrillTargets(text(CubeItself, Query)).targets, WholeCube);
    addRecords(records, count, pointerFileTargets().targets, WholeCube);
    return records;
}

// What the database holds for a category. Its code where the builder stored no key.
std::string DrillThrough::key(QmdsId category) const {
    const auto stored = text(category, Query);
    // The text may be a temporary, so the trimmed result is copied within the same expression.
    return std::string(platform::trim(stored.empty() ? text(category, 0) : stored));
}

// The column stored with the level wins; the pointer file's map, keyed by the level's code, is the
// fallback. Empty means that the category can't be turned into a condition.
std::string DrillThrough::column(const QmdsCategory& category) const {
    if (category.level == 0) return {};
    if (auto name = text(category.level, Query); !name.empty()) return name;
    const auto map = pointerFileTargets().columns;
    const auto found = map.find(text(category.level, 0));
    return found == map.end() ? std::string() : found->second;
}

// Follows the first or last child down to a category without children. If children can't be read,
// the walk ends where it is.
QmdsId DrillThrough::leaf(QmdsId category, bool last) const {
    constexpr int deepest = 1000;  // damaged links may lead round in circles
    for (int depth = 0; depth < deepest; ++depth) {
        const auto children = run_.tree.children(category);
        if (!children || children->empty()) break;
        category = last ? children->back() : children->front();
    }
    return category;
}

// Turns a category of a time dimension into a range from its first leaf to its last. For January
// with leaves 20240101 to 20240131 and the column DAY this gives "DAY" BETWEEN DATE '2024-01-01'
// AND DATE '2024-01-31'. Empty when a date is missing; condition then compares the key instead.
std::string DrillThrough::dateCondition(const QmdsCategory& category) const {
    QmdsDimension dimension;
    if (qmdsGetDimension(number_, category.dimension, &dimension) != StatusOk ||
        (dimension.flags & FlagTimeDimension) == 0)
        return {};
    const auto first = dateIn(key(leaf(category.id, false)), false);
    const auto last = dateIn(key(leaf(category.id, true)), true);
    if (first.empty() || last.empty()) return {};
    return quoted(column(category), '"') + " BETWEEN DATE " + quoted(first, '\'') + " AND DATE " + quoted(last, '\'');
}

std::string DrillThrough::membersCondition(const QmdsCategory& special, unsigned depth) const {
    std::vector<std::string> conditions;
    for (const auto id : run_.tree.children(special.id).value_or(CategoryTree::Ids())) {
        QmdsCategory member;
        if (qmdsGetCategory(number_, id, &member) != StatusOk) continue;
        // A member without a condition lets all rows through.
        auto condition = this->condition(member, depth + 1);
        if (condition.empty()) return {};
        conditions.push_back(std::move(condition));
    }
    // The parentheses are needed because conditions joins the results with AND, which binds
    // tighter than OR.
    return conditions.empty() ? std::string() : "(" + joined(conditions, " OR ") + ")";
}

// An empty result means no restriction. This function and membersCondition call each other, one
// level deeper for each nested special category; the depth limit ends this if such categories
// contain each other.
std::string DrillThrough::condition(const QmdsCategory& category, unsigned depth) const {
    constexpr unsigned deepest = 16;
    if (category.isRoot() || depth > deepest) return {};
    // Special categories hang on the root by alternate links only, and hold their members by main ones.
    if (category.parents == 0 && category.children > 0) return membersCondition(category, depth);
    const auto name = column(category);
    if (name.empty()) return {};
    if (auto dates = dateCondition(category); !dates.empty()) return dates;
    // The key is trimmed as well, so padding on either side doesn't matter. Column REGION and key
    // O'Neil give TRIM("REGION") LIKE 'O''Neil'.
    return "TRIM(" + quoted(name, '"') + ") LIKE " + quoted(key(category.id), '\'');
}

// The cell is a list of category ids ended by 0; null counts as an empty list. Categories without
// a condition are left out, so no AND stands without a partner.
std::string DrillThrough::conditions(const QmdsId* cell) const {
    std::vector<std::string> conditions;
    for (; cell != nullptr && *cell != 0; ++cell) {
        QmdsCategory category;
        if (qmdsGetCategory(number_, *cell, &category) != StatusOk) continue;
        if (auto condition = this->condition(category, 0); !condition.empty())
            conditions.push_back(std::move(condition));
    }
    return joined(conditions, " AND ");
}

}  // namespace qmds::api

namespace {

using namespace qmds;
using namespace qmds::api;

// Tells the length, and gives the text when the buffer holds it with its ending zero.
template <class Length>
QmdsStatus give(Connection& connection, const std::string& text, std::uint32_t size, char* buffer, Length* length) {
    // A length that doesn't fit its type would be reported wrongly, so the call fails before
    // anything is written.
    if (text.size() > std::numeric_limits<Length>::max()) return connection.fail(Error::AnswerTooLong);
    if (length != nullptr) *length = static_cast<Length>(text.size());
    // A buffer that is too small gets an empty text, not a cut one, and the status is still
    // StatusOk. Callers have to compare the length, which doesn't count the ending zero: a text of
    // 10 characters needs a size of 11.
    if (buffer != nullptr && size > 0) *buffer = 0;
    if (buffer != nullptr && text.size() < size) std::memcpy(buffer, text.c_str(), text.size() + 1);
    return StatusOk;
}

// Shared by both link calls, whose link lengths have 16 and 32 bits.
template <class Length>
QmdsStatus giveLink(Connection& connection, const QmdsId* cell, std::uint16_t type, const char* target,
                    std::uint32_t linkSize, char* link, Length* linkLength, std::uint16_t textSize, char* text,
                    std::uint16_t* textLength) {
    if (cell == nullptr || target == nullptr) return connection.fail(Error::InvalidArgument);
    std::string filter;
    if (readsContext(type)) {
        std::vector<char> context(UINT16_MAX);
        std::uint16_t length = 0;
        if (const auto status = qmdsEncodeContext(connection.number, cell, UINT16_MAX, context.data(), &length))
            return status;
        filter = context.data();
    } else {
        filter = DrillThrough(connection).conditions(cell);
    }
    // The filter travels in the link, on the line after the target, so the separate text is left
    // empty.
    give(connection, "", textSize, text, textLength);
    return give(connection, std::string(target) + "\n" + filter, linkSize, link, linkLength);
}

}  // namespace

extern "C" {

QmdsStatus qmdsGetDrillList(QmdsConnection number, QmdsId measure, const QmdsId* cell, std::uint16_t size, char* buffer,
                            std::uint16_t* length, std::uint16_t* count) {
    return call(
        Operation::GetDrillList, number,
        [&](Connection& connection) {
            // An answer from the driver is final, even if its status is a failure.
            if (const auto offered =
                    connection.offer(&QmdsDriverOps::GetDrillList, measure, cell, size, buffer, length, count))
                return *offered;
            // A local count, because the caller's pointer may be null.
            std::uint16_t targets = 0;
            const auto records = DrillThrough(connection).list(measure, targets);
            if (count != nullptr) *count = targets;
            return give(connection, records, size, buffer, length);
        },
        measure, IdList{cell});
}

QmdsStatus qmdsGetDrillLink(QmdsConnection number, QmdsId measure, const QmdsId* cell, std::uint16_t targetType,
                            const char* target, std::uint16_t linkSize, char* link, std::uint16_t* linkLength,
                            std::uint16_t textSize, char* text, std::uint16_t* textLength) {
    return call(
        Operation::GetDrillLink, number,
        [&](Connection& connection) {
            if (const auto offered = connection.offer(&QmdsDriverOps::GetDrillLink, measure, cell, targetType, target,
                                                      linkSize, link, linkLength, textSize, text, textLength))
                return *offered;
            return giveLink(connection, cell, targetType, target, linkSize, link, linkLength, textSize, text,
                            textLength);
        },
        measure, IdList{cell}, targetType, target);
}

// Unlike qmdsGetDrillLink it can report links longer than 65535 characters. The reserved arguments
// go only to the driver.
QmdsStatus qmdsGetDrillLinkEx(QmdsConnection number, QmdsId measure, const QmdsId* cell, std::uint16_t targetType,
                              const char* target, std::uint32_t linkSize, char* link, std::uint32_t* linkLength,
                              std::uint16_t textSize, char* text, std::uint16_t* textLength, void* reserved1,
                              void* reserved2) {
    return call(
        Operation::GetDrillLinkEx, number,
        [&](Connection& connection) {
            if (const auto offered =
                    connection.offer(&QmdsDriverOps::GetDrillLinkEx, measure, cell, targetType, target, linkSize, link,
                                     linkLength, textSize, text, textLength, reserved1, reserved2))
                return *offered;
            return giveLink(connection, cell, targetType, target, linkSize, link, linkLength, textSize, text,
                            textLength);
        },
        measure, IdList{cell}, targetType, target);
}

// Gives the bare conditions of a cell. The driver is not asked, and the target's type and name are
// ignored, so even a target that reads the context gets conditions here.
QmdsStatus qmdsGetSQL(QmdsConnection number, QmdsId measure, const QmdsId* cell, std::uint16_t, const char*,
                      std::uint32_t size, char* conditions, std::uint32_t* length) {
    return call(
        Operation::GetSQL, number,
        [&](Connection& connection) {
            return give(connection, DrillThrough(connection).conditions(cell), size, conditions, length);
        },
        measure, IdList{cell});
}

}  // extern "C"
