/*
 * Turns the category trees of dimensions into statements, and joins or completes such trees. One
 * tour fixes the order in which drill paths, levels, categories and specials are met, and a
 * visitor decides what to do with each. The first visitor writes the statements; the second only
 * notes the order that a reader will arrive at, from which the moves are worked out that restore
 * the real order. Both must take the same tour, or the moves would start from a wrong order. The
 * moves must also come after the statements of the tree.
 */
#include "builder/engine/text/trees.h"

#include <algorithm>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "platform/result.h"

namespace engine {

namespace {

// Tells whether the category already has a parent on a drill path on which the new parent lies. A
// parent without a level is taken as the path itself; otherwise each path that contains its level
// is tried.
bool hasParentBeside(Ref<Category> category, Ref<Category> parent) {
    if (!parent->level) return bool(linkOn(category, parent));
    for (Ref<DrillMembership> place : membershipsOf.of(parent->level))
        if (linkOn(category, place->drillPath)) return true;
    return false;
}

}  // namespace

// A link that exists already counts as success and changes nothing. Depending on the parents that
// the category has, it is either moved or given one more parent.
Outcome joinCategory(Ref<Category> category, Ref<Category> parent) {
    if (findLink(parent, category)) return MessageId::None;
    // A parent that lies below the category would close a circle.
    if (parent->dimension != category->dimension || CategoryIsDescendentOf(parent, category))
        return fail(MessageId::SilentCancel);
    if (category->level && CategoryPrimary(parent)) {
        // The level directly below the parent: the next one, or the path's first if the parent has
        // no level. The category's level must pass the test against it. Specials skip this,
        // whether as child or as parent.
        const Ref<Level> below = parent->level ? parent->level->next : DrillFirstLevel(parent);
        if (!isFrom(below, category->level)) return fail(MessageId::SilentCancel);
        // Two parents on one way down would count it twice.
        if (hasParentBeside(category, parent)) return CategoryMoveWithinLevel(category, parent);
    }
    // A leaf can't stay one once it gets a child, so its kind changes first; if that fails, no
    // link is made.
    if (parent->kind == CategoryKind::Leaf) TRY(changeKind(parent, CategoryKind::Parent));
    return ParentLinkCategory(parent, category);
}

// Adds only what is lacking, so it can be called again on a complete dimension without effect. A
// number that no longer belongs to a dimension is passed over without an error. The steps build on
// each other: the drill path needs the root.
Outcome completeDimension(Ref<Dimension> dimension) {
    if (!isA<Dimension>(dimension.number)) return MessageId::None;
    if (!dimension->root) {
        const Ref<Category> root = RootCreate({}, dimension, dimension->name.view());
        if (!root) return session().error;
        edit(dimension).root = root;
    }
    if (!RootFirstDrill(dimension->root)) {
        const Ref<Category> path = DrillCreate(0, dimension->root);
        if (!path) return session().error;
        edit(path).flags.inclusion = static_cast<std::uint32_t>(Inclusion::Suppress);
    }
    for (const auto& [kind, name] : {std::pair(ViewKind::AllCategories, MessageId::AllCategoriesView),
                                     std::pair(ViewKind::OmitDimension, MessageId::OmitDimensionView)}) {
        // Views are looked for by kind, not by name. A dimension that has only the AllCategories
        // view gets just the OmitDimension one.
        bool there = false;
        for (Ref<View> view : viewsOf.of(dimension)) there = there || view->kind == kind;
        if (there) continue;
        const Ref<View> view = ViewCreate(0, dimension, kind);
        if (!view) return session().error;
        Outcome error = ViewSetName(view, language::LoadStringT(name));
        if (error == MessageId::None) error = ViewListLink(view);
        if (error != MessageId::None) return error;
    }
    return MessageId::None;
}

namespace {

void writePlace(Writer& writer, Keyword keyword, Ref<Object> object) {
    writer.word(keyword);
    writer.reference(object);
}

// Not for regular categories, whose list of parents has to go between the properties and the end
// of the statement.
void finish(Writer& writer, StatementForm form, Ref<Category> category) {
    writeCategoryProperties(writer, form, category);
    writer.endStatement();
}

void writeRoot(Writer& writer, StatementForm form, Ref<Category> root) {
    const bool plain = form == StatementForm::Plain;
    if (plain) writer.word(Keyword::Categories);
    writer.word(plain ? Keyword::Root : Keyword::RootCatMake);
    writer.head(root->id, root->name.view());
    if (!plain) writePlace(writer, Keyword::Dimension, root->dimension);
    finish(writer, form, root);
}

// `joining`: the level at which it meets a path that is there already.
void writeDrillPath(Writer& writer, StatementForm form, Ref<Category> path, Ref<Level> joining) {
    // The joining level may be null and is then left out, as for the first path of a tree.
    const bool plain = form == StatementForm::Plain;
    const Ref<Category> root = CategoryParent(path);
    writer.word(plain ? Keyword::Drill : Keyword::DrillCatMake);
    writer.head(path->id, path->name.view());
    if (!plain) writePlace(writer, Keyword::Dimension, path->dimension);
    // In plain text the root is named only if it has a level, which means that it is the root of a
    // subdimension. The main root goes unnamed.
    if (!plain || root->level) writePlace(writer, Keyword::Root, root);
    if (joining) writePlace(writer, Keyword::JoiningLevel, joining);
    finish(writer, form, path);
}

void writeRegular(Writer& writer, StatementForm form, Ref<Category> category, Ref<Category> parent,
                  Ref<Category> path) {
    const bool plain = form == StatementForm::Plain;
    // The root of a subdimension is a regular category with a level and differs from the others in
    // its keyword alone.
    const Keyword make = category->kind == CategoryKind::Root ? Keyword::SubDimRootMake : Keyword::CatMake;
    writer.word(plain ? Keyword::Category : make);
    writer.head(category->id, category->name.view());
    // With an id the parent tells all.
    if (!plain && !writer.withIds) {
        writePlace(writer, Keyword::Dimension, category->dimension);
        writePlace(writer, Keyword::Drill, path);
    }
    writePlace(writer, Keyword::Parent, parent);
    writePlace(writer, Keyword::Levels, category->level);
    writeCategoryProperties(writer, form, category);
    if (LevelDrillCount(category->level) > 1) {
        writer.word(Keyword::ParentList);
        // On a level with several drill paths the list names the other parents. If the statement's
        // parent is also the first, it is left out; if not, all are listed so that their order is
        // kept. With parents A and B, a statement below A lists B, and one below B lists A and B.
        // Special parents aren't listed; writeOrders joins those.
        const bool inOrder = CategoryParent(category) == parent;
        for (Ref<CategoryLink> link : parentsOf.of(category))
            if ((!inOrder || link->parent != parent) && CategoryPrimary(link->parent)) writer.reference(link->parent);
        writer.word(Keyword::EndList);
    }
    writer.endStatement();
}

void writeSpecial(Writer& writer, StatementForm form, Ref<Category> special, Ref<Category> parent) {
    const bool plain = form == StatementForm::Plain;
    writer.word(plain ? Keyword::SpecialCategory : Keyword::SpecialCatMake);
    writer.head(special->id, special->name.view());
    if (!plain && !writer.withIds) writePlace(writer, Keyword::Dimension, special->dimension);
    writePlace(writer, Keyword::Parent, parent);
    // Plain specials carry the keyword with an empty reference, as they have no level.
    if (plain) writePlace(writer, Keyword::Levels, {});
    finish(writer, form, special);
}

// The drill paths of a root: the primary one first, as some settings belong to it alone, the others as on the map.
std::vector<Ref<Category>> pathsOf(Ref<Category> root) {
    std::vector<Ref<Category>> paths;
    // Drops null and paths that are there already, so the three sources below may overlap. With B
    // as primary path and A, B, C on the map, the result is B, A, C.
    const auto add = [&paths](Ref<Category> path) {
        if (path && std::ranges::find(paths, path) == paths.end()) paths.push_back(path);
    };
    add(RootPrimaryDrill(root));
    for (Ref<Category> path; (path = RootNextMapDrill(root, path));) add(path);
    // Picks up drill paths below the root that the map didn't give.
    for (Ref<CategoryLink> link : childrenOf.of(root->part))
        if (link->child->kind == CategoryKind::Drill) add(link->child);
    return paths;
}

// Goes through a tree in the order of its statements and tells the visitor what it meets, each thing once.
template <class Visitor>
class TreeTour {
  public:
    explicit TreeTour(Visitor& visitor) : visitor_(visitor) {}

