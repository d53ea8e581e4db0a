// Reads of single objects and of their texts, and the lists of a cube's dimensions, levels and measures.
#include <algorithm>
#include <limits>
#include <string>
#include <utility>

#include "dataserver/local/operation.h"
#include "dataserver/local/read/answers.h"
#include "dataserver/local/read/tree.h"
#include "dataserver/local/read/visibility.h"
#include "dataserver/util/value.h"

// Looks up objects of the cube by id or by code and hands out copies of their records, texts and
// ids. An entry point gets a record from one of the visible... or find... helpers, which tell a
// missing object from a hidden one, and answer or answerCategory passes it to the caller.
// Categories go through asShown on the way, so that their counts fit what the user can see. Lists
// take the order of the cube's tables, except for measures, which follow their tree.
#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {

// Replaces the stored numbers of parents and children by those of the relatives the user can see.
// The record is taken by value, so the caller's own stays as it was.
Result<CategoryRecord> asShown(CubeConnection& cube, CategoryRecord category) {
    // Nothing can be out of view here, so the stored counts hold and no links are read.
    if (findsAll(cube, category.dimension) && classesInForce(cube).empty()) return category;
    // The loop overwrites counts in `category`. The links are read with this untouched copy, so
    // they don't depend on counts already cut down.
    const CategoryRecord stored = category;
    // Ties each count to the links it stands for; a count paired with the wrong direction or link
    // would be silently wrong.
    const struct {
        Direction direction;
        Link link;
        std::uint16_t* count;
    } lists[] = {{Direction::Down, Link::Main, &category.children},
                 {Direction::Down, Link::Alternate, &category.alternateChildren},
                 {Direction::Up, Link::Main, &category.parents},
                 {Direction::Up, Link::Alternate, &category.alternateParents}};
    for (const auto& [direction, link, count] : lists) {
        // Filtering can't raise a count, so a stored 0 needs no read.
        if (*count == 0) continue;
        auto relatives =
            direction == Direction::Down ? cube.links.children(stored, link) : cube.links.parents(stored, link);
        if (relatives) TRY(keepVisible(cube, *relatives));
        if (!relatives) return failed(relatives);
        // The field has 16 bits: 70000 visible children are shown as 65535 instead of wrapping
        // round to 4464.
        constexpr std::size_t Most = std::numeric_limits<std::uint16_t>::max();
        *count = static_cast<std::uint16_t>(std::min(relatives->size(), Most));
    }
    return category;
}

// A missing category keeps the error of the lookup, while a hidden one gives NotVisible. Callers
// tell the two apart by it.
Result<CategoryRecord> visibleCategory(CubeConnection& cube, std::uint32_t id) {
    auto category = cube.categories.get(id);
    if (!category) return category;
    auto visible = TRY(isShown(cube, *category));
    if (!visible) return fail(Error::NotVisible, Location::Category, id);
    return category;
}

Result<QmdsDimension> visibleDimension(CubeConnection& cube, std::uint32_t id) {
    const DimensionEntry* dimension = cube.dimensions.find(id);
    if (!dimension) return fail(Error::NotFound, Location::Dimension, id);
    if (!dimension->visible) return fail(Error::NotVisible, Location::Dimension, id);
    auto answer = startOf<QmdsDimension>(static_cast<const DimensionRecord&>(*dimension));
    // With classes in force the tree begins at another root for this user. Clients that start from
    // the record's root, and qmdsmvGetDefaultCategory, depend on this.
    if (!classesInForce(cube).empty()) answer.rootCategory = dimension->effectiveRoot;
    return answer;
}

// Compares codes letter for letter and takes the first match in table order. Visibility isn't
// looked at, so callers have to check it on what they find.
Result<std::uint32_t> findDimension(CubeConnection& cube, std::string_view name) {
    for (const DimensionEntry& dimension : cube.dimensions) {
        // A dimension without a code is passed over; another failure to read ends the search.
        auto text = TRY(ifPresent(cube.texts.get(dimension.id, TextKind::Code)));
        if (text && *text == name) return dimension.id;
    }
    return fail(Error::NameNotFound, Location::Dimension);
}

