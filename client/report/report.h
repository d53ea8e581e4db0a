// One open report: its cube, its content, its file, and the way back through its changes. It knows no window; programs
// with and without one use it alike.
//
//     cube::DataServer server;
//     ReportUser user;
//     OpenReports reports;
//     Report sales({server, user, reports}, "/cubes/sales.mdc");       // a new report of a cube, or one from its file
//     {
//         grid::Change change(sales.grid(), grid::UndoText::DrillDown);
//         if (sales.grid().edit().drillDown(place) == grid::Outcome::Done) change.done();
//     }
//     sales.go(UndoHistory::Way::Undo);
//     sales.save("/reports/sales.qmx");
//
// All that it hands out is good as long as the report is. One thread uses it.
#pragma once

#include <array>
#include <chrono>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "client/cube/cube.h"
#include "client/grid/grid.h"
#include "client/grid/host.h"
#include "client/report/exporter.h"
#include "client/report/openreports.h"
#include "client/report/pagelayout.h"
#include "client/report/recoveryfiles.h"
#include "client/report/reporterror.h"
#include "client/report/reportfile.h"
#include "client/report/reportoptions.h"
#include "client/report/reportparts.h"
#include "client/report/reporttext.h"
#include "client/report/reportuser.h"
#include "client/report/undohistory.h"

namespace formats {
class Calculator;
class CellLooks;
}  // namespace formats
namespace queries {
class Queries;
}

namespace report {

class CurrencyChoices;

// For programs that work through many reports on one cube.
struct SharedCube {
    std::string source = {};        // in place of the reports' own; empty: each has its own
    QmdsConnection connection = 0;  // an open cube to go on with; 0: none yet
    std::string opened = {};        // cube::Source::format() of that cube. A report on another one opens its own
    bool staysOpen = false;         // for the next report; the program closes it
};

// What a program gives to each of its reports; all of it outlives them.
struct Program {
    const cube::DataServer& server;
    ReportUser& user;
    OpenReports& reports;
    ReportOptions options = {};
    std::vector<Exporter> exporters = {};
    SharedCube cube = {};
};

class Report : private grid::Host, private cube::CubeHost {
  public:
    // A file's name, a cube's, or a connection string. Throws ReportError.
    Report(const Program& program, const std::string& source);
    ~Report() override;
    Report(const Report&) = delete;
    Report& operator=(const Report&) = delete;

    cube::Cube& cube() const;
    grid::Grid& grid() const;
    queries::Queries& queries() const;
    formats::FormatList& formats() const;
    formats::CellLooks& looks() const;
    formats::Calculator& calculations() const;
    CurrencyChoices& currencies() const;
    const ReportOptions& options() const { return program_.options; }
    ReportUser& user() const { return program_.user; }

    // Paper and print choices are changed inside a grid::Change, like everything that can be undone.
    PageLayout& pageLayout() { return pageLayout_; }
    const PageLayout& pageLayout() const { return pageLayout_; }
    PdfChoice& pdf() { return pdf_; }

    // What other libraries add, windows and panes that want to hear the grid's hints among them. A part outlives its
    // time here.
    void add(ReportPart& part);
    void remove(ReportPart& part) { parts_.remove(part); }

    // ---- Back and forth. Throws what the cube throws, and then the report is as it was.
    const UndoHistory& history() const { return history_; }
    void go(UndoHistory::Way way);

    // ---- The report as a whole
    // False: it can't be, or the user prefers to lose nothing. Reporter reports need rows and columns for it.
    bool setMode(grid::Mode mode);
    bool canSetMode(grid::Mode mode) const;
    // Another report with the same content, in either mode, that was never saved.
    std::unique_ptr<Report> duplicate(grid::Mode mode) const;
    // Opens the cube anew, which may have been built again or have lost its server, and shows the same on it.
    void refreshFromCube();
    // The current place goes to a member wherever it has none.
    void findCurrentPlaces();
    // Whether other reports on the same cube follow its dimension line, and it follows theirs. Inside a grid::Change.
    bool sharesLine() const { return sharesLine_; }
    void setSharesLine(bool on) { sharesLine_ = on; }

    // ---- The file
    const ReportFile& file() const { return file_; }
    bool isModified() const { return isModified_; }
    // False while a query runs, where the administrator wants it so.
    bool allowsChanges() const;
    // Its ending tells the form: a report, a cube, a text, or what an exporter writes. Throws ReportError, and then all
    // files are as they were.
    void save(const std::string& path);
    // What save() writes into a report's file of this name. Throws ReportError where it has no text.
    std::string savedText(const std::string& path) const;
    // Under its own name. False: it has none that can be written, and the user gave none.
    bool save();
    std::vector<SaveForm> forms() const;
    // Whether a name that the user has typed may be taken. He is told why not, and asked before a file is replaced.
    bool accepts(const std::string& path) const;
    // The news item of the portal that shows this report.
    const std::string& newsItem() const { return newsItem_; }
    void setNewsItem(std::string id) { newsItem_ = std::move(id); }

