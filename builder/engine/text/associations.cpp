// Statements about the source columns of dimensions, levels, measures and currency tables.
#include <algorithm>

#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/level.h"
#include "builder/engine/model/change.h"
#include "builder/engine/text/objects.h"

namespace engine {

namespace {

using Row = Rows<AssociationText>;

// The storage type and the direction, in either order behind either keyword.
Property<AssociationText> order(Keyword keyword) {
    // The keyword does not decide what is set; the word behind it does, with storage types tried
    // first. A word of neither kind is left unread and changes nothing. This property only reads:
    // writeAssociations puts out the order itself.
    return {keyword, [](Reader& reader, AssociationText& association) {
                const Keyword word = reader.peekKeyword();
                if (const auto storage = codeOf(MessageId::KeywordsColumnStorages, word))
                    association.storage = static_cast<std::uint8_t>(*storage);
                else if (const auto direction = codeOf(MessageId::KeywordsSortDirections, word))
                    association.direction = static_cast<std::uint8_t>(*direction);
                else
                    return;
                reader.take();
            }};
}

// Serves both directions: readAssociation reads with it and writeAssociations writes with it, so a
// property added here has to work for both.
const PropertyTable<AssociationText>& properties() {
    static const PropertyTable<AssociationText> table{
        Row::optionalReference(Keyword::AssociationContext, &AssociationText::context),
        Row::choice(Keyword::AssociationType, &AssociationText::kind, MessageId::KeywordsAssociationTypes),
        Row::choice(Keyword::AssociationRole, &AssociationText::role, MessageId::KeywordsAssociationRoles),
        Row::exactText(Keyword::AssociationReferenced, &AssociationText::column),
        order(Keyword::SortOrder),
        order(Keyword::SortAs),
    };
    return table;
}

// How the categories of a level are ordered on the drill path of an association.
Ref<DrillMembership> orderOf(Ref<Level> level, Ref<Object> drillPath) {
    // The level may be null: textOf passes whatever owner an association has, and a measure or a
    // dimension is no level. The result is then null, as it is for a level without a place on that
    // path.
    if (level)
        for (Ref<DrillMembership> place : membershipsOf.of(level))
            if (Ref<Object>(place->drillPath) == drillPath) return place;
    return {};
}

AssociationText textOf(Ref<Association> association) {
    // A level that left the drill path of its order keeps the order.
    AssociationText text{.head = association,
                         .kind = association->kind,
                         .role = association->role,
                         .column = association->reference.str(),
                         .context = AssociationCorrectOrderByContext(association, AssociationContext(association))};
    // The storage type and direction of an order are not kept in the association but in the place
    // of its level on the drill path. They are therefore looked up through the owner and the
    // context, and only for the role OrderBy.
    const Ref<DrillMembership> order = association->role == AssociationRole::OrderBy
                                           ? orderOf(as<Level>(AssociationOwner(association)), text.context.object)
                                           : Ref<DrillMembership>();
    if (order) {
        text.storage = order->storage;
        text.direction = static_cast<std::uint8_t>(order->direction);
    }
    return text;
}

}  // namespace

void readAssociation(Reader& reader, AssociationText& association) {
    properties().read(reader, association);
}

// Only collects what an owner's statement says about its associations; nothing in the model
// changes until applyAssociations gets the list.
void readAssociations(Reader& reader, AssociationTexts& into) {
    while (reader.take(Keyword::Associations)) {
        AssociationText& association = into.emplace_back();
        association.head = reader.reference();
        // The place of the statement tells whose it is.
        for (;;) {
            const Keyword word = reader.peekKeyword();
            if (word != Keyword::AssociationDimension && word != Keyword::AssociationDrill &&
                word != Keyword::AssociationLevel && word != Keyword::AssociationMeasure &&
                word != Keyword::AssociationCurrency)
                break;
            // Words that name an owner are taken together with their reference, and the result is
            // dropped. Left unread, they would stand in the way of the properties behind them. In
            // a statement of its own an association has them read by readOwner instead.
            reader.take();
            if (reader.atText() || reader.atNumber()) reader.reference();
        }
        readAssociation(reader, association);
        // The name doubles as the column when no column is given: an association "Date" alone
        // refers to the column "Date".
        if (association.column.empty()) association.column = association.head.name;
    }
}

void writeAssociations(Writer& writer, Ref<Object> owner) {
    static const AssociationText Unset{.kind = AssociationType::None, .role = AssociationRole::None};
    for (Ref<Association> association; (association = UniqueNextAssociationFiltered(owner->id, association));) {
        const AssociationText text = textOf(association);
        writer.word(Keyword::Associations);
        writer.head(association->id, association->label.view());
        properties().write(writer, StatementForm::Plain, text, Unset);
        // Storage 0 means that there is no order to write, and direction 0 that only the storage
        // type is written.
        if (text.storage == 0) continue;
        writer.word(Keyword::SortOrder);
        writer.item(MessageId::KeywordsColumnStorages, text.storage);
        if (text.direction == 0) continue;
        writer.word(Keyword::SortAs);
        writer.item(MessageId::KeywordsSortDirections, text.direction);
    }
}

namespace {

// The owner's association that a text means; null when there is none yet.
Ref<Association> findAssociation(Ref<Object> owner, const AssociationText& text, Ref<Object> context) {
    // An id in the text decides alone; without one, the column and the context must both agree. In
    // either case the walk offers only associations of the same role and kind. It leaves a null
    // reference when it runs out, which the caller takes as a sign to make a new one.
    Ref<Association> association;
    while ((association = UniqueNextAssociationFiltered(owner->id, association, text.role, text.kind)))
        if (text.head.id != 0
                ? association->id == text.head.id
                : association->reference.view() == text.column && association->context == ObjectUniqueId(context))
            break;
    return association;
}

// Ties an association to its drill path, and with it the order that a level has there.
Outcome setContext(Ref<Association> association, Ref<Object> drillPath, const AssociationText& text,
                   StatementForm form) {
    // Has to come first, because the path for the order is read back from the association below.
    AssociationSetContext(association, drillPath);
    const Ref<Level> level = as<Level>(AssociationOwner(association));
    if (!level || text.role != AssociationRole::OrderBy) return MessageId::None;
    const Ref<Category> path = as<Category>(AssociationContext(association));
    if (text.storage != 0) LevelSetStoreType(level, path, text.storage);
    // Direction 0 means that none was given. Make then resets the sort flag to 0, while the other
    // forms leave the flag of the level alone. A storage type of 0 is passed over in every form.
    const bool kept = text.direction == 0 && form != StatementForm::Make;
    return kept ? MessageId::None : LevelSetSortFlag(level, path, static_cast<SortDirection>(text.direction));
}

}  // namespace

// Brings the associations of an owner in line with a list: each entry is matched or made, then
// what the list does not cover is deleted. For every form but Update the list is the whole truth,
// so an empty one deletes all associations of the owner. An empty list in an Update changes
// nothing.
void applyAssociations(Reader& reader, Ref<Object> owner, const AssociationTexts& given, StatementForm form) {
    if (given.empty() && form == StatementForm::Update) return;
    // An order holds for one drill path: the one in hand, where none is given.
    Ref<Category> inHand = reader.context.drillPath;
    // A level that is not on the drill path in hand falls back to a path of its own, since an
    // order can only be kept where the level has a place.
    if (const Ref<Level> level = as<Level>(owner); level && !(inHand && LevelOnDrill(level, inHand)))
        inHand = LevelDrill(level);
    std::vector<Ref<Association>> kept;
    for (const AssociationText& text : given) {
        if (text.column.empty()) continue;
        const bool ordersInHand = text.role == AssociationRole::OrderBy && !text.context;
        // An order without any drill path has nowhere to be stored, so the entry is passed over.
        if (ordersInHand && !inHand) continue;
        const Reference context = ordersInHand ? Reference(inHand) : text.context;
        Ref<Association> association = findAssociation(owner, text, reader.find(context, Target::DrillPath));
        if (!association)
            association = reader.made(AssociationCreate(reader.newId(text.head), owner, text.kind, text.role));
        kept.push_back(association);
        AssociationSetObjectReferenceName(association, text.column);
        // The label is stored only where it differs from the column: "Date" on the column "Date"
        // leaves it empty, "Order date" on "Date" is kept.
        changeName(association, &Association::label, text.head.name == text.column ? "" : text.head.name);
        if (context)
            reader.bind(context, Target::DrillPath, [association, text, form](Ref<Object> drillPath) {
                return setContext(association, drillPath, text, form);
            });
    }
    // An update leaves the other roles as they are.
    const auto isGiven = [&](Ref<Association> association) {
        // An Update may delete only what competes with an entry: the same role, and the same
        // context if the entry has one. An order given for one drill path thus leaves the order
        // for another path in place.
        return form != StatementForm::Update || std::ranges::any_of(given, [&](const AssociationText& text) {
                   const ObjectId context = ObjectUniqueId(reader.find(text.context, Target::DrillPath));
                   return text.role == association->role && (!text.context || context == association->context);
               });
    };
    // Collected first and deleted afterwards, because the walk finds the next association from the
    // current one.
    std::vector<Ref<Association>> gone;
    for (Ref<Association> association; (association = UniqueNextAssociationFiltered(owner->id, association));)
        if (std::ranges::find(kept, association) == kept.end() && isGiven(association)) gone.push_back(association);
    for (const Ref<Association> association : gone) reader.check(AssociationDelete(association, false));
}

// Whose association it is: the one given, unless the statement names another.
Ref<Object> readOwner(Reader& reader, Ref<Object> owner) {
    // The words may come in any order, and the last one that names an owner wins. AssociationDrill
    // names no owner; it only sets the drill path in the context. The dimension goes into the
    // context too, for the lookups that follow, so the caller has to save and restore the context.
    for (;;) {
        if (reader.take(Keyword::AssociationDimension)) {
            reader.context.dimension = reader.need<Dimension>(reader.singleReference(), Target::Dimension);
            owner = reader.context.dimension;
        } else if (reader.take(Keyword::AssociationDrill)) {
            while (reader.atText() || reader.atNumber())
                reader.context.drillPath = reader.need<Category>(reader.singleReference(), Target::DrillPath);
        } else if (reader.take(Keyword::AssociationLevel)) {
            owner = reader.need<Level>(reader.reference(), Target::Level);
        } else if (reader.take(Keyword::AssociationMeasure)) {
            owner = reader.need<Measure>(reader.reference(), Target::Measure);
        } else if (reader.take(Keyword::AssociationCurrency)) {
            owner = reader.need<CurrencyTable>(reader.reference(), Target::CurrencyTable);
        } else {
            return owner;
        }
    }
}

// Changes one association in a statement of its own. It does so by building the full list for the
// owner, with this one at the end, and handing it to applyAssociations, so that both ways of
// writing associations follow the same rules.
template <StatementForm Form>
void readAssociationStatement(Reader& reader) {
    const Reference head = reader.reference();
    Ref<Association> association =
        Form == StatementForm::Add ? Ref<Association>() : reader.find<Association>(head, Target::Association);
    const TextContext before = reader.context;
    const Ref<Object> owner = readOwner(reader, AssociationOwner(association));
    AssociationText text;
    // An existing association lends its present values, so the statement need only name what
    // changes.
    if (association) text = textOf(association);
    readAssociation(reader, text);
    reader.complete();
    if (!owner || (Form == StatementForm::Update && !association)) reader.refuse();
    // An association is not moved to another owner. The old one is deleted and, with the reference
    // cleared, a new one is made under the new owner from the text already read.
    if (association && AssociationOwner(association) != owner) {
        reader.check(AssociationDelete(association, false));
        association = {};
    }
    // The others of the owner stay.
    AssociationTexts all;
    for (Ref<Association> other; (other = UniqueNextAssociationFiltered(owner->id, other));)
        if (other != association) {
            all.push_back(textOf(other));
            // The id makes findAssociation hit exactly this association, and the label as name
            // keeps changeName from altering it. Without these entries, Make and Add would delete
            // the others as not given.
            all.back().head.id = other->id;
            all.back().head.name = other->label.str();
        }
    // Replaces the head that textOf filled in, so the name in the statement counts, and it must be
    // in place before it can stand in for an empty column.
    text.head = head;
    if (text.column.empty()) text.column = head.name;
    all.push_back(std::move(text));
    applyAssociations(reader, owner, all, Form);
    reader.context = before;
}
// The template is defined in this file alone, so other files can use only the forms instantiated
// here.
template void readAssociationStatement<StatementForm::Make>(Reader&);
template void readAssociationStatement<StatementForm::Update>(Reader&);
template void readAssociationStatement<StatementForm::Add>(Reader&);

}  // namespace engine