namespace {

Result<QmdsMeasure> visibleMeasure(CubeConnection& cube, std::uint32_t id) {
    const MeasureEntry* measure = cube.measures.find(id);
    if (!measure) return fail(Error::NotFound, Location::Measure, id);
    if (!measure->visible) return fail(Error::NotVisible, Location::Measure, id);
    return startOf<QmdsMeasure>(static_cast<const MeasureRecord&>(*measure));
}

// By its code, which no other category of the dimension has.
Result<CategoryRecord> findCategory(CubeConnection& cube, std::uint32_t dimension, std::string_view code) {
    auto id = TRY(cube.categories.find(dimension, code));
    // The code may belong to a category out of view, which then fails with NotVisible rather than
    // as unknown.
    return visibleCategory(cube, id);
}

// Gives the result of a read to the caller.
template <class Answer, class Record>
Result<> answer(Result<Record>&& record, Answer* to) {
    // The error of the read goes before that of a missing pointer, and in both cases nothing is
    // written.
    if (!record) return failed(record);
    if (!to) return fail(Error::InvalidArgument, Location::Object);
    *to = startOf<Answer>(*record);
    return {};
}

Result<> answerCategory(CubeConnection& cube, Result<CategoryRecord>&& record, QmdsCategory* to) {
    // A failed lookup is left as it is. If the counting fails, its error takes the place of the
    // record, and answer reports it.
    if (record) record = asShown(cube, *record);
    return answer(std::move(record), to);
}

// Works for tables whose entries have `id` and `visible`, and keeps the order of the table.
template <class Entry>
std::vector<QmdsId> visibleIds(const Table<Entry>& table) {
    std::vector<QmdsId> ids;
    for (const Entry& entry : table)
        if (entry.visible) ids.push_back(entry.id);
    return ids;
}

// In the order of the measure dimension's tree. Hidden folders hide what is in them.
Result<std::vector<QmdsId>> measuresInOrder(CubeConnection& cube) {
    std::vector<QmdsId> ids;
    const DimensionEntry* dimension = cube.dimensions.find(cube.main.measureDimension);
    // A cube without a measure tree has an empty list of measures, not an error.
    if (!dimension || dimension->root == 0) return ids;
    TRY(walkTree(cube, dimension->root, Direction::Down, {Link::Main},
                 [&](const CategoryRecord& category, std::uint32_t) -> Result<Next> {
                     // Passes over the whole subtree. A check of each measure alone would still
                     // list visible measures in a hidden folder.
                     if (category.flags & qmds::FlagHidden) return Next::Beside;
                     // A folder isn't a measure itself, but the walk goes on to those inside it.
                     if (!(category.flags & qmds::FlagMeasure)) return Next::Further;
                     auto visible = TRY(isShown(cube, category));
                     if (visible) ids.push_back(category.id);
                     // Measures can lie below other measures, so the walk doesn't end at one, even
                     // if it isn't shown.
                     return Next::Further;
                 }));
    return ids;
}

Result<std::string> visibleText(CubeConnection& cube, std::uint32_t object, std::uint16_t kind) {
    // The kind comes from the client as a bare number and has to be in range before the cast to
    // TextKind below.
    if (kind >= qmds::TextKindCount) return fail(Error::NameNotFound, Location::Text, object);
    // Checked before the text is read, so a hidden object answers NotVisible whether or not it has
    // such a text.
    auto visible = TRY(isObjectVisible(cube, object));
    if (!visible) return fail(Error::NotVisible, Location::Text, object);
    return cube.texts.get(object, static_cast<TextKind>(kind));
}

}  // namespace
}  // namespace local

using namespace local;

