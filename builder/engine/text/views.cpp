// Views: what cubes and user classes see of a dimension.
#include <algorithm>

#include "builder/engine/dimension/level.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/text/objects.h"
#include "platform/result.h"

namespace engine {
namespace {

constexpr FormKeywords Keywords{Keyword::ViewName, Keyword::ViewMake, Keyword::ViewUpdate, Keyword::ViewAdd};

// A status of categories, with the words that give it to one, take it away from one, and give it to a level.
struct StatusWords {
    ViewStatus status;
    Keyword given, taken, ofLevel;
    // Neither function is told whether the status is given or taken. Callers compare the present
    // status with the wanted one first and call only where they differ.
    Outcome (*change)(Ref<View> view, Ref<Category> category);
    Outcome (*changeLevel)(Ref<View> view, Ref<Level> level);
};
// Rows of the property table and each Change point into this array, which lives as long as the
// program.
constexpr StatusWords Statuses[] = {
    {ViewStatus::Summarized, Keyword::Summary, Keyword::NotSummary, Keyword::LevelSummary, ViewSummarizeCategory,
     ViewSummarizeLevel},
    {ViewStatus::Filtered, Keyword::Filter, Keyword::NotFilter, Keyword::LevelFilter, ViewClipCategory, ViewClipLevel},
    {ViewStatus::Suppressed, Keyword::Suppressed, Keyword::NotSuppressed, Keyword::LevelSuppressed,
     ViewSuppressCategory, ViewSuppressLevel},
    {ViewStatus::Cloaked, Keyword::Cloak, Keyword::NotCloak, Keyword::LevelCloak, ViewCloakCategory, ViewCloakLevel},
};

// A view as a statement tells it. Reading fills it completely before anything in the model
// changes; writing fills it from the view.
struct ViewText {
    std::string name, description;
    ViewKind kind = ViewKind::Custom;
    bool kindTold = false;
    Reference user, apex;
    // What it does to levels and categories, in the order given.
    struct Change {
        const StatusWords* words;
        bool ofLevel, given;
        Reference object;
        // Where the reference was read. It is bound only after the whole statement, when the
        // reader's context may be another.
        TextContext context;
    };
    std::vector<Change> changes;
};

using Row = Rows<ViewText>;

// Built once, at the first call, and used for reading and writing. The rows for statuses have no
// writing half: writeStatuses does that, as it has to compare levels with categories. Name has
// none either, since the name goes into the head.
const PropertyTable<ViewText>& properties() {
    static const PropertyTable<ViewText> table = [] {
        PropertyTable<ViewText> rows{
            {Keyword::Type,
             [](Reader& reader, ViewText& view) {
                 // The word is only looked at until it proves to be a view type, and taken after
                 // that.
                 const auto kind = codeOf(MessageId::KeywordsViewTypes, reader.peekKeyword());
                 if (!kind) reader.syntaxError();
                 reader.take();
                 view.kind = static_cast<ViewKind>(*kind);
                 view.kindTold = true;
             },
             [](Writer& writer, Keyword word, const ViewText& view) {
                 writer.word(word);
                 writer.item(MessageId::KeywordsViewTypes, static_cast<unsigned>(view.kind));
             }},
            Row::optionalReference(Keyword::ViewUserClass, &ViewText::user),
            {Keyword::Name, [](Reader& reader, ViewText& view) { view.name = reader.text(); }},
            Row::optionalReference(Keyword::Apex, &ViewText::apex),
            Row::longText(Keyword::Description, &ViewText::description),
        };
        for (const StatusWords& words : Statuses) {
            rows.add({words.ofLevel, [&words](Reader& reader, ViewText& view) {
                          ViewText::Change change{&words, true, true, {}, reader.context};
                          // Dimension and drill path here only say where the level is. The context
                          // is put back so that the properties after it are read in the one the
                          // statement set.
                          const TextContext before = reader.context;
                          reader.readDimension();
                          reader.readDrillPath();
                          reader.expect(Keyword::Levels);
                          change.context = reader.context;
                          reader.context = before;
                          change.object = reader.reference();
                          view.changes.push_back(std::move(change));
                      }});
            // Two rows for each status, one that gives it and one that takes it away. `given` is
            // captured by value, because the loop variable is gone when the row is used.
            for (const bool given : {true, false})
                rows.add({given ? words.given : words.taken, [&words, given](Reader& reader, ViewText& view) {
                              view.changes.push_back({&words, false, given, reader.reference(), reader.context});
                          }});
        }
        return rows;
    }();
    return table;
}

// Categories that are filtered or suppressed in the whole dimension keep what the view does to them for the day they
// come back. So do those that became the root of a sub-dimension after a view suppressed them; nothing else follows.
bool isSuppressedRoot(Ref<Category> category, const StatusWords& words) {
    return words.status == ViewStatus::Suppressed && category->kind == CategoryKind::Root && category->level;
}
Outcome changeAll(Ref<View> view, Ref<Level> level, const StatusWords& words) {
    // One suppressed root among the categories is enough to set the status of the level directly
    // instead of through changeLevel. The second loop then gives it to the categories still shown.
    // Without such a root, changeLevel does the work and the loop adds only the clipped ones.
    bool withRoot = false;
    for (Ref<Category> category : categoriesOf.of(level)) withRoot = withRoot || isSuppressedRoot(category, words);
    if (withRoot)
        LevelViewSetLevelStatus(level, view->index, words.status);
    else
        TRY(words.changeLevel(view, level));
    // Only categories that are still shown are changed; one with a status of its own, such as
    // Apex, keeps it.
    for (Ref<Category> category : categoriesOf.of(level))
        if ((withRoot || CategoryClipped(category)) && statusIn(category->statuses, view->index) == ViewStatus::Shown)
            CategoryViewSetStatus(category, view->index, words.status);
    return MessageId::None;
}
Outcome changeOne(Ref<View> view, Ref<Category> category, const StatusWords& words, bool given) {
    // Nobody suppresses in the view of a class, but it may begin as one that does.
    const ViewStatus before = statusIn(category->statuses, view->index);
    // In the view of a class, a shown or suppressed category gets Suppressed set directly: with
    // `before` Shown and the word for Suppressed, `suppressed` is true and words.change is passed
    // over. Cloaking the same category, if it isn't clipped, goes through words.change.
    const bool ofClass = view->user && (before == ViewStatus::Shown || before == ViewStatus::Suppressed);
    const bool suppressed = words.status == ViewStatus::Suppressed && (ofClass || CategorySuppressed(category));
    if (!CategoryClipped(category) && !suppressed && !isSuppressedRoot(category, words))
        return words.change(view, category);
    // Here the direction has to be told: taking a status away means Shown.
    CategoryViewSetStatus(category, view->index, given ? words.status : ViewStatus::Shown);
    return MessageId::None;
}

// Binds the reference in the context in which it was read and then restores the reader's own. The
// callbacks hold copies of the view and the change, so they don't depend on the text of the
// statement, which ends with readView.
void applyChange(Reader& reader, Ref<View> view, const ViewText::Change& change) {
    const TextContext before = std::exchange(reader.context, change.context);
    if (change.ofLevel)
        reader.bind(change.object, Target::Level, [view, change](Ref<Object> found) -> Outcome {
            // A missing level, or one of another dimension, changes nothing in the view.
            const Ref<Level> level = as<Level>(found);
            if (!level || level->dimension != view->dimension) return MessageId::SilentCancel;
            const bool there = ViewLevelStatus(view, level) == change.words->status;
            return there ? MessageId::None : changeAll(view, level, *change.words);
        });
    else
        reader.bind(change.object, Target::Category, [&reader, view, change](Ref<Object> found) -> Outcome {
            const Ref<Category> category = as<Category>(found);
            if (!category || category->dimension != view->dimension) return MessageId::SilentCancel;
            // What an apex has beside follows from the view of the class above, which may not be known yet.
            if (statusIn(category->statuses, view->index) == ViewStatus::Apex)
                reader.later([view, category] {
                    // Both are looked up again by number, because either may have been removed
                    // before this runs.
                    const bool stay = isA<View>(view.number) && isA<Category>(category.number);
                    return stay ? ViewInheritCategoryStatus(view, category) : MessageId::None;
                });
            // Nothing is done if the category is already as wanted. Giving Summary to a summarized
            // category compares true with true, and taking it from a shown one false with false.
            const bool there = statusIn(category->statuses, view->index) == change.words->status;
            return there == change.given ? MessageId::None : changeOne(view, category, *change.words, change.given);
        });
    reader.context = before;
}

// Reads the whole statement first, then finds or creates the view, and changes it last. Add never
// looks for an existing view, Update refuses without one, and the other forms take the one they
// find or make a new one.
void readView(Reader& reader, StatementForm form) {
    const Reference head = reader.reference();
    if (form != StatementForm::Plain) reader.readDimension();
    ViewText text;
    // The name in the head holds unless a Name property follows and replaces it.
    text.name = head.name;
    properties().read(reader, text);
    reader.complete();
    Ref<View> view = form == StatementForm::Add ? Ref<View>() : reader.find<View>(head, Target::View);
    if (form == StatementForm::Update && !view) reader.refuse();
    // An existing view keeps its own dimension, whatever the context says.
    const Ref<Dimension> dimension = view ? view->dimension : reader.context.dimension;
    if (!dimension) reader.refuse();
    // Each dimension has one view of either predefined kind.
    if (!view && text.kind != ViewKind::Custom)
        for (Ref<View> other : viewsOf.of(dimension))
            if (other->kind == text.kind) view = other;
    // Asked before a view is created, so that only one that existed counts as renewed.
    const bool renewed = view && form == StatementForm::Make && view->kind == ViewKind::Custom;
    if (!view) {
        // The id comes from the head through newId. The view is linked into the list before its
        // name and the rest are set.
        view = reader.made(ViewCreate(reader.newId(head), dimension, text.kind));
        reader.check(ViewListLink(view));
    }
    if (!text.name.empty()) reader.check(ViewSetName(view, text.name));
    // A class that isn't found, or that the view has already, leaves the view as it is.
    reader.bind(text.user, Target::UserClass, [view](Ref<Object> user) {
        return user && view->user != Ref<UserClass>(as<UserClass>(user)) ? ViewSetUser(view, as<UserClass>(user))
                                                                         : MessageId::None;
    });
    // A missing description clears the old one, except in an Update, which changes only what it
    // names.
    if (form != StatementForm::Update || !text.description.empty()) setDescription(view, text.description);
    // Predefined views take name, class and description; an apex or statuses in their statement go
    // no further.
    if (view->kind != ViewKind::Custom) return;
    // It shows again what the statement leaves out.
    for (Ref<View> other : viewsOf.of(dimension))
        if (renewed && other->kind == ViewKind::AllCategories) ViewCopyAll(other, view);
    // The apex is bound before the changes, because applyChange asks whether a category has the
    // status Apex.
    if (text.apex)
        reader.bind(text.apex, Target::Category,
                    [view](Ref<Object> apex) { return ViewSetApex(view, as<Category>(apex)); });
    for (const ViewText::Change& change : text.changes) applyChange(reader, view, change);
}

// Writes the statuses of levels first and then only the categories that differ from their level.
// Reading applies changes in the order given, so the exceptions must come after the levels.
void writeStatuses(Writer& writer, Ref<View> view) {
    const Ref<Dimension> dimension = view->dimension;
    const auto wordsFor = [](ViewStatus status) -> const StatusWords* {
        for (const StatusWords& words : Statuses)
            if (words.status == status) return &words;
        return nullptr;
    };
    std::vector<Ref<Level>> levels;
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));) levels.push_back(level);
    // Sorted by id, so that the output doesn't depend on the order in which the dimension hands
    // out its levels.
    std::ranges::sort(levels, {}, [](Ref<Level> level) { return level->id; });
    for (const Ref<Level> level : levels)
        if (const StatusWords* words = wordsFor(ViewLevelStatus(view, level))) {
            writer.word(words->ofLevel);
            writeLevel(writer, level);
        }
    TreeWalk walk(dimension->root);
    for (Ref<Category> category = dimension->root; category; category = walk.next()) {
        const ViewStatus status = statusIn(category->statuses, view->index);
        // A category without a level is compared with Shown, so any status with words of its own
        // gets written.
        const ViewStatus ofLevel = category->level ? ViewLevelStatus(view, category->level) : ViewStatus::Shown;
        // A shown category in a suppressed level gets the word that takes Suppressed away; a
        // cloaked one in a shown level gets the word for Cloaked. One that agrees with its level
        // is left out.
        if (status == ofLevel) continue;
        // What follows from categories above is not written again.
        const StatusWords* words = wordsFor(status == ViewStatus::Shown ? ofLevel : status);
        // Statuses outside the table, such as Apex, have no word; the apex is written as a
        // property.
        if (!words) continue;
        writer.word(status == ViewStatus::Shown ? words->taken : words->given);
        writer.reference(category);
    }
}

