// The saved queries of a report in an archive. Each record begins with its schema (support/archive.h); all numbers but
// the named ones have 32 bits.
//
//   list       2 | value filters | keys | count | for each query its key (8 bits) and its object
//   filters    1 | how many | each filter | the last id that was given
//   filter     2 | name | dimension | measure | mode, operator (8 bits each) | count | two bounds (64 bits each) | id |
//              the categories that it is based on
//   keys       1 | 8 | a bit for each of the 256 keys
//   query      1 | name | alias                         begins each of these:
//   find       2 | query | text | 11 settings (8 bits each) | everywhere (8 bits) | else: whether it is a dimension
//              (8 bits), and the object | context sensitive (8 bits)
//   parentage  1 | query | lowest | levels (16 bits) | category
//   subset     4 | query | no drill path, no other path (8 bits each) | dimension | drill path | levels | other path |
//              keys of find queries | included, excluded and level categories | drill paths of both | id of its filter
//
// An object is 1 and its record, or 0 for none. A dimension's: 4 | code | 0 (8 bits) | which names it shows. A
// category's or measure's: 1 | place of its dimension | number in the report | 0 (8 bits). A level's: name | text kind
// (8 bits) | place of its dimension.
#include <algorithm>
#include <array>
#include <cmath>

#include "client/queries/queries.h"
#include "client/support/archive.h"

namespace queries {

namespace {

using support::ArchiveReader;
using support::ArchiveWriter;
using Choice = AdvancedSubset::Choice;

// The reader accepts exactly these numbers. Whoever changes the fields of a record has to change
// them in RecordWriter and RecordReader alike.
constexpr int ListSchema = 2, FiltersSchema = 1, FilterSchema = 2, KeysSchema = 1, QuerySchema = 1, FindSchema = 2,
              ParentageSchema = 1, SubsetSchema = 4, DimensionSchema = 4, CategorySchema = 1;
constexpr std::uint16_t ClassSchema = 1;
// Writing takes the name at the index of the variant, so a new order in Definition needs the same
// order here. Reading goes by the name.
constexpr std::array classNames = {"CFindQuery", "CParentageQuery", "CQualifyQuery"};  // as in Definition

// 8 words of 32 bits hold one bit for each of the 256 keys.
constexpr std::uint32_t KeyWords = 8;
// Stands in the file for a bound that isn't given, and is read back as none.
constexpr double Unset = -2147483648.0;  // a bound

// These two kinds tell whether a level is stored by its code or by its label.
constexpr auto CodeKind = static_cast<std::uint8_t>(qmds::TextKind::Code);
constexpr auto LabelKind = static_cast<std::uint8_t>(qmds::TextKind::Label);

// ---- Writing

class RecordWriter {
  public:
    // Only references are kept, so the archive and the objects must outlive the writer.
    RecordWriter(ArchiveWriter& archive, FileObjects& objects) : archive_(archive), objects_(objects) {}

    // The type of the definition selects the put() that writes the whole record, names included.
    void operator()(const SavedQuery& query) {
        std::visit([&](const auto& definition) { put(query, definition); }, query.definition);
    }
    // The fields have no names in the archive, so RecordReader::filter() must take them in the
    // same order and with the same sizes.
    void operator()(const ValueFilter& filter) {
        archive_.putSchema(FilterSchema);
        archive_.putText(filter.name);
        category(filter.dimension);
        category(filter.measure);
        archive_.put<std::int8_t>(static_cast<std::int8_t>(filter.mode));
        archive_.put<std::int8_t>(static_cast<std::int8_t>(filter.comparison));
        archive_.put<std::int32_t>(filter.count);
        archive_.put<double>(filter.bound.value_or(Unset));
        archive_.put<double>(filter.secondBound.value_or(Unset));
        archive_.put<std::int32_t>(filter.id);
        list(filter.basedOn, [this](const CubeObject& object) { category(object); });
    }

  private:
    // Two schemas follow each other: that of the record and that of the part which the three kinds
    // of query share.
    void names(int schema, const SavedQuery& query) {
        archive_.putSchema(schema);
        archive_.putSchema(QuerySchema);
        archive_.putText(query.name);
        archive_.putText(query.alias);
    }
    void flag(bool value) { archive_.put<std::uint8_t>(value); }