extern "C" {

// ---- Texts

QmdsStatus qmdsmvGetText(void* driver, QmdsConnection connection, QmdsId object, std::uint16_t kind, char* buffer,
                         std::uint16_t size) {
    return operation(driver, connection, Location::Text, [&](CubeConnection& cube) -> Result<> {
        // Read before the buffer is looked at, so a call with a null buffer still tells whether
        // the text can be had.
        auto text = TRY(visibleText(cube, object, kind));
        // One that fills the buffer has no ending zero, so that readers know when to ask for more.
        if (buffer && text.copy(buffer, size) < size) buffer[text.size()] = 0;
        return {};
    });
}

QmdsStatus qmdsmvGetTextLength(void* driver, QmdsConnection connection, QmdsId object, std::uint16_t kind,
                               std::uint16_t* length) {
    return operation(driver, connection, Location::Text, [&](CubeConnection& cube) -> Result<> {
        *length = 0;
        // The length doesn't count an ending zero. For "Cost" it is 4, and qmdsmvGetText needs a
        // buffer of 5 to end the text with a zero.
        auto text = TRY(visibleText(cube, object, kind));
        *length = static_cast<std::uint16_t>(text.size());
        return {};
    });
}

// ---- Records

QmdsStatus qmdsmvGetDimension(void* driver, QmdsConnection connection, QmdsId id, QmdsDimension* record) {
    return operation(driver, connection, Location::Dimension,
                     [&](CubeConnection& cube) { return answer(visibleDimension(cube, id), record); });
}

QmdsStatus qmdsmvGetLevel(void* driver, QmdsConnection connection, QmdsId id, QmdsLevel* record) {
    return operation(driver, connection, Location::Level, [&](CubeConnection& cube) -> Result<> {
        const LevelEntry* level = cube.levels.find(id);
        if (!level) return fail(Error::NotFound, Location::Level, id);
        if (!level->visible) return fail(Error::NotVisible, Location::Dimension, id);
        *record = startOf<QmdsLevel>(static_cast<const LevelRecord&>(*level));
        return {};
    });
}

QmdsStatus qmdsmvGetCategory(void* driver, QmdsConnection connection, QmdsId id, QmdsCategory* record) {
    // The lookup gives the stored record, and answerCategory then adapts its counts to the user.
    return operation(driver, connection, Location::Category,
                     [&](CubeConnection& cube) { return answerCategory(cube, visibleCategory(cube, id), record); });
}

QmdsStatus qmdsmvGetMeasure(void* driver, QmdsConnection connection, QmdsId id, QmdsMeasure* record) {
    return operation(driver, connection, Location::Measure,
                     [&](CubeConnection& cube) { return answer(visibleMeasure(cube, id), record); });
}

// ---- By name

QmdsStatus qmdsmvFindDimension(void* driver, QmdsConnection connection, const char* name, QmdsDimension* record) {
    return operation(driver, connection, Location::Dimension, [&](CubeConnection& cube) -> Result<> {
        auto id = TRY(findDimension(cube, name ? name : ""));
        // The search finds hidden dimensions as well; this second step turns them down with
        // NotVisible.
        return answer(visibleDimension(cube, id), record);
    });
}

QmdsStatus qmdsmvFindCategory(void* driver, QmdsConnection connection, QmdsId dimension, const char* code,
                              QmdsCategory* record) {
    return operation(driver, connection, Location::Category, [&](CubeConnection& cube) {
        // A null code is searched as an empty one. Finding by code ends in the same steps as
        // reading by id, so both give the same record.
        return answerCategory(cube, findCategory(cube, dimension, code ? code : ""), record);
    });
}

QmdsStatus qmdsmvFindMeasure(void* driver, QmdsConnection connection, const char* code, QmdsMeasure* record) {
    return operation(driver, connection, Location::Measure, [&](CubeConnection& cube) -> Result<> {
        // Measures are categories of the measure dimension and share their ids, so a code found
        // there leads to the entry in the table of measures. A missing code is turned into an
        // error that names the measure as its place.
        auto id = TRY(ifPresent(cube.categories.find(cube.main.measureDimension, code ? code : "")));
        if (!id) return fail(Error::NotFound, Location::Measure);
        return answer(visibleMeasure(cube, *id), record);
    });
}

// A dimension may name the category that clients begin with.
QmdsStatus qmdsmvGetDefaultCategory(void* driver, QmdsConnection connection, QmdsId dimension, QmdsCategory* record) {
    return operation(driver, connection, Location::Category, [&](CubeConnection& cube) -> Result<> {
        // Comes first, so a hidden dimension fails here and doesn't give away its default
        // category. It also supplies the root used below.
        auto found = TRY(visibleDimension(cube, dimension));
        // Of a dimension this text is its default category.
        auto code = TRY(ifPresent(cube.texts.get(dimension, TextKind::Calculation)));
        // A default category that is missing, hidden or can't be read isn't an error: the inner
        // condition drops the failure, and the root is answered instead.
        if (code)
            if (auto named = findCategory(cube, dimension, *code))
                return answerCategory(cube, std::move(named), record);
        // With classes in force this is already the user's own root, put there by
        // visibleDimension.
        return answerCategory(cube, visibleCategory(cube, found.rootCategory), record);
    });
}

// ---- Lists

QmdsStatus qmdsmvGetDimensionList(void* driver, QmdsConnection connection, QmdsId* ids, std::uint16_t capacity,
                                  std::uint16_t* count) {
    return operation(driver, connection, Location::Dimension, [&](CubeConnection& cube) -> Result<> {
        answerList(visibleIds(cube.dimensions), ids, capacity, count);
        return {};
    });
}

QmdsStatus qmdsmvRealDimensionList(void* driver, QmdsConnection connection, QmdsId* ids, std::uint16_t capacity,
                                   std::uint16_t* count) {
    return operation(driver, connection, Location::Dimension, [&](CubeConnection& cube) -> Result<> {
        std::vector<QmdsId> all;
        // No check of visibility, unlike in qmdsmvGetDimensionList. An id from this list may
        // therefore be refused by qmdsmvGetDimension.
        for (const DimensionEntry& dimension : cube.dimensions) all.push_back(dimension.id);
        answerList(all, ids, capacity, count);
        return {};
    });
}

QmdsStatus qmdsmvGetLevelList(void* driver, QmdsConnection connection, QmdsId* ids, std::uint16_t capacity,
                              std::uint16_t* count) {
    return operation(driver, connection, Location::Level, [&](CubeConnection& cube) -> Result<> {
        answerList(visibleIds(cube.levels), ids, capacity, count);
        return {};
    });
}

QmdsStatus qmdsmvGetMeasureList(void* driver, QmdsConnection connection, QmdsId* ids, std::uint16_t capacity,
                                std::uint16_t* count) {
    return operation(driver, connection, Location::Measure, [&](CubeConnection& cube) -> Result<> {
        // Taken from the tree and not from the table, so clients can show measures as they are
        // arranged in their folders.
        auto measures = TRY(measuresInOrder(cube));
        answerList(measures, ids, capacity, count);
        return {};
    });
}

QmdsStatus qmdsmvGetMeasureDimensionList(void* driver, QmdsConnection connection, QmdsId measure, QmdsId* ids,
                                         std::uint16_t capacity, std::uint16_t* count) {
    return operation(driver, connection, Location::Dimension, [&](CubeConnection& cube) -> Result<> {
        constexpr std::uint16_t NoPart = 4;  // kind of allocation: the dimension says nothing about the measure
        // The record isn't needed; the call is there to fail for a measure that is missing or
        // hidden.
        TRY(visibleMeasure(cube, measure));
        std::vector<QmdsId> dimensions;
        for (const DimensionEntry& dimension : cube.dimensions) {
            if (!dimension.visible) continue;
            // The allocation at the root speaks for the whole dimension.
            auto allocation = TRY(ifPresent(cube.rights.allocation(measure, dimension.root)));
            // Without an allocation the dimension counts as one that applies. Of three visible
            // dimensions with no allocation, kind 1 and kind 4, the first two are listed.
            if (!allocation || allocation->kind != NoPart) dimensions.push_back(dimension.id);
        }
        answerList(dimensions, ids, capacity, count);
        return {};
    });
}

}  // extern "C"
