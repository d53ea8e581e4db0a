// The dimension line: a folder for each dimension of the cube, which tells what the report shows of it. A click opens
// a flyout, and the category that is chosen there filters the report.
#pragma once

#include <memory>
#include <vector>

#include <QPointer>
#include <QWidget>

#include "client/cube/entities.h"
#include "client/page/actions/action.h"
#include "client/report/reportpart.h"

class QToolButton;

namespace windows {

class Flyout;
class Folder;
class Registry;

class DimensionBar : public QWidget, private report::ReportPart {
    Q_OBJECT
  public:
    explicit DimensionBar(const actions::Scene& scene);
    ~DimensionBar() override;

    const std::vector<std::unique_ptr<Folder>>& folders() const { return folders_; }
    void open(Folder& folder);
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return {0, sizeHint().height()}; }

  protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent* event) override;
    void dropEvent(QDropEvent* event) override;

  private:
    void hear(grid::Hint hint, const grid::HintInfo& info) override;

    void refresh();
    void addFolder();
    void lay();
    int fill(std::size_t first, int left, int right);  // how many folders stand there
    void scroll(int by);
    void step(const Folder& from, int by);
    void choose(const cube::Category& category);
    void drag(const Folder& folder);

    Folder* folderAt(const QPoint& where) const;
    // The category that a drag would filter by, with the folder that takes it.
    struct Landing {
        Folder* folder = nullptr;
        cube::Category category;
    };
    Landing landingOf(const QDropEvent& event) const;
    void mark(const Folder* taker);

    actions::Scene scene_;
    std::vector<std::unique_ptr<Folder>> folders_;
    QToolButton *layers_, *back_, *forward_;
    std::size_t first_ = 0;  // of the folders in sight
    QPointer<Flyout> flyout_;
    bool mustRefresh_ = false;
};

void addDimensions(Registry& registry);

}  // namespace windows