    // Writes 1 or 0 and tells the caller whether a record has to follow. A missing object counts
    // as there, so that its names aren't lost.
    bool isThere(const CubeObject& object) {
        const bool isThere = object || object.isMissing;
        archive_.put<std::int32_t>(isThere);
        return isThere;
    }
    void dimension(const CubeObject& root) {
        if (!isThere(root)) return;
        const cube::Dimension dimension = objects_.cube.category(root.id).dimension();
        archive_.putSchema(DimensionSchema);
        // A missing dimension goes back under the name with which it was read.
        archive_.putText(root.isMissing ? root.dimension : dimension.code());
        archive_.put<std::uint8_t>(CodeKind);
        // The reader skips this number and the byte before it, 5 bytes in all, so their sizes must
        // not change on one side only.
        const bool showsShort = dimension.shownNames() == cube::Text::ShortName;
        archive_.put<std::int32_t>(static_cast<std::int32_t>(showsShort ? qmds::TextKind::Tag : qmds::TextKind::Label));
    }
    void category(const CubeObject& object) {
        if (!isThere(object)) return;
        archive_.putSchema(CategorySchema);
        // The reader passes over the place of the dimension; the number in the next line is enough
        // to find the category again.
        archive_.put<std::int32_t>(objects_.dimension(object));
        archive_.put<std::uint32_t>(objects_.number(object));
        archive_.put<std::uint8_t>(0);
    }
    void level(QmdsId id) {
        const cube::Level level(objects_.cube, id);
        // A level without a code is stored by its label, and the kind written below says which of
        // the two it is.
        const std::string code = level.code();
        isThere(id);
        archive_.putText(code.empty() ? level.label() : code);
        archive_.put<std::uint8_t>(code.empty() ? LabelKind : CodeKind);
        archive_.put<std::int32_t>(objects_.dimension(level.dimension().root()));
    }
    template <class Items, class Put>
    void list(const Items& items, Put&& put) {
        // This count has 32 bits and belongs to list() of the reader. Counts from putCount() are
        // read with getCount(); the two can't be exchanged.
        archive_.put<std::uint32_t>(static_cast<std::uint32_t>(items.size()));
        for (const auto& item : items) put(item);
    }

    void put(const SavedQuery& query, const FindQuery& find) {
        names(FindSchema, query);
        archive_.putText(find.text);
        // The others are those of searches through a report: downwards, with both kinds of headings, on this layer.
        const std::uint8_t settings[] = {0,
                                         static_cast<std::uint8_t>(find.match),
                                         find.wholeName,
                                         find.matchCase,
                                         find.wildcards,
                                         find.showsOptions,
                                         1,
                                         1,
                                         0,
                                         0,
                                         static_cast<std::uint8_t>(find.name)};
        // The reader takes these 11 bytes as one to skip, the match, four flags, four to skip and
        // the kind of name: 1 + 1 + 4 + 4 + 1.
        archive_.putBytes(settings);
        const CubeObject& scope = find.scope;
        // No scope at all is a search everywhere, and then neither the second flag nor an object
        // follows. A missing scope is written as an object.
        const bool isEverywhere = !scope && !scope.isMissing;
        flag(isEverywhere);
        if (!isEverywhere) {
            // What is missing can't be looked up in the cube; without a code it was a whole
            // dimension.
            const bool isDimension = scope.isMissing ? scope.code.empty() : objects_.cube.category(scope.id).isRoot();
            flag(isDimension);
            isDimension ? dimension(scope) : category(scope);
        }
        flag(find.isContextSensitive);
    }
    void put(const SavedQuery& query, const ParentageQuery& parentage) {
        names(ParentageSchema, query);
        // The lowest level is told twice: Lowest gives 1 and then 0, NextTwoLevels gives 0 and
        // then 2.
        archive_.put<std::int32_t>(parentage.reach == Reach::Lowest);
        archive_.put<std::int16_t>(static_cast<std::int16_t>(parentage.reach));
        category(parentage.category);
    }
    void put(const SavedQuery& query, const AdvancedSubset& subset) {
        const auto hasPath = [](const CubeObject& path) { return path || path.isMissing; };
        // The categories right below the root, whose order gives the drill paths their numbers
        // further down.
        const cube::Categories paths = objects_.cube.category(subset.dimension.id).allChildren();
        names(SubsetSchema, query);
        // The flags say that there is no path, hence the negation. Both stand before the
        // dimension, while the paths themselves follow later, one after the dimension and one
        // after the levels.
        flag(!hasPath(subset.drillPath));
        flag(!hasPath(subset.otherPath));
        dimension(subset.dimension);
        if (hasPath(subset.drillPath)) category(subset.drillPath);
        list(subset.levels, [this](QmdsId id) { level(id); });
        if (hasPath(subset.otherPath)) category(subset.otherPath);
        // A key takes one byte, so the bytes of the vector are the list itself.
        archive_.putCount(static_cast<std::uint32_t>(subset.findQueries.size()));
        archive_.putBytes(subset.findQueries);
        // First only the categories of both lists; their drill paths follow in a second pass, in
        // the same order, so that the reader can join them by index.
        for (const auto* choices : {&subset.included, &subset.excluded})
            list(*choices, [this](const Choice& choice) { category(choice.category); });
        // An empty list of level categories. The reader expects its count at this place.
        archive_.put<std::uint32_t>(0);
        // Drill paths count from 1, in the order below the root.
        for (const auto* choices : {&subset.included, &subset.excluded}) {
            archive_.putCount(static_cast<std::uint32_t>(choices->size()));
            for (const Choice& choice : *choices) {
                // The third category below the root gives place 2 and is written as 3, while 0
                // stands for the main path. A path that isn't found among three becomes 4, which
                // the reader takes for the main path.
                const auto place = std::ranges::find(paths.ids(), choice.drillPath) - paths.ids().begin();
                archive_.put<std::int32_t>(choice.drillPath == 0 ? 0 : static_cast<std::int32_t>(place) + 1);
            }
        }
        archive_.put<std::int32_t>(subset.valueFilter);
    }

