// All forms in which a report can be saved.
#include <algorithm>
#include <ctime>
#include <filesystem>
#include <sstream>

#include "client/cube/cube.h"
#include "client/grid/grid.h"
#include "client/report/report.h"
#include "client/support/datetext.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace report {

namespace {

using support::TextId;

// Inner quotes are doubled: 5" pipe becomes "5"" pipe". Separators and line breaks stay as they
// are inside the outer quotes.
std::string quoted(const std::string& text) {
    std::string whole = "\"";
    for (const char letter : text) whole += letter == '"' ? std::string("\"\"") : std::string(1, letter);
    return whole + '"';
}

ReportError keptInOtherForm() {
    return {TextId::KeptInOtherForm, std::string(support::text(TextId::KeptInOtherForm))};
}

bool isCube(const std::string& path) {
    const std::string ending = platform::toLower(platform::splitPath(path).extension);
    return ending == ".mdc" || ending == ".cub";
}

}  // namespace

// Exclamation marks go from the name of a cube, not from its folder: "/a!/b!c.mdc" gives
// "/a!/bc.mdc". Both save() and accepts() use this, so the path that is checked is the one that
// gets written.
std::string Report::savedName(const std::string& path) {
    if (!isCube(path)) return path;
    const auto parts = platform::splitPath(path);
    std::string name = parts.name + parts.extension;
    std::erase(name, '!');
    return platform::joinPath(parts.folder, name);
}

std::vector<SaveForm> Report::forms() const {
    std::vector<SaveForm> forms = {{".qmx", TextId::PortableReportFiles}, {".qmr", TextId::ReportFiles}};
    // At most one cube form is offered, chosen by the ending of the cube that is open; a remote
    // one has none.
    if (cube().abilities().savesAsCube && !cube().source().isRemote()) {
        const bool isOther = platform::toLower(cube().source().path()).ends_with(".cub");
        forms.push_back(isOther ? SaveForm{".cub", TextId::OtherCubeFiles} : SaveForm{".mdc", TextId::CubeFiles});
    }
    forms.push_back({".asc", TextId::DelimitedFiles});
    std::ranges::copy(program_.exporters, std::back_inserter(forms));
    return forms;
}

std::string Report::savedText(const std::string& path) const {
    if (!parts_.fitsText()) throw keptInOtherForm();
    const auto parts = platform::splitPath(path);
    return fileText(parts.name + parts.extension);
}

// Exporters come first and so can take over any ending, even one handled below. Their endings must
// be in lower case, as `ending` is. Exporters, cubes and delimited text return early, and the
// report keeps its modified state.
void Report::save(const std::string& path) {
    const std::string ending = platform::toLower(platform::splitPath(path).extension);
    const auto exporter = std::ranges::find(program_.exporters, ending, &Exporter::ending);
    if (exporter != program_.exporters.end()) return exporter->write(*this, path);
    if (isCube(path)) return saveCube(savedName(path));
    if (ending == ".asc") return saveDelimited(path);
    for (const char* others : {".xls", ".xlsx", ".pdf"})
        if (ending == others) throw ReportError(TextId::NoExporter, support::text(TextId::NoExporter, {path}));
    // Any ending not handled above, not just ".qmr", gets the archive form.
    const bool isText = ending == ".qmx";
    if (!isText && !parts_.fitsArchive()) throw keptInOtherForm();
    // Must come before the lines below: if it throws, the report stays modified and its recovery
    // data isn't discarded.
    file_.save(path, isText ? savedText(path) : archive());
    isModified_ = false;
    copiedNames_.reset();
    uncopied_.reset();
    recovery_.discard();
    changes_ = 0;
}

// False means that the user gave no name; a failed save throws instead. A read-only file is
// treated like a missing one and needs a new name.
bool Report::save() {
    const bool needsName = file_.empty() || file_.isReadOnly();
    const std::string path = needsName ? program_.user.nameReport(name()) : file_.path();
    if (path.empty()) return false;
    save(path);
    return true;
}