    // "Budget", and "Budget of sales (Explorer)" for windows.
    std::string name() const;
    std::string title() const;

  private:
    friend class OpenReports;
    struct Content;
    enum class Use : std::uint8_t { File, Undo, Archive };

    // While it lives, changes are told to nobody and recorded nowhere.
    class Reading {
      public:
        explicit Reading(Report& report) : report_(report), before_(std::exchange(report.isReading_, true)) {}
        ~Reading() { report_.isReading_ = before_; }
        Reading(const Reading&) = delete;
        Reading& operator=(const Reading&) = delete;

      private:
        Report& report_;
        bool before_;
    };

    // ---- What the grid tells and asks
    void tell(grid::Hint hint, const grid::HintInfo& info) override;
    void changed(const grid::UndoText& change) override;
    void restore() override;
    void writeSettings(pugi::xml_node settings) override;
    // ---- What the cube tells and asks; its user hears it
    Answer ask(const std::string& question) override { return program_.user.ask(question); }
    bool tell(const std::string& message) override { return program_.user.tell(message); }
    std::optional<std::string> chooseCube(const cube::CubeChoice& choice) override {
        return program_.user.chooseCube(choice);
    }
    cube::SignOn signOn(const std::string& key) override { return program_.user.signOn(key); }
    Answer askSignOn(const cube::SignOnQuestion& question, cube::SignOn& signOn) override {
        return program_.user.askSignOn(question, signOn);
    }
    void busy(const std::string& text) override {
        isBusy_ = !text.empty();
        program_.user.busy(text);
    }
    bool cancelled() override { return program_.user.cancelled(); }
    void connectionLost(const std::string& message) override { program_.user.connectionLost(message); }

    Report(const Program& program, const Report& original);
    template <class Open>
    void begin(const std::string& source, Open&& open);
    void open(const std::string& source);
    void openCube(const std::string& source);
    void openFile(const std::string& path);
    cube::OpenRequest requestFor(const std::string& source, bool findMissing);
    void connect(const std::string& source, bool findMissing);
    std::vector<std::string> read(pugi::xml_node report, Use use);
    void fill();
    void tellMissing(std::vector<std::string> missing);
    void followLine();
    void makeRoom();
    void keepCopy();
    void beginCopy();
    bool writeCopy(int portions);
    void tellNotCopied(const std::exception& failure);

    enum class Names : bool { InUse, All };
    // `written`: the names of a copy that only this program reads. They are to be joined with the text.
    std::string fileText(const std::string& title, Names names = Names::InUse,
                         const grid::NamePool::NameText* written = nullptr) const;
    Step step() const;
    std::vector<std::string> readBesideGrid(pugi::xml_node report, Use use, const StepValues& values = {});
    void show(const Step& step);
    void tellBefore();
    void tellAfter();

    // ---- Saving (saving.cpp), archives (archivereport.cpp)
    static std::string savedName(const std::string& path);
    void saveCube(const std::string& path) const;
    void saveDelimited(const std::string& path);
    void writeLayers(std::ostream& out, const grid::TextSeparators& separators);
    std::string archive() const;
    std::string archivedText() const;
    void writeBehindText(support::ArchiveWriter& archive) const;
    std::vector<std::string> readArchive(const std::string& file);
    void readBehindText(support::ArchiveReader& archive, std::vector<std::string>& missing);
    ReportError foreign() const;

    Program program_;
    ReportFile file_;
    ReportParts parts_;
    UndoHistory history_;
    Versions versions_;
    std::unique_ptr<Content> content_;
    std::string untitled_;  // its name while it has no file
    RecoveryFile recovery_;
    std::shared_ptr<grid::NamePool::NameText> copiedNames_;  // of a copy that is being written
    std::shared_ptr<char> uncopied_;                         // lives until the last change is in a copy
    int changes_ = 0;                                        // since it was saved
    PageLayout pageLayout_;
    PdfChoice pdf_;
    std::string newsItem_;
    // What archives hold and nothing here needs.
    struct {
        std::array<std::int32_t, 3> window = {0, -1, -1};
        std::int32_t options = 7;
        std::array<std::int32_t, 16> colors = {}, patterns = {};
        std::uint8_t patternChoice = 0;
        std::string text = {};
        std::array<std::int32_t, 2> words = {};
    } others_;
    std::vector<std::string> refusedSubsets_;  // why the cube can't show them; they stay in the report
    bool sharesLine_ = false;
    std::uint32_t lineVersion_ = 0;  // that others know
    bool isModified_ = false;
    bool isBusy_ = false;
    bool isReading_ = false;       // nothing is told or recorded
    mutable Use use_ = Use::File;  // of the text that is being written
};

}  // namespace report