    ArchiveWriter& archive_;
    FileObjects& objects_;
};

// ---- Reading

class RecordReader {
  public:
    RecordReader(ArchiveReader& archive, FileObjects& objects) : archive_(archive), objects_(objects) {}

    // Only the very number that is wanted passes; there is no reading of lower ones. The second
    // argument names the records in the message.
    void schema(int wanted, const char* what) {
        if (archive_.getSchema() != wanted)
            archive_.fail(std::string("The report's ") + what + " were written by another version");
    }
    // The function for each kind fills in name and alias through the reference and returns the
    // definition, which is then assigned.
    SavedQuery query(std::string_view className) {
        SavedQuery query;
        if (className == classNames[0])
            query.definition = find(query);
        else if (className == classNames[1])
            query.definition = parentage(query);
        else if (className == classNames[2])
            query.definition = subset(query);
        else
            archive_.fail("A saved query is of an unknown kind");
        return query;
    }
    ValueFilter filter() {
        ValueFilter filter;
        schema(FilterSchema, "restrictions by value");
        filter.name = archive_.getText();
        // The dimension is stored as a category, namely its root, and so is read like one.
        filter.dimension = category();
        filter.measure = category();
        filter.mode = choice<ValueFilter::Mode, std::int8_t>(-1, 2);
        filter.comparison = choice<ValueFilter::Operator, std::int8_t>(-1, 7);
        filter.count = archive_.get<std::int32_t>();
        // A bound that is Unset, infinite or not a number stays empty.
        for (auto* bound : {&filter.bound, &filter.secondBound})
            if (const double value = archive_.get<double>(); std::isfinite(value) && value != Unset) *bound = value;
        // Negative ids are refused, as -1 in a subset means that it has no filter.
        filter.id = choice<int, std::int32_t>(0, MostFilterId);
        list(filter.basedOn, [this] { return category(); });
        return filter;
    }

  private:
    // Stored is the type in the archive, Value the one in the program. The range is checked before
    // the cast, so that an enum gets none but its own values: a match of 3 fails, as 0 to 2 are
    // allowed.
    template <class Value, class Stored>
    Value choice(int first, int last) {
        const int value = archive_.get<Stored>();
        if (value < first || value > last)
            archive_.fail("A setting of a saved query is " + std::to_string(value) + ", not a number from " +
                          std::to_string(first) + " to " + std::to_string(last));
        return static_cast<Value>(value);
    }
    bool flag() { return archive_.get<std::uint8_t>() != 0; }
    void names(int wanted, SavedQuery& query) {
        schema(wanted, "saved queries");
        schema(QuerySchema, "saved queries");
        query.name = archive_.getText();
        query.alias = archive_.getText();
    }
    template <class Item, class Get>
    void list(std::vector<Item>& items, Get&& get) {
        // The vector grows with the items that were really read; nothing is reserved for the count
        // that the archive claims.
        for (auto count = archive_.get<std::uint32_t>(); count > 0; --count) items.push_back(get());
    }