// With the form as a template argument, each form has a plain function that the table of
// statements can point to.
template <StatementForm Form>
void read(Reader& reader) {
    readView(reader, Form);
}

}  // namespace

std::span<const Statement> viewStatements() {
    using enum StatementForm;
    static constexpr Statement Statements[] = {
        {Keywords.plain, read<Plain>, Section::Dimensions},
        {Keywords.make, read<Make>},
        {Keywords.update, read<Update>},
        {Keywords.add, read<Add>},
    };
    return Statements;
}

void writeView(Writer& writer, StatementForm form, Ref<View> view) {
    static const ViewText Fresh;
    ViewText text;
    text.kind = view->kind;
    text.user = view->user;
    // An apex at the root of the dimension is left out, as it cuts nothing off.
    if (view->kind == ViewKind::Custom && view->apex != view->dimension->root) text.apex = view->apex;
    text.description = descriptionOf(view);
    writer.word(Keywords.of(form));
    writer.head(view->id, view->name.view());
    // readView expects the dimension in just these forms; the two conditions have to stay alike.
    if (form != StatementForm::Plain) {
        writer.word(Keyword::Dimension);
        writer.reference(view->dimension);
    }
    properties().write(writer, form, text, Fresh);
    if (view->kind == ViewKind::Custom) writeStatuses(writer, view);
    writer.endStatement();
}

}  // namespace engine
