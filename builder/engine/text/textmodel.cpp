/*
 * Reads text models into the open model and writes the open model back as text. Input from a file
 * or from memory is wrapped in a Scanner and a Reader and goes through one import function, which
 * leaves its error in the session. An export first settles package queries and conversion rates,
 * then sends a Writer through the model in plain or statement form, as the shared switches say.
 * Preferences or direct calls set those switches, and they hold for later exports. Rows at the end
 * tie reading and writing to file extensions.
 */
#include "builder/engine/text/textmodel.h"

#include <filesystem>

#include "builder/engine/dimension/view.h"
#include "builder/engine/model/currency.h"
#include "builder/engine/model/userclass.h"
#include "builder/engine/session/family.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/engine/session/progress.h"
#include "builder/engine/sources/packages.h"
#include "builder/engine/text/expressions.h"
#include "builder/engine/text/trees.h"
#include "builder/language/preferences.h"
#include "platform/paths/paths.h"
#include "platform/result.h"

namespace engine {
namespace {

enum class ExportLevel { Plain, All, Statements };

// One set for all exports, which take no settings of their own. Ids can be switched off, but a
// model linked to a server is written with them all the same.
struct Switches {
    ExportLevel level = ExportLevel::Plain;
    bool serverEcho = false, ids = true;
} switches;

// Package queries aren't made anew while a model is read.
class PackageQueriesStill {
  public:
    // The setter hands back the setting it replaces. An import within another finds false and puts
    // false back, so only the end of the outermost one can turn the queries on again.
    PackageQueriesStill() : before_(SetGenerateFlarelQuery(false)) {}
    ~PackageQueriesStill() { SetGenerateFlarelQuery(before_); }
    PackageQueriesStill(const PackageQueriesStill&) = delete;
    PackageQueriesStill& operator=(const PackageQueriesStill&) = delete;

