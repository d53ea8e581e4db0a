// Sources that others are made from: packages and package managers; and the filters of queries.
#include "builder/engine/sources/packages.h"
#include "builder/engine/model/change.h"
#include "builder/engine/text/objects.h"

namespace engine {
namespace {

// The order must be plain, make, update, add, because FormKeywords::of uses the form as an index.
constexpr FormKeywords PackageKeywords{Keyword::FramewellDataSource, Keyword::FramewellDataSourceMake,
                                       Keyword::FramewellDataSourceUpdate, Keyword::FramewellDataSourceAdd};
constexpr FormKeywords ManagerKeywords{Keyword::KelvaneManager, Keyword::KelvaneManagerMake,
                                       Keyword::KelvaneManagerUpdate, Keyword::KelvaneManagerAdd};

// The path has no row in packageProperties, so only a manager's statement can give it.
struct PackageText : PackageSettings {
    std::string path;  // of a manager
};

using Row = Rows<PackageText>;

const PropertyTable<PackageText>& packageProperties() {
    // The last row lets a package name a data source inside its statement; the reference is read
    // and dropped, and nothing writes it.
    static const PropertyTable<PackageText> table{
        Row::text(Keyword::FramewellModelName, &PackageText::repository),
        Row::text(Keyword::Package, &PackageText::package),
        Row::choice(Keyword::FramewellTiming, &PackageText::status, MessageId::KeywordsSourceStatuses),
        Row::flag(Keyword::FramewellSetCurrentPeriod, &PackageText::setsCurrentPeriod),
        Row::flag(Keyword::FramewellSpeed, &PackageText::deepDrillDown),
        Row::flag(Keyword::FramewellMultiProcess, &PackageText::multiProcess),
        Row::flag(Keyword::RemoteProcessing, &PackageText::remote),
        Row::flag(Keyword::FramewellServer, &PackageText::onServer),
        Row::longText(Keyword::FramewellInfo, &PackageText::description),
        {Keyword::FramewellDataSource, [](Reader& reader, PackageText&) { reader.reference(); }},
    };
    return table;
}
const PropertyTable<PackageText>& managerProperties() {
    static const PropertyTable<PackageText> table{
        Row::text(Keyword::KelvaneManagerPath, &PackageText::path),
        Row::longText(Keyword::Description, &PackageText::description),
    };
    return table;
}

PackageText load(Ref<PackageSource> source) {
    PackageText text{packageSettings(source), source->clientPath.str()};
    // Matches the line ends of text files, which have no CR.
    std::erase(text.description, '\r');
    return text;
}

// Serves packages and managers in all four forms; Type picks the table of properties and the type
// that a new source gets. Nothing is made or changed until the statement has been read to its end.
template <StatementForm Form, SourceType Type>
void readPackage(Reader& reader) {
    const Subject subject = readSubject(reader, Form, Target::PackageSource);
    Ref<PackageSource> source = subject.as<PackageSource>();
    PackageText text;
    // An update starts from the present values and so keeps what it doesn't name. The other forms
    // start from defaults, even when the source is already there.
    if (Form == StatementForm::Update) text = load(source);
    // A name in the head wins over the present one. With "301" alone the source keeps its name;
    // with "301" and "Sales" it is renamed to "Sales".
    if (source) text.name = source->name.str();
    if (!subject.head.name.empty()) text.name = subject.head.name;
    (Type == SourceType::Package ? packageProperties() : managerProperties()).read(reader, text);
    reader.complete();
    const bool isNew = !source;
    if (isNew) {
        // A new source is made before the verification, which needs an object to work on, but it
        // joins the list only at the end, after verification and update.
        source = reader.made(FlarelCreate(text.name, reader.newId(subject.head)));
        edit(source).sourceType = Type;
    }
    reader.check(FlarelVerify(source, Type, text));
    reader.check(FlarelUpdate(source, text));
    // For an update of a package this is the path that load took from the source, since the
    // statement can't change it.
    changeName(source, &PackageSource::clientPath, text.path);
    if (isNew) FlarelListLink(source);
    // Later statements find their package here when they name none.
    reader.context.package = source;
}

void deleteManager(Reader& reader) {
    const Reference head = reader.reference();
    PackageText ignored;
    // Properties may follow the head of a delete and are read only to get past them.
    managerProperties().read(reader, ignored);
    reader.complete();
    const Ref<PackageSource> source = reader.find<PackageSource>(head, Target::PackageSource);
    if (!source) {
        // A source named without an id must be there. One given by id that isn't found counts as
        // already gone, so deleting it twice does no harm to the reading.
        if (head.id == 0) reader.refuse();
        return;
    }
    reader.check(FlarelDelete(source));
    // The context may still hold the source that was just deleted.
    reader.context.forget();
}

// ---- Filters

constexpr FormKeywords FilterKeywords{Keyword::FilterName, Keyword::FilterMake, Keyword::FilterUpdate,
                                      Keyword::FilterMake};

struct FilterText : FilterSettings {
    std::string description;
};

const PropertyTable<FilterText>& filterProperties() {
    using Row = Rows<FilterText>;
    // The condition is taken word for word as it stands in the text. Its row has a test of its
    // own, which looks only at whether the condition is empty and not at the fresh settings.
    static const PropertyTable<FilterText> table{
        {Keyword::ExpMark, [](Reader& reader, FilterText& filter) { filter.condition = reader.verbatim(); },
         [](Writer& writer, Keyword, const FilterText& filter) { writer.marked(filter.condition); },
         [](const FilterText& filter, const FilterText&) { return filter.condition.empty(); }},
        Row::text(Keyword::FramewellAttribute, &FilterText::originalName),
        Row::longText(Keyword::FilterDescription, &FilterText::description),
    };
    return table;
}

FilterText load(Ref<Filter> filter) {
    FilterText text;
    text.name = filter->name.str();
    text.originalName = FilterGetOrgName(filter);
    text.condition = FilterGetExp(filter);
    // readFilter relies on this to keep an updated filter with its query.
    text.query = FilterQuery(filter);
    text.description = descriptionOf(filter);
    return text;
}

// Expects the head, FramewellDataSource and perhaps a query, then the properties: "East"
// FramewellDataSource 301 puts the filter under query 301.
template <StatementForm Form>
void readFilter(Reader& reader) {
    const Reference head = reader.reference();
    reader.expect(Keyword::FramewellDataSource);
    // The query may be left out, in which case the one from an earlier statement holds. One that
    // is given becomes current for the statements after it.
    if (reader.atText() || reader.atNumber())
        reader.context.query = reader.need<Query>(reader.reference(), Target::Query);
    const Ref<Query> query = reader.context.query;
    Ref<Filter> filter = reader.find<Filter>(head, Target::Filter);
    // An update needs the filter itself and can do without a query, since the filter has one. The
    // other forms may have to make the filter and so need a query to put it under.
    if (Form == StatementForm::Update ? !filter : !query) reader.refuse();
    FilterText text;
    if (Form == StatementForm::Update) text = load(filter);
    filterProperties().read(reader, text);
    reader.complete();
    if (!head.name.empty()) text.name = head.name;
    // Only fills a gap: the query loaded for an update stays, even if the statement names another.
    if (!text.query) text.query = query;
    const bool isNew = !filter;
    if (isNew) filter = reader.made(FilterCreate(reader.newId(head)));
    // Verification comes before the update, so settings that are refused don't reach the filter.
    reader.check(FilterVerify(filter, text));
    reader.check(FilterUpdate(filter, text));
    FilterAddExp(filter, text.condition);
    if (isNew) FilterListLink(filter);
    // Goes by the filter's id, so the filter has to be made first.
    setDescription(filter, text.description);
}

}  // namespace

std::span<const Statement> packageStatements() {
    using enum StatementForm;
    // These are constants so that they can serve as template arguments in the table below.
    constexpr auto Package = SourceType::Package, Manager = SourceType::PackageRecord;
    // Filters have no row for adding: their add keyword is FilterMake too, and a second row would
    // repeat it. Only the plain forms name a section.
    static constexpr Statement Statements[] = {
        {PackageKeywords.plain, readPackage<Plain, Package>, Section::Package},
        {PackageKeywords.make, readPackage<Make, Package>},
        {PackageKeywords.update, readPackage<Update, Package>},
        {PackageKeywords.add, readPackage<Add, Package>},
        {ManagerKeywords.plain, readPackage<Plain, Manager>, Section::Queries},
        {ManagerKeywords.make, readPackage<Make, Manager>},
        {ManagerKeywords.update, readPackage<Update, Manager>},
        {ManagerKeywords.add, readPackage<Add, Manager>},
        {Keyword::KelvaneManagerDelete, deleteManager},
        {FilterKeywords.plain, readFilter<Plain>, Section::Queries},
        {FilterKeywords.make, readFilter<Make>},
        {FilterKeywords.update, readFilter<Update>},
    };
    return Statements;
}

void writePackageSource(Writer& writer, StatementForm form, Ref<PackageSource> source) {
    static const PackageText Fresh;
    // Any source that isn't a package is written as a manager, with the manager's keywords and
    // table.
    const bool package = source->sourceType == SourceType::Package;
    writer.word((package ? PackageKeywords : ManagerKeywords).of(form));
    writer.head(source->id, source->name.view());
    (package ? packageProperties() : managerProperties()).write(writer, form, load(source), Fresh);
    writer.endStatement();
}

void writeFilter(Writer& writer, StatementForm form, Ref<Filter> filter) {
    static const FilterText Fresh;
    // The add form gives the same keyword as make.
    writer.word(FilterKeywords.of(form));
    writer.head(filter->id, filter->name.view());
    writer.word(Keyword::FramewellDataSource);
    // readFilter expects the query right after FramewellDataSource, so it goes before the
    // properties.
    writer.head(ObjectUniqueId(filter->query), QueryGetName(filter->query));
    filterProperties().write(writer, form, load(filter), Fresh);
    writer.endStatement();
}

}  // namespace engine
