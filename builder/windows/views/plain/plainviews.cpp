// Each view in its plain form: a tree of the objects that it is about.
#include "builder/diagram/objectdrag.h"
#include "builder/windows/kinds.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/modelview.h"
#include "desktop/guard.h"
#include "desktop/lists/tree.h"

namespace windows {
namespace {

using desktop::RowId;

// What lies below a kind of object.
struct Branch {
    // Asked with the kind of a row's object; the first branch of the shape that says yes decides
    // what stands below that row.
    bool (*holds)(ObjectType parent);
    ObjectType members;
    Which which = Which::Own;
};
// A whole tree as data: which members of the model stand at the top, and for each kind of parent
// what it unfolds to. A kind without a branch is a leaf.
struct Shape {
    ObjectType top;
    std::vector<Branch> branches;
};

// Keeps no rows of its own. A row's id is the id of its object, and each question is answered from
// the model as it is at that moment, so nothing here has to follow changes.
class Rows : public desktop::RowSource {
  public:
    Rows(ModelView& view, const Shape& shape) : view_(view), shape_(shape) {}

    std::vector<RowId> children(RowId parent) override {
        std::vector<RowId> rows;
        // Without an open document there is no model to ask, and the tree is simply empty.
        if (!view_.document().isOpen()) return rows;
        for (const LwObject& object : below(parent)) rows.push_back(object.id());
        return rows;
    }
    bool hasChildren(RowId row) override { return !below(row).empty(); }
    desktop::Look look(RowId row, int) override {
        const LwObject object = objectOf(row);
        const ObjectKind& kind = view_.builder().kind(object);
        return {.text = kind.text(object), .icon = kind.icon(object)};
    }
    bool canEdit(RowId row, int) override { return view_.builder().kind(objectOf(row)).canRename(objectOf(row)); }
    bool edit(RowId row, int, const std::string& text) override {
        return desktop::guarded([&] {
            // The checkpoint comes before the rename, so that it marks the state ahead of the
            // change. Both run inside guarded(), whose result is the answer to the tree.
            view_.document().model().checkpoint();
            objectOf(row).rename(text);
        });
    }

    std::unique_ptr<QMimeData> drag(std::span<const RowId> rows) override {
        // Only the first of the rows is dragged, and there must be at least one.
        return std::make_unique<ObjectDrag>(objectOf(rows.front()));
    }

    // Not for desktop::Root, which stands for the model and not for an object; below() and
    // selectedObject() test for it first.
    LwObject objectOf(RowId row) const { return view_.document().model().find(static_cast<std::uint32_t>(row)); }

    const Shape& shape() const { return shape_; }

  private:
    // In the categories view a dimension lists its drill-downs, a drill-down its own categories,
    // and a category its children, to any depth. When no branch fits, the members of kind None
    // stand for an empty list.
    ObjectList<LwObject> below(RowId row) const {
        const LwModel model = view_.document().model();
        if (row == desktop::Root) return model.members(shape_.top);
        const LwObject object = objectOf(row);
        for (const Branch& branch : shape_.branches)
            if (branch.holds(object.kind())) return object.members(branch.members, branch.which);
        return object.members(ObjectType::None);
    }

    ModelView& view_;
    const Shape& shape_;
};

class PlainView : public ModelView {
  public:
    PlainView(Document& document, const Shape& shape) : ModelView(document), rows_(*this, shape), tree_(rows_, this) {
        fill(tree_, shape.top == ObjectType::Source ? Viewer::With : Viewer::Without);
        using desktop::guard;
        connect(&tree_, &desktop::Tree::rowsSelected, this, [this] { selectionChanged(); });
        connect(&tree_, &desktop::Tree::rowActivated, this,
                guard([this] { builder().showProperties(selectedObject()); }));
        connect(&tree_, &desktop::Tree::menuWanted, this, guard([this](const QPoint& where) { showMenu(where); }));
    }

