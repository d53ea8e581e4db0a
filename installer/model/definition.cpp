#include "installer/model/definition.h"

#include "installer/model/recordstream.h"
#include "platform/paths/paths.h"

namespace installer {

template <class Stream>
void fields(Stream& stream, Symbol& symbol) {
    stream(symbol.isSet, symbol.kind, symbol.boolean, symbol.integer, symbol.longInteger);
    stream(symbol.unsignedInteger, symbol.unsignedLong);
}
template <class Stream>
void fields(Stream& stream, Texts::Defaults& defaults) {
    stream(defaults.codeSets, defaults.texts);
}

Result<Definition> Definition::read(Machine& machine, const std::string& path) {
    const std::string file = TRY(platform::readFile(path));
    Definition definition(machine);
    std::map<std::string, Symbol> symbols;
    Texts::Defaults texts;
    RecordReader reader(file);
    reader(static_cast<PackageRecord&>(definition.package), definition.components, definition.undo, symbols, texts);
    const bool hasMore = !reader.isAtEnd() && reader.version() <= DefinitionVersion;
    if (reader.failed() || hasMore)
        return platform::fail(Failure{0, machine.texts.format("IDS_ERR_DEFINITION_DAMAGED", {path})});
    machine.macros.setSymbols(std::move(symbols));
    machine.texts.setDefaults(std::move(texts));
    return definition;
}

Result<void> Definition::write(Machine& machine, const std::string& path) const {
    const PackageRecord& record = package;
    return machine.files.write(
        path, RecordWriter::file(record, components, undo, machine.macros.symbols(), machine.texts.defaults()));
}

}  // namespace installer