    // Drill paths first: specials name the categories below them.
    void goBelow(Ref<Category> root) {
        for (const Ref<Category> path : pathsOf(root)) goAlong(path);
        for (Ref<CategoryLink> link : childrenOf.of(root->part))
            if (link->child->kind == CategoryKind::Special) goSpecial(link->child, root);
    }

  private:
    // Tells the path, then its new levels, then its categories. The levels have to get their home
    // first, because isHome looks it up for each category.
    void goAlong(Ref<Category> path) {
        // It meets another one where a level was given already.
        Ref<Level> joining = DrillFirstLevel(path);
        while (joining && !homes_.contains(joining.number)) joining = joining->next;
        visitor_.drillPath(path, joining);
        // Stops at the level where the paths meet. If the first path has Year, Month and Day, and
        // the second Week and Day, the second gives only Week and joins at Day.
        for (Ref<Level> level = DrillFirstLevel(path); level && level != joining; level = level->next) {
            homes_[level.number] = path;
            visitor_.level(level, path);
        }
        goCategories(path, path);
    }

    void goCategories(Ref<Category> parent, Ref<Category> path) {
        if (!parent->part) return;
        for (Ref<CategoryLink> link : childrenOf.of(parent->part)) {
            const Ref<Category> child = link->child;
            // Specials can stand among regular categories. They are told at every parent where the
            // tour meets them, and the visitor tells the first parent from the others.
            if (!CategoryPrimary(child)) {
                goSpecial(child, parent);
            } else if (isHome(child, parent, path)) {
                visitor_.regular(child, parent, path);
                if (child->kind == CategoryKind::Root) {
                    visitor_.subDimension(child);
                    goBelow(child);
                } else {
                    goCategories(child, path);
                }
            }
        }
    }

