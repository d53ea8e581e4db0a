/*
 * Opens a report from a cube, a report file, an archive, a recovery copy or another report, and
 * keeps it through changes, undo and a reopened cube. begin() runs the opening, records the first
 * undo step and then enters the report in the program's list. After that a change arrives in
 * changed(), which stores the state as a step, looks after the recovery copy and passes the
 * dimension line on. Files and steps are both XML, and `use_` tells writeSettings() which of them
 * is being written. While `isReading_` is set, changes and hints are ignored, so reading a state
 * doesn't record itself as a change.
 */
#include "client/report/report.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <utility>

#include "client/cube/cube.h"
#include "client/formats/calculations/calculator.h"
#include "client/formats/celllooks.h"
#include "client/formats/sharedlooks.h"
#include "client/grid/grid.h"
#include "client/queries/queries.h"
#include "client/report/currencychoices.h"
#include "client/report/reporthint.h"
#include "client/support/locate.h"
#include "client/support/options.h"
#include "client/support/xml.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace report {

using support::TextId;

// Members are built in the order of their declaration and destroyed in reverse. The later ones
// take the cube, the grid or the formats in their constructors, so these have to stay ahead of
// them.
struct Report::Content {
    Content(const Program& program, const cube::OpenRequest& request, grid::Host& host)
        : cube(program.server, request),
          queries(cube),
          grid(cube, host, program.options.mode),
          calculations(grid),
          formats(cube, program.options.looks),
          looks(grid, formats, program.options.region),
          currencies(cube) {
        grid.use(queries);
        grid.use(calculations);
        grid.use(looks);
    }

    cube::Cube cube;
    queries::Queries queries;
    grid::Grid grid;
    formats::Calculator calculations;
    formats::FormatList formats;
    formats::CellLooks looks;
    CurrencyChoices currencies;
};

Report::Report(const Program& program, const std::string& source)
    : program_(program), history_(program.options.undoSteps), sharesLine_(program.options.sharesDimensionLine) {
    begin(source, [&] { open(source); });
    if (program_.cube.staysOpen) cube().keepConnection();
}

Report::Report(const Program& program, const Report& original)
    : program_(program), history_(program.options.undoSteps) {
    // The copy goes through the text of a file, so it takes over what a saved file would hold. Its
    // cube is opened anew from the same source, and it starts as modified because no file has it
    // yet.
    begin(original.name(), [&] {
        std::string text = original.fileText(original.name());
        pugi::xml_document document;
        const pugi::xml_node report = parseReport(document, text, original.name());
        untitled_ = support::text(TextId::UntitledReport, {std::to_string(program_.reports.newNumber())});
        connect(original.cube().source().text(), false);
        read(report, Use::File);
        isModified_ = true;
    });
}

template <class Open>
void Report::begin(const std::string& source, Open&& open) {
    try {
        const Reading reading(*this);
        open();
        formats::readShared(formats(), grid());
        looks().prepare();
        // The state just read becomes the one that the first change can go back to.
        history_.start(step());
    } catch (const cube::CubeError& failure) {
        throw ReportError::notOpened(failure);
    } catch (const support::ReadError& failure) {
        throw ReportError::notOpened(source, failure.what());
    } catch (const support::BytesError& failure) {
        throw ReportError::notOpened(source, failure.what());
    }
    // Only a report that opened completely is listed. begin() runs inside the constructors, and
    // when one of them throws, the destructor that would take the report off the list doesn't run.
    program_.reports.add(*this);
    followLine();
}

Report::~Report() {
    program_.reports.remove(*this);
}

cube::Cube& Report::cube() const {
    return content_->cube;
}
grid::Grid& Report::grid() const {
    return content_->grid;
}
queries::Queries& Report::queries() const {
    return content_->queries;
}
formats::FormatList& Report::formats() const {
    return content_->formats;
}
formats::CellLooks& Report::looks() const {
    return content_->looks;
}
formats::Calculator& Report::calculations() const {
    return content_->calculations;
}
CurrencyChoices& Report::currencies() const {
    return content_->currencies;
}

