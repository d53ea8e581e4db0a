/*
 * Ties the properties of a category to the words that stand for them in the text of a model. One
 * table of rows says for each keyword how its value is read into a CategoryText, how it is written
 * back, and when it is left out. categoryTextOf fills the same structure from a category in the
 * model, both for writing it out and as the starting point of an update, so that properties not
 * told keep their values. Reading changes only the CategoryText; applyCategoryText carries it over
 * to the category afterwards. A new property therefore needs its row here, its line in
 * categoryTextOf and its step there.
 */
#include "builder/engine/text/categorytext.h"

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/expr/calculationdefinition.h"

namespace engine {
namespace {

using Row = Rows<CategoryText>;

// This and the next three tell which rows suit a category. They look only at the text, so kind and
// inLevel must be set in it before they are asked.
bool isSpecial(const CategoryText& category) {
    return category.kind == CategoryKind::Special;
}
bool isDrillPath(const CategoryText& category) {
    return category.kind == CategoryKind::Drill;
}
// Holds for categories that lie in a level, which leaves out drill paths and the root of the
// dimension.
bool isInLevel(const CategoryText& category) {
    return category.inLevel;
}
// The root of a sub-dimension is of the kind Root as well but lies in a level, so it counts as a
// category with properties of its own.
bool isNoRoot(const CategoryText& category) {
    return category.kind != CategoryKind::Root || category.inLevel;
}

// Two words share the one inclusion field, each standing for one of its values. A word that is
// switched off takes back only its own value: on a filtered category, Suppressed switched off
// changes nothing, while Filtered switched off brings back the default.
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
    // Changes the usual row for a choice so that a drill path is written with its inclusion even
    // if that is the default. Otherwise reading it back would leave the path with what its place
    // gives it, such as Suppress for the first one.
    Property<CategoryText> row =
        Row::choice(Keyword::Inclusion, &CategoryText::inclusion, MessageId::KeywordsInclusions);
    // The former test is copied out before the row gets the new one, which still calls it.
    const auto isDefault = row.isLeftOut;
    row.isLeftOut = [isDefault](const CategoryText& category, const CategoryText& fresh) {
        return !isDrillPath(category) && isDefault(category, fresh);
    };
    return row;
}

template <class Value>
Property<CategoryText> timeNumber(Keyword keyword, Value RelativeTimeSettings::*member) {
    // Builds the row for one number of the relative time settings, named by a pointer to the
    // member. The number is read with its sign, since offsets into the past are negative, and 0
    // counts as not told and isn't written.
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
    // The counterpart for levels, which are kept as text here and not as references; an empty one
    // isn't written.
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
                // The word is only looked at first. If it names no aggregate it stays unread for
                // the next row, and the setting keeps its value.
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
                // Leaves out None and also whatever is ordered before it.
                return category.time.aggregate <= TimeAggregate::None;
            },
            isSpecial};
}

// A text that is written when it was given, if only as an empty one.
Property<CategoryText> alsoEmpty(Property<CategoryText> row, std::string CategoryText::*text,
                                 bool CategoryText::*given) {
    // Wraps the reader of the row, so that telling the property is remembered even if its text is
    // empty. The old reader is captured before the new one replaces it.
    row.read = [read = row.read, given](Reader& reader, CategoryText& category) {
        read(reader, category);
        category.*given = true;
    };
    // An empty text is left out only if it wasn't given. The fresh text isn't looked at, since it
    // couldn't tell the two cases apart.
    row.isLeftOut = [text, given](const CategoryText& category, const CategoryText&) {
        return (category.*text).empty() && !(category.*given);
    };
    return row;
}

// Hand-written categories of unique levels have their code as source value, so one without any has to say so.
Property<CategoryText> sourceValue() {
    // The flag set here is what makeRegular asks before it takes the code as source value.
    return alsoEmpty(when(isInLevel, Row::exactText(Keyword::SourceValue, &CategoryText::sourceValue)),
                     &CategoryText::sourceValue, &CategoryText::sourceValueGiven);
}

Property<CategoryText> hideValue() {
    // The root of a dimension normally has nothing to say about this, so the word is written for
    // it only if its value is hidden.
    auto row = when(
        +[](const CategoryText& category) { return isNoRoot(category) || category.hideValue; },
        Row::flag(Keyword::HideValue, &CategoryText::hideValue));
    // valueShown tells a value that is expressly shown from one about which the text is silent.
    // Both leave hideValue off, but only the first lets applyDrillPath show the value again.
    row.read = [read = row.read](Reader& reader, CategoryText& category) {
        read(reader, category);
        category.valueShown = !category.hideValue;
    };
    return row;
}

