#include "builder/engine/text/textmodel.h"

#include <filesystem>

#include "builder/engine/dimension/view.h"
#include "builder/engine/model/currency.h"
#include "builder/engine/session/family.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/engine/session/progress.h"
#include "builder/engine/text/objects.h"
#include "platform/paths/paths.h"

namespace engine {
namespace {

enum class ExportLevel { Plain, All, Statements };

struct Switches {
    ExportLevel level = ExportLevel::Plain;
    bool serverEcho = false, ids = true;
} switches;

// Package queries aren't made anew while a model is read.
class PackageQueriesStill {
  public:
    PackageQueriesStill() : before_(SetGenerateFlarelQuery(false)) {}
    ~PackageQueriesStill() { SetGenerateFlarelQuery(before_); }
    PackageQueriesStill(const PackageQueriesStill&) = delete;
    PackageQueriesStill& operator=(const PackageQueriesStill&) = delete;

  private:
    bool before_;
};

MessageId import(Scanner& scanner) {
    const Switched dates(session().datesFollow, false);
    const Switched batch(session().batchSpecifications, true);
    session().importError = MessageId::None;
    const MessageId error = guarded([&scanner] {
        Reader(scanner).read();
        return MessageId::None;
    });
    session().lineNumber = scanner.line();
    if (error != MessageId::None) {
        session().importError = error;
        tellHost(host().windowMessage, HostWindowMessage::ImportFailed, error);
    }
    return error;
}

}  // namespace

MessageId ApplicationImportModel(std::FILE* file, const std::string& path) {
    const PackageQueriesStill still;
    std::fseek(file, 0, SEEK_END);
    const ErrorBar bar(MessageId::OpeningModelFile, std::ftell(file));
    std::rewind(file);
    Scanner scanner(file, path);
    return import(scanner);
}

MessageId ApplicationImportDef(std::FILE*, const std::string& path) {
    language::Message_SetSubstitutionParameters(path, 1);
    return fail(session().importError = MessageId::ImportTypeOrSyntaxError);
}
MessageId ApplicationImportGen(std::FILE* file, const std::string& path) {
    return ApplicationImportDef(file, path);
}

MessageId ApplicationImportModelBuffer(std::string_view text) {
    Scanner scanner(text, session().modelFile);
    return import(scanner);
}

// ---- Writing

void TurnMdlVerbOutputOn(int level) {
    switches.level = level == 1 ? ExportLevel::Statements : ExportLevel::All;
}
void TurnServerVerbOutputOn() {
    switches.serverEcho = true;
}
void TurnUniqueIdOutputOff() {
    switches.ids = false;
}

namespace {

void writeAll(Writer& writer, StatementForm form) {
    const bool plain = form == StatementForm::Plain;
    DimensionMakeLevelItmObjNames({});
    writer.newLine();
    writeModel(writer, form);
    for (Ref<Query> query; (query = QueryNextQuery(query));) {
        writeQuery(writer, form, query);
        for (Ref<Column> column : columnsOf.of(query)) writeColumn(writer, form, column);
    }
    for (Ref<Dimension> dimension : modelDimensions.of(session().application)) {
        if (!plain) writer.newLine();
        writeDimension(writer, form, dimension);
        writeDimensionParts(writer, form, dimension);
    }
    for (Ref<Measure> measure : modelMeasures.of(session().application)) writeMeasure(writer, form, measure);
}

}  // namespace

MessageId ApplicationExportModel(std::FILE* file) {
    return guarded([file] {
        Writer writer(file);
        writer.withIds = switches.ids || session().application->serverLinked;
        try {
            if (switches.level != ExportLevel::Statements) writeAll(writer, StatementForm::Plain);
            if (switches.level == ExportLevel::All) {
                writer.withIds = false;
                writeAll(writer, StatementForm::Make);
                writer.withIds = true;
            }
            if (switches.level != ExportLevel::Plain) writeAll(writer, StatementForm::Make);
            writer.finish();
        } catch (const WriteFailure& failure) {
            return failure.error;
        }
        return MessageId::None;
    });
}

// ---- The format of model files

namespace {

MessageId readFile(const std::string& path) {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "rbe"), std::fclose);
    if (!file) return refuse(MessageId::CannotOpenFileForReading, path, Message_errno_Text(errno));
    return ApplicationImportModel(file.get(), path);
}

// Beside the old file, which stays whole until the new one is there.
MessageId writeFile(const std::string& path) {
    auto target = platform::SafeFile::create(path);
    if (!target) return refuse(MessageId::CannotWriteToFile, path);
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(::fdopen(::dup(target->descriptor()), "wb"),
                                                               std::fclose);
    if (!file) return refuse(MessageId::CannotWriteToFile, path);
    if (const MessageId error = ApplicationExportModel(file.get()); error != MessageId::None) return error;
    return target->commit() ? MessageId::None : refuse(MessageId::CannotWriteToFile, path);
}

const ModelFormatRow TextModels({".mdl", readFile, writeFile});
const ModelFormatRow Definitions({".def", [](const std::string& path) { return ApplicationImportDef(nullptr, path); }});
const ModelFormatRow Generations({".gen", [](const std::string& path) { return ApplicationImportGen(nullptr, path); }});

}  // namespace

}  // namespace engine