    CubeObject dimension() {
        if (archive_.get<std::int32_t>() == 0) return {};
        schema(DimensionSchema, "dimensions");
        const std::string name = archive_.getText();
        // Passes over the kind of the code and the kind of names shown, 1 + 4 bytes.
        archive_.getBytes(sizeof(std::uint8_t) + sizeof(std::int32_t));
        // The dimension is looked up by name. One that the cube lacks comes back as missing and is
        // noted.
        return objects_.root(name);
    }
    CubeObject category() {
        if (archive_.get<std::int32_t>() == 0) return {};
        schema(CategorySchema, "categories");
        // The place of the dimension isn't needed, but has to be read to reach the number.
        archive_.get<std::int32_t>();
        CubeObject found = objects_.object(archive_.get<std::uint32_t>());
        // Here a record was present, so an object without an id is missing, even if its number is
        // 0. Only the leading 0 above means none.
        found.isMissing = !found;
        archive_.get<std::uint8_t>();
        return found;
    }
    QmdsId level() {
        if (archive_.get<std::int32_t>() == 0) return 0;
        const std::string name = archive_.getText();
        // Name and kind are read in statements of their own, because C++ doesn't fix the order in
        // which the arguments of a call are evaluated.
        const bool isLabel = archive_.get<std::uint8_t>() == LabelKind;
        // A level that the cube lacks gives 0, and its name is noted; subset() drops the zeros.
        return objects_.level(archive_.get<std::int32_t>(), name, isLabel ? cube::Text::Label : cube::Text::Code).id;
    }

    FindQuery find(SavedQuery& query) {
        FindQuery find;
        names(FindSchema, query);
        find.text = archive_.getText();
        // The first of the 11 settings has no field in FindQuery.
        archive_.get<std::uint8_t>();
        find.match = choice<support::Match, std::uint8_t>(0, 2);
        // The order of the fields is the one in which the writer puts them down.
        for (bool* setting : {&find.wholeName, &find.matchCase, &find.wildcards, &find.showsOptions}) *setting = flag();
        // These four settings have no field either; the kind of name comes after them.
        archive_.getBytes(4);
        find.name = choice<support::NameKind, std::uint8_t>(0, 2);
        if (!flag()) {
            find.scope = flag() ? dimension() : category();
            // A scope that was announced but not found must count as missing, or the search would
            // run everywhere.
            find.scope.isMissing = !find.scope;
        }
        find.isContextSensitive = flag();
        return find;
    }
    ParentageQuery parentage(SavedQuery& query) {
        ParentageQuery parentage;
        names(ParentageSchema, query);
        const bool isLowest = archive_.get<std::int32_t>() != 0;
        // The number is read and checked even for the lowest level, since the category stands
        // behind it.
        parentage.reach = choice<Reach, std::int16_t>(0, 2);
        // The flag wins over the number.
        if (isLowest) parentage.reach = Reach::Lowest;
        parentage.category = category();
        return parentage;
    }
    AdvancedSubset subset(SavedQuery& query) {
        AdvancedSubset subset;
        names(SubsetSchema, query);
        // The flags are read from left to right: each declarator is finished before the next one
        // begins.
        const bool hasPath = !flag(), hasOtherPath = !flag();
        subset.dimension = dimension();
        if (hasPath) subset.drillPath = category();
        list(subset.levels, [this] { return level(); });
        // These are the levels that the cube lacks.
        std::erase(subset.levels, 0u);
        if (hasOtherPath) subset.otherPath = category();
        const auto keys = archive_.getBytes(archive_.getCount());
        subset.findQueries.assign(keys.begin(), keys.end());
        std::vector<CubeObject> levelCategories;
        // For now each choice lies on the main drill path; the numbers that tell the real one come
        // after the level categories.
        for (auto* choices : {&subset.included, &subset.excluded})
            list(*choices, [this] { return Choice{category().id, 0}; });
        // They are read only to get past them and are not kept.
        list(levelCategories, [this] { return category(); });
        // This needs the dimension read above, and must give the same order as in the writer.
        const cube::Categories paths = objects_.cube.category(subset.dimension.id).allChildren();
        for (auto* choices : {&subset.included, &subset.excluded}) {
            const std::uint32_t count = archive_.getCount(sizeof(std::int32_t));
            for (std::uint32_t i = 0; i < count; ++i) {
                // The number 0 wraps to 4294967295, fails the test below and so leaves the main
                // path; 2 becomes index 1.
                const auto path = static_cast<std::uint32_t>(archive_.get<std::int32_t>()) - 1;
                // The number is read before this test, so that the archive stays in step even when
                // there are more paths than choices.
                if (i < choices->size() && path < paths.size()) (*choices)[i].drillPath = paths.ids()[path];
            }
            // Only now may choices without a category go. Removed earlier, they would shift the
            // others: of three choices with the paths 1, 2 and 3, losing the second would give the
            // third one path 2.
            std::erase_if(*choices, [](const Choice& choice) { return choice.category == 0; });
        }
        subset.valueFilter = archive_.get<std::int32_t>();
        return subset;
    }

