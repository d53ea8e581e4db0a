// The dimension map of the open model as a view.
#pragma once

#include "builder/windows/shell/modelview.h"
#include "builder/windows/views/map/dimensionmap.h"
#include "builder/windows/views/map/scopepanel.h"

namespace windows {

// Towards the window this is a ModelView; towards the map it is the MapOwner, a private base, so
// code outside the class can't convert the view to one. The map reports selection, menus, renames
// and drops there in terms of its own items, for which objectOf() gives the object of the model.
class MapView : public ModelView, private MapOwner {
  public:
    explicit MapView(Document& document);

    void refresh(const Changes& changes) override;
    LwObject selectedObject() const override;
    bool reveal(const LwObject& object) override;
    ObjectType inserted() const override { return ObjectType::Dimension; }
    void preferencesChanged() override;
    // The span looks into handlers_ itself, so adding a handler later can make a span handed out
    // earlier invalid.
    std::span<const desktop::Handler> handlers() override { return handlers_; }
    void showScope(const LwObject& object) override;
    bool canPrint() const override { return !map_.contents().columns.empty(); }
    void print() override;

  private:
    void itemSelected() override { selectionChanged(); }
    void activated(const MapItem& item) override;
    void menuWanted(const QPoint& where, const MapPlace& place) override;
    std::string tip(const MapItem& item, bool cut) override;
    bool canRename(const MapItem& item) override;
    void rename(const MapItem& item, const std::string& name) override;
    void insertDimension(int place) override;
    void insertLevel(const MapItem& item) override;
    void addDrillDown(const MapItem& level) override;
    std::unique_ptr<QMimeData> drag(const MapItem& item) override;
    std::optional<Dragged> dragged(const QMimeData& data) override;
    void drop(const MapDrop& drop, const Dragged& dragged) override;

    LwObject objectOf(const MapItem& item) const;
    void setScopeShown(bool shown);
    void markScope(MapContents& contents) const;
    QRgb scopeColour(const LwObject& object) const;
    std::string scopeTip(const LwLevel& level) const;
    desktop::CommandState excludeState() const;
    void toggleExcluded();

    // Declared ahead of map_ and scope_ and so destroyed after both. A widget deletes the children
    // it still has, which must not happen to members of this class.
    QWidget content_;
    DimensionMap map_;
    ScopePanel scope_;
    bool counts_ = false;
    std::function<void()> offered_;  // takes in what another view offers
    std::vector<desktop::Handler> handlers_;
};

}  // namespace windows
