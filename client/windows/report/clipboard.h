// A report and the clipboard. What is copied can be pasted into any report on the same cube, as figures into a
// spreadsheet, or as a picture.
#pragma once

#include <QObject>

#include "client/grid/bundle.h"
#include "client/page/actions/action.h"

class QImage;

namespace windows {

class ReportClipboard : public QObject {
  public:
    explicit ReportClipboard(const actions::Scene& scene);

    // What is selected, else the value of the current cell.
    void copy(const QImage& picture) const;
    bool canCopy() const;
    void copyReport(const QImage& picture) const;  // all figures of it
    // In Reporter reports only.
    void cut(const QImage& picture) const;
    actions::ActionState canCut() const;
    // At the current place, else at the end of the rows.
    void paste();
    actions::ActionState canPaste();

  private:
    const grid::Bundle& content();

    actions::Scene scene_;
    // Another program may have it, and be slow to answer: it is asked once for each time that something is copied.
    grid::Bundle content_;
    bool isKnown_ = false;
    QmdsConnection cube_ = 0;  // as `content_` was taken
};

}  // namespace windows
