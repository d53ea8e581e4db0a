// The dimension line: a folder for each dimension of the cube, which tells what the report shows of it. A click opens
// a flyout, and the category that is chosen there filters the report. It stands above or below the report, or floats
// in a window of its own; dragged by an empty spot it goes from one to the other.
#pragma once

#include <memory>
#include <vector>

#include <QPointer>
#include <QWidget>

#include "client/cube/entities.h"
#include "client/page/actions/dimensionfolders.h"
#include "client/page/frame.h"
#include "client/support/texts/texts.h"
#include "client/windows/registry.h"

class QToolButton;

namespace windows {

class Flyout;
class Folder;

enum LineCommand : int {
    ShowLine = 2000,
    ResetDimensions,
    ShowLongNames,
    ExplainFolder,
    HideFolders,
    UnhideFolders,
    ShareDimensions
};

class DimensionBar : public QWidget, public PaneHandlers, private report::ReportPart {
    Q_OBJECT
  public:
    explicit DimensionBar(const actions::Scene& scene);
    ~DimensionBar() override;

    const std::vector<std::unique_ptr<Folder>>& folders() const { return folders_; }
    void open(Folder& folder);
    // Goes where `kept()` says.
    void stand();
    actions::DimensionFolders& kept() { return kept_; }

    std::vector<desktop::Handler> paneHandlers() override;
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return {0, sizeHint().height()}; }

  protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void moveEvent(QMoveEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent* event) override;
    void dropEvent(QDropEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;

  private:
    void hear(grid::Hint hint, const grid::HintInfo& info) override;

    void keepPlace();  // of the floating line

    // ---- Folders
    void refresh();
    void addFolder();
    int rowHeight() const;
    int rows() const;
    void lay();
    bool fill(int left, int right);  // whether all stand there
    void scroll(int by);
    void step(const Folder& from, int by);
    void choose(const cube::Category& category);

    // ---- Commands
    void openMenu(std::span<const int> entries, const QPoint& where);
    void askForFolders(bool isToHide);
    void toggleSharing();
    void toggleLongNames();
    void explainFolder();
    void toggleExplanation();
    cube::Dimension dimension() const;

    // ---- Drags
    void drag(const Folder& folder);
    Folder* folderAt(const QPoint& where) const;
    struct Landing {
        std::optional<support::TextId> effect = {};  // nothing: it can't be dropped there
        Folder* folder = nullptr;                    // null: the button for layers
        cube::Category category = {};
        page::Dragged dragged = {};
    };
    Landing landingOf(const QDropEvent& event) const;
    void mark(const Landing& landing);

    actions::Scene scene_;
    actions::DimensionFolders kept_;
    std::vector<std::unique_ptr<Folder>> folders_;
    QToolButton* layers_;
    std::vector<QToolButton*> back_, forward_;  // by one folder, and to the end
    std::size_t current_ = 0;                   // the folder for which the menu opened last
    QPointer<Flyout> flyout_;
    QPointer<QWidget> home_;  // in which it stands when it doesn't float
    std::optional<QPoint> grabbed_;
    int rows_ = 1;
    bool mustRefresh_ = false, sizesRows_ = false;
};

void addDimensions(Registry& registry);

}  // namespace windows