  private:
    bool before_;
};

// Stands in messages where no file is read.
constexpr std::string_view Memory = "(memory)";

// Text models can open others.
int importsInHand = 0;

// Gives the first error. The views are recomputed and the cubes updated even when reading failed,
// since the statements before the failure stay in the model; an error from recomputing counts only
// if reading went well.
Outcome import(Scanner& scanner, Reader reader) {
    const Switched depth(importsInHand, importsInHand + 1);
    if (importsInHand > static_cast<int>(Scanner::DeepestInclude))
        return fail(session().importError = {MessageId::ImportNestedTooDeep, scanner.name(), 1});
    const Switched dates(session().datesFollow, false);
    const Switched batch(session().batchSpecifications, true);
    session().importError = MessageId::None;
    const ChangeNotice notice;
    Outcome error = guarded([&reader] {
        reader.read();
        return MessageId::None;
    });
    // Classes see nothing that those above them don't, whatever the order in which their views were given.
    if (session().application)
        if (const Outcome failure = guarded([] { return recomputeEffectiveViews(); }); error == MessageId::None)
            error = failure;
    // Cubes that keep their rows guard the model against changes that they can't follow.
    ApplicationUpdateIncrementalState();
    // After success the session keeps the line that was reached. After a failure the error goes to
    // the session, to the host's window and to the caller.
    if (error == MessageId::None) {
        session().lineNumber = scanner.line();
    } else {
        session().importError = error;
        tellHost(host().windowMessage, HostWindowMessage::ImportFailed, error);
    }
    return error;
}

}  // namespace

Outcome ApplicationImportModel(std::FILE* file, const std::string& path) {
    const PackageQueriesStill still;
    // The size is the total for the progress bar, so the file must be open and seekable. It has to
    // be rewound before the scanner starts. Closing it is left to the caller.
    std::fseek(file, 0, SEEK_END);
    ErrorBar bar(MessageId::OpeningModelFile, std::ftell(file));
    std::rewind(file);
    Scanner scanner(file, path);
    // The callback holds a reference to the bar, which is declared before the scanner and
    // therefore outlives it.
    scanner.whenRead([&bar](std::size_t bytes) { bar.step(static_cast<std::int64_t>(bytes)); });
    return import(scanner, Reader(scanner));
}

// Reads nothing and gives the same error for every path, also leaving it in the session. As the
// file isn't touched, it may be null, which is what the format rows below pass.
Outcome ApplicationImportDef(std::FILE*, const std::string& path) {
    return fail(session().importError = {MessageId::ImportTypeOrSyntaxError, path, 1});
}
Outcome ApplicationImportGen(std::FILE* file, const std::string& path) {
    return ApplicationImportDef(file, path);
}

// Unlike the import from a file, this shows no progress and doesn't hold back package queries.
Outcome ApplicationImportModelBuffer(std::string_view text) {
    Scanner scanner(text, std::string(Memory));
    return import(scanner, Reader(scanner));
}

// ---- Writing

int TurnMdlVerbOutputOn(int level) {
    // 1 chooses Statements and returns 0; 2 chooses All and returns 1. Every number but 1 chooses
    // All, even 0, so callers must test for "off" themselves.
    switches.level = level == 1 ? ExportLevel::Statements : ExportLevel::All;
    return level - 1;
}
void TurnServerVerbOutputOn() {
    switches.serverEcho = true;
}
void TurnUniqueIdOutputOff() {
    switches.ids = false;
}
bool serverEcho() {
    return switches.serverEcho;
}

namespace {

template <class Head, class Member, class Write>
void writeEach(const List<Head, Member>& list, Write write) {
    // The order of the list in the model becomes the order in the text.
    for (Ref<Member> member : list.of(session().application)) write(member);
}

void writeWithParts(Writer& writer, StatementForm form, Ref<Query> query) {
    writeQuery(writer, form, query);
    for (Ref<Column> column : columnsOf.of(query)) writeColumn(writer, form, column);
    for (Ref<Filter> filter : filtersOf.of(query)) writeFilter(writer, form, filter);
}

// A package comes before the queries that are made from it, and both before all others.
void writeSources(Writer& writer, StatementForm form) {
    // One pass for each type, so the order is kept whatever the list says. With a PackageRecord R
    // before a Package P in the list, P and its queries are written first, then R and its queries.
    for (const SourceType type : {SourceType::Package, SourceType::PackageRecord})
        writeEach(modelSources, [&](Ref<Source> source) {
            const Ref<PackageSource> package = as<PackageSource>(source);
            if (!package || package->sourceType != type) return;
            writePackageSource(writer, form, package);
            for (Ref<Source> query : packageQueries.of(package)) writeWithParts(writer, form, as<Query>(query));
        });
    writeEach(modelSources, [&](Ref<Source> source) {
        if (const Ref<Query> query = as<Query>(source)) writeWithParts(writer, form, query);
    });
}

void writeDimensions(Writer& writer, StatementForm form) {
    writeEach(modelDimensions, [&](Ref<Dimension> dimension) {
        if (form != StatementForm::Plain && writer.toFile()) writer.newLine();
        writeDimension(writer, form, dimension);
        writeDimensionParts(writer, form, dimension);
    });
}

void writeCurrencies(Writer& writer, StatementForm form) {
    writeEach(modelCurrencyTables, [&](Ref<CurrencyTable> table) { writeCurrencyTable(writer, form, table); });
    writeEach(modelCurrencies, [&](Ref<Currency> currency) { writeCurrency(writer, form, currency); });
}

void writeUserClasses(Writer& writer, StatementForm form) {
    // The lists wait for a second pass, so that every user class has been written before the first
    // list is.
    writeEach(modelUserClasses, [&](Ref<UserClass> user) { writeUserClass(writer, form, user); });
    writeEach(modelUserClasses, [&](Ref<UserClass> user) { writeUserClassList(writer, form, user); });
}

}  // namespace

// The order of the parts matters: sources come before dimensions, dimensions before measures and
// cubes. The orders need a late place, as they move categories that the dimensions' statements
// have given.
void MdlWritePlainModel(Writer& writer) {
    constexpr auto Form = StatementForm::Plain;
    DimensionMakeLevelItmObjNames({});
    writer.newLine();
    writeModel(writer, Form);
    writeSources(writer, Form);
    writeDimensions(writer, Form);
    writeEach(modelMeasures, [&](Ref<Measure> measure) { writeMeasure(writer, Form, measure); });
    writeCurrencies(writer, Form);
    writeUserClasses(writer, Form);
    writer.newLine();
    writeEach(modelSignOns, [&](Ref<SignOn> signOn) { writeSignOn(writer, Form, signOn); });
    writeEach(modelCubes, [&](Ref<CubeDefinition> cube) { writeCube(writer, Form, cube); });
    // Deletions stand before the orders here, but at the very end in the statement form.
    writeDeletions(writer, Form);
    writeEach(modelDimensions, [&](Ref<Dimension> dimension) { writeOrders(writer, Form, dimension); });
    writeAllocations(writer);
    writer.newLine();
}

// Leaves out the model's own statement and the deletions, which MdlWriteVerbModel puts around it.
// User classes come before currencies here, the other way round than in the plain form.
void MdlWriteMakeModel(Writer& writer) {
    constexpr auto Form = StatementForm::Make;
    DimensionMakeLevelItmObjNames({});
    writeSources(writer, Form);
    writeDimensions(writer, Form);
    writeEach(modelMeasures, [&](Ref<Measure> measure) { writeMeasure(writer, Form, measure); });
    writeUserClasses(writer, Form);
    writeCurrencies(writer, Form);
    writeEach(modelSignOns, [&](Ref<SignOn> signOn) { writeSignOn(writer, Form, signOn); });
    writeEach(modelCubes, [&](Ref<CubeDefinition> cube) { writeCube(writer, Form, cube); });
    writeEach(modelDimensions, [&](Ref<Dimension> dimension) { writeOrders(writer, Form, dimension); });
    writeAllocations(writer);
}

void MdlWriteVerbModel(Writer& writer) {
    writeModel(writer, StatementForm::Make);
    MdlWriteMakeModel(writer);
    writeDeletions(writer, StatementForm::Make);
}

// Writes one object without going through what lies below it. A null object or a type that isn't
// listed writes nothing and is no error.
void writeObject(Writer& writer, StatementForm form, Ref<Object> object) {
    if (!object) return;
    switch (object->type) {
        case ObjectType::CalculationDefinition:
            return writeDefinition(writer, form, as<CalculationDefinition>(object));
        case ObjectType::Category:
            return writeCategory(writer, form, as<Category>(object));
        case ObjectType::CubeDefinition:
            return writeCube(writer, form, as<CubeDefinition>(object));
        // These three aren't written one by one: asking for a single rate writes all currency
        // tables and currencies.
        case ObjectType::CurrencyTable:
        case ObjectType::Currency:
        case ObjectType::ConversionRate:
            return writeCurrencies(writer, form);
        case ObjectType::Query:
            // Package sources share the object type of queries, so they must be picked out before
            // the query is written.
            if (const Ref<PackageSource> package = as<PackageSource>(object))
                return writePackageSource(writer, form, package);
            return writeQuery(writer, form, as<Query>(object));
        case ObjectType::Filter:
            return writeFilter(writer, form, as<Filter>(object));
        case ObjectType::SignOn:
            return writeSignOn(writer, form, as<SignOn>(object));
        case ObjectType::Dimension:
            return writeDimension(writer, form, as<Dimension>(object));
        case ObjectType::Column:
            return writeColumn(writer, form, as<Column>(object));
        case ObjectType::Level: {
            const Ref<Level> level = as<Level>(object);
            return writeLevel(writer, form, level, LevelDrill(level));
        }
        case ObjectType::Measure:
            return writeMeasure(writer, form, as<Measure>(object));
        case ObjectType::UserClass:
            return writeUserClass(writer, form, as<UserClass>(object));
        case ObjectType::View:
            return writeView(writer, form, as<View>(object));
        default:
            return;
    }
}

// Failures while writing arrive as WriteFailure and are turned into an outcome here, so callers
// see no exception of that type. By then part of the text may be in the file.
Outcome ApplicationExportModel(std::FILE* file) {
    return guarded([file]() -> Outcome {
        // Both steps can change or refuse what is to be written, so they run before the writer
        // exists; if either fails, no text has been written.
        TRY(completePackageQueries());
        TRY(ConversionRateSynchronizeByDates(false));
        Writer writer(file);
        writer.withIds = switches.ids || session().application->serverLinked;
        try {
            if (switches.level != ExportLevel::Statements) MdlWritePlainModel(writer);
            // All gives three texts: the plain one, then the statements without ids, then, through
            // the next condition, the statements with ids. Statements gives just the last, with
            // ids as set above.
            if (switches.level == ExportLevel::All) {
                writer.withIds = false;
                MdlWriteVerbModel(writer);
                writer.withIds = true;
            }
            if (switches.level != ExportLevel::Plain) MdlWriteVerbModel(writer);
            writer.finish();
        } catch (const WriteFailure& failure) {
            return failure.error;
        }
        return MessageId::None;
    });
}

// ---- The format of model files

namespace {

Outcome readFile(const std::string& path) {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "rbe"), std::fclose);
    // errno must be read before another call can change it. The pointer doesn't call fclose on
    // null.
    if (!file) return Outcome(MessageId::CannotOpenFileForReading, path, Message_errno_Text(errno));
    return ApplicationImportModel(file.get(), path);
}

