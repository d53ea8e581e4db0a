// The first rows of a source, as they are in the data.
//
// They are read once the selection has rested for a moment, so that going through many sources never waits. A column
// that is selected here is selected in the view, too, and can be dragged from here as from there.
#pragma once

#include <QTimer>

#include "builder/windows/shell/viewerpane.h"
#include "builder/windows/views/sources/previewrows.h"
#include "desktop/commands/command.h"

namespace windows {

class ModelView;

class SourcePreview : public ViewerPage, public desktop::CommandTarget {
  public:
    SourcePreview();
    ~SourcePreview() override;

    void build() override;
    bool showObject(const LwObject& object) override;
    void refresh(const Changes& changes) override;

    std::span<const desktop::Handler> handlers() override { return handlers_; }
    desktop::CommandTarget* next() override;

  protected:
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent* event) override;
    void dropEvent(QDropEvent* event) override;

  private:
    void await();
    void forget();  // they are read again when they are to be seen
    void load();
    void showColumn();
    void follow();
    LwColumn columnAt(int place) const;
    LwColumn dragged(const QDropEvent& event) const;
    int placeOf(const QDropEvent& event) const;
    ModelView& view() const;

    desktop::DataGrid* grid_ = nullptr;
    QTimer rest_;
    LwDataSource source_;
    LwColumn column_;
    std::unique_ptr<PreviewRows> rows_;
    int sampleSize_ = 0;
    bool following_ = false;  // the selection here and in the view
    std::vector<desktop::Handler> handlers_;
};

}  // namespace windows