    // A category belongs to the path with which its level was given, or to the first that has it.
    bool isHome(Ref<Category> category, Ref<Category> parent, Ref<Category> path) {
        const Ref<Category> home = homes_[category->level.number];
        // Covers a category that never reaches the home path of its level. If Day has its home on
        // the path of Year, a day with parents on both paths is told there only; a day with just a
        // week above it is told below that week.
        return home == path || (CategoryParent(category) == parent && !isBelow(category, home));
    }
    // Climbs by the links that belong to this path, and gives up where a category has no parent on
    // it.
    static bool isBelow(Ref<Category> category, Ref<Category> path) {
        while (category != path) {
            const Ref<CategoryLink> link = linkOn(category, path);
            if (!link) return false;
            category = link->parent;
        }
        return true;
    }

    void goSpecial(Ref<Category> special, Ref<Category> parent) {
        visitor_.special(special, parent);
        // Goes on only below the first parent; otherwise the specials below would be told again
        // for each further one. Regular children are passed over, since the drill paths tell them.
        if (CategoryParent(special) != parent) return;
        for (Ref<CategoryLink> link : childrenOf.of(special->part))
            if (!CategoryPrimary(link->child)) goSpecial(link->child, special);
    }

    Visitor& visitor_;
    // Kept for the whole tour, subdimensions included, since a later path must see the levels of
    // all earlier ones.
    std::unordered_map<recordstore::Number, Ref<Category>> homes_;  // of levels
};

struct TreeWriter {
    Writer& writer;
    StatementForm form;

