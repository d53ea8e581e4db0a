// Shows the categories of a dimension as a tree that grows from left to right. The user scrolls, zooms, folds branches
// and selects categories and levels, with the mouse or the keyboard alone, and can drag them away.
//
//     DiagramPane pane(this);
//     pane.open(dimension.root());
//     connect(&pane, &DiagramPane::activated, this, guard([this](const LwObject& object) { insert(object); }));
//     ...
//     pane.refresh();    // after the model has changed
//
// Selection, place and unfolded branches stay through every change of the model, also one that takes steps back.
#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include <QAbstractScrollArea>
#include <QBasicTimer>

#include "builder/diagram/painting.h"

namespace diagram {

class DiagramPane : public QAbstractScrollArea {
    Q_OBJECT
  public:
    using Box = diagram::Box;  // frames have a shape of this name

    explicit DiagramPane(QWidget* parent = nullptr);
    ~DiagramPane() override;

    // The tree below a category, as a view shows it; without a view all of it. What was shown before looks the same
    // when it is shown again, also in a model that was saved with it. An empty category shows nothing.
    void open(const LwCategory& base, const LwView& view = {});
    LwCategory base() const { return base_; }
    LwView view() const { return view_; }
    // The model has changed.
    void refresh();
    void preferencesChanged();

    // ---- The selection

    const std::vector<BoxName>& selection() const { return selection_; }
    std::vector<LwObject> selectedObjects() const;  // categories and levels, each once
    LwObject selectedObject() const;                // what all selected boxes show; empty when they differ
    void select(std::vector<BoxName> boxes);
    // Unfolds all above a category or level, selects it and brings it into the middle. False: it isn't in the diagram.
    bool reveal(const LwObject& object);

    // ---- The picture

    void fit();
    void zoomIn();  // at the pointer, or else in the middle
    void zoomOut();
    void setFolded(const BoxName& box, bool folded);
    void unfoldTo(const BoxName& box, int depth);  // with all so many steps below it
    // Lines where pages end, while somebody chooses how many there are.
    void showPages(const std::vector<Area>& pages);

    const DiagramLayout& layout() const { return *layout_; }
    bool isOpen() const { return bool(layout_); }
    const Painting& painting() const { return painting_; }
    QRect rectOf(const BoxName& box) const;  // in the viewport; empty when it isn't shown

  signals:
    void selectionChanged();
    void activated(const modelaccess::LwObject& object);  // by a double click or Enter
    void menuWanted(const QPoint& where);                 // on the screen, for what is selected

  protected:
    // ---- What an editor adds

    struct Press {
        Box box{};
        BoxName name{};  // empty: the press was on the ground
        Point world{};
        QPoint at{};
    };
    // The pointer has left the place where the button went down.
    virtual void beginDrag(const Press& press);
    virtual void paintOver(QPainter&) {}

    Press pressAt(const QPoint& at) const;
    const Press& pressed() const { return press_; }
    Viewport& place() { return place_; }
    const Viewport& place() const { return place_; }
    const LwDiagram& diagram() const { return diagram_; }
    int headHeight() const;  // of the strip with the names of levels
    // What lies outside comes into sight while the pointer is held there.
    void scrollTowards(const QPoint& at);
    void placeChanged();  // after place() was changed
    void bringIntoSight(const Box& box);

    bool viewportEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void scrollContentsBy(int dx, int dy) override;
    void changeEvent(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void timerEvent(QTimerEvent* event) override;
    void leaveEvent(QEvent* event) override;

  private:
    enum class Doing { Nothing, Pressing, Banding };

    // A diagram that isn't shown now.
    struct Kept {
        LwCategory base;
        LwView view;
        LwDiagram diagram;
        DiagramBranches branches;
        Viewport place;
    };
    void keep();
    bool showKept();
    bool showSaved();
    void openDiagram();
    void firstPlace();
    void storePlace();
    void layOut();  // after the tree or the window has changed
    void fold(const BoxName& box, const std::function<void(const DiagramNode&)>& change);
    void keepSelection();
    void setSelection(std::vector<BoxName> boxes);
    BoxName nameOf(const LwObject& object) const;
    LwObject find(std::uint32_t id) const;
    Viewport headPlace(const Box& head) const;
    bool isSelected(const Picture& picture, const Box& box) const;
    void paintHeads(QPainter& painter);
    void paintFailure(QPainter& painter);

    void click(const Press& press, bool toggle);
    void selectBand();
    void selectBeside(int key);
    BoxName beside(const BoxName& name, int step) const;
    QString tipAt(const QPoint& at) const;
    void tellPointer(const QPoint& at);
    QPoint zoomPoint() const;

    LwCategory base_;
    LwView view_;
    LwDiagram diagram_;
    std::unique_ptr<DiagramLayout> layout_;  // none: there is no diagram
    DiagramBranches branches_;               // as they were seen last
    std::string failure_;                    // why there is none
    std::vector<Kept> kept_;

    Viewport place_;
    Painting painting_;
    std::vector<Box> heads_;
    std::vector<Area> pages_;
    std::vector<BoxName> selection_;
    std::unordered_multimap<std::uint32_t, std::size_t> selected_;  // places in it by the ids of what is selected
    BoxName anchor_;                                                // stays where it is when the tree changes
    Point anchorAt_;

    Press press_;
    Doing doing_ = Doing::Nothing;
    QPoint band_;  // where the pointer drew it to
    QPoint towards_;
    QBasicTimer scrolling_, holding_;
    bool placing_ = false;  // the scroll bars are being set
    QString told_;          // in the status line
};

}  // namespace diagram