// Tells the user why a name won't do, or asks him; nothing is written here. The length is that of
// the path after savedName(): 175 characters pass, 176 don't.
bool Report::accepts(const std::string& name) const {
    constexpr std::size_t longest = 175;
    ReportUser& user = program_.user;
    const std::string path = savedName(name);
    if (platform::characterCount(path) > longest) {
        user.tell(std::string(support::text(TextId::NameTooLong)));
        return false;
    }
    std::error_code error;
    // With an error code, a path that can't be looked at counts as not there instead of throwing.
    const bool isThere = std::filesystem::exists(path, error);
    const bool isOwn = OpenReports::isAt(*this, path);
    const bool isTaken = std::ranges::any_of(
        program_.reports, [&](const Report* other) { return other != this && OpenReports::isAt(*other, path); });
    // When several reports lie at this path, this one may still save over its own file as long as
    // that exists. Otherwise the path of another open report is refused.
    if (isTaken && !(isOwn && isThere)) {
        user.tell(support::text(TextId::NameOfOpenReport, {path}));
        return false;
    }
    Question question(TextId::ReplaceFile, {path});
    // The default confirm() says no to `replacesFile`, so a run without a user doesn't accept an
    // existing file.
    question.isDangerous = question.replacesFile = true;
    return !isThere || user.confirm(question);
}

// The part of the cube that the dimension line shows, as a cube of its own.
void Report::saveCube(const std::string& path) const {
    const bool isPossible = cube().abilities().savesAsCube;
    if (!isPossible) throw ReportError(TextId::NotSavableAsCube, std::string(support::text(TextId::NotSavableAsCube)));
    try {
        cube().extract(cube().line().context(), path);
    } catch (const cube::CubeError& failure) {
        // Cancelling keeps an error of its own, so that callers can tell it from a save that
        // failed.
        if (failure.cause == cube::Cause::Cancelled) throw ReportError::cancelled();
        throw ReportError(TextId::ReportNotSaved, std::string(failure.what()) + '\n' + path);
    }
}

// All layers as text: title, time, dimensions, then a table for each.
void Report::saveDelimited(const std::string& path) {
    const support::Region& region = program_.options.region;
    const std::string separator = region.value("sList", ",");
    const std::time_t now = std::time(nullptr);
    // All labels go into one quoted field, with the separators between them inside the quotes.
    std::string dimensions;
    for (const cube::Dimension& each : cube().dimensions())
        dimensions += (dimensions.empty() ? "" : separator) + each.label();
    std::ostringstream out;
    out << quoted(title()) << '\n'
        << dateText(region, support::DateForm::Short, now) << ' ' << timeText(region, now) << '\n'
        << quoted(dimensions) << '\n';
    writeLayers(out, {.column = separator, .line = "\n", .quote = "\""});
    // By now the text is complete, so an error while the layers are read leaves the file at `path`
    // untouched.
    LockedFile file;
    if (const auto saved = file.replace(path, out.view()); !saved)
        throw ReportError(TextId::ExportFailed,
                          saved.error().text + '\n' + std::string(support::text(TextId::ExportFailed)));
}

void Report::writeLayers(std::ostream& out, const grid::TextSeparators& separators) {
    const grid::Axis& layers = grid().axis(grid::AxisId::Layers);
    const grid::Position count = layers.count();
    if (count == 0) return grid().writeText(out, separators);
    const bool hasCells = grid().axis(grid::AxisId::Rows).count() > 0 || grid().axis(grid::AxisId::Columns).count() > 0;
    // Writing moves the grid's current layer, so the one from before is set again on both ways
    // out, also before an exception goes on.
    const grid::Place before = grid().current(grid::AxisId::Layers);
    const auto show = [this](grid::Place place) {
        const Reading reading(*this);
        grid().setCurrent(place);
    };
    try {
        for (grid::Position layer = 0; layer < count; ++layer) {
            // Positions count from 0, headings from 1: the second of three layers gets "2" and
            // "3". With neither rows nor columns, only the headings are written.
            show({grid::AxisId::Layers, layer, 0});
            out << '\n'
                << quoted(support::text(TextId::LayerOfText,
                                        {layers.fullLabel(layer), std::to_string(layer + 1), std::to_string(count)}))
                << '\n';
            if (hasCells) grid().writeText(out, separators);
            out << '\n';
        }
    } catch (...) {
        show(before);
        throw;
    }
    show(before);
}

}  // namespace report