    ArchiveReader& archive_;
    FileObjects& objects_;
};

}  // namespace

void Queries::write(ArchiveWriter& archive, References& references) const {
    FileObjects objects(*cube_, references);
    RecordWriter write(archive, objects);
    archive.putSchema(ListSchema);
    archive.putSchema(FiltersSchema);
    archive.put<std::uint32_t>(static_cast<std::uint32_t>(filters_.size()));
    for (const ValueFilter& filter : filters_) write(filter);
    // The last id that was given, or -1 if there was none.
    archive.put<std::int32_t>(nextFilter_ - 1);

    std::array<std::uint32_t, KeyWords> used{};
    // Key 37 sets bit 5 of word 1, as 37 / 32 is 1 and 37 % 32 is 5.
    for (const auto& [key, query] : queries_) used[key / 32] |= 1u << key % 32;
    archive.putSchema(KeysSchema);
    archive.put<std::uint32_t>(KeyWords);
    for (const std::uint32_t word : used) archive.put<std::uint32_t>(word);

    archive.putCount(static_cast<std::uint32_t>(queries_.size()));
    for (const auto& [key, query] : queries_) {
        // The key stands outside the object, so the reader has to take it first.
        archive.put<std::uint8_t>(key);
        archive.putObject(&query, classNames[query.definition.index()], ClassSchema, [&] { write(query); });
    }
}

std::vector<std::string> Queries::read(ArchiveReader& archive, References& references) {
    // Everything is read into this object. An exception on the way leaves the present queries as
    // they were.
    Queries stored(*cube_);
    FileObjects objects(*cube_, references);
    RecordReader read(archive, objects);
    read.schema(ListSchema, "saved queries");
    read.schema(FiltersSchema, "restrictions by value");
    for (auto count = archive.get<std::uint32_t>(); count > 0; --count) stored.take(read.filter());
    // The smaller of the stored id and MostFilterId is taken before 1 is added. After a last id of
    // 4 the next one is 5, unless the filters just read have led further; -1 gives 0.
    stored.nextFilter_ = std::max(stored.nextFilter_, std::min(archive.get<std::int32_t>(), MostFilterId) + 1);

    // The keys stand beside the queries once more.
    read.schema(KeysSchema, "saved queries");
    // The bits are skipped, since each query brings its key. Up to 8 words pass, which makes at
    // most 32 bytes.
    if (const auto words = archive.get<std::uint32_t>(); words > KeyWords)
        archive.fail("The keys of the saved queries take " + std::to_string(words) + " words, not 8");
    else
        archive.getBytes(words * sizeof(std::uint32_t));

    for (std::uint32_t count = archive.getCount(); count > 0; --count) {
        const auto key = archive.get<std::uint8_t>();
        // Stays empty if the archive holds no object at this place, which the test below finds
        // out.
        std::optional<SavedQuery> query;
        archive.getObject([&](std::string_view className, std::uint16_t) { query = read.query(className); });
        if (!query) archive.fail("A saved query is missing");
        stored.take(key, std::move(*query));
    }
    // Both steps wait until the last query is in, because a subset may use a find query with a
    // higher key.
    stored.mendLinks();
    stored.dropInvalid();
    *this = std::move(stored);
    // The names were gathered in objects while reading, so they are still there after the move.
    return objects.missing;
}

}  // namespace queries
