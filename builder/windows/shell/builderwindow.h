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
    const Registry& registry() const { return registry_; }
    const ObjectKind& kind(const LwObject& object) const { return registry_.kind(object); }

    // ---- The model. False: the user has kept the one that is open, or it couldn't be opened and he knows why.

    bool startNew();
    bool open(const std::string& path);
    bool save();
    bool saveAs();
    bool mayClose() override;  // asks whether to save

    // ---- Views

    // Brings the first view of a kind to the front, opened when there is none.
    ModelView* showView(int view);
    ModelView* showAnother(int view);  // a further one
    std::vector<ModelView*> views() const;
    ModelView* activeView() const;
    void showStandardViews();  // in place of all that are open
    // The sheet of an object. False: cancelled.
    bool showProperties(const LwObject& object);

    // Tells all open views.
    void refresh(const Changes& changes);

    std::span<const desktop::Handler> handlers() override { return handlers_; }

  private:
    void addCommands();
    void addHandlers();
    void closeViews();
    bool replaceModel(const std::function<void()>& open);
    void showTitle();
    void arrange();

    Document& document_;
    WindowHost& host_;
    const Registry& registry_;
    desktop::RecentFiles recent_;
    bool viewer_ = false;  // the layout with the data source viewer
    std::vector<desktop::Handler> handlers_;
};

}  // namespace windows
