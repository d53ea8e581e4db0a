#include "builder/engine/text/trees.h"

#include <map>

#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"

namespace engine {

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

class TreeWriter {
  public:
    TreeWriter(Writer& writer, StatementForm form) : writer_(writer), form_(form) {}

    void writeRoot(Ref<Category> root) {
        if (isPlain()) writer_.word(Keyword::Categories);
        writer_.word(isPlain() ? Keyword::Root : Keyword::RootCatMake);
        writer_.head(root->id, root->name.view());
        if (!isPlain()) place(Keyword::Dimension, root->dimension);
        finish(root);
        writeBranches(root);
    }

  private:
    bool isPlain() const { return form_ == StatementForm::Plain; }
    void place(Keyword keyword, Ref<Object> object) {
        writer_.word(keyword);
        writer_.reference(object);
    }
    void finish(Ref<Category> category) {
        writeCategoryProperties(writer_, form_, category);
        writer_.endStatement();
    }

    // Drill paths first: specials name the categories below them.
    void writeBranches(Ref<Category> root) {
        for (const bool special : {false, true})
            for (Ref<CategoryLink> link : childrenOf.of(root->part))
                if ((link->child->kind == CategoryKind::Special) == special)
                    special ? writeSpecial(link->child, root) : writeDrillPath(link->child, root);
    }

    void writeDrillPath(Ref<Category> path, Ref<Category> root) {
        writer_.word(isPlain() ? Keyword::Drill : Keyword::DrillCatMake);
        writer_.head(path->id, path->name.view());
        if (!isPlain()) place(Keyword::Dimension, path->dimension);
        if (!isPlain() || root->level) place(Keyword::Root, root);
        // It meets another one where a level was written already.
        Ref<Level> joining = DrillFirstLevel(path);
        while (joining && !homes_.contains(joining.number)) joining = joining->next;
        if (joining) place(Keyword::JoiningLevel, joining);
        finish(path);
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
                writeSpecial(child, parent);
            } else if (homes_[child->level.number] == path) {
                writeRegular(child, parent, path);
                child->kind == CategoryKind::Root ? writeSubDimension(child) : writeBelow(child, path);
            }
        }
    }

    void writeRegular(Ref<Category> category, Ref<Category> parent, Ref<Category> path) {
        writer_.word(isPlain() ? Keyword::Category : Keyword::CatMake);
        writer_.head(category->id, category->name.view());
        if (!isPlain() && !writer_.withIds) {
            place(Keyword::Dimension, category->dimension);
            place(Keyword::Drill, path);
        }
        place(Keyword::Parent, parent);
        place(Keyword::Levels, category->level);
        writeCategoryProperties(writer_, form_, category);
        if (LevelDrillCount(category->level) > 1) {
            writer_.word(Keyword::ParentList);
            for (Ref<CategoryLink> link : parentsOf.of(category))
                if (link->parent != parent && CategoryPrimary(link->parent)) writer_.reference(link->parent);
            writer_.word(Keyword::EndList);
        }
        writer_.endStatement();
    }

    void writeSubDimension(Ref<Category> root) {
        writer_.word(Keyword::SubDimCat);
        writer_.reference(root);
        writer_.endStatement();
        writeBranches(root);
    }

    void writeSpecial(Ref<Category> special, Ref<Category> parent) {
        writer_.word(isPlain() ? Keyword::SpecialCategory : Keyword::SpecialCatMake);
        writer_.head(special->id, special->name.view());
        if (!isPlain() && !writer_.withIds) place(Keyword::Dimension, special->dimension);
        place(Keyword::Parent, parent);
        if (isPlain()) place(Keyword::Levels, {});
        finish(special);
        for (Ref<CategoryLink> link : childrenOf.of(special->part))
            if (!CategoryPrimary(link->child)) writeSpecial(link->child, special);
    }

    Writer& writer_;
    StatementForm form_;
    std::map<recordstore::Number, Ref<Category>> homes_;  // of levels: the drill path with which they were written
};

}  // namespace

void writeTree(Writer& writer, StatementForm form, Ref<Dimension> dimension) {
    if (dimension->root) TreeWriter(writer, form).writeRoot(dimension->root);
}

}  // namespace engine
