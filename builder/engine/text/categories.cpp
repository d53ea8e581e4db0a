// Roots, drill paths and categories, regular and special.
#include <algorithm>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/relativetime.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/expr/calculationdefinition.h"
#include "builder/engine/text/expressions.h"
#include "builder/engine/text/trees.h"
#include "platform/result.h"

namespace engine {
namespace {

constexpr FormKeywords CategoryKeywords{Keyword::Category, Keyword::CatMake, Keyword::CatUpdate, Keyword::CatAdd};
constexpr FormKeywords SpecialKeywords{Keyword::SpecialCategory, Keyword::SpecialCatMake, Keyword::SpecialCatUpdate,
                                       Keyword::SpecialCatAdd};

struct OrderValue {
    Reference drillPath;
    std::string value;
};

struct CategoryText : CategorySettings {
    CategoryKind kind = CategoryKind::Leaf;
    bool dated = false;                                 // it lies on a date level
    bool inLevel = false;                               // as roots of sub-dimensions do, too
    bool sourceValueGiven = false, labelGiven = false;  // also empty ones
    bool valueShown = false;                            // given so, not just left out
    Reference shared, dateDrill;
    std::uint32_t lastUse = 0, date = 0;  // YYYYMMDD
    bool splitWeek = false, current = false, keyOrphanage = false, truncated = false, blanks = false;
    std::string description;
    std::vector<OrderValue> orders;
    ExpressionText expression;
    Reference definition;  // that made it
    std::string format;    // of a calculated one
    // Of specials
    bool rollup = true;
    RelativeTimeSettings time;
    std::optional<std::int16_t> periodsBack;  // as older files gave it, with the level in whose period they count
    std::string priorLevel;
    std::vector<Reference> members;
    // Of drill paths
    bool primaryDrill = false;
    std::uint32_t yearBegins = 0;
    PartialWeek partialWeek = PartialWeek::Split;
    ExtraWeek extraWeek = ExtraWeek::None;
    std::uint8_t weekBegins = 1;  // as the list of words counts: 1 is Sunday
};

using Row = Rows<CategoryText>;

bool isSpecial(const CategoryText& category) {
    return category.kind == CategoryKind::Special;
}
bool isDrillPath(const CategoryText& category) {
    return category.kind == CategoryKind::Drill;
}
bool isInLevel(const CategoryText& category) {
    return category.inLevel;
}
bool isNoRoot(const CategoryText& category) {
    return category.kind != CategoryKind::Root || category.inLevel;
}

Property<CategoryText> inclusionFlag(Keyword keyword, Inclusion inclusion) {
    return {keyword,
            [inclusion](Reader& reader, CategoryText& category) {
                if (reader.flag())
                    category.inclusion = inclusion;
                else if (category.inclusion == inclusion)
                    category.inclusion = Inclusion::Default;
            },
            [inclusion](Writer& writer, Keyword word, const CategoryText& category) {
                writer.word(word);
                writer.flag(category.inclusion == inclusion);
            },
            {},
            isNoRoot};
}

// What a drill path has without being given follows from its place.
Property<CategoryText> inclusion() {
    Property<CategoryText> row =
        Row::choice(Keyword::Inclusion, &CategoryText::inclusion, MessageId::KeywordsInclusions);
    const auto isDefault = row.isLeftOut;
    row.isLeftOut = [isDefault](const CategoryText& category, const CategoryText& fresh) {
        return !isDrillPath(category) && isDefault(category, fresh);
    };
    return row;
}

template <class Value>
Property<CategoryText> timeNumber(Keyword keyword, Value RelativeTimeSettings::*member) {
    return {keyword,
            [member](Reader& reader, CategoryText& category) {
                category.time.*member = static_cast<Value>(reader.signedNumber());
            },
            [member](Writer& writer, Keyword word, const CategoryText& category) {
                writer.word(word);
                writer.signedNumber(category.time.*member);
            },
            [member](const CategoryText& category, const CategoryText&) { return category.time.*member == 0; },
            isSpecial};
}
Property<CategoryText> timeLevel(Keyword keyword, std::string RelativeTimeSettings::*member) {
    return {keyword, [member](Reader& reader, CategoryText& category) { category.time.*member = reader.text(); },
            [member](Writer& writer, Keyword word, const CategoryText& category) {
                writer.word(word);
                writer.text(category.time.*member);
            },
            [member](const CategoryText& category, const CategoryText&) { return (category.time.*member).empty(); },
            isSpecial};
}

Property<CategoryText> aggregate() {
    return {Keyword::TimeAggregate,
            [](Reader& reader, CategoryText& category) {
                const auto code = codeOf(MessageId::KeywordsTimeAggregates, reader.peekKeyword());
                if (!code) return;
                reader.take();
                category.time.aggregate = static_cast<TimeAggregate>(*code);
            },
            [](Writer& writer, Keyword word, const CategoryText& category) {
                writer.word(word);
                writer.item(MessageId::KeywordsTimeAggregates, static_cast<unsigned>(category.time.aggregate));
            },
            [](const CategoryText& category, const CategoryText&) {
                return category.time.aggregate <= TimeAggregate::None;
            },
            isSpecial};
}

// Hand-written categories of unique levels have their code as source value, so one without any has to say so.
Property<CategoryText> sourceValue() {
    auto row = when(isInLevel, Row::exactText(Keyword::SourceValue, &CategoryText::sourceValue));
    row.read = [read = row.read](Reader& reader, CategoryText& category) {
        read(reader, category);
        category.sourceValueGiven = true;
    };
    row.isLeftOut = [](const CategoryText& category, const CategoryText&) {
        return category.sourceValue.empty() && !category.sourceValueGiven;
    };
    return row;
}

Property<CategoryText> hideValue() {
    auto row = when(
        +[](const CategoryText& category) { return isNoRoot(category) || category.hideValue; },
        Row::flag(Keyword::HideValue, &CategoryText::hideValue));
    row.read = [read = row.read](Reader& reader, CategoryText& category) {
        read(reader, category);
        category.valueShown = !category.hideValue;
    };
    return row;
}

// A drill path that isn't given any gets one, so one without has to say so.
Property<CategoryText> label() {
    auto row = Row::exactText(Keyword::Label, &CategoryText::label);
    row.read = [read = row.read](Reader& reader, CategoryText& category) {
        read(reader, category);
        category.labelGiven = true;
    };
    row.isLeftOut = [](const CategoryText& category, const CategoryText&) {
        return category.label.empty() && !category.labelGiven;
    };
    return row;
}

void readOrder(Reader& reader, CategoryText& category) {
    OrderValue order;
    if (reader.take(Keyword::Drill)) order.drillPath = reader.reference();
    reader.expect(Keyword::Value);
    order.value = reader.exactText();
    category.orders.push_back(std::move(order));
}

const PropertyTable<CategoryText>& properties() {
    static const PropertyTable<CategoryText> table = [] {
        PropertyTable<CategoryText> rows{
            label(),
            Row::exactText(Keyword::ShortName, &CategoryText::shortName),
            inclusion(),
            Row::optionalReference(Keyword::Share, &CategoryText::shared),
            when(isInLevel, Row::number(Keyword::LastUse, &CategoryText::lastUse)),
            sourceValue(),
            when(isInLevel, Row::number(Keyword::Date, &CategoryText::date)),
            when(
                +[](const CategoryText& category) { return category.dated; },
                Row::flag(Keyword::SplitWeek, &CategoryText::splitWeek)),
            when(isNoRoot, Row::number(Keyword::NewPartition, &CategoryText::partition)),
            Row::mark(Keyword::Orphanage, &CategoryText::orphanage),
            Row::mark(Keyword::Current, &CategoryText::current),
            when(isSpecial, Row::flag(Keyword::Rollup, &CategoryText::rollup)),
            aggregate(),
            timeNumber(Keyword::RunningPeriods, &RelativeTimeSettings::runningPeriods),
            timeLevel(Keyword::ToDateLevel, &RelativeTimeSettings::toDateLevel),
            timeNumber(Keyword::TargetOffset, &RelativeTimeSettings::targetOffset),
            timeLevel(Keyword::TargetLevel, &RelativeTimeSettings::targetLevel),
            timeNumber(Keyword::ContextOffset, &RelativeTimeSettings::contextOffset),
            timeLevel(Keyword::ContextLevel, &RelativeTimeSettings::contextLevel),
            when(isSpecial, Row::optionalReference(Keyword::DateDrill, &CategoryText::dateDrill)),
            calculation<CategoryText>(),
            Row::optionalReference(Keyword::CalcDef, &CategoryText::definition),
            Row::exactText(Keyword::Format, &CategoryText::format),
            {Keyword::Primary,
             [](Reader& reader, CategoryText& category) { category.members.push_back(reader.reference()); },
             [](Writer& writer, Keyword word, const CategoryText& category) {
                 for (const Reference& member : category.members) {
                     writer.word(word);
                     writer.reference(member.object);
                 }
             }},
            inclusionFlag(Keyword::Filtered, Inclusion::Filtered),
            inclusionFlag(Keyword::Suppressed, Inclusion::Suppress),
            when(isDrillPath, Row::flag(Keyword::PrimaryDrill, &CategoryText::primaryDrill)),
            when(
                +[](const CategoryText& category) { return isNoRoot(category) || category.reverseSign; },
                Row::flag(Keyword::Sign, &CategoryText::reverseSign)),
            hideValue(),
            when(isInLevel, Row::flag(Keyword::IsKeyOrphanage, &CategoryText::keyOrphanage)),
            when(isInLevel, Row::flag(Keyword::IsTruncated, &CategoryText::truncated)),
            when(isInLevel, Row::flag(Keyword::Blanks, &CategoryText::blanks)),
            when(isDrillPath, Row::number(Keyword::YearBegins, &CategoryText::yearBegins)),
            when(isDrillPath,
                 Row::choice(Keyword::PartialWeek, &CategoryText::partialWeek, MessageId::KeywordsPartialWeeks)),
            when(isDrillPath, Row::choice(Keyword::ExtraWeek, &CategoryText::extraWeek, MessageId::KeywordsExtraWeeks)),
            when(isDrillPath, Row::choice(Keyword::WeekBegins, &CategoryText::weekBegins, MessageId::KeywordsWeekdays)),
            Row::longText(Keyword::CatInfo, &CategoryText::description),
            {Keyword::OrderBy, readOrder,
             [](Writer& writer, Keyword word, const CategoryText& category) {
                 for (const OrderValue& order : category.orders) {
                     writer.word(word);
                     writer.word(Keyword::Drill);
                     writer.reference(order.drillPath.object);
                     writer.word(Keyword::Value);
                     writer.exactText(order.value);
                 }
             }},
            // Told by older files.
            {Keyword::Order,
             [](Reader& reader, CategoryText& category) {
                 category.orders.push_back({{}, reader.text()});
             }},
            {Keyword::PeriodsBack,
             [](Reader& reader, CategoryText& category) {
                 category.periodsBack = static_cast<std::int16_t>(reader.signedNumber());
             }},
            {Keyword::PriorLevel, [](Reader& reader, CategoryText& category) { category.priorLevel = reader.text(); }},
            {Keyword::Partition,
             [](Reader& reader, CategoryText&) {
                 if (reader.atNumber() ? reader.number() != 0 : reader.flag())
                     reader.warnLater(MessageId::ImportedPartitionsIgnored);
             }},
            {Keyword::Full,
             [](Reader& reader, CategoryText&) {
                 reader.expect(Keyword::Detail);
                 reader.flag();
             }},
        };
        for (const Keyword keyword : {Keyword::Password, Keyword::Manual, Keyword::MdcFile})
            rows.add(Row::ignored(keyword));
        return rows;
    }();
    return table;
}

std::uint16_t dayOf(std::uint32_t date) {
    std::tm day{};
    day.tm_year = static_cast<int>(date / 10000) - 1900;
    day.tm_mon = static_cast<int>(date / 100 % 100) - 1;
    day.tm_mday = static_cast<int>(date % 100);
    return dayNumber(day);
}

CategoryText load(Ref<Category> category) {
    CategoryText text;
    const bool side = category->flags.hasSideData;
    text.kind = category->kind;
    text.inLevel = bool(category->level);
    text.dated = LevelSpecialFunction(category->level) != DateFunction::None;
    text.code = category->name.str();
    text.label = category->label.str();
    text.labelGiven = isDrillPath(text);
    text.sourceValue = category->sourceValue.str();
    text.sourceValueGiven = category->level && category->level->unique && !category->flags.calculated;
    text.inclusion = static_cast<Inclusion>(category->flags.inclusion);
    text.orphanage = category->flags.orphanage;
    text.reverseSign = category->flags.reverseSign;
    text.hideValue = category->flags.hideValue;
    text.splitWeek = category->flags.splitWeek;
    text.keyOrphanage = category->flags.keyOrphanage;
    text.truncated = category->flags.truncated;
    text.blanks = category->flags.blanks;
    text.rollup = category->flags.rollup;
    text.lastUse = CategoryLastUsedDate(category);
    text.date = category->date;
    text.current = category->dimension->currentPeriod == category;
    if (side) {
        text.shortName = UniqueGetTag(category->id);
        text.partition = UniquePartition(category->id);
        text.shared = CategoryShare(category);
        text.description = descriptionOf(category);
    }
    if (category->flags.calculated) {
        text.expression = {.known = CategoryExpVal(category), .owner = ObjectType::Category};
        text.definition = CategoryContainer(category);
        text.format = CategoryCalculatedGetFormat(category);
    }
    if (const Ref<DrillPart> drill = drillPart(category)) {
        text.primaryDrill = drill->primary;
        text.yearBegins = drill->yearStart;
        text.partialWeek = drill->partialWeek;
        text.extraWeek = drill->extraWeek;
        text.weekBegins = static_cast<std::uint8_t>(drill->weekStart + 1);
    }
    if (category->kind == CategoryKind::Special) {
        text.time = specialSettings(category).time;
        text.dateDrill = text.time.drillPath;
        for (Ref<CategoryLink> link : childrenOf.of(category->part))
            if (CategoryPrimary(link->child)) text.members.push_back(link->child);
    }
    for (Ref<CategoryLink> link : parentsOf.of(category))
        if (link->order && category->level && CategoryPrimary(link->parent))
            text.orders.push_back({drillPathBelow(link->parent), link->order.str()});
    return text;
}

// ---- Taking settings over

// What no function of the categories sets; nothing follows from it.
void applyMarks(Ref<Category> category, const CategoryText& text) {
    const std::uint16_t lastUse = text.lastUse == 0 ? category->lastUse : dayOf(text.lastUse);
    const CategoryFlags& flags = category->flags;
    if (category->lastUse == lastUse && flags.splitWeek == text.splitWeek && flags.truncated == text.truncated &&
        flags.blanks == text.blanks && (text.date == 0 || category->date == text.date))
        return;
    Category& fields = edit(category);
    fields.lastUse = lastUse;
    fields.flags.splitWeek = text.splitWeek;
    fields.flags.truncated = text.truncated;
    fields.flags.blanks = text.blanks;
    if (text.date != 0) fields.date = text.date;
}

// Whose values a category shows: a special one, or one above it.
bool canShare(Ref<Category> category, Ref<Category> with) {
    return with && with->dimension == category->dimension &&
           (CategoryIsDescendentOf(category, with) ||
            CategoryEditShareCategory(category, category->dimension, with) == MessageId::None);
}

// The user decides whether the model can do without one that isn't there.
void shareLater(Reader& reader, Ref<Category> category, const Reference& with) {
    reader.later([&reader, category, with]() -> Outcome {
        if (!isA<Category>(category.number)) return MessageId::None;
        reader.context.dimension = category->dimension;
        const Ref<Category> target = reader.find<Category>(with, Target::Category);
        if (canShare(category, target)) return setShare(category, target->id);
        const std::string name = with.name.empty() ? std::to_string(with.id) : with.name;
        if (Message_PutMessage({MessageId::ShareNotInDimension, name}, category, Answer::No) == Answer::Yes)
            return MessageId::None;
        return Outcome(MessageId::ShareNotInDimension, name);
    });
}

void applyShare(Reader& reader, Ref<Category> category, const CategoryText& text) {
    if (!text.shared.id && text.shared.name.empty()) return;
    shareLater(reader, category, text.shared);
}

void applyOrders(Reader& reader, Ref<Category> category, const CategoryText& text) {
    for (const OrderValue& order : text.orders)
        reader.bind(order.drillPath, Target::DrillPath, [category, value = order.value](Ref<Object> drillPath) {
            CategorySetOrderValue(category, as<Category>(drillPath), value);
            return MessageId::None;
        });
}

// What it is worked out from, and the definition that made it, may come later.
void applyCalculation(Reader& reader, Ref<Category> category, CategoryText& text) {
    if (!text.expression.given) return;
    text.expression.owner = ObjectType::Category;
    reader.bind(text.definition, Target::CalculationDefinition,
                [&reader, category, expression = text.expression, format = text.format](Ref<Object> found) {
                    reader.later([&reader, category, expression, format, found]() -> Outcome {
                        const TextContext before = reader.context;
                        reader.context.dimension = category->dimension;
                        const Ref<CalculationDefinition> definition = as<CalculationDefinition>(found);
                        const Ref<Calculation> calculation = makeCalculation(reader, expression);
                        checkCalculation(reader, calculation, ObjectType::Category, CategoryGetCode(category));
                        reader.context = before;
                        const Ref<CalculationDefinition> owner = CategoryContainer(category);
                        TRY(CategorySetExpVal(category, definition, calculation, false));
                        if (calculation) CategoryCalculatedSetFormat(category, format);
                        if (definition && definition != owner) CalcDefAddCategory(definition, category);
                        return MessageId::None;
                    });
                    return MessageId::None;
                });
}

// One that is given again keeps no members but these and those that relative time finds.
void applyMembers(Reader& reader, Ref<Category> special, const CategoryText& text, StatementForm form) {
    const bool onlyThese = form == StatementForm::Make && !relativeTimeOf(special);
    reader.bindAll(text.members, Target::Category,
                   [special, onlyThese](const std::vector<Ref<Object>>& members) -> Outcome {
                       std::vector<Ref<Category>> left;
                       for (Ref<CategoryLink> link : childrenOf.of(special->part))
                           if (onlyThese && CategoryPrimary(link->child) &&
                               std::ranges::find(members, link->child) == members.end())
                               left.push_back(link->child);
                       for (const Ref<Category> category : left) SpecialRemovePrimary(special, category);
                       for (const Ref<Object> member : members) {
                           const Ref<Category> category = as<Category>(member);
                           if (!category || category->dimension != special->dimension) return MessageId::SilentCancel;
                           if (findLink(special, category)) continue;
                           TRY(SpecialLinkPrimary(special, category));
                       }
                       return MessageId::None;
                   });
}

void applyDrillPath(Reader& reader, Ref<Category> path, const CategoryText& text) {
    // Nobody filters a path alone, but the root of its sub-dimension, or a special that it is a member of. That one
    // may have left what lies below the path since, which tells itself how it is.
    if (text.inclusion == Inclusion::Filtered)
        reader.later([path] {
            if (isA<Category>(path.number))
                edit(path).flags.inclusion = static_cast<std::uint32_t>(Inclusion::Filtered);
            return MessageId::None;
        });
    DrillSetWeekSpan(path, text.partialWeek);
    DrillSetWeekAdd(path, text.extraWeek);
    DrillSetWeekStart(path, static_cast<std::uint8_t>(text.weekBegins - 1));
    if (text.yearBegins != 0) DrillSetYearStartDay(path, text.yearBegins);
    if (text.primaryDrill) reader.check(DrillSetPrimary(path));
    // The user may show the value of a further path although something below it is hidden.
    if (text.valueShown)
        reader.later([path] {
            if (isA<Category>(path.number) && path->flags.hideValue && !DrillPrimary(path))
                edit(path).flags.hideValue = 0;
            return MessageId::None;
        });
}

// The same period of the one before: so many periods back, or in the last period of a higher level.
void renewPeriods(CategoryText& text) {
    if (!text.priorLevel.empty()) {
        const std::int16_t back = text.periodsBack.value_or(0);
        text.time.targetOffset = static_cast<std::int16_t>(-back);
        text.time.contextOffset = back == 0 ? -1 : 0;
        text.time.contextLevel = text.priorLevel;
    } else if (text.periodsBack) {
        text.time.targetOffset = static_cast<std::int16_t>(-*text.periodsBack);
    }
}

void applyCategory(Reader& reader, Ref<Category> category, CategoryText& text, StatementForm form) {
    text.share = ObjectUniqueId(CategoryShare(category));
    if (form != StatementForm::Update) text.share = 0;
    if (text.code.empty()) text.code = category->name.str();
    if (category->kind == CategoryKind::Special) {
        renewPeriods(text);
        SpecialSettings special = specialSettings(category);
        special.code = text.code;
        special.label = text.label;
        special.description = text.description;
        special.inclusion = text.inclusion;
        special.rollup = text.rollup;
        special.reverseSign = text.reverseSign;
        special.time = text.time;
        if (text.dateDrill.id || !text.dateDrill.name.empty())
            special.time.drillPath = reader.need<Category>(text.dateDrill, Target::DrillPath);
        reader.check(SpecialOk(category, special));
        CategorySetTag(category, text.shortName);
        CategorySetHideValue(category, text.hideValue);
        applyMembers(reader, category, text, form);
    } else {
        if (text.kind == CategoryKind::Drill && text.label.empty() && !text.labelGiven)
            text.label = category->label.str();
        reader.check(CategoryUpdate(category, text));
        if (!text.description.empty() || category->flags.hasSideData) setDescription(category, text.description);
    }
    applyMarks(category, text);
    applyShare(reader, category, text);
    if (category->kind == CategoryKind::Drill) applyDrillPath(reader, category, text);
    if (!text.orders.empty()) applyOrders(reader, category, text);
    applyCalculation(reader, category, text);
    if (const Ref<Category> parent = CategoryParent(category);
        parent && text.keyOrphanage && !category->flags.keyOrphanage) {
        ParentSetKeyOrphanage(parent, category);
        edit(category).flags.keyOrphanage = 1;
    }
    if (text.current && category->dimension->currentPeriod != category)
        reader.check(DimensionSetCurrentPeriod(category->dimension, category));
}

// ---- Roots and drill paths

Ref<Category> makeRoot(Reader& reader, Ref<Dimension> dimension, ObjectId id, std::string_view code) {
    const Ref<Category> root = reader.made(newCategory(CategoryKind::Root, dimension, {}, code, id));
    edit(root).flags.generation = 1;
    rootsOf.addLast(dimension, rootPart(root));
    edit(dimension).root = root;
    return root;
}

void readRootProperties(Reader& reader, StatementForm form, const Reference& head) {
    const Ref<Dimension> dimension = reader.context.dimension;
    if (!dimension) reader.refuse();
    Ref<Category> root = head.id != 0 ? reader.find<Category>(head, Target::Category) : Ref<Category>();
    if (!root) root = dimension->root;
    if (form == StatementForm::Update && !root) reader.refuse();
    CategoryText text;
    if (form == StatementForm::Update) text = load(root);
    if (!head.name.empty()) text.code = head.name;
    properties().read(reader, text);
    reader.complete();
    if (!root)
        root = makeRoot(reader, dimension, reader.newId(head), text.code.empty() ? dimension->name.view() : text.code);
    reader.context.root = root;
    reader.context.drillPath = {};
    applyCategory(reader, root, text, form);
}

// Categories Root 107 "Products" ..., or Categories Level 1 Code "Products" ...
void readCategories(Reader& reader) {
    Reference head;
    if (reader.take(Keyword::Root)) {
        head = reader.reference();
    } else {
        if (!reader.take(Keyword::Level)) reader.expect(Keyword::Depth);
        reader.number();
        reader.expect(Keyword::Code);
        head = reader.reference();
    }
    readRootProperties(reader, StatementForm::Plain, head);
}

template <StatementForm Form>
void readRoot(Reader& reader) {
    const Reference head = reader.reference();
    reader.readDimension();
    if (!reader.context.dimension) {
        const Ref<Category> root = reader.find<Category>(head, Target::Category);
        if (root) reader.context.dimension = root->dimension;
    }
    readRootProperties(reader, Form, head);
}

template <StatementForm Form>
void readDrillPath(Reader& reader) {
    const Subject subject = readSubject(reader, Form, Target::DrillPath);
    if (Form != StatementForm::Plain) reader.readDimension();
    if (reader.take(Keyword::Root)) {
        reader.context.root = reader.need<Category>(reader.reference(), Target::Category);
        if (CategoryType(reader.context.root) != CategoryKind::Root) reader.refuse();
        reader.context.dimension = reader.context.root->dimension;
    } else {
        reader.context.root = {};  // that of a sub-dimension is always given
    }
    Reference joiningTold;
    reader.context.drillPath = {};  // the level may lie on any other
    if (reader.take(Keyword::JoiningLevel)) joiningTold = reader.reference();
    const Ref<Level> joining = reader.find<Level>(joiningTold, Target::Level);
    if (joining && joining->dimension != reader.context.dimension) reader.refuse();
    CategoryText text;
    text.kind = CategoryKind::Drill;
    text.code = subject.head.name;
    // The first one is a way down, not a category to look at.
    if (RootDrillCount(rootInHand(reader)) == 0) text.inclusion = Inclusion::Suppress;
    properties().read(reader, text);
    reader.complete();
    Ref<Category> path = subject.as<Category>();
    if (!path) {
        // In a saved model paths may meet where no new one could join any more.
        const bool fits =
            joining && joining->fromSource && DrillCanCreate(rootInHand(reader), joining) == MessageId::None;
        const Ref<Level> checked = fits ? joining : Ref<Level>();
        path = reader.made(DrillCreate(reader.newId(subject.head), rootInHand(reader), checked, {}, true));
        if (joining != checked || !joining)
            reader.bind(joiningTold, Target::Level, [path](Ref<Object> found) {
                DrillSetJoiningLevel(path, as<Level>(found));
                return MessageId::None;
            });
    }
    reader.context.drillPath = path;
    reader.context.level = {};
    applyCategory(reader, path, text, Form);
}

// ---- Categories

// Where a new category goes.
struct Place {
    Ref<Category> parent;
    Ref<Level> level;
};

// In a plain model "Dimension" and "Drill" begin the next statement.
Place readPlace(Reader& reader, StatementForm form) {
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

Ref<Category> makeSpecial(Reader& reader, ObjectId id, Ref<Category> parent) {
    return SpecialCreateUnder(parent ? parent : rootInHand(reader), {}, id);
}

Ref<Category> makeRegular(Reader& reader, ObjectId id, Place place, const CategoryText& text, bool hasParents) {
    if (!place.parent) place.parent = drillPathInHand(reader);
    if (!place.level) place.level = levelBelow(place.parent);
    if (!place.level || place.parent->kind == CategoryKind::Special || place.parent->kind == CategoryKind::Root ||
        place.level->dimension != place.parent->dimension)
        reader.refuse();
    if (!isFrom(levelBelow(place.parent), place.level)) reader.refuse();
    if (place.parent->kind == CategoryKind::Leaf) reader.check(changeKind(place.parent, CategoryKind::Parent));
    const bool known = !text.sourceValueGiven && place.level->unique && !text.expression.given;
    const std::string_view value = known ? text.code : text.sourceValue;
    const Ref<Category> made = reader.made(makeCategory({place.parent, place.level}, value, text.code, id));
    // On the other drill paths of its level it lies at the top, unless the file tells its parents there.
    if (!hasParents && LevelDrillCount(place.level) > 1)
        for (Ref<DrillMembership> other : membershipsOf.of(place.level)) {
            const bool there = other->drillPath == drillPathBelow(place.parent) ||
                               (place.parent->level && LevelOnDrill(place.parent->level, other->drillPath));
            if (!there) reader.check(ParentLinkCategory(other->drillPath, made));
        }
    return made;
}

// The list names further parents; one that names the parent in hand, too, tells their order.
Outcome joinParents(Ref<Category> category, const std::vector<Ref<Object>>& parents) {
    std::vector<Ref<CategoryLink>> order;
    const auto isNamed = [&order](Ref<CategoryLink> link) { return std::ranges::find(order, link) != order.end(); };
    for (const Ref<Object> parent : parents) {
        if (!parent) continue;
        TRY(joinCategory(category, as<Category>(parent)));
        if (const Ref<CategoryLink> link = findLink(as<Category>(parent), category); !isNamed(link))
            order.push_back(link);
    }
    if (order.empty() || !isNamed(parentsOf.first(category))) return MessageId::None;
    for (Ref<CategoryLink> link : parentsOf.of(category))
        if (!isNamed(link)) order.push_back(link);
    parentsOf.arrange(category, order);
    return MessageId::None;
}

// One that is given again leaves the parents that aren't given, unless it has yet to move to where it was given.
void leaveOtherParents(Ref<Category> category, Ref<Category> parent, const std::vector<Ref<Object>>& further) {
    if (!findLink(parent, category)) return;
    std::vector<Ref<Category>> left;
    for (Ref<CategoryLink> link : parentsOf.of(category))
        if (link->parent != parent && CategoryPrimary(link->parent) &&
            std::ranges::find(further, link->parent) == further.end())
            left.push_back(link->parent);
    for (const Ref<Category> other : left) CategoryUnlinkParent(category, other);
}

void readRegular(Reader& reader, StatementForm form, const Reference& head, Place place) {
    Ref<Category> category =
        form == StatementForm::Add ? Ref<Category>() : reader.find<Category>(head, Target::Category);
    if (form == StatementForm::Update && !category) reader.refuse();
    CategoryText text;
    if (form == StatementForm::Update) text = load(category);
    if (!head.name.empty()) text.code = head.name;
    properties().read(reader, text);
    const bool hasParents = reader.take(Keyword::ParentList);
    const std::vector<Reference> parents = hasParents ? reader.references() : std::vector<Reference>();
    while (reader.take(Keyword::OrderBy)) readOrder(reader, text);
    reader.complete();
    if (!category) category = makeRegular(reader, reader.newId(head), place, text, hasParents);
    reader.context.category = category;
    if (hasParents)
        reader.bindAll(parents, Target::Category,
                       [category, form, parent = place.parent](const std::vector<Ref<Object>>& found) {
                           const Outcome error = joinParents(category, found);
                           if (error == MessageId::None && form == StatementForm::Make)
                               leaveOtherParents(category, parent, found);
                           return error;
                       });
    applyCategory(reader, category, text, form);
}

template <StatementForm Form>
void readCategory(Reader& reader) {
    const Reference head = reader.reference();
    const Place place = readPlace(reader, Form);
    readRegular(reader, Form, head, place);
}

void readSpecialStatement(Reader& reader, StatementForm form, const Reference& head, const Place& place) {
    Ref<Category> special =
        form == StatementForm::Add ? Ref<Category>() : reader.find<Category>(head, Target::Category);
    if (form == StatementForm::Update && !special) reader.refuse();
    CategoryText text;
    if (form == StatementForm::Update) text = load(special);
    text.kind = CategoryKind::Special;
    if (!head.name.empty()) text.code = head.name;
    properties().read(reader, text);
    reader.complete();
    if (!special) special = reader.made(makeSpecial(reader, reader.newId(head), place.parent));
    if (special->kind != CategoryKind::Special) reader.refuse();
    reader.context.category = special;
    applyCategory(reader, special, text, form);
}

template <StatementForm Form>
void readSpecial(Reader& reader) {
    const Reference head = reader.reference();
    const Place place = readPlace(reader, Form);
    readSpecialStatement(reader, Form, head, place);
}

// Level 2 Code "Bikes": below the last category of the depth above.
void readByDepth(Reader& reader) {
    const std::uint64_t depth = reader.number();
    Place place;
    if (reader.take(Keyword::Parent)) place.parent = reader.place<Category>(Target::Category);
    reader.expect(Keyword::Code);
    const Reference head = reader.reference();
    if (!place.parent) {
        Ref<Category> above = reader.context.category;
        const auto depthOf = [&reader](Ref<Category> category) {
            return std::uint64_t{LevelDepth(category->level, drillPathInHand(reader))};
        };
        if (!above || above->dimension != reader.context.dimension || !above->level) above = drillPathInHand(reader);
        while (above->level && depthOf(above) >= depth) above = CategoryParent(above);
        place.parent = above;
    }
    readRegular(reader, StatementForm::Plain, head, place);
}

// Special Categories Level 1 Code "Top" ... Level 2 Code "Below" ...
void readSpecialCategories(Reader& reader) {
    reader.expect(Keyword::Categories);
    std::vector<Ref<Category>> above{rootInHand(reader)};
    while (reader.take(Keyword::Level) || reader.take(Keyword::Depth)) {
        const auto depth = static_cast<std::size_t>(std::max<std::uint64_t>(reader.number(), 1));
        Place place;
        if (reader.take(Keyword::Parent)) place.parent = reader.place<Category>(Target::Category);
        reader.expect(Keyword::Code);
        const Reference head = reader.reference();
        above.resize(std::min(above.size(), depth));
        if (!place.parent) place.parent = above.back();
        CategoryText text;
        text.kind = CategoryKind::Special;
        text.code = head.name;
        properties().read(reader, text);
        const Ref<Category> special = reader.made(makeSpecial(reader, reader.newId(head), place.parent));
        applyCategory(reader, special, text, StatementForm::Plain);
        above.push_back(special);
    }
}

// Makes a category the root of a sub-dimension, whose drill paths come next.
void openSubDimension(Reader& reader, Ref<Category> category) {
    if (!category->level) reader.refuse();
    if (category->kind != CategoryKind::Root) {
        reader.check(changeKind(category, CategoryKind::Root));
        rootsOf.addLast(category->dimension, rootPart(category));
    }
    reader.context.root = category;
    reader.context.drillPath = {};
}
void readSubDimension(Reader& reader) {
    const Ref<Category> category = reader.need<Category>(reader.reference(), Target::Category);
    reader.complete();
    openSubDimension(reader, category);
}
template <StatementForm Form>
void readSubDimensionRoot(Reader& reader) {
    readCategory<Form>(reader);
    openSubDimension(reader, reader.context.category);
}

}  // namespace

std::span<const Statement> categoryStatements() {
    using enum StatementForm;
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

void writeCategoryProperties(Writer& writer, StatementForm form, Ref<Category> category) {
    static const CategoryText Fresh;
    properties().write(writer, form, load(category), Fresh);
}

Ref<Category> rootInHand(Reader& reader) {
    const Ref<Dimension> dimension = reader.context.dimension;
    if (reader.context.root && reader.context.root->dimension == dimension) return reader.context.root;
    if (!dimension) reader.refuse();
    return reader.context.root =
               dimension->root ? dimension->root : makeRoot(reader, dimension, 0, dimension->name.view());
}

Ref<Category> drillPathInHand(Reader& reader) {
    Ref<Category>& path = reader.context.drillPath;
    const Ref<Category> root = rootInHand(reader);
    if (path && path->dimension == root->dimension) return path;
    path = RootPrimaryDrill(root);
    if (!path) path = RootNextMapDrill(root, {});
    if (!path) {
        path = reader.made(DrillCreate(0, root));
        edit(path).flags.inclusion = static_cast<std::uint32_t>(Inclusion::Suppress);
    }
    return path;
}

}  // namespace engine
