// A driver for the tests of everything above the driver interface: cubes in memory, as long as the process lives. Built
// under two prefixes. The cube "demo" is there from the start: products Tea and Ale with sales of 3 and 4, and Mead
// that nobody bought.
#include <cstdio>
#include <cstring>

#include "dataserver/api/tests/driver/state.h"

namespace testdriver {

// Answers the driver's exported operations from cubes held in `files`, which all drivers in the
// process share. Opening copies a cube into a numbered connection, operations reach that copy
// through with(), and closing a writing connection puts the copy back. Queries take two steps:
// Query queues a cell with the address for its value, and FlushQueries computes and writes the
// values, so these addresses must stay valid in between. Failed openings leave their reason in the
// driver, where GetError and Explain read it.
unsigned calls = 0;
std::uint16_t broken = 0;
std::map<std::string, Pointer> pointers;
// Paths that connect() turns down with Packed even though `files` has a cube for them.
std::set<std::string> packed;
std::map<std::string, Cube> files = [] {
    // The numbers run on from 10 and 20, so Mead is 14 and Sales is 22. wideCube() repeats the 14
    // as a literal because these names are local; a new name before Mead would shift it.
    enum : QmdsId { Products = 10, AllProducts, Tea, Ale, Mead, Measures = 20, AllMeasures, Sales };
    Cube cube;
    cube.dimensions = {{Products, 0, AllProducts, 0}, {Measures, FlagMeasure, AllMeasures, 0}};
    // Links are not counted here; counted() fills the counts in when a category is read.
    for (const auto id : {AllProducts, Tea, Ale, Mead}) cube.categories[id] = {id, 0, Products, 0, 0, 0, 0, 0, 0};
    for (const auto id : {AllMeasures, Sales}) cube.categories[id] = {id, 0, Measures, FlagMeasure, 0, 0, 0, 0, 0};
    // Sales is a measure and a category under one id. FindMeasure depends on this: it finds the
    // code on the category and then the measure by the same id.
    cube.measures = {{Sales, FlagMeasure, 0, 0, 1, 23, 0}};
    cube.link(AllProducts, Tea, 0, Link::Main);
    cube.link(AllProducts, Ale, 0, Link::Main);
    cube.link(AllProducts, Mead, 0, Link::Main);
    cube.link(AllMeasures, Sales, 0, Link::Main);
    // Mead and AllMeasures have no text, so a search by code cannot find them and GetText answers
    // StatusNotFound for them.
    const std::pair<QmdsId, const char*> codes[] = {{Products, "Products"}, {AllProducts, "All products"},
                                                    {Tea, "Tea"},           {Ale, "Ale"},
                                                    {Measures, "Measures"}, {Sales, "Sales"}};
    for (const auto& [id, code] : codes) cube.texts[{id, 0}] = code;
    // Sales is the only measure, so its values stand at index 0. All products comes to 7, and
    // Mead, without a row, to missing.
    cube.rows = {{{Tea}, {QmdsValue::int32(3)}}, {{Ale}, {QmdsValue::int32(4)}}};
    return std::map<std::string, Cube>{{"demo", cube}};
}();

// The same with more below Mead than a list can count.
Cube wideCube() {
    // The count lies above the 65,535 that two bytes hold. The ids start beyond those of the demo
    // cube and beyond 999, which Query refuses.
    constexpr QmdsId mead = 14, first = 1000, count = 100'000;
    // Takes "demo" as it is at this moment, with whatever a writing connection has put back by
    // then.
    Cube cube = files.at("demo");
    // Appends directly, since link() would search the growing list for each child. The children
    // get links but no category records, so GetCategory does not find them.
    for (QmdsId id = first; id < first + count; ++id) cube.links[mead].push_back({id, Link::Main});
    return cube;
}

// A category by its code, or null.
const QmdsCategory* findCategory(const Cube& cube, QmdsId dimension, const char* code) {
    // Goes through the categories by ascending id, so the lowest id wins if two in a dimension
    // share a code. Text of kind 0 is the code; categories without one are passed over.
    for (const auto& [id, category] : cube.categories) {
        const auto text = cube.texts.find({id, 0});
        if (category.dimension == dimension && text != cube.texts.end() && text->second == code) return &category;
    }
    return nullptr;
}

// Returns the number of the new connection, or 0 with the reason in the driver's `error`.
QmdsConnection connect(void* driver, const char* source, bool writes) {
    auto& self = *static_cast<Driver*>(driver);
    const auto path = pathOf(source);
    // Built at the first opening and then kept in `files`. This has to come before the search
    // below, which would otherwise miss it.
    if (path == "wide" && !files.contains(path)) files[path] = wideCube();
    const auto file = files.find(path);
    if (file == files.end() || packed.contains(path)) {
        // A path without a cube is reported as missing even if it is also in `packed`.
        self.error = file == files.end() ? FileMissing : Packed;
        return 0;
    }
    const auto number = ++self.lastNumber;
    // The cube is copied, so this connection does not see what others put back later, and its own
    // changes stay private until Close.
    self.connections[number] = {path, writes, file->second, {}, {}};
    self.error = 0;
    return number;
}

}  // namespace testdriver

