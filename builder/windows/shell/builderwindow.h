// The builder's main window: all views of the open model side by side, and the commands on it.
//
// It shows one model at a time. Before that is closed, by New, Open or Quit alike, it asks whether changes are to be
// saved; "Cancel" leaves everything as it was.
#pragma once

#include "builder/windows/shell/registry.h"
#include "builder/windows/shell/windowhost.h"
#include "desktop/commands/recentfiles.h"
#include "desktop/frames/mainwindow.h"

namespace windows {

class BuilderWindow : public desktop::MainWindow {
  public:
    BuilderWindow(Document& document, WindowHost& host, const Registry& registry);
    ~BuilderWindow() override;
    static BuilderWindow& of(const QWidget& widget);  // in which it stands

    Document& document() const { return document_; }
    WindowHost& host() const { return host_; }
    const Registry& registry() const { return registry_; }
    const ObjectKind& kind(const LwObject& object) const { return registry_.kind(object); }

    // ---- The model. False: the user has kept the one that is open, or it couldn't be opened and he knows why.

    bool startNew();
    // Asks what becomes of the work copy that a killed program left of it, unless that is said.
    bool open(const std::string& path, document::WorkCopy workCopy = document::WorkCopy::Leave);
    bool resume(const SuspendedModel& suspended);
    bool save();
    bool saveAs();
    bool mayClose() override;  // asks whether to save

    // ---- Views

    // Brings the first view of a kind to the front, opened when there is none.
    ModelView* showView(int view);
    ModelView* showAnother(int view);  // a further one
    std::vector<ModelView*> views() const;
    ModelView* activeView() const;
    void showStandardViews();       // in place of all that are open
    void closeViews(int view = 0);  // of one kind, or all
    // The layout with the data source viewer, or the one without.
    void showViewer(bool shown);
    // A further dimension map that marks what belongs to this source or measure.
    void showScope(const LwObject& object);

    // The sheet of an object. False: cancelled.
    bool showProperties(const LwObject& object);
    // A new object of the selected one's kind, or of that which the active view shows.
    void insert();

    // Tells all open views.
    void refresh(const Changes& changes);
    // After the user changed them.
    void updatePreferences();

    std::span<const desktop::Handler> handlers() override { return handlers_; }

  private:
    void addCommands();
    void addHandlers();
    void addRegistered();
    bool replaceModel(const std::function<void()>& open);
    void showTitle();
    void arrange();
    const ObjectKind* insertedKind() const;

    Document& document_;
    WindowHost& host_;
    const Registry& registry_;
    desktop::RecentFiles recent_;
    bool viewer_ = false;
    std::vector<desktop::Handler> handlers_;
};

}  // namespace windows
