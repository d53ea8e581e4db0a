/*
 * Shows objects of the model as a tree whose form comes from a TreeShape: what stands at the top,
 * what lies below a row, the headings, the state and the menu. Rows answers the tree widget from
 * the model each time and keeps no list of its own; one id holds both the object and the owner of
 * a row. ObjectTree turns the widget's signals into selecting, showing properties and opening
 * menus, and its refresh() lets the tree ask again. Renaming and dropping objects change the model
 * in one step each.
 */
#include "builder/windows/views/trees/objecttree.h"

#include <algorithm>

#include "builder/diagram/objectdrag.h"
#include "builder/language/preferences.h"
#include "builder/language/strings.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/offereddrag.h"
#include "desktop/guard.h"

namespace windows {

using desktop::DropPlace;
using desktop::RowId;

// Rows are named by their object, and by the one that it stands for there.
class ObjectTree::Rows : public desktop::RowSource {
  public:
    // Takes a reference to the view's shape_, so that has to be set before the view makes its
    // Rows.
    explicit Rows(ObjectTree& view) : view_(view), shape_(view.shape_) {}

    std::vector<RowId> children(RowId parent) override {
        std::vector<RowId> ids;
        if (!view_.document().isOpen()) return ids;
        for (const TreeRow& row : parent == desktop::Root ? shape_.top(model()) : shape_.below(rowOf(parent)))
            ids.push_back(idOf(row));
        return ids;
    }
    bool hasChildren(RowId id) override {
        // A shape without below is a flat list. Without isOpenable, the rows below are made just
        // to see whether there are any.
        if (!shape_.below) return false;
        const TreeRow row = rowOf(id);
        return shape_.isOpenable ? shape_.isOpenable(row) : !shape_.below(row).empty();
    }
    // Tells the tree the way up to a row. A view lies below its owner; another row with an owner
    // gives nothing, and neither does one whose object is gone.
    std::optional<RowId> parent(RowId id) override {
        const TreeRow row = rowOf(id);
        if (row.object.as<LwView>() && row.owner) return row.owner.id();
        if (!row.object || row.owner) return {};
        LwObject above = row.object.parent();
        // For measures and drill-downs, the folder or dimension they belong to counts here instead
        // of parent().
        if (const auto measure = row.object.as<LwMeasure>()) above = Edit<LwMeasure>(measure)->parent;
        if (const auto path = row.object.as<LwDrillDown>()) above = path.dimension();
        // The model itself has no row, so what lies directly in it stands at the top.
        return above && above != model() ? above.id() : desktop::Root;
    }

    std::vector<std::string> headings() override { return shape_.headings; }
    desktop::Look look(RowId id, int column) override {
        const TreeRow row = rowOf(id);
        // A shape with more than one column has to bring state, as the further columns are filled
        // from it.
        if (column > 0) return {.text = shape_.state(row.object), .quiet = true};
        const ObjectKind& kind = view_.builder().kind(row.object);
        desktop::Look look{.text = kind.text(row.object), .icon = kind.icon(row.object)};
        // What a user class sees of a dimension is called like that one.
        if (row.object.as<LwView>() && row.owner) look.text = named(row).name();
        // One bit of the preference: 4 and 5 add the id to the tip, as in "Sales[12]", while 3
        // does not.
        constexpr int WithIds = 4;
        if (language::GetMainPreferences()[MessageId::KeyDlgTitle].number() & WithIds)
            look.tip = look.text + "[" + std::to_string(row.object.id()) + "]";
        return look;
    }

    // Asks about the object whose name is shown: for a view below its owner that is the dimension,
    // and edit() renames the same one.
    bool canEdit(RowId id, int column) override {
        const LwObject object = named(rowOf(id));
        return column == 0 && view_.builder().kind(object).canRename(object);
    }
    bool edit(RowId id, int, const std::string& text) override {
        const LwObject object = named(rowOf(id));
        // An unchanged name succeeds without a step in the model. A refused one gives false
        // through guarded().
        return text == object.name() ||
               desktop::guarded([&] { changeInOneStep(model(), [&] { object.rename(text); }); });
    }

    std::unique_ptr<QMimeData> drag(std::span<const RowId> rows) override {
        // Only the first row is dragged, and there must be one.
        return std::make_unique<ObjectDrag>(rowOf(rows.front()).object);
    }
    bool accepts(const QMimeData& data, const DropPlace& place) override {
        // Something offered fits on any row, as long as it is of the kind that this shape inserts;
        // the target isn't asked.
        if (const OfferedDrag* offered = OfferedDrag::of(data))
            return offered->kind == shape_.inserted && place.where == DropPlace::On;
        const std::vector<LwObject> dragged = ObjectDrag::of(data);
        const LwObject target = targetOf(place);
        if (dragged.size() != 1 || !target || !view_.builder().kind(target).takes(target, dragged[0])) return false;
        // On a cube's users only further ones.
        return !rowOf(place.row).owner || dragged[0].as<LwUserClass>();
    }
    // Relies on accepts() having agreed to the same data and place: the target and the first
    // dragged object are used without another check.
    void drop(const QMimeData& data, const DropPlace& place) override {
        if (const OfferedDrag* offered = OfferedDrag::of(data)) return offered->take();
        const LwObject target = targetOf(place), dragged = ObjectDrag::of(data)[0];
        LwObject done;
        changeInOneStep(model(), [&] { done = view_.builder().kind(target).take(target, dragged, model()); });
        // What take() gave back is revealed after the step is complete.
        view_.reveal(done);
    }