// ---- Opening

void Report::open(const std::string& source) {
    const FileKind kind = kindOf(source);
    if (source.empty() || kind == FileKind::CubeFile || kind == FileKind::Connection) return openCube(source);
    if (kind != FileKind::Recovery) return openFile(source);
    try {
        openFile(source);
    } catch (const ReportError& failure) {
        // Only damage gets the message about copies; other failures go on unchanged.
        if (failure.automation != AutomationError::Damaged) throw;
        throw ReportError(TextId::CopyDamaged, support::text(TextId::CopyDamaged, {platform::splitPath(source).name}),
                          AutomationError::Damaged);
    }
    // A copy that can only be read is still held by the program that writes it, so it isn't taken
    // over.
    if (file_.isReadOnly()) throw ReportError::notOpened(source, platform::Failure{EBUSY, "Its program still runs."});
    // The file moves to recovery_ and file_ becomes empty. From then on name() gives the untitled
    // name that openFile() took from the copy's title, and later copies go to the same file.
    recovery_.adopt(std::exchange(file_, {}));
    isModified_ = true;
}

void Report::openCube(const std::string& source) {
    const cube::Source cube(source);
    std::error_code error;
    // An empty source and a remote cube have no local file to look for, so they pass on to
    // connect().
    if (!source.empty() && !cube.isRemote() && !std::filesystem::exists(cube.path(), error))
        throw ReportError::notOpened(source, platform::Failure{ENOENT, {}});
    untitled_ = support::text(TextId::UntitledReport, {std::to_string(program_.reports.newNumber())});
    connect(source, false);
    fill();
}

void Report::openFile(const std::string& path) {
    const auto found = support::locate(path, {program_.options.reportFolders, false,
                                              [&](const auto& missing) { return program_.user.findReport(missing); }});
    // If nothing was found the path is tried as given, and the failure to open it is what the user
    // learns.
    file_ = ReportFile::open(found ? found->path : path);
    std::string bytes = file_.read();
    // An archive without any bytes counts as a new report without a cube of its own.
    if (kindOf(path) == FileKind::Archive) return bytes.empty() ? openCube("") : tellMissing(readArchive(bytes));
    pugi::xml_document document;
    const pugi::xml_node report = parseReport(document, bytes, file_.path());
    // So the report was called when it was left.
    untitled_ = platform::splitPath(report.parent().child("HEAD").child("TITLE").text().get()).name;
    connect(readSource(report.child("QMDSConnection")), true);
    tellMissing(read(report, Use::File));
}

// Gives what the cube lacks.
std::vector<std::string> Report::read(pugi::xml_node report, Use use) {
    const pugi::xml_node connection = report.child("QMDSConnection"), content = report.child("ReportSpecification");
    if (use == Use::File) versions_.read(report.attribute("Product_version").value());
    // Names and custom subsets come first, because what follows is read with the grid's name pool.
    // The grid's content comes last, when queries and formats are there. Refused subsets wait in a
    // field until tellMissing() shows them.
    refusedSubsets_ = grid().readCustomSubsets(content);
    grid().readNames(connection);
    std::vector<std::string> missing = readBesideGrid(report, use);
    grid().read(content);
    std::ranges::copy(grid().missing(), std::back_inserter(missing));
    return missing;
}

cube::OpenRequest Report::requestFor(const std::string& source, bool findMissing) {
    // A cube given to the program itself goes before the one that the report names.
    const std::string& wanted = program_.cube.source.empty() ? source : program_.cube.source;
    cube::OpenRequest request{.source = wanted,
                              .host = this,
                              .findMissing = findMissing,
                              .refresh = program_.options.refreshesSubcubes,
                              .keepConnection = false,  // until the report is whole
                              .connection = program_.cube.connection};
    std::error_code error;
    if (const cube::Source cube(wanted); !wanted.empty() && !cube.isRemote())
        request.source = std::filesystem::absolute(cube.path(), error).lexically_normal().string();
    const std::string& opened = program_.cube.opened;
    // The connection was made for one cube format, so it isn't used for a source of another.
    if (!opened.empty() && cube::Source(request.source).format() != opened) request.connection = 0;
    // A report and its cube are often moved together.
    if (!file_.empty()) request.folders.push_back(platform::splitPath(file_.path()).folder);
    std::ranges::copy(program_.options.cubeFolders, std::back_inserter(request.folders));
    return request;
}