    // The changes are not looked at: the tree asks for its rows anew whatever they were.
    void refresh(const Changes&) override { tree_.refresh(); }
    LwObject selectedObject() const override {
        // The tree may still have a current row when the document is closed, so that is tested
        // before the id is looked up.
        return tree_.current() == desktop::Root || !document().isOpen() ? LwObject() : rows_.objectOf(tree_.current());
    }
    bool reveal(const LwObject& object) override { return tree_.select(object.id()); }
    ObjectType inserted() const override { return rows_.shape().top; }

  private:
    // Declared before tree_, which is built on it and must be destroyed first.
    Rows rows_;
    desktop::Tree tree_;
};

// Lets the tables below name a class, whose holds() becomes the test for the parent.
template <class T>
constexpr Branch below(ObjectType members, Which which = Which::Own) {
    return {&T::holds, members, which};
}

// The views and the lambdas of viewOf() hold references to these, so they must live as long as the
// program. Measures, cubes and user classes name their own kind as members and so nest to any
// depth.
const Shape dimensions{ObjectType::Dimension, {below<LwDimension>(ObjectType::Level)}},
    categories{ObjectType::Dimension,
               {below<LwDimension>(ObjectType::DrillDown), below<LwDrillDown>(ObjectType::Category),
                below<LwCategory>(ObjectType::Category, Which::Children)}},
    sources{ObjectType::Source, {below<LwDataSource>(ObjectType::Column)}},
    measures{ObjectType::Measure, {below<LwMeasure>(ObjectType::Measure)}},
    cubes{ObjectType::Cube, {below<LwCube>(ObjectType::Cube)}},
    userClasses{ObjectType::UserClass, {below<LwUserClass>(ObjectType::UserClass)}}, signOns{ObjectType::SignOn, {}};

// Captures the shape by reference: a temporary passed here would be gone before the first view is
// made.
auto viewOf(const Shape& shape) {
    return [&shape](Document& document) -> ModelView* { return new PlainView(document, shape); };
}
bool always(const Document&) {
    return true;
}

}  // namespace

void addPlainViews(Registry& registry) {
    // Read as left, top, width and height, the first rectangles put the map across the upper half
    // and sources, measures, cubes and user classes as four quarters below it. In the second set
    // the map, sources, measures and cubes fill the whole area, three quarters to one. A change to
    // one rectangle therefore needs its neighbours changed too. Categories leaves out the last
    // member and gets its default.
    const ViewKind kinds[] = {
        {DimensionMapView,
         "Dimension Map",
         "dimension",
         {{0, 0, 1, 0.5f}, {0, 0, 0.75f, 0.5f}},
         viewOf(dimensions),
         always},
        {SourcesView,
         "Data Sources",
         "data-source",
         {{0, 0.5f, 0.25f, 0.5f}, {0, 0.5f, 0.75f, 0.5f}},
         viewOf(sources),
         always},
        {MeasuresView,
         "Measures",
         "measure",
         {{0.25f, 0.5f, 0.25f, 0.5f}, {0.75f, 0, 0.25f, 0.5f}},
         viewOf(measures),
         always},
        {CubesView,
         "Dimvaults",
         "cube",
         {{0.5f, 0.5f, 0.25f, 0.5f}, {0.75f, 0.5f, 0.25f, 0.5f}},
         viewOf(cubes),
         always},
        {CategoriesView,
         "Categories",
         "category",
         {{0.125f, 0.125f, 0.75f, 0.75f}, {0.125f, 0.125f, 0.75f, 0.75f}},
         viewOf(categories)},
        {UserClassesView,
         "User Classes",
         "system-users",
         {{0.75f, 0.5f, 0.25f, 0.5f}, {0.625f, 0.25f, 0.25f, 0.5f}},
         viewOf(userClasses),
         [](const Document& document) { return bool(document.model().rootUserClass()); }},
        {SignOnsView,
         "Signons",
         "dialog-password",
         {{0.625f, 0.25f, 0.25f, 0.5f}, {0.375f, 0.25f, 0.25f, 0.5f}},
         viewOf(signOns),
         [](const Document& document) { return !document.model().signOns().empty(); }},
    };
    for (const ViewKind& kind : kinds) registry.add(kind);
}

}  // namespace windows