using namespace testdriver;

extern "C" {

// How often operations on connections were called.
unsigned DRIVER_EXPORT(TestCalls)() {
    return calls;
}

// As if the server had gone.
void DRIVER_EXPORT(TestBreak)(std::uint16_t error) {
    broken = error;
}

// The pointer is what the other operations get as `driver`. The caller holds it until Final
// deletes it.
void* DRIVER_EXPORT(Initial)(const char*) {
    return new Driver;
}
// Cubes are put back in Close, so writing connections must be closed before this.
QmdsStatus DRIVER_EXPORT(Final)(void* driver) {
    delete static_cast<Driver*>(driver);
    return StatusOk;
}
QmdsStatus DRIVER_EXPORT(TerminateClient)(void*, QmdsClient) {
    return StatusOk;
}
// Writes four numbers, so `version` must point to room for four, not one.
QmdsStatus DRIVER_EXPORT(GetDriverAPIVersion)(void*, std::uint32_t* version) {
    const std::uint32_t numbers[] = {1, 0, 8014, 0};
    std::copy(std::begin(numbers), std::end(numbers), version);
    return StatusOk;
}
// The error is kept per driver, not per connection, so it can be read after a failed opening that
// gave no connection. A later successful opening sets it to 0.
std::uint32_t DRIVER_EXPORT(GetError)(void* driver, QmdsConnection) {
    return static_cast<Driver*>(driver)->error;
}
QmdsStatus DRIVER_EXPORT(Explain)(void* driver, QmdsConnection, char* buffer, std::uint16_t size) {
    std::snprintf(buffer, size, "Test driver: error %d", static_cast<Driver*>(driver)->error);
    return StatusOk;
}

// Only `source` matters here; the other arguments are ignored. The connection is opened for
// reading, so Close does not store its cube.
QmdsConnection DRIVER_EXPORT(Open)(void* driver, void*, QmdsClient, const char* source, const char*, const char*,
                                   const char*, const char*, const char*, char*, char*, std::uint32_t) {
    return connect(driver, source, false);
}
QmdsStatus DRIVER_EXPORT(Close)(void* driver, QmdsConnection number) {
    return with(driver, number, [&](Connection& connection) {
        // The whole cube is replaced, so of two writers on one path the last to close wins.
        if (connection.writes) files[connection.path] = connection.cube;
        // Must follow the copy above, because erasing destroys `connection`. Queries that were not
        // flushed go with it, unanswered.
        static_cast<Driver*>(driver)->connections.erase(number);
        return StatusOk;
    });
}

QmdsStatus DRIVER_EXPORT(GetInfo)(void* driver, QmdsConnection number, QmdsCubeInfo* info) {
    return with(driver, number, [&](Connection& connection) {
        const auto& cube = connection.cube;
        *info = {};
        // copy() adds no terminator. The zero comes from clearing the record first and leaving the
        // last byte untouched.
        connection.path.copy(info->path, sizeof info->path - 1);
        std::strcpy(info->type, "Local");
        info->one = 1;
        info->version = 32;
        info->format = cube.flags | CapabilityStatus;
        info->classes = static_cast<std::uint16_t>(cube.classes.size());
        // The map is sorted by id, so its last key is the highest class; 0 means there are none.
        info->lastClass = cube.classes.empty() ? 0 : cube.classes.rbegin()->first;
        info->dimensions = static_cast<std::uint16_t>(cube.dimensions.size());
        info->levels = static_cast<std::uint16_t>(cube.levels.size());
        info->measures = static_cast<std::uint16_t>(cube.measures.size());
        info->categories = static_cast<std::uint32_t>(cube.categories.size());
        info->firstDimension = cube.dimensions.empty() ? 0 : cube.dimensions.front().id;
        info->measureDimension = cube.measureDimension();
        return StatusOk;
    });
}
QmdsStatus DRIVER_EXPORT(GetText)(void* driver, QmdsConnection number, QmdsId object, std::uint16_t kind, char* buffer,
                                  std::uint16_t size) {
    return with(driver, number, [&](Connection& connection) {
        const auto text = connection.cube.texts.find({object, kind});
        if (text == connection.cube.texts.end()) return StatusNotFound;
        // The text is cut at `size`, and a terminator follows only if there is room: "Tea" gets
        // one in 4 bytes but none in 3. Callers have to go by the length.
        const auto length = text->second.copy(buffer, size);
        if (length < size) buffer[length] = 0;
        return StatusOk;
    });
}
QmdsStatus DRIVER_EXPORT(GetTextLength)(void* driver, QmdsConnection number, QmdsId object, std::uint16_t kind,
                                        std::uint16_t* length) {
    return with(driver, number, [&](Connection& connection) {
        const auto text = connection.cube.texts.find({object, kind});
        *length = text == connection.cube.texts.end() ? 0 : static_cast<std::uint16_t>(text->second.size());
        // The length is 0 both for a missing and for an empty text; only the status tells them
        // apart.
        return text == connection.cube.texts.end() ? StatusNotFound : StatusOk;
    });
}
QmdsStatus DRIVER_EXPORT(GetDimension)(void* driver, QmdsConnection number, QmdsId id, QmdsDimension* record) {
    return with(driver, number, [&](Connection& c) { return give(driver, Cube::find(c.cube.dimensions, id), record); });
}
QmdsStatus DRIVER_EXPORT(GetMeasure)(void* driver, QmdsConnection number, QmdsId id, QmdsMeasure* record) {
    return with(driver, number, [&](Connection& c) { return give(driver, Cube::find(c.cube.measures, id), record); });
}
QmdsStatus DRIVER_EXPORT(GetLevel)(void* driver, QmdsConnection number, QmdsId id, QmdsLevel* record) {
    return with(driver, number, [&](Connection& c) { return give(driver, Cube::find(c.cube.levels, id), record); });
}
QmdsStatus DRIVER_EXPORT(GetCategory)(void* driver, QmdsConnection number, QmdsId id, QmdsCategory* record) {
    return with(driver, number, [&](Connection& c) {
        const auto found = c.cube.categories.find(id);
        // Handled here rather than by give(), because the caller gets a counted copy and not the
        // stored record.
        if (found == c.cube.categories.end()) return fail(driver, NotThere);
        *record = c.cube.counted(found->second);
        // The lambda's return type is deduced, so both returns need the same type; the bare
        // constant would not match that of fail().
        return QmdsStatus{StatusOk};
    });
}
QmdsStatus DRIVER_EXPORT(FindCategory)(void* driver, QmdsConnection number, QmdsId dimension, const char* code,
                                       QmdsCategory* record) {
    return with(driver, number, [&](Connection& c) {
        const auto* found = findCategory(c.cube, dimension, code);
        if (found == nullptr) return fail(driver, NotThere);
        *record = c.cube.counted(*found);
        return QmdsStatus{StatusOk};
    });
}
QmdsStatus DRIVER_EXPORT(FindMeasure)(void* driver, QmdsConnection number, const char* code, QmdsMeasure* record) {
    return with(driver, number, [&](Connection& c) {
        const auto* found = findCategory(c.cube, c.cube.measureDimension(), code);
        // A category of the measure dimension without a measure record, such as its root, ends as
        // null, just like an unknown code.
        return give(driver, found == nullptr ? nullptr : Cube::find(c.cube.measures, found->id), record);
    });
}
QmdsStatus DRIVER_EXPORT(GetDimensionList)(void* driver, QmdsConnection number, QmdsId* ids, std::uint16_t capacity,
                                           std::uint16_t* count) {
    return with(driver, number, [&](Connection& c) { return list(idsOf(c.cube.dimensions), ids, capacity, count); });
}
QmdsStatus DRIVER_EXPORT(GetMeasureList)(void* driver, QmdsConnection number, QmdsId* ids, std::uint16_t capacity,
                                         std::uint16_t* count) {
    return with(driver, number, [&](Connection& c) { return list(idsOf(c.cube.measures), ids, capacity, count); });
}
QmdsStatus DRIVER_EXPORT(GetLevelList)(void* driver, QmdsConnection number, QmdsId* ids, std::uint16_t capacity,
                                       std::uint16_t* count) {
    return with(driver, number, [&](Connection& c) { return list(idsOf(c.cube.levels), ids, capacity, count); });
}
QmdsStatus DRIVER_EXPORT(GetClassList)(void* driver, QmdsConnection number, QmdsId* ids, std::uint16_t capacity,
                                       std::uint16_t* count) {
    return with(driver, number, [&](Connection& c) {
        std::vector<QmdsId> classes;
        // Only the ids are listed, in ascending order; the rights stay out.
        for (const auto& [id, rights] : c.cube.classes) classes.push_back(id);
        return list(classes, ids, capacity, count);
    });
}
QmdsStatus DRIVER_EXPORT(GetChildren)(void* driver, QmdsConnection number, QmdsId category, QmdsId* ids,
                                      std::uint16_t capacity, std::uint8_t mainLinks, std::uint16_t* count) {
    return with(driver, number, [&](Connection& c) {
        // One call lists one kind of link; main and alternate children take two calls.
        return list(c.cube.children(category, linkOfRead(mainLinks)), ids, capacity, count);
    });
}
QmdsStatus DRIVER_EXPORT(GetParents)(void* driver, QmdsConnection number, QmdsId category, QmdsId* ids,
                                     std::uint16_t capacity, std::uint8_t mainLinks, std::uint16_t* count) {
    return with(driver, number, [&](Connection& c) {
        return list(c.cube.parents(category, linkOfRead(mainLinks)), ids, capacity, count);
    });
}

QmdsStatus DRIVER_EXPORT(SetQueryContext)(void* driver, QmdsConnection number, const QmdsId* categories) {
    return with(driver, number, [&](Connection& c) {
        // Each call replaces the context. Null or a list that starts with 0 leaves it empty.
        c.context.clear();
        for (; categories != nullptr && *categories != 0; ++categories) c.context.push_back(*categories);
        return StatusOk;
    });
}
QmdsStatus DRIVER_EXPORT(Query)(void* driver, QmdsConnection number, const QmdsId* categories, QmdsValue* value) {
    return with(driver, number, [&](Connection& c) -> QmdsStatus {
        // The context is copied now, so changing it later does not affect queued cells. The
        // query's ids come after it, so its measure overrides one in the context, while other
        // categories narrow further: Ale within a context of Tea matches no row and gives missing.
        auto cell = c.context;
        for (; categories != nullptr && *categories != 0; ++categories) cell.push_back(*categories);
        // An id that makes a query fail on purpose, whether it comes from the context or the call.
        // Nothing is queued then, and earlier queries stay.
        constexpr QmdsId Refused = 999;
        if (std::ranges::find(cell, Refused) != cell.end()) return fail(driver, NotThere);
        c.pending.emplace_back(std::move(cell), value);
        return StatusOk;
    });
}
QmdsStatus DRIVER_EXPORT(FlushQueries)(void* driver, QmdsConnection number) {
    return with(driver, number, [&](Connection& c) {
        // Totals are taken from the cube as it is now, not as it was when the query was queued.
        for (const auto& [cell, value] : c.pending) *value = c.cube.total(cell);
        // Without this the next flush would write again to addresses that the caller may have
        // given up.
        c.pending.clear();
        return StatusOk;
    });
}
QmdsStatus DRIVER_EXPORT(EncodeContext)(void* driver, QmdsConnection number, const QmdsId* categories,
                                        std::uint16_t size, char* buffer, std::uint16_t* length) {
    return with(driver, number, [&](Connection& c) {
        std::string text;
        // Each code ends with a line feed, so Tea and Sales give 10 bytes. The list must not be
        // null here, unlike in SetQueryContext.
        for (; *categories != 0; ++categories) text += c.cube.texts[{*categories, 0}] + "\n";
        *length = static_cast<std::uint16_t>(text.size());
        // A text that does not fit with its terminator is left out whole rather than cut: those 10
        // bytes need a size of 11. `length` still tells the full length.
        std::snprintf(buffer, size, "%s", text.size() < size ? text.c_str() : "");
        return StatusOk;
    });
}

// Fails without touching the buffer.
QmdsStatus DRIVER_EXPORT(GetDLLList)(void*, void*, char*, std::uint16_t) {
    return StatusFailed;
}
QmdsStatus DRIVER_EXPORT(GetServerList)(void*, void*, const char* type, char* buffer, std::uint16_t size) {
    // One entry, closed by a tab. It repeats `type`, so the answer shows which argument arrived;
    // GetDBMSList does the same with `server`.
    std::snprintf(buffer, size, "%s server\t", type);
    return StatusOk;
}
QmdsStatus DRIVER_EXPORT(GetDBMSList)(void*, void*, const char*, const char* server, char* buffer, std::uint16_t size) {
    std::snprintf(buffer, size, "cube of %s\t", server);
    return StatusOk;
}
QmdsStatus DRIVER_EXPORT(GetDBInfo)(void*, void*, const char* type, const char* server, const char* entry, char* source,
                                    std::uint16_t size, char*, std::uint16_t) {
    // The three parts are joined by semicolons: a, b and c give "a;b;c". The second buffer is left
    // unwritten.
    std::snprintf(source, size, "%s;%s;%s", type, server, entry);
    return StatusOk;
}

QmdsStatus DRIVER_EXPORT(GetCurrencyList)(void* driver, QmdsConnection number, QmdsCurrency* records,
                                          std::uint16_t capacity, std::uint16_t* count) {
    return with(driver, number, [&](Connection& c) { return list(c.cube.currencies, records, capacity, count); });
}
QmdsStatus DRIVER_EXPORT(GetCurrency)(void* driver, QmdsConnection number, const char* code, QmdsCurrency* record) {
    return with(driver, number, [&](Connection& c) {
        // The comparison stops at the size of the field, so a code that fills it without a
        // terminator is not read past its end.
        for (const auto& each : c.cube.currencies)
            if (std::strncmp(each.code, code, sizeof each.code) == 0) return give(driver, &each, record);
        return fail(driver, NotThere);
    });
}
QmdsStatus DRIVER_EXPORT(GetStatus)(void* driver, QmdsConnection number, QmdsCubeStatus* status) {
    return with(driver, number, [&](Connection& c) {
        *status = c.cube.status;
        return StatusOk;
    });
}

}  // extern "C"