void Report::connect(const std::string& source, bool findMissing) {
    // The new content is complete before content_ takes it; if the cube can't be opened, content_
    // stays as it was.
    content_.reset(new Content(program_, requestFor(source, findMissing), *this));
}

// Everything in it is found again by its name. Where the server went away these can't be asked for, but then the cube
// is the same, and so are its ids.
void Report::refreshFromCube() {
    // Dropping the names also ends the idle callback that was writing them, as it holds only a
    // weak pointer. They belong to the cube as it was before the reopening.
    if (std::exchange(copiedNames_, nullptr)) changes_ = 0;  // the next change begins the copy anew
    std::string whole;
    try {
        whole = fileText(name(), Names::All);
    } catch (const cube::CubeError&) {
    }
    const std::string fingerprint = cube().fingerprint();
    const cube::Cube::Earlier earlier =
        cube().reopen(program_.server, requestFor(cube().source().text(), !cube().source().isRemote()));
    // Without the text, the last step can be shown again only if its ids still mean the same.
    // Equal fingerprints vouch for the cube, but custom subsets are no part of that comparison, so
    // having any counts as a difference.
    const bool isSame = cube().fingerprint() == fingerprint && grid().customSubsets().empty();
    if (whole.empty() && !isSame) {
        cube().goBack(earlier);
        throw ReportError::notOpened(name(), std::string(text(TextId::CubeChangedMeanwhile)));
    }
    tellBefore();
    // First an empty pool for the reopened cube. After the exchange it holds the old names, which
    // are needed again if reading fails.
    grid::NamePool names(cube());
    std::vector<cube::CustomSubset> subsets;
    std::vector<std::string> missing;
    // Calling it twice restores the first state, which the handler below relies on. Without the
    // text nothing is exchanged, since the old names go on being used.
    const auto exchangeNames = [&] {
        if (whole.empty()) return;
        std::swap(grid().pool(), names);
        std::swap(grid().customSubsets(), subsets);
    };
    exchangeNames();
    try {
        const Reading reading(*this);
        currencies().refresh();
        pugi::xml_document document;
        // The last step is enough where the cube is the same; otherwise the text is read by names,
        // and what the cube no longer has is collected.
        if (whole.empty())
            show({history_.present(), history_.presentValues()});
        else
            missing = read(parseReport(document, whole, name()), Use::File);
        history_.update(step());
    } catch (...) {
        // The cube has to be back before the old names and the last step, whose ids belong to it.
        cube().goBack(earlier);
        exchangeNames();
        show({history_.present(), history_.presentValues()});
        tellAfter();
        throw;
    }
    isModified_ = true;
    tell(static_cast<grid::Hint>(ReportHint::CubeReopened), {});
    tellAfter();
    tellMissing(std::move(missing));
}

// A new report. An Explorer report begins with the cube's first two dimensions, and with its default categories.
void Report::fill() {
    grid::Change change(grid());
    grid().set(program_.options.settings);
    if (grid().mode() == grid::Mode::Explorer) {
        grid().fillByDefault();
        const cube::DimensionLine& line = cube().line();
        // Only places before the measures are looked at, and a category is chosen only where the
        // default isn't shown already.
        for (std::size_t place = 0; place < line.firstMeasurePlace(); ++place)
            if (const cube::Category initial = line.initial(place); initial && !(initial == line.shown(place)))
                grid().edit().choose(initial.id());
    }
    change.done();
}

