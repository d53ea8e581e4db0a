// A report on the screen: shows its page, and hands on pointer, keys, wheel and drags.
//
// The page is laid out and drawn into a picture before the window is painted. So painting never waits for the cube, and
// the last picture stays until the new one is whole.
#pragma once

#include <optional>

#include <QAbstractScrollArea>
#include <QImage>

#include "client/page/page.h"
#include "client/page/pageplace.h"
#include "client/report/reportpart.h"
#include "client/texts/pagetexts.h"

namespace report {
class Report;
}

namespace windows {

class ReportView : public QAbstractScrollArea, private page::PageHost, private report::ReportPart {
    Q_OBJECT
  public:
    // How the user wants new displays, and which one a new report begins with.
    struct Wishes {
        page::CrosstabSettings crosstab{};
        int firstDisplay = 0;  // a kind of charts by its number; 0: a crosstab
        int chartLimit = 500;
    };
    explicit ReportView(report::Report& report, const Wishes& wishes);
    ~ReportView() override;

    page::Page& page() { return page_; }
    texts::PageTexts& texts() { return texts_; }
    const QImage& picture() const { return picture_; }  // as it is shown

    // None: the displays fill the window. Else the page as it will be printed.
    std::optional<page::Fit> paged() const { return paged_; }
    void showPaged(std::optional<page::Fit> fit);
    // From a place in the window to the page's coordinates.
    page::Point point(const QPointF& place) const;

  signals:
    // Report, selection or current place are others now.
    void changed();
    void menuWanted(const page::Hit& hit, const QPoint& where);
    void layerWanted();  // the dialog that leads to another one
    void titleWanted();  // the window in which it is written

  protected:
    bool viewportEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void changeEvent(QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent* event) override;
    void dropEvent(QDropEvent* event) override;

  private:
    // ---- PageHost
    void repaint() override;
    void startDrag(const std::string& bundle, const std::string& label) override;
    void openMenu(const page::Hit& hit, page::Point where) override;
    void goToLayer() override { emit layerWanted(); }
    void openDimension(std::size_t place, page::Rect where) override;
    void editTitle() override { emit titleWanted(); }
    void editLabel(page::Rect place, const std::string& label, bool isBegun,
                   std::function<void(const std::string&)> done) override;
    void pointAgain() override;
    // ---- ReportPart
    void hear(grid::Hint hint, const grid::HintInfo& info) override;

    void prepare();
    QImage drawn(const QSize& size);
    void drawPage(QImage& picture);
    void drawHint(QImage& picture) const;
    void scroll(page::Direction direction, int place);
    void showScrollBars();
    void send(page::Pointer::Act act, const QMouseEvent& event);
    QRect inWindow(page::Rect place) const;

    report::Report& report_;
    bool mustPrepare_ = false;  // before the page, which asks to be painted as soon as it is there
    page::Page page_;
    texts::PageTexts texts_;
    page::Dragged dragged_;
    QPointF pointer_;  // where a drag was last
    QImage picture_;
    std::optional<page::Fit> paged_;
    bool showsPlace_ = false;  // the scroll bars follow the page, not the other way round
    page::Rect pagePlace_{};   // of the paper, in device pixels; as far down as it reaches
    int pageScroll_ = 0;
    double pageUnit_ = 1;  // device pixels for each coordinate of the page
};

}  // namespace windows