    void drillPath(Ref<Category> path, Ref<Level> joining) { writeDrillPath(writer, form, path, joining); }
    void level(Ref<Level> level, Ref<Category> path) { writeLevel(writer, form, level, path); }
    void regular(Ref<Category> category, Ref<Category> parent, Ref<Category> path) {
        writeRegular(writer, form, category, parent, path);
    }
    void subDimension(Ref<Category> root) {
        // The statement form has already said this with the keyword that makes the root.
        if (form != StatementForm::Plain) return;
        writePlace(writer, Keyword::SubDimCat, root);
        writer.endStatement();
    }
    void special(Ref<Category> special, Ref<Category> parent) {
        // Further parents are left to writeOrders, which adds them as joins once the whole tree is
        // written.
        if (CategoryParent(special) == parent) writeSpecial(writer, form, special, parent);
    }
};

// The reader puts a category below its further parents in the order in which the categories were given.
struct OrderFinder {
    std::unordered_map<recordstore::Number, std::size_t> given{};  // by category: its place among them
    // Parents can be noted repeatedly, once for each child they share; writeOrders takes each only
    // once.
    std::vector<Ref<Category>> furtherParents{}, roots{};
    std::vector<std::pair<Ref<Category>, Ref<Category>>> joined{};  // specials and their further parents