namespace {

// A search that fails leaves its subset as empty as one that finds nothing. What the cube lacks is told already.
std::string failedSubsets(const Report& report) {
    std::string failed;
    bool isDamaged = report.grid().lacksSets();
    for (const int number : report.grid().unplacedSets()) {
        const auto key = static_cast<queries::Key>(number);
        const queries::SavedQuery* subset = report.queries().find(key);
        if (subset == nullptr) isDamaged = true;
        // An incomplete subset is one that the cube lacks something for, which the list of missing
        // names tells. The others are run once more, just to get the error's text.
        if (subset == nullptr || !report.queries().isComplete(key)) continue;
        try {
            report.queries().run(key);
        } catch (const cube::CubeError& error) {
            failed += (failed.empty() ? "" : "\n") + ("The subset \"" + subset->label() + "\" can't be shown: ") +
                      error.what();
        }
    }
    if (isDamaged)
        failed += (failed.empty() ? "" : "\n") +
                  std::string("The file is damaged: a subset that stands in the report isn't in it, and stays empty.");
    return failed;
}

}  // namespace

void Report::tellMissing(std::vector<std::string> missing) {
    std::string failed = failedSubsets(*this);
    for (const std::string& refused : std::exchange(refusedSubsets_, {}))
        failed += (failed.empty() ? "" : "\n") + refused;
    if (!failed.empty()) program_.user.tell(failed);
    constexpr std::size_t most = 20;
    std::ranges::sort(missing);
    // unique() finds only neighbours, so the list is sorted first. Of 23 different names, 20 are
    // listed and the last line speaks of 3 more.
    missing.erase(std::ranges::unique(missing).begin(), missing.end());
    if (missing.empty()) return;
    std::string list;
    for (std::size_t i = 0; i < std::min(most, missing.size()); ++i) list += (i == 0 ? "" : "\n") + missing[i];
    if (missing.size() > most)
        list += "\n" + support::text(TextId::MoreMissing, {std::to_string(missing.size() - most)});
    program_.user.tell(support::text(TextId::MissingInCube, {cube().title(), file_.name(), list}));
}

void Report::add(ReportPart& part) {
    const Reading reading(*this);
    parts_.add(part);
    // The part's values join the present step instead of making a new one, so adding a part can't
    // be undone by itself.
    history_.update(step());
}

// ---- The report's text

std::string Report::fileText(const std::string& title, Names names, const grid::NamePool::NameText* written) const {
    use_ = Use::File;
    pugi::xml_document document;
    pugi::xml_node report = beginReport(document, title, versions_);
    // The element gets its place in the file now but its names at the end: which names are in use
    // is known only when everything else has been written.
    pugi::xml_node connection = report.append_child("QMDSConnection");
    writeSource(connection, cube().source());
    pugi::xml_node content = report.append_child("ReportSpecification");
    written ? grid().writeCopy(content) : grid().write(content);
    parts_.write(report);
    pageLayout_.write(report);
    if (!newsItem_.empty()) report.append_child("Plazeum").append_attribute("NewsItemId") = newsItem_.c_str();
    if (names == Names::All) grid().pool().useAll();
    written ? grid().writeNames(connection, *written) : grid().writeNames(connection);
    return print(document);
}

Step Report::step() const {
    // A step has neither the cube's source nor the names, so it can be read only beside the cube
    // and the name pool that the report has at that time.
    use_ = Use::Undo;
    Step step;
    pugi::xml_document document;
    pugi::xml_node report = document.append_child("QuellmarkReport");
    grid().writeUndo(report.append_child("ReportSpecification"));
    parts_.writeStep(report, step.values);
    pageLayout_.write(report);
    step.text = printDensely(document);
    return step;
}

void Report::writeSettings(pugi::xml_node settings) {
    using Which = formats::FormatList::Which;
    settings.append_attribute("ShareDimensionLine") = sharesLine_;
    currencies().write(settings, grid().pool());
    if (use_ == Use::Archive) return;  // which has records for the others
    queries().write(settings, grid().pool());
    // A step takes formats that nothing uses as well, so that undo brings them back; a file leaves
    // them out.
    formats().write(settings, grid().pool(), use_ == Use::Undo ? Which::All : Which::InUse);
}