    TreeRow rowOf(RowId id) const {
        // The root and a closed document give a row without object or owner, so callers needn't
        // ask first.
        if (id == desktop::Root || !view_.document().isOpen()) return {};
        return {model().find(static_cast<std::uint32_t>(id)), model().find(static_cast<std::uint32_t>(id >> 32))};
    }

    // The owner goes into the upper 32 bits and the object into the lower ones: owner 3 and object
    // 7 give 3 * 4294967296 + 7 = 12884901895, which rowOf() splits again. So a user class has a
    // row of its own under each cube that lists it.
    static RowId idOf(const TreeRow& row) { return RowId{row.owner.id()} << 32 | row.object.id(); }

  private:
    static LwObject named(const TreeRow& row) {
        const auto view = row.object.as<LwView>();
        return view && row.owner ? LwObject(view.dimension()) : row.object;
    }
    LwModel model() const { return view_.document().model(); }

    // What is dropped on an object takes its place, so there are no places between them.
    LwObject targetOf(const DropPlace& place) const {
        if (place.where != DropPlace::On) return {};
        if (place.row == desktop::Root) return shape_.takesBelowAll ? LwObject(model()) : LwObject();
        const TreeRow row = rowOf(place.row);
        // A drop on a cube's user class is meant for the cube, which owns the row.
        return row.owner.as<LwCube>() ? row.owner : row.object;
    }

    ObjectTree& view_;
    const TreeShape& shape_;
};

// A double click opens a folder, and shows the properties of all else.
class ObjectTree::Widget : public desktop::Tree {
  public:
    explicit Widget(ObjectTree& view) : Tree(*view.rows_, &view), view_(view) {}

  protected:
    void mouseDoubleClickEvent(QMouseEvent* event) override {
        const auto folder = view_.selectedObject().as<LwMeasure>();
        // A measure counts as a folder only while it has measures below it.
        if (folder && !folder.measures().empty()) return setOpen(current(), !isOpen(current()));
        Tree::mouseDoubleClickEvent(event);
    }

  private:
    ObjectTree& view_;
};

ObjectTree::ObjectTree(Document& document, const TreeShape& shape)
    : ModelView(document), shape_(shape), rows_(std::make_unique<Rows>(*this)) {
    // The widget's constructor uses *rows_, so the rows must be there first.
    tree_ = std::make_unique<Widget>(*this);
    fill(*tree_, shape.viewer ? Viewer::With : Viewer::Without);
    using desktop::guard;
    // Names below can be longer; Qt tells of them before it knows where they lie.
    const auto widen = [this] { tree_->resizeColumnToContents(0); };
    if (shape.state) connect(tree_.get(), &QTreeView::expanded, this, widen, Qt::QueuedConnection);
    connect(tree_.get(), &desktop::Tree::rowsSelected, this, guard([this] {
                selectionChanged();
                if (chosen_) chosen_();
            }));
    connect(tree_.get(), &desktop::Tree::rowActivated, this,
            guard([this] { builder().showProperties(selectedObject()); }));
    connect(tree_.get(), &desktop::Tree::menuWanted, this,
            guard([this](const QPoint& where) { showMenu(where, shape_.menu); }));
    preferencesChanged();
}

ObjectTree::~ObjectTree() = default;

void ObjectTree::refresh(const Changes& changes) {
    tree_->refresh();
    if (shape_.state) tree_->resizeColumnToContents(0);  // a new name can be longer than all before
    refreshViewer(changes);
}

LwObject ObjectTree::selectedObject() const {
    return rows_->rowOf(tree_->current()).object;
}
LwObject ObjectTree::selectedOwner() const {
    return rows_->rowOf(tree_->current()).owner;
}

// A cube's user class stays in the model; only the cube loses it.
void ObjectTree::removeSelected() {
    const auto cube = selectedOwner().as<LwCube>();
    if (!cube) return ModelView::removeSelected();
    Edit<LwCube> edit(cube);
    // Erases from the edited list; update() then brings it into the model.
    std::erase(edit->users, selectedObject().as<LwUserClass>());
    edit.update();
}

bool ObjectTree::reveal(const LwObject& object) {
    // The object's id alone names its row without an owner. For a row below an owner, select()
    // takes the whole TreeRow.
    if (object) return tree_->select(object.id());
    tree_->clearSelection();
    return true;
}

void ObjectTree::select(const TreeRow& row) {
    tree_->select(Rows::idOf(row));
}

std::string ObjectTree::printTitle() const {
    std::string title = language::LoadStringT(shape_.title);
    // The title's text must contain "%s": otherwise find() gives npos and replace() throws
    // std::out_of_range.
    return title.replace(title.find("%s"), 2, document().title());
}

void ObjectTree::preferencesChanged() {
    // The edit key works whatever the preference says; a click on a selected row starts editing
    // only if it isn't 0.
    const bool byClick = language::GetMainPreferences()[MessageId::KeyAutoEdit].number() != 0;
    tree_->setEditTriggers(QAbstractItemView::EditKeyPressed |
                           (byClick ? QAbstractItemView::SelectedClicked : QAbstractItemView::NoEditTriggers));
}

}  // namespace windows
