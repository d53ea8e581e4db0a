/*
 * Gives the categories, levels, missing names and expressions of a report numbers from one common
 * range, and stores and reads them as its DataPool. An entry holds a kind and a value: an object's
 * id in the cube, or a place in the list of missing names or of expressions. Asking for a number
 * or a reference marks it as used, so the marks are cleared first, the rest of the report is
 * written next and the pool last. Reading goes from dimensions to names to expressions, as each
 * refers to the ones before. A sum over the names tells whether the stored ids can be taken
 * without looking them up.
 */
#include "client/grid/namepool.h"

#include <algorithm>
#include <charconv>
#include <sstream>

#include <xxhash.h>

#include "client/grid/calculations.h"
#include "client/support/xml.h"

namespace grid {

namespace {

constexpr PoolNumber MostNumbers = 1u << 30;
constexpr char ExpressionMark = 'T';

// A sum over all names of a report and the mark of the cube that gave them their ids: while it fits, nobody has changed
// either, and a million ids needn't be looked up one by one.
std::uint64_t added(std::uint64_t sum, std::string_view bytes) {
    // The sum so far is the seed of the next hash, so the order counts: names have to be added in
    // the same order when writing and when reading.
    return XXH3_64bits_withSeed(bytes.data(), bytes.size(), sum);
}

std::uint64_t sumBefore(const cube::Cube& cube) {
    return added(0, cube.idsMark());
}

std::uint64_t added(std::uint64_t sum, PoolNumber number, int dimension, std::string_view code, QmdsId id) {
    // The number, the dimension and the id are hashed as one block of twelve bytes, and the code
    // after them, so a change to one of the four shows in the sum.
    const std::uint32_t numbers[] = {number, static_cast<std::uint32_t>(dimension), id};
    return added(added(sum, {reinterpret_cast<const char*>(numbers), sizeof numbers}), code);
}

// Empty where nobody knows the cube's mark.
std::string shownSum(const cube::Cube& cube, std::uint64_t sum) {
    return cube.idsMark().empty() ? std::string() : std::to_string(sum);
}

}  // namespace

// ---- Numbers

PoolNumber NamePool::use(PoolNumber number) {
    // The mark is tested first so that edit is called just when something changes. 0 stands for
    // nothing and has no mark.
    if (number != 0 && !entries_[number].isUsed) entries_.edit(number).isUsed = true;
    return number;
}

void NamePool::put(PoolNumber number, Kind kind, std::size_t value) {
    entries_.edit(number) = {static_cast<std::uint32_t>(value), kind, true};
    // Numbers read from a report can have gaps. With next_ at 3, putting 7 moves it to 8, so
    // numbers handed out later don't meet stored ones.
    next_ = std::max(next_, number + 1);
}

PoolNumber NamePool::add(Kind kind, std::size_t value) {
    const PoolNumber number = next_;
    put(number, kind, value);
    return number;
}

PoolNumber NamePool::number(QmdsId object) {
    if (object == 0) return 0;
    const PoolNumber known = numbers_[object];
    // The assignment belongs to the second branch: a new number is noted for the object and
    // returned in one go.
    return known != 0 ? use(known) : numbers_.edit(object) = add(Kind::Object, object);
}

PoolNumber NamePool::missing(int dimension, std::string_view code) {
    // Looking the name up creates its place with 0, which means that it has no number yet; the
    // last line fills it through this reference.
    PoolNumber& known = missingNumbers_[{dimension, std::string(code)}];
    if (known != 0) return use(known);
    missing_.push_back({dimension, std::string(code)});
    return known = add(Kind::Missing, missing_.size() - 1);
}

PoolNumber NamePool::expression(std::span<const std::uint8_t> bytes) {
    if (bytes.empty()) return 0;
    // The bytes themselves are the key, so equal expressions share one number.
    PoolNumber& known = expressionNumbers_[std::string(bytes.begin(), bytes.end())];
    if (known != 0) return use(known);
    expressions_.emplace_back(bytes.begin(), bytes.end());
    return known = add(Kind::Expression, expressions_.size() - 1);
}

QmdsId NamePool::id(PoolNumber number) const {
    const Entry entry = entries_[number];
    return entry.kind == Kind::Object ? entry.value : 0;
}

std::span<const std::uint8_t> NamePool::bytes(PoolNumber number) const {
    const Entry entry = entries_[number];
    return entry.kind == Kind::Expression ? std::span<const std::uint8_t>(expressions_[entry.value])
                                          : std::span<const std::uint8_t>();
}

queries::References::Name NamePool::find(PoolNumber number) const {
    const Entry entry = entries_[number];
    if (entry.kind == Kind::Missing) return missing_[entry.value];
    if (entry.kind != Kind::Object) return {};
    const cube::Category object = cube_->category(entry.value);
    const std::string dimension = object.dimension().code();
    const auto known = std::find(dimensions_.begin(), dimensions_.end(), dimension);
    // Being const, this can't add a dimension that isn't listed yet and gives -1 for it, unlike
    // dimension(), which appends it.
    return {known == dimensions_.end() ? -1 : static_cast<int>(known - dimensions_.begin()), object.code()};
}

int NamePool::dimension(std::string_view name) {
    if (name.empty()) return -1;
    const auto known = std::find(dimensions_.begin(), dimensions_.end(), name);
    // The place is worked out before the name is appended, since growing the vector can invalidate
    // the iterator. For a new name it equals the old size, which is just where the name goes.
    const int place = static_cast<int>(known - dimensions_.begin());
    if (known == dimensions_.end()) dimensions_.emplace_back(name);
    return place;
}

std::string NamePool::name(int dimension) const {
    return dimension >= 0 && dimension < static_cast<int>(dimensions_.size()) ? dimensions_[dimension] : std::string();
}

std::string NamePool::reference(PoolNumber number) {
    if (number == 0) return {};
    // The mark is what later brings the name into the written pool, so a text for a report has to
    // be made here and not from the bare number.
    use(number);
    return (isExpression(number) ? std::string(1, ExpressionMark) : std::string()) + std::to_string(number);
}

PoolNumber NamePool::parse(std::string_view reference) const {
    const bool isExpression = reference.starts_with(ExpressionMark);
    if (isExpression) reference.remove_prefix(1);
    PoolNumber number = 0;
    const auto [end, error] = std::from_chars(reference.data(), reference.data() + reference.size(), number);
    // The whole text has to be digits: an empty text or "12x" gives 0.
    if (error != std::errc() || end != reference.data() + reference.size()) return 0;
    const Kind kind = entries_[number].kind;
    // The mark has to fit the kind: "T12" is refused when 12 is a category, and "12" when it is an
    // expression.
    return kind != Kind::None && (kind == Kind::Expression) == isExpression ? number : 0;
}

PoolNumber NamePool::needed(pugi::xml_node element, const char* attribute) const {
    const std::string_view reference = element.attribute(attribute).value();
    const PoolNumber number = parse(reference);
    // A stored "0" means nothing on purpose and passes; a missing attribute reads as empty text
    // and throws.
    if (number == 0 && reference != "0")
        throw support::ReadError("The report is damaged: " + std::string(element.name()) + " refers to \"" +
                                 std::string(reference) + "\", which isn't in it.");
    return number;
}

// ---- Writing

void NamePool::useAll() {
    for (PoolNumber number = 1; number < next_; ++number)
        if (entries_[number].kind != Kind::None) use(number);
}

void NamePool::beginWriting() {
    // References made before this call lose their marks, so it has to come before the parts of a
    // report that ask for them, and write() after those parts.
    for (PoolNumber number = 1; number < next_; ++number)
        if (entries_[number].isUsed) entries_.edit(number).isUsed = false;
}

void NamePool::write(pugi::xml_node parent, Calculations& calculations, bool withLine) {
    writeRest(parent, calculations, withLine, [this](pugi::xml_node pool) {
        // readNames begins its sum in the same way and adds the same values; a change to one side
        // alone would make the stored sum useless.
        std::uint64_t sum = sumBefore(*cube_);
        writeNames(pool, 1, next_, Which::InUse, sum);
        if (const std::string shown = shownSum(*cube_, sum); !shown.empty())
            pool.append_attribute("Sum") = shown.c_str();
    });
}

void NamePool::write(pugi::xml_node parent, Calculations& calculations, const NameText& names) {
    writeRest(parent, calculations, true, [&](pugi::xml_node pool) {
        std::uint64_t sum = names.sum;
        // The sum goes on from where writeSome left it. Names are taken here whether used or not,
        // because the portions were written before anybody could know which would be.
        writeNames(pool, names.next, next_, Which::All, sum);  // what got its number with this text
        if (const std::string shown = shownSum(*cube_, sum); !shown.empty())
            pool.append_attribute("Sum") = shown.c_str();
    });
}

bool NamePool::writeSome(NameText& names) {
    constexpr PoolNumber atOnce = 1024;  // a few milliseconds
    // Numbers begin at 1, so this is the first portion and the sum starts afresh.
    if (names.next == 1) names.sum = sumBefore(*cube_);
    pugi::xml_document some;
    const PoolNumber end = std::min(next_, names.next + atOnce);
    writeNames(some, names.next, end, Which::All, names.sum);
    // With next_ at 3000 the portions end before 1025, 2049 and 3000, and the third call returns
    // false.
    names.next = end;
    std::ostringstream printed;
    // The portion will stand in the middle of another document, so it must not bring a declaration
    // of its own.
    some.save(printed, "", pugi::format_raw | pugi::format_no_declaration, pugi::encoding_utf8);
    names.portions.push_back(std::move(printed).str());
    return names.next < next_;
}

std::string NamePool::join(const NameText& names, const std::string& printed) {
    // The portions go right behind the opening tag of the pool and so ahead of the names written
    // later, which is the order in which the sum was made. That they also stand before the
    // dimensions does no harm, as those are read by their element name. Without a pool the text is
    // returned as it is.
    const std::size_t begin = printed.find('>', printed.find("<DataPool"));
    if (begin == printed.npos) return printed;
    std::size_t size = printed.size();
    for (const std::string& portion : names.portions) size += portion.size();
    std::string whole;
    whole.reserve(size);
    whole.append(printed, 0, begin + 1);
    for (const std::string& portion : names.portions) whole += portion;
    return whole.append(printed, begin + 1);
}

void NamePool::writeRest(pugi::xml_node parent, Calculations& calculations, bool withLine,
                         const std::function<void(pugi::xml_node pool)>& writeNames) {
    // Expressions refer to categories and to further expressions, so they are written first, and stand last.
    pugi::xml_document expressions;
    std::vector<bool> written(expressions_.size());
    // Writing an expression can mark another one with a lower number that this pass has already
    // gone by. If 9 is made of 4, the next pass finds 4, and the passes end when one adds nothing.
    for (bool anyNew = true; anyNew;) {
        anyNew = false;
        for (PoolNumber number = 1; number < next_; ++number) {
            const Entry entry = entries_[number];
            if (entry.kind != Kind::Expression || !entry.isUsed || written[entry.value]) continue;
            written[entry.value] = anyNew = true;
            pugi::xml_node element = expressions.append_child("CatExp");
            element.append_attribute("ExpId") = reference(number).c_str();
            calculations.write(element, number);
        }
    }
    pugi::xml_node pool = parent.append_child("DataPool");
    pugi::xml_document line;
    // The filters are made before the dimensions and names are written, because they can still add
    // a dimension or a number and mark it as used. They are copied in behind the names; without a
    // line, the loop there runs over an empty node.
    if (withLine) writeLine(line.append_child("Line"));
    writeDimensions(pool);
    writeNames(pool);
    for (const pugi::xml_node& filter : line.first_child()) pool.append_copy(filter);
    for (const pugi::xml_node& expression : expressions) pool.append_copy(expression);
}

void NamePool::writeLine(pugi::xml_node parent) {
    const cube::DimensionLine& line = cube_->line();
    for (std::size_t place = 0; place < line.size(); ++place) {
        pugi::xml_node filter = parent.append_child("Filter");
        filter.append_attribute("Dimension") = dimension(line.dimension(place).code());
        filter.append_attribute("RefId") = reference(number(line.shown(place).id())).c_str();
        // With a single measure place there is nothing to tell apart; readLine makes the first one
        // active without being told.
        if (line.measurePlaces() > 1 && place == line.activeMeasurePlace()) filter.append_attribute("Active") = true;
    }
}

void NamePool::writeDimensions(pugi::xml_node pool) {
    // The cube's dimensions are all listed first, so the names written afterwards find their
    // places among those stored here.
    for (const cube::Dimension& each : cube_->dimensions()) dimension(each.code());
    for (std::size_t place = 0; place < dimensions_.size(); ++place) {
        pugi::xml_node element = pool.append_child("Dimension");
        element.append_attribute("Index") = static_cast<int>(place);
        element.append_attribute("Code") = dimensions_[place].c_str();
        const cube::Dimension known = cube_->dimension(dimensions_[place]);
        // A dimension that the cube doesn't have can still be needed by missing names, so it keeps
        // its index and code.
        if (!known) continue;
        const bool showsShort = known.shownNames() == cube::Text::ShortName;
        element.append_attribute("LabelType") =
            static_cast<int>(showsShort ? qmds::TextKind::Tag : qmds::TextKind::Label);
        element.append_attribute("QMDSID") = known.id();
    }
}

void NamePool::writeNames(pugi::xml_node pool, PoolNumber first, PoolNumber end, Which which, std::uint64_t& sum) {
    const auto isLeftOut = [&](const Entry& entry) { return which == Which::InUse && !entry.isUsed; };
    std::vector<QmdsId> ids;
    for (PoolNumber number = first; number < end; ++number)
        if (const Entry entry = entries_[number]; entry.kind == Kind::Object && !isLeftOut(entry))
            ids.push_back(entry.value);
    // One question for all ids of the range. The rows come in the order of the ids, so the loop
    // below has to leave out just the same entries as the one above, or codes would go to the
    // wrong numbers.
    const cube::CategoryRows rows = cube_->read(ids, {.texts = {cube::Text::Code}, .records = true});
    // The place of each dimension, once.
    std::map<QmdsId, int> places;
    for (const cube::Dimension& each : cube_->dimensions()) places[each.id()] = dimension(each.code());
    std::map<QmdsId, QmdsId> levels;  // with their dimensions
    for (const cube::Level& each : cube_->levels()) levels[each.id()] = each.dimension().id();

    std::size_t row = 0;
    for (PoolNumber number = first; number < end; ++number) {
        const Entry entry = entries_[number];
        if (isLeftOut(entry) || (entry.kind != Kind::Object && entry.kind != Kind::Missing)) continue;
        const auto level = entry.kind == Kind::Object ? levels.find(entry.value) : levels.end();
        pugi::xml_node element = pool.append_child(level == levels.end() ? "Category" : "Level");
        element.append_attribute("Id") = number;
        if (entry.kind == Kind::Missing) {
            const Name& name = missing_[entry.value];
            element.append_attribute("Dimension") = name.dimension;
            element.append_attribute("Code") = name.code.c_str();
            // A missing name is written without an id, and readNames takes 0 for the absent
            // attribute, so 0 has to go into the sum here.
            sum = added(sum, number, name.dimension, name.code, 0);
            continue;
        }
        // Levels have their dimension from the cube's list of levels and not from their row, but
        // their code is in the row, so they were asked for as well and use up one each.
        const QmdsId dimension = level == levels.end() ? rows.records[row].dimension : level->second;
        element.append_attribute("Dimension") = places[dimension];
        element.append_attribute("Code") = std::string(rows.texts.front()[row]).c_str();
        element.append_attribute("QMDSID") = entry.value;
        sum = added(sum, number, places[dimension], rows.texts.front()[row], entry.value);
        ++row;
    }
}

// ---- Reading

namespace {

struct StoredName {
    PoolNumber number;
    int dimension;
    QmdsId id;
    bool isLevel;
    std::string_view code;  // in the document
};

}  // namespace

std::vector<std::string> NamePool::read(pugi::xml_node parent, Calculations& calculations) {
    const pugi::xml_node pool = parent.child("DataPool");
    if (!pool) return {};
    // Names refer to dimensions by index, so the dimensions come first; expressions need the
    // numbers of both names and other expressions and come later.
    readNames(pool, readDimensions(pool));
    readLabelTypes(pool);
    // Expressions refer to each other, so all have their numbers before the first is read.
    std::vector<std::pair<PoolNumber, pugi::xml_node>> stored;
    for (const pugi::xml_node& element : pool.children("CatExp")) {
        const std::string_view id = element.attribute("ExpId").value();
        PoolNumber number = 0;
        const char* end = id.data() + id.size();
        // Expressions share one range of numbers with the names, so a number that a category
        // already has is refused too. The mark is tested first, which keeps the parsing from
        // starting behind an empty text.
        if (!id.starts_with(ExpressionMark) || std::from_chars(id.data() + 1, end, number).ptr != end || number == 0 ||
            number >= MostNumbers || entries_[number].kind != Kind::None)
            throw support::ReadError("The report is damaged: a calculation has the number \"" + std::string(id) +
                                     "\".");
        // The empty bytes hold the place until the loop below, so that parse already accepts
        // references to this expression.
        expressions_.emplace_back();
        put(number, Kind::Expression, expressions_.size() - 1);
        stored.emplace_back(number, element);
    }
    for (const auto& [number, element] : stored) {
        std::vector<std::uint8_t>& bytes = expressions_[entries_[number].value];
        bytes = calculations.read(element, [this](std::string_view reference) { return parse(reference); });
        // Two stored expressions with equal bytes both keep their numbers; a later call of
        // expression() finds the first.
        expressionNumbers_.try_emplace(std::string(bytes.begin(), bytes.end()), number);
    }
    for (const auto& [number, element] : stored) calculations.facts(number);  // finds those made of themselves
    readLine(pool);
    std::vector<std::string> lacking;
    for (const Name& name : missing_) lacking.push_back(this->name(name.dimension) + "/" + name.code);
    return lacking;
}

NamePool::Numbers NamePool::adopt(pugi::xml_node parent, Calculations& calculations) {
    const pugi::xml_node pool = parent.child("DataPool");
    // A pool of its own takes in the foreign names, so that their numbers don't mix with the ones
    // here. Labels and filters of the other report aren't read, which leaves the cube's settings
    // alone.
    NamePool theirs(*cube_);
    theirs.readNames(pool, theirs.readDimensions(pool));
    Numbers numbers;
    std::map<std::string, pugi::xml_node, std::less<>> unread;
    for (const pugi::xml_node& element : pool) {
        const std::string reference = element.attribute("Id").value();
        const PoolNumber number = theirs.parse(reference);
        if (std::string_view(element.name()) == "CatExp")
            unread.emplace(element.attribute("ExpId").value(), element);
        else if (const QmdsId object = theirs.id(number); object != 0)
            numbers[reference] = this->number(object);
        else if (const Name name = theirs.find(number); number != 0)
            numbers[reference] = missing(dimension(theirs.name(name.dimension)), name.code);
    }
    // An expression can be made of others that stand behind it.
    constexpr int mostDepth = 200;
    int depth = 0;
    const Calculations::NumberOf numberOf = [&](std::string_view reference) -> PoolNumber {
        // The result holds both names and finished expressions, so an expression that several
        // others use is read once.
        if (const auto known = numbers.find(reference); known != numbers.end()) return known->second;
        const auto found = unread.find(reference);
        if (found == unread.end()) return 0;  // nothing has this name, or it is made of itself
        // The depth counts expressions nested in one another: 200 are allowed, and the next one
        // throws before the recursion can use up the stack.
        if (++depth > mostDepth) throw support::ReadError("A calculation is made of too many others.");
        // The expression is taken out before it is read. If it refers to itself, even by way of
        // others, the search above finds nothing and gives 0 instead of going round forever.
        const auto entry = unread.extract(found);
        const PoolNumber number = expression(calculations.read(entry.mapped(), numberOf));
        --depth;
        return numbers[entry.key()] = number;
    };
    while (!unread.empty()) numberOf(std::string(unread.begin()->first));
    return numbers;
}

std::vector<QmdsId> NamePool::readDimensions(pugi::xml_node pool) {
    constexpr int MostDimensions = 0xFFFF;
    std::vector<QmdsId> ids;
    for (const pugi::xml_node& element : pool.children("Dimension")) {
        const auto place = static_cast<std::size_t>(support::readNumber(element, "Index", 0, 0, MostDimensions));
        // Dimensions can come in any order. If index 2 comes first, three places are made and 0
        // and 1 stay empty until they are read; the ids are resized along, so both lists have the
        // same indices.
        if (place >= dimensions_.size()) dimensions_.resize(place + 1);
        dimensions_[place] = element.attribute("Code").value();
        ids.resize(dimensions_.size());
        ids[place] = cube_->dimension(dimensions_[place]).id();
    }
    return ids;
}

void NamePool::readLabelTypes(pugi::xml_node pool) const {
    for (const pugi::xml_node& element : pool.children("Dimension")) {
        const cube::Dimension known = cube_->dimension(element.attribute("Code").value());
        const auto kind = static_cast<qmds::TextKind>(element.attribute("LabelType").as_int());
        // A dimension without this attribute keeps the names it shows now.
        if (known && element.attribute("LabelType"))
            cube_->showNames(known, kind == qmds::TextKind::Tag ? cube::Text::ShortName : cube::Text::LongName);
    }
}

// An id counts only while the name fits; all other names are looked up together.
void NamePool::readNames(pugi::xml_node pool, const std::vector<QmdsId>& dimensions) {
    std::vector<StoredName> stored;
    for (const pugi::xml_node& element : pool) {
        const std::string_view kind = element.name();
        if (kind != "Category" && kind != "Level") continue;
        // With no dimensions the highest index would be -1, so it is raised to 0 to keep the range
        // valid; the test below then refuses the name anyway.
        stored.push_back({static_cast<PoolNumber>(support::readNumber(element, "Id", 0, 1, MostNumbers - 1)),
                          static_cast<int>(support::readNumber(element, "Dimension", 0, 0,
                                                               std::max<std::int64_t>(0, dimensions.size() - 1))),
                          support::readNumber<QmdsId>(element, "QMDSID", 0), kind == "Level",
                          element.attribute("Code").value()});
        if (dimensions.empty() || entries_[stored.back().number].kind != Kind::None)
            throw support::ReadError("The report is damaged: the number " + std::to_string(stored.back().number) +
                                     " stands for two categories.");
        // This claims the number for now, so that a second element with it is noticed. The real
        // kind and value are put in the last loop.
        put(stored.back().number, Kind::Missing, 0);
    }
    std::uint64_t sum = sumBefore(*cube_);
    for (const StoredName& name : stored) sum = added(sum, name.number, name.dimension, name.code, name.id);
    const std::string shown = shownSum(*cube_, sum);
    // If the sums agree, the stored ids are taken as they are: nothing is asked below, the rows
    // stay empty, and the test of isUnchanged keeps them from being touched.
    const bool isUnchanged = !shown.empty() && pool.attribute("Sum").value() == shown;
    std::vector<QmdsId> ids;
    if (!isUnchanged)
        for (const StoredName& name : stored) ids.push_back(name.isLevel ? 0 : name.id);
    const cube::CategoryRows rows = cube_->read(ids, {.texts = {cube::Text::Code}, .records = true});
    cube::Names names{.dimensions = dimensions_, .codes = {}};
    for (std::size_t i = 0; i < stored.size(); ++i) {
        StoredName& name = stored[i];
        if (name.isLevel) {
            name.id = cube_->level(cube_->dimension(dimensions_[name.dimension]), name.code).id();
        } else if (name.id == 0 || (!isUnchanged && (rows.texts.front()[i] != name.code ||
                                                     rows.records[i].dimension != dimensions[name.dimension]))) {
            // An id whose code or dimension has become another one is dropped, and the name is
            // looked up like one that never had an id.
            name.id = 0;
            names.codes.push_back({static_cast<std::uint32_t>(name.dimension), std::string(name.code)});
        }
    }
    const cube::Resolved found = names.codes.empty() ? cube::Resolved() : cube_->resolve(names);
    std::size_t asked = 0;
    for (StoredName& name : stored) {
        // The answers come in the order in which the codes were collected. This condition has to
        // pick the same names as the loop above; a level that wasn't found has no answer waiting
        // and must not take one.
        if (name.id == 0 && !name.isLevel) name.id = found.codes[asked++];
        if (name.id != 0) {
            put(name.number, Kind::Object, name.id);
            numbers_.edit(name.id) = name.number;
            continue;
        }
        missing_.push_back({name.dimension, std::string(name.code)});
        put(name.number, Kind::Missing, missing_.size() - 1);
        missingNumbers_[{name.dimension, std::string(name.code)}] = name.number;
    }
}

// The measures' dimension may stand there more than once.
void NamePool::readLine(pugi::xml_node parent) const {
    cube::DimensionLine& line = cube_->line();
    std::vector<pugi::xml_node> measures;
    for (const pugi::xml_node& filter : parent.children("Filter")) {
        // A missing or unknown index gives an empty name and so the error, while a dimension that
        // is named but no longer in the cube is passed over.
        const std::string named = name(filter.attribute("Dimension").as_int(-1));
        if (named.empty()) throw support::ReadError("The report is damaged: a filter is of no dimension.");
        const cube::Dimension dimension = cube_->dimension(named);
        if (!dimension) continue;
        if (dimension.isMeasures()) {
            // Measures wait until their count is known, since the places have to be there before
            // one is chosen for them.
            measures.push_back(filter);
            continue;
        }
        const QmdsId shown = id(needed(filter));
        // What the cube lacks can't filter: all is shown, whatever was before.
        line.choose(line.find(dimension), shown != 0 ? cube_->category(shown) : dimension.root());
    }
    if (measures.empty()) return;
    constexpr std::size_t mostPlaces = 256;
    // Filters of measures beyond the 256th are dropped.
    line.setMeasurePlaces(std::min(measures.size(), mostPlaces));
    for (std::size_t i = 0; i < line.measurePlaces(); ++i) {
        const std::size_t place = line.firstMeasurePlace() + i;
        // Unlike the other filters, a measure that can't be found is no error: its place gets the
        // line's initial choice.
        const QmdsId shown = id(parse(measures[i].attribute("RefId").value()));
        line.choose(place, shown != 0 ? cube_->category(shown) : line.initial(place));
        // The first place is made active as a start and a later marked one takes over, so a report
        // without a mark ends with the first, and one with several marks with the last.
        if (measures[i].attribute("Active").as_bool() || i == 0) line.activateMeasure(place);
    }
}

}  // namespace grid