// All but what the grid itself reads. Gives what the cube lacks.
std::vector<std::string> Report::readBesideGrid(pugi::xml_node report, Use use, const StepValues& values) {
    const pugi::xml_node settings = report.child("ReportSpecification").child("ReportSettings");
    std::vector<std::string> missing = currencies().read(settings, grid().pool());
    sharesLine_ = settings.attribute("ShareDimensionLine").as_bool();
    if (use == Use::Archive) return missing;
    std::ranges::copy(queries().read(settings, grid().pool(), use == Use::Undo), std::back_inserter(missing));
    formats().read(settings, grid().pool());
    // Looks worked out from the earlier formats no longer hold.
    looks().forget();
    pageLayout_.read(report);
    // A step doesn't contain this element, so reading it from there would empty the field at each
    // undo.
    if (use == Use::File) newsItem_ = report.child("Plazeum").attribute("NewsItemId").value();
    use == Use::Undo ? parts_.readStep(report, values) : parts_.read(report);
    return missing;
}

// ---- Changes, and the way back

void Report::tell(grid::Hint hint, const grid::HintInfo& info) {
    // Parts hear nothing while a state is being read. Whoever shows one calls tellBefore() and
    // tellAfter() around it, outside the reading.
    if (!isReading_) parts_.hear(hint, info);
}

void Report::changed(const grid::UndoText& change) {
    if (isReading_) return;
    isModified_ = true;
    Step now = step();
    // A change with a text becomes a step of its own; one without is merged into the present step
    // and can't be undone alone.
    if (change) {
        makeRoom();
        history_.add(change, std::move(now));
    } else {
        history_.update(std::move(now));
    }
    keepCopy();
    followLine();
}

// Others follow what has changed on the dimension line.
void Report::followLine() {
    const std::uint32_t version = cube().line().version();
    // The version is noted even where the line isn't shared, so switching that on doesn't send out
    // old changes. It is noted before the others are told, so a call that comes back with the same
    // version ends here.
    if (std::exchange(lineVersion_, version) != version && sharesLine_) program_.reports.shareLine(*this);
}

void Report::makeRoom() {
    const WhenFull whenFull = program_.options.whenFull;
    // With DropOldest nothing is done here, and adding the step pushes the oldest out.
    if (!history_.isFull() || program_.options.undoSteps == 0 || whenFull == WhenFull::DropOldest) return;
    try {
        // The steps are forgotten whether the user agrees to save or not, but a failed save skips
        // that.
        if (whenFull == WhenFull::AskToSave && program_.user.confirm(Question(TextId::UndoLimitReached))) save();
        history_.forget();
    } catch (const ReportError& failure) {  // only the oldest step goes
        program_.user.tell(failure.what());
    }
}

// The first change, each fifth one after it, and what was done when the user rests: so a crash costs five changes at
// most, and none that he has looked at for a while. A copy has arrived before the next change is done, but for one with
// very many categories: these are written while the user does nothing.
void Report::keepCopy() {
    constexpr int interval = 5;
    // While names are still being written no other copy is begun. The content is taken when they
    // are done, so it includes changes made in between.
    if (!program_.options.recovers || copiedNames_) return;
    try {
        // This also brings up an error of the last copy. tellNotCopied() then sets the counter to
        // 0, so that the present change begins a new copy at once.
        recovery_.finish();
    } catch (const std::exception& failure) {
        tellNotCopied(failure);
    }
    // The counter is 0, 5, 10 at the first, sixth and eleventh change, and these are copied
    // without waiting.
    if (changes_++ % interval == 0) return beginCopy();
    // A new token replaces the one of the change before, whose callback then finds it expired. Of
    // several quick changes only the last leads to a copy.
    uncopied_ = std::make_shared<char>();
    program_.user.whenResting([this, isWaiting = std::weak_ptr(uncopied_)] {
        if (!isWaiting.expired()) beginCopy();
    });
}

