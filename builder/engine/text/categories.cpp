// Statements for roots, drill paths and categories, regular and special.
#include <algorithm>

#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/text/categorytext.h"
#include "builder/engine/text/trees.h"
#include "platform/result.h"

namespace engine {
namespace {

// The four words stand for the plain, make, update and add form of one statement; the table in
// categoryStatements picks them out by the names of those fields.
constexpr FormKeywords CategoryKeywords{Keyword::Category, Keyword::CatMake, Keyword::CatUpdate, Keyword::CatAdd};
constexpr FormKeywords SpecialKeywords{Keyword::SpecialCategory, Keyword::SpecialCatMake, Keyword::SpecialCatUpdate,
                                       Keyword::SpecialCatAdd};

// ---- Roots and drill paths

Ref<Category> makeRoot(Reader& reader, Ref<Dimension> dimension, ObjectId id, std::string_view code) {
    // Puts the new root at the end of the dimension's list of roots and makes it the dimension's
    // main root, replacing whatever stood there. Both callers therefore come here only after
    // finding dimension->root empty; the roots of sub-dimensions join the list through
    // openSubDimension instead and leave dimension->root alone.
    const Ref<Category> root = reader.made(newCategory(CategoryKind::Root, dimension, {}, code, id));
    edit(root).flags.generation = 1;
    rootsOf.addLast(dimension, rootPart(root));
    edit(dimension).root = root;
    return root;
}

// Reads the rest of a root statement and applies it to the root found, to the dimension's own
// root, or to a new one. An Update starts from the present values, so that properties the text
// leaves out keep them; the other forms start from a fresh text.
void readRootProperties(Reader& reader, StatementForm form, const Reference& head) {
    const Ref<Dimension> dimension = reader.context.dimension;
    if (!dimension) reader.refuse();
    // Only an id is looked up. A head with just a name means the dimension's own root, whatever
    // its code is, and the name is then handed on as the code.
    Ref<Category> root = head.id != 0 ? reader.find<Category>(head, Target::Category) : Ref<Category>();
    if (!root) root = dimension->root;
    if (form == StatementForm::Update && !root) reader.refuse();
    CategoryText text;
    if (form == StatementForm::Update) text = categoryTextOf(root);
    if (!head.name.empty()) text.code = head.name;
    categoryProperties().read(reader, text);
    reader.complete();
    // Nothing is made until the statement has been read through. A root without a code takes the
    // name of its dimension.
    if (!root)
        root = makeRoot(reader, dimension, reader.newId(head), text.code.empty() ? dimension->name.view() : text.code);
    reader.context.root = root;
    // drillPathInHand checks only the dimension of a path, so a path of another root in the same
    // dimension would otherwise stay in hand and receive the categories that follow.
    reader.context.drillPath = {};
    applyCategoryText(reader, root, text, form);
}

// Categories Root 107 "Products" ..., or Categories Level 1 Code "Products" ...
void readCategories(Reader& reader) {
    Reference head;
    if (reader.take(Keyword::Root)) {
        head = reader.reference();
    } else {
        if (!reader.take(Keyword::Level)) reader.expect(Keyword::Depth);
        // The number is read and dropped: what this statement tells is the root, whatever depth it
        // gives.
        reader.number();
        reader.expect(Keyword::Code);
        head = reader.reference();
    }
    readRootProperties(reader, StatementForm::Plain, head);
}

template <StatementForm Form>
void readRoot(Reader& reader) {
    // Settles the dimension before the shared part runs, which refuses to go on without one.
    const Reference head = reader.reference();
    reader.readDimension();
    // Without a dimension in hand, a root that is already in the model tells its own. A new root
    // can't, so its statement needs the dimension from the text or from an earlier statement.
    if (!reader.context.dimension) {
        const Ref<Category> root = reader.find<Category>(head, Target::Category);
        if (root) reader.context.dimension = root->dimension;
    }
    readRootProperties(reader, Form, head);
}

template <StatementForm Form>
void readDrillPath(Reader& reader) {
    // Reads the root, the joining level and the properties first, and only then makes the path or
    // takes the one found. The root decides the dimension that the level is checked against, so it
    // has to be settled before the level is looked up.
    const Subject subject = readSubject(reader, Form, Target::DrillPath);
    if (Form != StatementForm::Plain) reader.readDimension();
    if (reader.take(Keyword::Root)) {
        reader.context.root = reader.need<Category>(reader.reference(), Target::Category);
        // A drill path hangs directly on a root, so a category that hasn't been opened as the root
        // of a sub-dimension is refused here.
        if (CategoryType(reader.context.root) != CategoryKind::Root) reader.refuse();
        reader.context.dimension = reader.context.root->dimension;
    } else {
        reader.context.root = {};  // that of a sub-dimension is always given
    }
    Reference joiningTold;
    reader.context.drillPath = {};  // the level may lie on any other
    if (reader.take(Keyword::JoiningLevel)) joiningTold = reader.reference();
    // This is empty if no level is told or the level isn't in the model yet; the reference itself
    // is kept in joiningTold for binding further down.
    const Ref<Level> joining = reader.find<Level>(joiningTold, Target::Level);
    if (joining && joining->dimension != reader.context.dimension) reader.refuse();
    CategoryText text;
    text.kind = CategoryKind::Drill;
    text.code = subject.head.name;
    // The first one is a way down, not a category to look at.
    if (RootDrillCount(rootInHand(reader)) == 0) text.inclusion = Inclusion::Suppress;
    categoryProperties().read(reader, text);
    reader.complete();
    Ref<Category> path = subject.as<Category>();
    if (!path) {
        // In a saved model paths may meet where no new one could join any more.
        const bool fits =
            joining && joining->fromSource && DrillCanCreate(rootInHand(reader), joining) == MessageId::None;
        // The level goes to DrillCreate only if a new path may join it now. Otherwise the path is
        // made without one, and the level is set directly once the reference is bound.
        const Ref<Level> checked = fits ? joining : Ref<Level>();
        path = reader.made(DrillCreate(reader.newId(subject.head), rootInHand(reader), checked, {}, true));
        // applyCategoryText gives a drill path with an empty, untold label the label the path
        // already has. Filling in the code here keeps that from happening to a new one.
        if (!text.labelGiven && text.label.empty()) text.label = text.code;  // not that of the level where it meets
        // Binding is left out only when the level was found and passed to DrillCreate. A level
        // that was found but didn't fit makes joining differ from checked, and one not found
        // leaves joining empty; both end up here.
        if (joining != checked || !joining)
            reader.bind(joiningTold, Target::Level, [path](Ref<Object> found) {
                DrillSetJoiningLevel(path, as<Level>(found));
                return MessageId::None;
            });
    }
    reader.context.drillPath = path;
    reader.context.level = {};
    applyCategoryText(reader, path, text, Form);
}

// ---- Categories

// Where a new category goes.
struct Place {
    // If it is empty, a regular category goes below the drill path in hand and a special one below
    // the root in hand.
    Ref<Category> parent;
    // If it is empty, the level directly below the parent is taken. Special categories make no use
    // of it.
    Ref<Level> level;
};

// In a plain model "Dimension" and "Drill" begin the next statement.
Place readPlace(Reader& reader, StatementForm form) {
    // Takes the clauses in whatever order they come and stops at the first word that is none of
    // them; a repeated clause replaces the earlier one. Dimension and drill path don't go into the
    // Place but into the reader's context, where drillPathInHand and rootInHand pick them up.
    const bool plain = form == StatementForm::Plain;
    Place place;
    for (;;) {
        if (reader.take(Keyword::Parent)) {
            place.parent = reader.place<Category>(Target::Category);
        } else if (reader.take(Keyword::Levels)) {
            place.level = reader.place<Level>(Target::Level);
        } else if (!plain && reader.peekKeyword() == Keyword::Dimension) {
            reader.readDimension();
        } else if (!plain && reader.peekKeyword() == Keyword::Drill) {
            reader.readDrillPath();
        } else {
            return place;
        }
    }
}

// Falls back to the root, not to a drill path, since special categories hang outside the levels.
Ref<Category> makeSpecial(Reader& reader, ObjectId id, Ref<Category> parent) {
    return SpecialCreateUnder(parent ? parent : rootInHand(reader), {}, id);
}

// Fills the gaps in the place, checks it, and then makes the category. The parent comes first
// because the missing level is derived from it: with neither told, the category lands in the top
// level of the drill path in hand.
Ref<Category> makeRegular(Reader& reader, ObjectId id, Place place, const CategoryText& text, bool hasParents) {
    if (!place.parent) place.parent = drillPathInHand(reader);
    if (!place.level) place.level = levelBelow(place.parent);
    // Special categories and roots can't hold a category of a level: below a root there has to be
    // a drill path in between. The test for an empty level stands first because the last one looks
    // into it.
    if (!place.level || place.parent->kind == CategoryKind::Special || place.parent->kind == CategoryKind::Root ||
        place.level->dimension != place.parent->dimension)
        reader.refuse();
    if (!isFrom(levelBelow(place.parent), place.level)) reader.refuse();
    // A leaf that is about to get its first child has to become a parent before the child is made.
    if (place.parent->kind == CategoryKind::Leaf) reader.check(changeKind(place.parent, CategoryKind::Parent));
    // In a unique level the code serves as source value, unless the text tells one or the category
    // is calculated. With the code "4711" and no source value told, the value is "4711"; with an
    // empty one told, it stays empty.
    const bool known = !text.sourceValueGiven && place.level->unique && !text.expression.given;
    const std::string_view value = known ? text.code : text.sourceValue;
    const Ref<Category> made = reader.made(makeCategory({place.parent, place.level}, value, text.code, id));
    // On the other drill paths of its level it lies at the top, unless the file tells its parents there.
    if (!hasParents && LevelDrillCount(place.level) > 1)
        for (Ref<DrillMembership> other : membershipsOf.of(place.level)) {
            // The category already lies on this path if its parent hangs there, or if the parent's
            // level is on that path too. For a parent that is itself the drill path A, the path A
            // is passed over and a path B gets a link at its top, because A has no level that
            // could lie on B.
            const bool there = other->drillPath == drillPathBelow(place.parent) ||
                               (place.parent->level && LevelOnDrill(place.parent->level, other->drillPath));
            if (!there) reader.check(ParentLinkCategory(other->drillPath, made));
        }
    return made;
}

// The list names further parents; one that names the parent in hand, too, tells their order.
Outcome joinParents(Ref<Category> category, const std::vector<Ref<Object>>& parents) {
    // Holds the links in the order the list tells them, each once even if a parent is named twice.
    std::vector<Ref<CategoryLink>> order;
    const auto isNamed = [&order](Ref<CategoryLink> link) { return std::ranges::find(order, link) != order.end(); };
    for (const Ref<Object> parent : parents) {
        // An entry without a category is passed over, so the others still join.
        if (!parent) continue;
        TRY(joinCategory(category, as<Category>(parent)));
        if (const Ref<CategoryLink> link = findLink(as<Category>(parent), category); !isNamed(link))
            order.push_back(link);
    }
    // The order changes only if the list names the parent that comes first now. With A as first
    // parent, the list B, C just adds two, while the list C, A puts C in front of A.
    if (order.empty() || !isNamed(parentsOf.first(category))) return MessageId::None;
    // Links that the list doesn't name keep their order behind the named ones, so that arrange is
    // given all the links of the category.
    for (Ref<CategoryLink> link : parentsOf.of(category))
        if (!isNamed(link)) order.push_back(link);
    parentsOf.arrange(category, order);
    return MessageId::None;
}

// One that is given again leaves the parents that aren't given, unless it has yet to move to where it was given.
void leaveOtherParents(Ref<Category> category, Ref<Category> parent, const std::vector<Ref<Object>>& further) {
    // The link to the given parent is what stays behind, so nothing is taken away before that link
    // exists.
    if (!findLink(parent, category)) return;
    // The parents are collected first, because unlinking changes the very list that the loop
    // walks. Parents that CategoryPrimary turns down keep their link.
    std::vector<Ref<Category>> left;
    for (Ref<CategoryLink> link : parentsOf.of(category))
        if (link->parent != parent && CategoryPrimary(link->parent) &&
            std::ranges::find(further, link->parent) == further.end())
            left.push_back(link->parent);
    for (const Ref<Category> other : left) CategoryUnlinkParent(category, other);
}

// Add makes a new category without looking for one, Update needs one that is there, and the other
// two forms change the one found or make it. The place counts only for a new category; one already
// in the model isn't moved by it here.
void readRegular(Reader& reader, StatementForm form, const Reference& head, Place place) {
    Ref<Category> category =
        form == StatementForm::Add ? Ref<Category>() : reader.find<Category>(head, Target::Category);
    if (form == StatementForm::Update && !category) reader.refuse();
    CategoryText text;
    if (form == StatementForm::Update) text = categoryTextOf(category);
    if (!head.name.empty()) text.code = head.name;
    categoryProperties().read(reader, text);
    // OrderBy is also a row of the property table. The loop below takes those that follow the list
    // of parents.
    const bool hasParents = reader.take(Keyword::ParentList);
    const std::vector<Reference> parents = hasParents ? reader.references() : std::vector<Reference>();
    while (reader.take(Keyword::OrderBy)) readOrder(reader, text);
    reader.complete();
    // Place goes in by value, so the parent that makeRegular fills in doesn't come back here.
    if (!category) category = makeRegular(reader, reader.newId(head), place, text, hasParents);
    // readByDepth measures the next depth from this category, and readSubDimensionRoot opens it as
    // a root.
    reader.context.category = category;
    // The parents may be told further on in the text, so they are joined once their references are
    // bound. The parent passed along is the one the statement gave.
    if (hasParents)
        reader.bindAll(parents, Target::Category,
                       [category, form, parent = place.parent](const std::vector<Ref<Object>>& found) {
                           // Joining comes before leaving, and an error in joining ends it, so the
                           // old parents go only when the new ones are in place.
                           const Outcome error = joinParents(category, found);
                           if (error == MessageId::None && form == StatementForm::Make)
                               leaveOtherParents(category, parent, found);
                           return error;
                       });
    applyCategoryText(reader, category, text, form);
}

template <StatementForm Form>
void readCategory(Reader& reader) {
    // The place is read before the properties, since its clauses stand between the head and them.
    const Reference head = reader.reference();
    const Place place = readPlace(reader, Form);
    readRegular(reader, Form, head, place);
}

// Works like readRegular, but without a level or a list of parents. Members are told as properties
// instead and are bound by applyMembers.
void readSpecialStatement(Reader& reader, StatementForm form, const Reference& head, const Place& place) {
    Ref<Category> special =
        form == StatementForm::Add ? Ref<Category>() : reader.find<Category>(head, Target::Category);
    if (form == StatementForm::Update && !special) reader.refuse();
    CategoryText text;
    if (form == StatementForm::Update) text = categoryTextOf(special);
    // A fresh text has to be told its kind, because the rows of the property table for relative
    // time ask for it.
    text.kind = CategoryKind::Special;
    if (!head.name.empty()) text.code = head.name;
    categoryProperties().read(reader, text);
    reader.complete();
    if (!special) special = reader.made(makeSpecial(reader, reader.newId(head), place.parent));
    // The head may have found a regular category. It is refused before the context or the category
    // itself is changed.
    if (special->kind != CategoryKind::Special) reader.refuse();
    reader.context.category = special;
    applyCategoryText(reader, special, text, form);
}

template <StatementForm Form>
void readSpecial(Reader& reader) {
    const Reference head = reader.reference();
    const Place place = readPlace(reader, Form);
    readSpecialStatement(reader, Form, head, place);
}

// Level 2 Code "Notebooks": below the last category of the depth above.
void readByDepth(Reader& reader) {
    // Finds the parent by climbing from the last category until it stands above the told depth.
    // With a category of depth 3 in hand and depth 2 told, it passes the categories of depth 3 and
    // 2 and stops at the one of depth 1.
    const std::uint64_t depth = reader.number();
    Place place;
    if (reader.take(Keyword::Parent)) place.parent = reader.place<Category>(Target::Category);
    reader.expect(Keyword::Code);
    const Reference head = reader.reference();
    if (!place.parent) {
        Ref<Category> above = reader.context.category;
        // A level may lie on several drill paths at different depths, so the depth is counted
        // along the path in hand.
        const auto depthOf = [&reader](Ref<Category> category) {
            return std::uint64_t{LevelDepth(category->level, drillPathInHand(reader))};
        };
        // The climb starts from the drill path itself if there is no last category, if it belongs
        // to another dimension, or if it lies in no level. A drill path has no level, which also
        // ends the climb.
        if (!above || above->dimension != reader.context.dimension || !above->level) above = drillPathInHand(reader);
        while (above->level && depthOf(above) >= depth) above = CategoryParent(above);
        place.parent = above;
    }
    readRegular(reader, StatementForm::Plain, head, place);
}

// Special Categories Level 1 Code "Top" ... Level 2 Code "Below" ...
void readSpecialCategories(Reader& reader) {
    reader.expect(Keyword::Categories);
    // Serves as a stack: the root lies at index 0 and the last special category read at depth n at
    // index n, as long as no depth is skipped.
    std::vector<Ref<Category>> above{rootInHand(reader)};
    while (reader.take(Keyword::Level) || reader.take(Keyword::Depth)) {
        // A depth of 0 counts as 1. This keeps the root on the stack when it is cut below, so that
        // back() has something to return.
        const auto depth = static_cast<std::size_t>(std::max<std::uint64_t>(reader.number(), 1));
        Place place;
        if (reader.take(Keyword::Parent)) place.parent = reader.place<Category>(Target::Category);
        reader.expect(Keyword::Code);
        const Reference head = reader.reference();
        // Drops what is as deep as the new category or deeper. With the root, A and B on the
        // stack, depth 2 leaves the root and A, and the new one goes below A. A depth that skips
        // some goes below the deepest one there is.
        above.resize(std::min(above.size(), depth));
        // A parent that is told wins over the stack, but the category still takes its position on
        // it for those that follow.
        if (!place.parent) place.parent = above.back();
        CategoryText text;
        text.kind = CategoryKind::Special;
        text.code = head.name;
        categoryProperties().read(reader, text);
        const Ref<Category> special = reader.made(makeSpecial(reader, reader.newId(head), place.parent));
        applyCategoryText(reader, special, text, StatementForm::Plain);
        above.push_back(special);
    }
}

// Makes a category the root of a sub-dimension, whose drill paths come next.
void openSubDimension(Reader& reader, Ref<Category> category) {
    // Only a category of a level can head a sub-dimension, which shuts out the dimension's own
    // root. One that is a root already isn't added to the list again, so the statement may be
    // repeated. Clearing the drill path makes the next categories look for one below this root.
    if (!category->level) reader.refuse();
    if (category->kind != CategoryKind::Root) {
        reader.check(changeKind(category, CategoryKind::Root));
        rootsOf.addLast(category->dimension, rootPart(category));
    }
    reader.context.root = category;
    reader.context.drillPath = {};
}
void readSubDimension(Reader& reader) {
    // The category must already be in the model; this statement only opens it and tells no
    // properties.
    const Ref<Category> category = reader.need<Category>(reader.reference(), Target::Category);
    reader.complete();
    openSubDimension(reader, category);
}
template <StatementForm Form>
void readSubDimensionRoot(Reader& reader) {
    // Relies on readCategory leaving the category it made or found in the context.
    readCategory<Form>(reader);
    openSubDimension(reader, reader.context.category);
}

}  // namespace

std::span<const Statement> categoryStatements() {
    using enum StatementForm;
    // The words of a plain model carry the section in which they count; those of the other forms
    // carry none. The table is static because the span that is returned points into it.
    static constexpr Statement Statements[] = {
        {Keyword::Categories, readCategories, Section::Dimensions},
        {Keyword::RootCatMake, readRoot<Make>},
        {Keyword::RootCatUpdate, readRoot<Update>},
        {Keyword::Drill, readDrillPath<Plain>, Section::Dimensions},
        {Keyword::DrillCatMake, readDrillPath<Make>},
        {Keyword::SubDimCat, readSubDimension, Section::Dimensions},
        {Keyword::SubDimRootMake, readSubDimensionRoot<Make>},
        {Keyword::SubDimRootUpdate, readSubDimensionRoot<Update>},
        {CategoryKeywords.plain, readCategory<Plain>, Section::Dimensions},
        {CategoryKeywords.make, readCategory<Make>},
        {CategoryKeywords.update, readCategory<Update>},
        {CategoryKeywords.add, readCategory<Add>},
        {Keyword::Code, readCategory<Plain>, Section::Dimensions},
        {Keyword::Level, readByDepth, Section::Dimensions},
        {Keyword::Depth, readByDepth, Section::Dimensions},
        {SpecialKeywords.plain, readSpecial<Plain>, Section::Dimensions},
        {SpecialKeywords.make, readSpecial<Make>},
        {SpecialKeywords.update, readSpecial<Update>},
        {SpecialKeywords.add, readSpecial<Add>},
        {Keyword::Special, readSpecialCategories, Section::Dimensions},
    };
    return Statements;
}

// Fresh is an untouched text to compare with, so that rows can leave out what a new category would
// have anyway.
void writeCategoryProperties(Writer& writer, StatementForm form, Ref<Category> category) {
    static const CategoryText Fresh;
    categoryProperties().write(writer, form, categoryTextOf(category), Fresh);
}

// Keeps the root in the context only while it belongs to the dimension in hand; after a change of
// dimension it turns to that dimension's root and makes one if there is none. The result is kept
// in the context, so calling it may change both context and model.
Ref<Category> rootInHand(Reader& reader) {
    const Ref<Dimension> dimension = reader.context.dimension;
    if (reader.context.root && reader.context.root->dimension == dimension) return reader.context.root;
    if (!dimension) reader.refuse();
    return reader.context.root =
               dimension->root ? dimension->root : makeRoot(reader, dimension, 0, dimension->name.view());
}

Ref<Category> drillPathInHand(Reader& reader) {
    // This is a reference into the context, so the path chosen or made below stays in hand for the
    // next category.
    Ref<Category>& path = reader.context.drillPath;
    const Ref<Category> root = rootInHand(reader);
    if (path && path->dimension == root->dimension) return path;
    // The primary path goes first, then the first of the further ones. Only a root with no path at
    // all gets a new one, which is suppressed just like the first path that readDrillPath makes.
    path = RootPrimaryDrill(root);
    if (!path) path = RootNextMapDrill(root, {});
    if (!path) {
        path = reader.made(DrillCreate(0, root));
        edit(path).flags.inclusion = static_cast<std::uint32_t>(Inclusion::Suppress);
    }
    return path;
}

}  // namespace engine
