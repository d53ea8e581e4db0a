// The metadata explorer: items of a package at the left, at the right what they could become in the model. OK and Apply
// make it so, whole or not at all.
#pragma once

#include "builder/windows/shell/modelview.h"
#include "builder/windows/views/explorer/candidatemap.h"
#include "builder/windows/views/explorer/packagepane.h"
#include "builder/windows/views/map/dimensionmap.h"
#include "desktop/lists/checklist.h"

class QHBoxLayout;
class QPushButton;
class QSplitter;
class QToolButton;

namespace windows {

// Opens it for the model's package. In a new model all measures of the package are in focus at first.
void explorePackage(BuilderWindow& window, bool design = false);

class PackageExplorer : public ModelView, private MapOwner {
  public:
    // Throws what keeps the package from being opened.
    explicit PackageExplorer(Document& document);
    ~PackageExplorer() override;

    void refresh(const Changes& changes) override;
    void design();

  private:
    void ticked(const MapItem& item) override;
    void itemSelected() override { showCandidates(); }
    std::unique_ptr<QMimeData> drag(const MapItem& item) override;

    std::unique_ptr<QMimeData> dragMeasure(std::size_t place);
    void lay();
    void addOptions(QHBoxLayout& row);
    QToolButton* addButton(QHBoxLayout& row, const char* icon, const char* tip, bool on);
    QToolButton* addOption(QHBoxLayout& row, const char* icon, const char* tip, bool& option, const char* key);
    void followFocus();
    void followOptions();
    void showCandidates();
    void showPanes();
    void setPending(bool pending);
    void apply();
    void commit(const std::function<void()>& change);
    void finish();
    void closeThis();

    PackageBrowser browser_;
    CandidateMap candidates_;
    QWidget content_;
    QSplitter *columns_ = nullptr, *rows_ = nullptr;
    PackagePane* package_ = nullptr;
    DimensionMap* map_ = nullptr;
    desktop::CheckList* measures_ = nullptr;
    QToolButton *common_ = nullptr, *model_ = nullptr;
    QPushButton *ok_ = nullptr, *apply_ = nullptr;
    bool onlyCommon_ = false, withAlternates_ = false;
    bool pending_ = false, applying_ = false;
};

}  // namespace windows
