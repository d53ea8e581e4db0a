// The window of one report: its view, with panes round it. It owns the report, and answers the commands on it.
#pragma once

#include <memory>
#include <vector>

#include <QWidget>

#include "client/page/actions/adddirector.h"
#include "client/page/actions/finder.h"
#include "client/report/preferences.h"
#include "client/report/report.h"
#include "client/windows/registry.h"

namespace windows {

class ReportClipboard;
class ReportView;

class ReportWindow : public QWidget, public desktop::CommandTarget {
    Q_OBJECT
  public:
    ReportWindow(std::unique_ptr<report::Report> report, const Registry& registry,
                 const report::Preferences& preferences);
    ~ReportWindow() override;

    report::Report& report() { return *report_; }
    ReportView& view() { return *view_; }
    const actions::Scene& scene() const { return *scene_; }
    std::string title() const { return report_->title(); }

    // These two answer whether it was saved. They throw ReportError.
    bool save();
    bool saveAs();
    void copyReport() const;
    // Goes to the next match, and says so when there is none or it is the first one again.
    void find(const actions::FindSettings& settings);
    // Asks about unsaved changes. False: the report stays open.
    bool mayClose();

    std::span<const desktop::Handler> handlers() override { return handlers_; }

  signals:
    void saved();  // its file names it

  protected:
    void closeEvent(QCloseEvent* event) override;

  private:
    void addPanes(const Registry& registry);
    void addHandlers(const Registry& registry);
    std::string proposedPath() const;
    void showTitle();
    void explainLater();
    void goToNextPane();
    void send();
    void findAgain(actions::FindSettings::Way way);

    std::unique_ptr<report::Report> report_;
    std::unique_ptr<actions::AddDirector> director_;
    std::unique_ptr<QWidget> content_;  // view and panes go before their report
    ReportView* view_;
    std::unique_ptr<const actions::Scene> scene_;
    std::unique_ptr<actions::Finder> finder_;
    std::unique_ptr<ReportClipboard> clipboard_;
    std::vector<QWidget*> panes_;  // the view among them, in the order in which F6 reaches them
    std::vector<desktop::Handler> handlers_;
    bool mustExplain_ = false;
};

}  // namespace windows
