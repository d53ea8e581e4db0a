// What the statements of all kinds of objects have in common.
#pragma once

#include "builder/engine/text/property.h"

namespace engine {

// The keywords of a kind of object, by the form of the statement.
struct FormKeywords {
    Keyword plain, make, update, add;
    Keyword of(StatementForm form) const {
        const Keyword all[] = {plain, make, update, add};
        return all[static_cast<std::size_t>(form)];
    }
};

// The object that a statement is about. Make and plain statements change one that is there, else make it; an update
// needs it; an add always makes one.
struct Subject {
    StatementForm form;
    Reference head;
    Ref<Object> known;

    template <class T>
    Ref<T> as() const {
        return engine::as<T>(known);
    }
};
Subject readSubject(Reader& reader, StatementForm form, Target target);

// ---- Associations: the source columns of dimensions, levels, measures and currency tables

struct AssociationText {
    Reference head{};
    AssociationType kind = AssociationType::Column;
    AssociationRole role = AssociationRole::Source;
    std::string column{};
    Reference context{};         // the drill path that an order is for
    std::uint8_t storage = 0;    // how order values compare; 0: not given
    std::uint8_t direction = 0;  // likewise
};
using AssociationTexts = std::vector<AssociationText>;

// The "Associations" that follow an object's properties.
void readAssociations(Reader& reader, AssociationTexts& into);
void readAssociation(Reader& reader, AssociationText& association);
void writeAssociations(Writer& writer, Ref<Object> owner);
// "AssociationMake" and its like: one association, with the object that it belongs to.
template <StatementForm Form>
void readAssociationStatement(Reader& reader);
// Gives an object these associations and no others; an updated one keeps those whose roles aren't given.
void applyAssociations(Reader& reader, Ref<Object> owner, const AssociationTexts& given, StatementForm form);

// A property that names a source column for one role; an empty name takes it away.
template <class S>
Property<S> columnOf(Keyword keyword, AssociationRole role) {
    return {keyword, [role](Reader& reader, S& settings) {
                settings.associations.push_back({.role = role, .column = reader.exactText()});
            }};
}

template <class S>
Property<S> description(Keyword keyword) {
    return Rows<S>::longText(keyword, &S::description);
}
// Of kinds that seldom have one, and whose statements in older models know none.
template <class S>
Property<S> ownDescription() {
    return when<S>([](const S& settings) { return !settings.description.empty(); },
                   description<S>(Keyword::Description));
}
// Texts in models end their lines with CR LF, text files with LF.
std::string descriptionOf(Ref<Object> object);
void setDescription(Ref<Object> object, std::string_view text);

// A level by where it lies: Dimension 301 Drill 303 Levels 305.
void writeLevel(Writer& writer, Ref<Level> level);

// Models and queries may be given each other's properties, which say nothing of them: the files of old had one source,
// given with the model. True when any were passed over.
bool passOverForeign(Reader& reader);

// ---- Reports for drill-through, of measures and cubes

struct ReportText {
    std::string name{}, description{};
    std::vector<Reference> levels{}, dimensions{};  // that limit it
};
struct ReportTexts {
    bool given = false, on = false;
    std::vector<ReportText> all{};
};
ReportTexts reportsOf(Ref<Object> owner, bool on);
void applyReports(Reader& reader, Ref<Object> owner, const ReportTexts& reports);
void readReports(Reader& reader, ReportTexts& reports);
void writeReports(Writer& writer, Keyword keyword, const ReportTexts& reports);
template <class S>
Property<S> reports() {
    return {
        Keyword::DrillThrough, [](Reader& reader, S& settings) { readReports(reader, settings.reports); },
        [](Writer& writer, Keyword keyword, const S& settings) { writeReports(writer, keyword, settings.reports); }};
}

// ---- Database definitions, of queries and of the files that a cube reads in their place

struct DatabaseText {
    std::string sql{}, definitionFile{};
    std::vector<Reference> signOns{};
    std::uint32_t isolation = 0;
    std::int64_t stamp = -1;
    bool userEditable = false;
};
const PropertyTable<DatabaseText>& databaseProperties();
DatabaseText databaseText(Ref<DatabaseDefinition> database);
void applyDatabase(Reader& reader, Ref<DatabaseDefinition> database, const DatabaseText& text);
bool isGiven(const DatabaseText& text);

// ---- Objects as statements

void writeModel(Writer& writer, StatementForm form);
void writePackageSource(Writer& writer, StatementForm form, Ref<PackageSource> source);
void writeFilter(Writer& writer, StatementForm form, Ref<Filter> filter);
void writeQuery(Writer& writer, StatementForm form, Ref<Query> query);
void writeColumn(Writer& writer, StatementForm form, Ref<Column> column);
void writeDimension(Writer& writer, StatementForm form, Ref<Dimension> dimension);
// All below the dimension: its tree, views and calculation definitions.
void writeDimensionParts(Writer& writer, StatementForm form, Ref<Dimension> dimension);
void writeLevel(Writer& writer, StatementForm form, Ref<Level> level, Ref<Category> drillPath);
// One category of whatever kind, without what lies below it.
void writeCategory(Writer& writer, StatementForm form, Ref<Category> category);
void writeView(Writer& writer, StatementForm form, Ref<View> view);
void writeDefinition(Writer& writer, StatementForm form, Ref<CalculationDefinition> definition);
void writeSignOn(Writer& writer, StatementForm form, Ref<SignOn> signOn);
void writeUserClass(Writer& writer, StatementForm form, Ref<UserClass> user);
// The classes below one; nothing when there are none.
void writeUserClassList(Writer& writer, StatementForm form, Ref<UserClass> user);
void writeCube(Writer& writer, StatementForm form, Ref<CubeDefinition> cube);
// What the build server has yet to delete; nothing without one.
void writeDeletions(Writer& writer, StatementForm form);
void writeAllocations(Writer& writer);
void writeCurrencyTable(Writer& writer, StatementForm form, Ref<CurrencyTable> table);
void writeCurrency(Writer& writer, StatementForm form, Ref<Currency> currency);
// By its type; nothing for those that have no statement.
void writeObject(Writer& writer, StatementForm form, Ref<Object> object);
void writeMeasure(Writer& writer, StatementForm form, Ref<Measure> measure);

}  // namespace engine