    void drillPath(Ref<Category>, Ref<Level>) {}
    void level(Ref<Level>, Ref<Category>) {}
    void regular(Ref<Category> category, Ref<Category> parent, Ref<Category>) {
        if (LevelDrillCount(category->level) < 2) return;
        // The size before insertion serves as the place, so the categories get 0, 1, 2 and so on
        // in the order of their statements. Only levels on two or more paths count.
        given.emplace(category.number, given.size());
        for (Ref<CategoryLink> link : parentsOf.of(category))
            if (link->parent != parent && CategoryPrimary(link->parent)) furtherParents.push_back(link->parent);
    }
    void subDimension(Ref<Category> root) { roots.push_back(root); }
    void special(Ref<Category> special, Ref<Category> parent) {
        if (CategoryParent(special) != parent) joined.emplace_back(special, parent);
    }
};

void writeMove(Writer& writer, Keyword keyword, Ref<Category> category, Keyword place, Ref<Category> where) {
    writer.word(keyword);
    writer.reference(category);
    writePlace(writer, Keyword::Dimension, category->dimension);
    // Without a place, the statement ends after the dimension.
    if (where) writePlace(writer, place, where);
    writer.endStatement();
}

// Those behind the first that is out of place move to the end, one after the other.
void writeChildOrder(Writer& writer, Ref<Category> parent, const OrderFinder& order) {
    std::vector<Ref<Category>> children;
    for (Ref<CategoryLink> link : childrenOf.of(parent->part))
        if (order.given.contains(link->child.number)) children.push_back(link->child);
    // Compares the real order with the one the reader arrives at. If A, B, C were given and the
    // real order is C, A, B, the first out of place is A. Moving A and then B to the end turns A,
    // B, C into B, C, A and then C, A, B.
    const auto moved =
        std::ranges::is_sorted_until(children, {}, [&](Ref<Category> child) { return order.given.at(child.number); });
    const Ref<Category> path = drillPathBelow(parent);
    // Only the first move is tried beforehand. If it isn't allowed, none is written and the
    // children stay in the order in which they were given.
    if (moved == children.end() || CategoryCanMove(*moved, children.front(), path) != MessageId::None) return;
    for (const Ref<Category> child : std::span(moved, children.end()))
        writeMove(writer, Keyword::CatMoveLevel, child, Keyword::Drill, path);
}

}  // namespace

// Drill paths have two orders: the one on the map and the one below their root, in which cubes show them and the
// specials beside them.
void writePathOrder(Writer& writer, StatementForm form, Ref<Category> root) {
    // `read` follows what the reader will have below the root, while `children` holds the real
    // order. Each move written must be repeated in `read`, or the comparison at the end goes
    // wrong.
    std::vector<Ref<Category>> read = pathsOf(root), specials, children;
    for (Ref<CategoryLink> link : childrenOf.of(root->part)) {
        children.push_back(link->child);
        if (link->child->kind == CategoryKind::Special) specials.push_back(link->child);
    }
    // Plain models tell the map of the main root by itself.
    const bool mapTold = form == StatementForm::Plain && root == root->dimension->root;
    if (read.size() > 1 && !mapTold) {
        // Each path moved on the map goes to the end, so the specials are left in front and the
        // paths follow in map order. With paths A and B and a special S, A, B, S becomes S, A, B.
        read = specials;
        for (Ref<Category> path; (path = RootNextMapDrill(root, path));) {
            writeMove(writer, Keyword::CatMoveVertical, path, Keyword::Parent, root);
            read.push_back(path);
        }
    } else {
        read.insert(read.end(), specials.begin(), specials.end());
    }
    // If the two don't hold equally many, the comparison would have no meaning, so no further
    // moves are written.
    if (read.size() != children.size()) return;
    // From the first difference on, all children move to the end in their real order. If S, A, B
    // is wanted and A, B, S was read, all three move; if the two agree, nothing is written.
    const auto moved = std::ranges::mismatch(children, read).in1;
    for (const Ref<Category> child : std::span(moved, children.end()))
        writeMove(writer, Keyword::CatMoveLevel, child, Keyword::Drill, {});
}

void writeTree(Writer& writer, StatementForm form, Ref<Dimension> dimension) {
    if (!dimension->root) return;
    writeRoot(writer, form, dimension->root);
    TreeWriter visitor{writer, form};
    TreeTour(visitor).goBelow(dimension->root);
}

// Must come after the tree's statements, as it moves and joins categories that they give. The
// moves are written as such in the plain form too.
void writeOrders(Writer& writer, StatementForm form, Ref<Dimension> dimension) {
    if (!dimension->root) return;
    constexpr int RootAndPath = 2;
    // A dimension with one root, one drill path and no specials has nothing to put in order, which
    // saves it the second tour.
    if (dimension->specialCount <= RootAndPath && rootsOf.first(dimension) == rootsOf.last(dimension)) return;
    OrderFinder order;
    TreeTour(order).goBelow(dimension->root);
    // The joins go first, so that every special has all its parents before anything is moved.
    for (const auto& [special, parent] : order.joined)
        writeMove(writer, Keyword::CatJoin, special, Keyword::Parent, parent);
    writePathOrder(writer, form, dimension->root);
    for (const Ref<Category> root : order.roots) writePathOrder(writer, form, root);
    std::unordered_set<recordstore::Number> done;
    for (const Ref<Category> parent : order.furtherParents)
        if (done.insert(parent.number).second) writeChildOrder(writer, parent, order);
}

// Writes a single category without a tour, so its place comes from its first parent and the drill
// path of its level. The level is tested first because the root of a subdimension has one and must
// be written as a regular category, not as a main root.
void writeCategory(Writer& writer, StatementForm form, Ref<Category> category) {
    const Ref<Category> parent = CategoryParent(category);
    if (category->level) {
        writeRegular(writer, form, category, parent, LevelDrill(category->level));
    } else if (category->kind == CategoryKind::Drill) {
        const Ref<Level> joining = DrillJoiningLevel(category);
        // A joining level is named only if at least two paths share it.
        writeDrillPath(writer, form, category, LevelDrillCount(joining) < 2 ? Ref<Level>() : joining);
    } else if (category->kind == CategoryKind::Root) {
        writeRoot(writer, form, category);
    } else {
        writeSpecial(writer, form, category, parent);
    }
}

}  // namespace engine
