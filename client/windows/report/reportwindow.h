// The window of one report: its view, with panes round it. It owns the report, and answers the commands on it.
#pragma once

#include <vector>

#include <QWidget>

#include "client/report/report.h"
#include "client/windows/registry.h"

namespace windows {

class ReportView;

class ReportWindow : public QWidget, public desktop::CommandTarget {
    Q_OBJECT
  public:
    // Throws what opening the report throws.
    ReportWindow(const report::Program& program, const std::string& source, const Registry& registry);
    ~ReportWindow() override;

    report::Report& report() { return report_; }
    ReportView& view() { return *view_; }
    std::string title() const { return report_.title(); }

    bool save();
    bool saveAs();
    // Asks about unsaved changes. False: the report stays open.
    bool mayClose();

    std::span<const desktop::Handler> handlers() override { return handlers_; }

  protected:
    void closeEvent(QCloseEvent* event) override;

  private:
    void addPanes(const Registry& registry);
    void showTitle();

    report::Report report_;
    ReportView* view_;  // goes before the report, as do all panes
    std::vector<desktop::Handler> handlers_;
};

}  // namespace windows