// Beside the old file, which stays whole until the new one is there.
Outcome writeFile(const std::string& path) {
    auto target = platform::SafeFile::create(path);
    if (!target) return Outcome(MessageId::CannotWriteToFile, path);
    // The stream gets a duplicate of the descriptor, because fclose closes what it was given and
    // the target still needs its own for the commit.
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(::fdopen(::dup(target->descriptor()), "wb"),
                                                               std::fclose);
    if (!file) return Outcome(MessageId::CannotWriteToFile, path);
    // A failed export returns before the commit, so the old file isn't replaced.
    TRY(ApplicationExportModel(file.get()));
    return target->commit() ? MessageId::None : Outcome(MessageId::CannotWriteToFile, path);
}

const FamilyRow Preferences{{.preferencesChanged = [] {
    const language::PrefStruct& preferences = *language::GetPrefStructPtr();
    // 0 leaves the export level as it is, 1 chooses statements only, and other values choose all
    // three texts.
    if (preferences.modelTextVerbose != 0) TurnMdlVerbOutputOn(preferences.modelTextVerbose);
    if (preferences.serverTextVerbose == 1) TurnServerVerbOutputOn();
    if (preferences.uniqueIdOutput == 0) TurnUniqueIdOutputOff();
}}};

const ModelFormatRow TextModels({".mdl", readFile, writeFile});
// The older formats have a reader but no writer. Having a row means that opening such a file gives
// the import error of ApplicationImportDef.
const ModelFormatRow Definitions({".def", [](const std::string& path) { return ApplicationImportDef(nullptr, path); }});
const ModelFormatRow Generations({".gen", [](const std::string& path) { return ApplicationImportGen(nullptr, path); }});

}  // namespace

}  // namespace engine
