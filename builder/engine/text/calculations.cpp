// Calculation definitions with their sets of categories; and single expressions.
#include "builder/engine/expr/calculationdefinition.h"

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/text/expressions.h"
#include "builder/engine/text/objects.h"

namespace engine {
namespace {

// Used by the table of statements and by writeDefinition, so that what is written under a form is
// read back under the same one.
constexpr FormKeywords Keywords{Keyword::DimCalcDef, Keyword::DimCalcDefMake, Keyword::DimCalcDefUpdate,
                                Keyword::DimCalcDefAdd};

// The head is filled in two ways: a statement gives an id or a name, while load puts in the set
// itself. The writer needs the object, so it works on loaded texts only.
struct SetText {
    Reference head{};
    std::vector<Reference> members{};
    std::string description{};
};
// The starting values count: they are what a new definition gets for everything that its statement
// leaves out, so it is a group unless told otherwise.
struct DefinitionText {
    std::string description;
    bool group = true;
    ExpressionText expression;
    std::vector<SetText> sets;
};

using Row = Rows<DefinitionText>;

const PropertyTable<DefinitionText>& properties() {
    static const PropertyTable<DefinitionText> table{
        ownDescription<DefinitionText>(),  // before the sets, which may have one behind their lists
        Row::flag(Keyword::GroupCalculateCategory, &DefinitionText::group),
        {Keyword::Set,
         [](Reader& reader, DefinitionText& definition) {
             SetText& set = definition.sets.emplace_back();
             set.head = reader.reference();
             // The list is required, even though the references in it are read by the next call,
             // which takes over at the opening word.
             if (reader.peekKeyword() != Keyword::StartList) reader.syntaxError();
             set.members = reader.references();
             // A description right behind the list belongs to the set. It is taken here, before
             // the table could read it as the description of the whole definition.
             if (reader.take(Keyword::Description)) set.description = reader.longText();
         },
         [](Writer& writer, Keyword word, const DefinitionText& definition) {
             for (const SetText& set : definition.sets) {
                 writer.word(word);
                 writer.head(ObjectUniqueId(set.head.object), CategorySetGetLabel(as<CategorySet>(set.head.object)));
                 writer.word(Keyword::StartList);
                 for (const Reference& member : set.members) writer.reference(member.object);
                 writer.word(Keyword::EndList);
                 if (set.description.empty()) continue;
                 writer.word(Keyword::Description);
                 writer.longText(set.description);
             }
         }},
        // Behind the sets that it names.
        calculation<DefinitionText>(),
    };
    return table;
}

// The way back from the model to a text, for writing. The expression is passed on as the known
// calculation, not as words.
DefinitionText load(Ref<CalculationDefinition> definition) {
    DefinitionText text;
    text.description = descriptionOf(definition);
    text.group = CalcDefGroup(definition);
    text.expression = {.known = CalcDefExpVal(definition), .owner = ObjectType::Dimension};
    for (Ref<CategorySet> set : setsOf.of(definition)) {
        SetText& one = text.sets.emplace_back();
        one.head = set;
        one.description = descriptionOf(set);
        for (Ref<Category> member; (member = CategorySetNextCategory(set, member));) one.members.push_back(member);
    }
    return text;
}

// Sets that the statement does not name stay as they are; a set that it names gets exactly the
// members listed.
void applySets(Reader& reader, Ref<CalculationDefinition> definition, const std::vector<SetText>& sets) {
    for (const SetText& text : sets) {
        Ref<CategorySet> set;
        // With an id only the id counts; otherwise the label is compared. A set that is not found
        // is made.
        for (Ref<CategorySet> known : setsOf.of(definition))
            if (text.head.id != 0 ? known->id == text.head.id : known->label.view() == text.head.name) set = known;
        if (!set) set = reader.made(CalcDefAddCategorySet(definition, text.head.name, reader.newId(text.head)));
        CategorySetSetLabel(set, text.head.name);
        setDescription(set, text.description);
        while (const Ref<Category> old = CategorySetNextCategory(set, {})) CategorySetRemoveCategory(set, old);
        // The old members are gone by now, so the new list replaces them and does not add to them.
        // A member that could not be resolved arrives as null and is left out, without failing the
        // statement.
        reader.bindAll(text.members, Target::Category, [set](const std::vector<Ref<Object>>& members) {
            for (const Ref<Object> member : members)
                if (member) CategorySetAddCategory(set, as<Category>(member));
            return MessageId::None;
        });
    }
}

template <StatementForm Form>
void readDefinition(Reader& reader) {
    const Reference head = reader.reference();
    // The plain form stands among the statements of a dimension and takes the dimension from the
    // context; the other forms may name one themselves.
    if (Form != StatementForm::Plain) reader.readDimension();
    Ref<CalculationDefinition> definition =
        Form == StatementForm::Add ? Ref<CalculationDefinition>()
                                   : reader.find<CalculationDefinition>(head, Target::CalculationDefinition);
    // Update needs a definition that exists. The other forms can do without one as long as there
    // is a dimension to make it in.
    if (Form == StatementForm::Update ? !definition : !definition && !reader.context.dimension) reader.refuse();
    DefinitionText text;
    // Update starts from the stored values, so that what it leaves out survives. The sets need no
    // such care, since applySets touches only those that are named.
    if (Form == StatementForm::Update) {
        text.group = CalcDefGroup(definition);
        text.description = descriptionOf(definition);
    }
    properties().read(reader, text);
    reader.complete();
    if (!definition) definition = reader.made(DimensionAddCalcDef(reader.newId(head), reader.context.dimension));
    // A definition that was found may belong to another dimension than the one in the context.
    // This is set before the context is saved below, so it still holds after the statement.
    reader.context.dimension = definition->dimension;
    // A statement that gives only an id leaves the name as it is.
    reader.check(CalcDefOk(definition, head.name.empty() ? CalcDefGetName(definition) : head.name, text.group));
    setDescription(definition, text.description);
    applySets(reader, definition, text.sets);
    // The sets are in place by now, as the expression may name them. Without an expression in the
    // statement, the stored one is kept.
    if (!text.expression.given) return;
    text.expression.owner = ObjectType::Dimension;
    const TextContext before = reader.context;
    reader.context.definition = definition->id;
    // Everything but the reader is copied, since this may run after the function has returned.
    const auto apply = [&reader, definition, expression = text.expression] {
        const Ref<Calculation> calculation = makeCalculation(reader, expression);
        checkCalculation(reader, calculation, ObjectType::Dimension, CalcDefGetName(definition));
        return CalcDefSetExpVal(definition, calculation);
    };
    // An expression whose names are all known is set at once; any other is put off, so that it may
    // name things that later statements make.
    if (isKnown(reader, text.expression))
        reader.check(apply());
    else
        reader.later(apply);
    reader.context = before;
}

// Token Measure 105 Calc "Revenue" - "Cost": changes nothing. Editors of old sent calculations so, to have them read.
void readToken(Reader& reader) {
    ExpressionText expression;
    const Keyword owner = reader.peekKeyword();
    reader.take();
    // Reads a keyword with the id behind it, such as "DataSource 12", into a reference.
    const auto place = [&reader](Keyword word) {
        reader.expect(word);
        Reference reference;
        reference.id = static_cast<ObjectId>(reader.number());
        return reference;
    };
    const auto id = static_cast<ObjectId>(reader.number());
    if (owner == Keyword::DimCalcDef) reader.context.definition = id;
    // The owner decides what the expression needs for its names: a column needs its query, a
    // category or a calculation definition its dimension, a measure nothing more. In the example
    // above, 105 is read and then plays no further part.
    switch (owner) {
        case Keyword::Measure:
            expression.owner = ObjectType::Measure;
            break;
        case Keyword::Column:
            expression.owner = ObjectType::Column;
            reader.context.query = reader.need<Query>(place(Keyword::DataSource), Target::Query);
            break;
        case Keyword::Category:
        case Keyword::DimCalcDef:
            expression.owner = owner == Keyword::Category ? ObjectType::Category : ObjectType::Dimension;
            reader.context.dimension = reader.need<Dimension>(place(Keyword::Dimension), Target::Dimension);
            break;
        default:
            reader.syntaxError();
    }
    reader.expect(Keyword::Calc);
    readExpression(reader, expression);
    reader.complete();
    // This is the whole effect of the statement: it is refused if the expression holds something
    // unknown, and otherwise passes without a trace in the model.
    if (!isKnown(reader, expression)) reader.refuse();
}

}  // namespace

std::span<const Statement> calculationStatements() {
    using enum StatementForm;
    // Only the plain form is tied to the section of dimensions, which is where its dimension comes
    // from.
    static constexpr Statement Statements[] = {
        {Keywords.plain, readDefinition<Plain>, Section::Dimensions},
        {Keywords.make, readDefinition<Make>},
        {Keywords.update, readDefinition<Update>},
        {Keywords.add, readDefinition<Add>},
        {Keyword::Token, readToken},
    };
    return Statements;
}

void writeDefinition(Writer& writer, StatementForm form, Ref<CalculationDefinition> definition) {
    static const DefinitionText Fresh;
    writer.word(Keywords.of(form));
    writer.head(definition->id, definition->name.view());
    // Mirrors readDefinition: the forms that read a dimension have it written, and the plain form
    // relies on its place.
    if (form != StatementForm::Plain) {
        writer.word(Keyword::Dimension);
        writer.reference(definition->dimension);
    }
    properties().write(writer, form, load(definition), Fresh);
    writer.endStatement();
}

}  // namespace engine
