// The client's main window: a child window for each open report.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "client/cube/cube.h"
#include "client/grid/terms.h"
#include "client/report/openreports.h"
#include "client/report/preferences.h"
#include "client/windows/program/windowuser.h"
#include "client/windows/registry.h"
#include "desktop/commands/recentfiles.h"
#include "desktop/frames/mainwindow.h"

namespace report {
class Report;
}

namespace windows {

class DisplayNavigator;
class ReportWindow;

class ClientWindow : public desktop::MainWindow {
    Q_OBJECT
  public:
    explicit ClientWindow(const Registry& registry);
    ~ClientWindow() override;

    // A report's file, or a cube, for which a new report is made, as the user prefers them. What is open already comes
    // to the front. Failures are shown; then the answer is null.
    ReportWindow* open(const std::string& source, std::optional<grid::Mode> mode = {});
    // As on the command line: "/E=CUBE", "/R=CUBE" or a file.
    ReportWindow* openArgument(std::string_view argument);
    // After a start: the files it was given; else what was left by a crash; else the welcome.
    void start(const std::vector<std::string>& files, bool asks = true);
    ReportWindow* active() const;
    std::vector<ReportWindow*> reports() const;

    std::span<const desktop::Handler> handlers() override { return handlers_; }

  protected:
    bool mayClose() override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;

  private:
    void addCommands();
    void addLists();
    void addHandlers();
    ReportWindow* add(std::unique_ptr<report::Report> report);
    std::string folderFor(const std::string& preferred) const;
    void duplicate(grid::Mode mode);
    bool closeAll();
    void find();
    bool recover();
    void welcome();
    void editPreferences();
    void keepPreferences();
    void showStatus();
    void reconnectLater(const std::string& message);
    void reconnect(const std::string& message);
    void offerToSave(ReportWindow& window);
    void showAbout();

    const Registry& registry_;
    DisplayNavigator* navigator_;
    report::Preferences preferences_ = report::Preferences::read();
    cube::DataServer server_;
    WindowUser user_;
    report::OpenReports reports_;
    desktop::RecentFiles recent_;
    std::vector<desktop::Handler> handlers_;
    bool isReconnecting_ = false;
};

}  // namespace windows