// A drill path that isn't given any gets one, so one without has to say so.
Property<CategoryText> label() {
    // categoryTextOf sets labelGiven for each drill path, so an empty label is written for it and
    // comes back as an empty one.
    return alsoEmpty(Row::exactText(Keyword::Label, &CategoryText::label), &CategoryText::label,
                     &CategoryText::labelGiven);
}

}  // namespace

void readOrder(Reader& reader, CategoryText& category) {
    // Each call adds one value, so a category can have one for each of its drill paths. Without
    // the word Drill the reference stays empty.
    OrderValue order;
    if (reader.take(Keyword::Drill)) order.drillPath = reader.reference();
    reader.expect(Keyword::Value);
    order.value = reader.exactText();
    category.orders.push_back(std::move(order));
}

const PropertyTable<CategoryText>& categoryProperties() {
    // The table is built at the first call and shared from then on, so the rows must keep nothing
    // about a single category.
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
                 // Repeats the word for each member, just as the reader above takes one reference
                 // for each word.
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
                 // Writes the form that readOrder takes: the drill path first, then the value. One
                 // word is written for each link that has a value.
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
                 // This older form has only the value, so the reference to the drill path stays
                 // empty. Like the rows after it, it can be read but has nothing to write it with.
                 category.orders.push_back({{}, reader.text()});
             }},
            {Keyword::PeriodsBack,
             [](Reader& reader, CategoryText& category) {
                 // Kept apart from the offsets, because what it means depends on PriorLevel, which
                 // may come after it. renewPeriods puts the two together when all is read.
                 category.periodsBack = static_cast<std::int16_t>(reader.signedNumber());
             }},
            {Keyword::PriorLevel, [](Reader& reader, CategoryText& category) { category.priorLevel = reader.text(); }},
            {Keyword::Partition,
             [](Reader& reader, CategoryText&) {
                 // The value may be a number or a flag and is dropped either way. A 3 or a flag
                 // that is on leads to a warning; a 0 or a flag that is off passes silently.
                 if (reader.atNumber() ? reader.number() != 0 : reader.flag())
                     reader.warnLater(MessageId::ImportedPartitionsIgnored);
             }},
            {Keyword::Full,
             [](Reader& reader, CategoryText&) {
                 // Read only to get past it: the second word has to follow, and the flag isn't
                 // kept.
                 reader.expect(Keyword::Detail);
                 reader.flag();
             }},
        };
        // These words are accepted without any effect on the category.
        for (const Keyword keyword : {Keyword::Password, Keyword::Manual, Keyword::MdcFile})
            rows.add(Row::ignored(keyword));
        return rows;
    }();
    return table;
}

CategoryText categoryTextOf(Ref<Category> category) {
    // Fields that don't suit the category are left as a fresh text has them, so that the rows see
    // them as not told.
    CategoryText text;
    const bool side = category->flags.hasSideData;
    text.kind = category->kind;
    text.inLevel = bool(category->level);
    text.dated = LevelSpecialFunction(category->level) != DateFunction::None;
    text.code = category->name.str();
    text.label = category->label.str();
    // Marks the label of a drill path as given even if it is empty, which makes its row write it.
    text.labelGiven = isDrillPath(text);
    text.sourceValue = category->sourceValue.str();
    // The counterpart of the rule in makeRegular: in a unique level, a category without a
    // calculation and with an empty source value has to say so, or its code would be taken for the
    // value when it is read again.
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
    // Short name, partition, share and description are asked for only if the category is marked as
    // having such data; otherwise they stay empty.
    if (side) {
        text.shortName = UniqueGetTag(category->id);
        text.partition = UniquePartition(category->id);
        text.shared = CategoryShare(category);
        text.description = descriptionOf(category);
    }
    // The calculation itself goes into the text as it is, not as words, and the definition is the
    // container the category belongs to, if there is one.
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
        // The path counts the weekdays from 0 and the text from 1, so a 0 becomes a 1;
        // applyDrillPath takes the 1 off again.
        text.weekBegins = static_cast<std::uint8_t>(drill->weekStart + 1);
    }
    if (category->kind == CategoryKind::Special) {
        text.time = specialSettings(category).time;
        // The drill path is among the time settings, but the text tells it as a reference of its
        // own, so it is copied out for the row.
        text.dateDrill = text.time.drillPath;
        // Children for which CategoryPrimary doesn't hold aren't listed as members.
        for (Ref<CategoryLink> link : childrenOf.of(category->part))
            if (CategoryPrimary(link->child)) text.members.push_back(link->child);
    }
    // An order value belongs to the link with a parent, while the text names the drill path on
    // which that parent lies. Links without a value are passed over.
    for (Ref<CategoryLink> link : parentsOf.of(category))
        if (link->order && category->level && CategoryPrimary(link->parent))
            text.orders.push_back({drillPathBelow(link->parent), link->order.str()});
    return text;
}

}  // namespace engine