void Report::beginCopy() {
    constexpr int portionsAtOnce = 16;
    uncopied_.reset();
    copiedNames_ = std::make_shared<grid::NamePool::NameText>();
    // Up to 16 portions of names are written at once, enough for many cubes; the rest follows one
    // by one in idle time.
    if (writeCopy(portionsAtOnce))
        program_.user.whenIdle(
            [this, names = std::weak_ptr(copiedNames_)] { return !names.expired() && writeCopy(1); });
}

// False: it is written, or can't be.
bool Report::writeCopy(int portions) {
    try {
        // writeSome() is true while names remain. With 16 portions, the sixteenth call that still
        // leaves some returns true, and the callback goes on from there; otherwise the copy is
        // finished below.
        for (; grid().pool().writeSome(*copiedNames_); --portions)
            if (portions == 1) return true;
        const std::string title = file_.empty() ? name() : file_.name();
        recovery_.write(cube().source().key(),
                        [names = copiedNames_, text = fileText(title, Names::InUse, copiedNames_.get())]() mutable {
                            return grid::NamePool::join(*names, std::exchange(text, {}));
                        });
    } catch (const std::exception& failure) {
        tellNotCopied(failure);
    }
    copiedNames_.reset();
    return false;
}

void Report::tellNotCopied(const std::exception& failure) {
    changes_ = 0;  // the next change tries again
    program_.user.tell(support::text(TextId::RecoveryNotWritten, {name(), failure.what()}));
}

// The grid's own content is as it was already.
void Report::restore() {
    if (isReading_) return;
    const Reading reading(*this);
    pugi::xml_document document;
    document.load_string(history_.present().c_str());
    try {
        // A second failure is only told, so that go() can still throw the first.
        readBesideGrid(document.first_child(), Use::Undo, history_.presentValues());
    } catch (const std::exception& failure) {  // a server that went away, for instance
        program_.user.tell(failure.what());
    }
}

void Report::tellBefore() {
    using enum grid::Hint;
    for (const grid::Hint hint : {RowsChange, PlaceMoves, SelectionChanges}) tell(hint, {});
}

void Report::tellAfter() {
    using enum grid::Hint;
    for (const grid::Hint hint :
         {ModeChanged, Filtered, MembersChanged, LayersChanged, RowsChanged, PlaceMoved, SelectionChanged, Anything})
        tell(hint, {});
}

void Report::go(UndoHistory::Way way) {
    if (!history_.can(way)) return;
    Step there = history_.state(way);
    tellBefore();
    try {
        show(there);
    } catch (...) {
        restore();
        tellAfter();
        throw;
    }
    // The history moves only after the step could be shown. Until then its present step is the old
    // one, which restore() needs.
    history_.go(way, std::move(there));
    isModified_ = true;
    tellAfter();
    keepCopy();
    followLine();
}

void Report::show(const Step& step) {
    const Reading reading(*this);
    pugi::xml_document document;
    document.load_string(step.text.c_str());
    // The same order as in read(): the grid's content comes after the queries and formats.
    readBesideGrid(document.first_child(), Use::Undo, step.values);
    grid().read(document.first_child().child("ReportSpecification"));
}

bool Report::allowsChanges() const {
    // A busy report refuses changes only where this option isn't 0.
    return !isBusy_ || support::reportOption("DisableReportModificationWhenBusy") == 0;
}

std::string Report::name() const {
    return file_.empty() ? untitled_ : platform::splitPath(file_.path()).name;
}

std::string Report::title() const {
    std::string title = support::text(TextId::TitleOfCube, {name(), cube().source().key()});
    title += support::text(grid().mode() == grid::Mode::Explorer ? TextId::TitleExplorer : TextId::TitleReporter);
    if (file_.isReadOnly()) title += support::text(TextId::TitleReadOnly);
    return title;
}

}  // namespace report
