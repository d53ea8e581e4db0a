#include "builder/engine/text/trees.h"

#include <map>

#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"

namespace engine {

MessageId joinCategory(Ref<Category> category, Ref<Category> parent) {
    if (findLink(parent, category)) return MessageId::None;
    if (parent->dimension != category->dimension || CategoryIsDescendentOf(parent, category))
        return fail(MessageId::SilentCancel);
    if (parent->kind == CategoryKind::Leaf)
        if (const MessageId error = changeKind(parent, CategoryKind::Parent); error != MessageId::None) return error;
    return ParentLinkCategory(parent, category);
}

MessageId completeDimension(Ref<Dimension> dimension) {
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
        bool there = false;
        for (Ref<View> view : viewsOf.of(dimension)) there = there || view->kind == kind;
        if (there) continue;
        const Ref<View> view = ViewCreate(0, dimension, kind);
        if (!view) return session().error;
        MessageId error = ViewSetName(view, language::LoadStringT(name));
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
    const bool plain = form == StatementForm::Plain;
    const Ref<Category> root = CategoryParent(path);
    writer.word(plain ? Keyword::Drill : Keyword::DrillCatMake);
    writer.head(path->id, path->name.view());
    if (!plain) writePlace(writer, Keyword::Dimension, path->dimension);
    if (!plain || root->level) writePlace(writer, Keyword::Root, root);
    if (joining) writePlace(writer, Keyword::JoiningLevel, joining);
    finish(writer, form, path);
}

void writeRegular(Writer& writer, StatementForm form, Ref<Category> category, Ref<Category> parent,
                  Ref<Category> path) {
    const bool plain = form == StatementForm::Plain;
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
        for (Ref<CategoryLink> link : parentsOf.of(category))
            if (link->parent != parent && CategoryPrimary(link->parent)) writer.reference(link->parent);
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
    if (plain) writePlace(writer, Keyword::Levels, {});
    finish(writer, form, special);
}

class TreeWriter {
  public:
    TreeWriter(Writer& writer, StatementForm form) : writer_(writer), form_(form) {}

    // Drill paths first: specials name the categories below them.
    void writeBranches(Ref<Category> root) {
        for (const bool special : {false, true})
            for (Ref<CategoryLink> link : childrenOf.of(root->part))
                if ((link->child->kind == CategoryKind::Special) == special)
                    special ? writeSpecials(link->child, root) : writePath(link->child);
    }

  private:
    void writePath(Ref<Category> path) {
        // It meets another one where a level was written already.
        Ref<Level> joining = DrillFirstLevel(path);
        while (joining && !homes_.contains(joining.number)) joining = joining->next;
        writeDrillPath(writer_, form_, path, joining);
        for (Ref<Level> level = DrillFirstLevel(path); level && level != joining; level = level->next) {
            homes_[level.number] = path;
            writeLevel(writer_, form_, level, path);
        }
        writeBelow(path, path);
    }

    void writeBelow(Ref<Category> parent, Ref<Category> path) {
        if (!parent->part) return;
        for (Ref<CategoryLink> link : childrenOf.of(parent->part)) {
            const Ref<Category> child = link->child;
            if (!CategoryPrimary(child)) {
                writeSpecials(child, parent);
            } else if (homes_[child->level.number] == path) {
                writeRegular(writer_, form_, child, parent, path);
                child->kind == CategoryKind::Root ? writeSubDimension(child) : writeBelow(child, path);
            }
        }
    }

    void writeSubDimension(Ref<Category> root) {
        if (form_ == StatementForm::Plain) {
            writePlace(writer_, Keyword::SubDimCat, root);
            writer_.endStatement();
        }
        writeBranches(root);
    }

    void writeSpecials(Ref<Category> special, Ref<Category> parent) {
        writeSpecial(writer_, form_, special, parent);
        for (Ref<CategoryLink> link : childrenOf.of(special->part))
            if (!CategoryPrimary(link->child)) writeSpecials(link->child, special);
    }

    Writer& writer_;
    StatementForm form_;
    std::map<recordstore::Number, Ref<Category>> homes_;  // of levels: the drill path with which they were written
};

}  // namespace

void writeTree(Writer& writer, StatementForm form, Ref<Dimension> dimension) {
    if (!dimension->root) return;
    writeRoot(writer, form, dimension->root);
    TreeWriter(writer, form).writeBranches(dimension->root);
}

void writeCategory(Writer& writer, StatementForm form, Ref<Category> category) {
    const Ref<Category> parent = CategoryParent(category);
    if (category->level) {
        writeRegular(writer, form, category, parent, LevelDrill(category->level));
    } else if (category->kind == CategoryKind::Drill) {
        const Ref<Level> joining = DrillJoiningLevel(category);
        writeDrillPath(writer, form, category, LevelDrill(joining) == category ? Ref<Level>() : joining);
    } else if (category->kind == CategoryKind::Root) {
        writeRoot(writer, form, category);
    } else {
        writeSpecial(writer, form, category, parent);
    }
}

}  // namespace engine
