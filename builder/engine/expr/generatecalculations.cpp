// Makes the calculated categories of calculation definitions.
//
// An operand of the definition names one category, the members of a set or all categories of a level. Functions over a
// list take all of them; a growth or change goes from each to the next; a share is made for each category that lies
// below one of the second operand. The expression of a calculated category is that of its definition, with its own
// categories in place of the sets and levels.
//
// What is there already stays: a second run changes nothing.
#include <algorithm>
#include <map>
#include <set>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/expr/calculationdefinition.h"
#include "builder/engine/session/family.h"
#include "builder/engine/session/progress.h"
#include "platform/result.h"

namespace engine {
namespace {

using Categories = std::vector<Ref<Category>>;

// A part of the expression that stands for categories: a reference, or "catset" or "level" with one in parentheses.
struct Operand {
    std::size_t first, last;  // tokens
    Categories categories;
    bool isMany = false;
    bool isLevel = false;
};

// Which categories take the operands' places in one calculated category.
using Choice = std::vector<Categories>;

// An expression that is no record yet.
struct Draft {
    std::vector<PlainToken> tokens;
    std::vector<Ref<Object>> objects;  // that the tokens name
    std::string text;
};

class Generator {
  public:
    Generator(Ref<CalculationDefinition> definition, bool tell) : definition_(definition), tell_(tell) {
        tokens_ = plainTokens(definition->calculation->expression, {}, &owners_);
        for (Ref<CategoryReference> reference : referencesOf.of(definition))
            before_.insert(ItmObjObjectId(reference->category));
    }

    Outcome run() {
        TRY(readOperands());
        const auto many = std::ranges::count_if(operands_, &Operand::isMany);
        const bool isShare = function_ == TokenCode::Share;
        if (isShare ? operands_.size() != 2 : operands_.empty() || many > 1) return invalid();
        const std::vector<Choice> choices = isShare ? shares() : many == 0 ? std::vector<Choice>{single()} : lists();
        for (const Choice& choice : choices) {
            TRY(count());
            TRY(add(choice));
        }
        if (choices.empty() && isShare && tell_)
            Message_PutMessage(
                many == 2 ? MessageId::CalculationSetsUnrelated : MessageId::CalculationCategoryUnrelated, definition_);
        // Those that are wanted no more.
        for (const ObjectId id : before_)
            if (const Ref<Category> old = as<Category>(UniqueObject(id)))
                TRY(CalcDefPurgeCalculations(definition_, old));
        return MessageId::None;
    }

  private:
    Outcome invalid() const { return fail(MessageId::CalculationDefinitionInvalid, definition_->name.str()); }

    Outcome count() {
        constexpr std::uint32_t CategoriesBetweenChecks = 256;
        if (++count_ % CategoriesBetweenChecks != 0) return MessageId::None;
        const Outcome error = PGrssCategorySet(count_);
        return error == MessageId::None && CheckAbortRequest() ? fail(MessageId::Cancelled) : error;
    }

    // ---- The definition's expression

    static Categories categoriesIn(Ref<Object> object) {
        Categories categories;
        if (const Ref<CategorySet> set = as<CategorySet>(object)) {
            for (Ref<Category> member; (member = CategorySetNextCategory(set, member));) categories.push_back(member);
        } else if (const Ref<Level> level = as<Level>(object)) {
            for (Ref<Category> member : categoriesOf.of(level))
                if (!member->flags.calculated) categories.push_back(member);
        } else if (const Ref<Category> category = as<Category>(object)) {
            categories.push_back(category);
        }
        return categories;
    }

    Outcome readOperands() {
        for (std::size_t at = 0; at < tokens_.size(); ++at) {
            const TokenCode code = tokens_[at].code;
            if (calc::word(code).role == calc::Role::Summary && function_ == TokenCode::None) function_ = code;
            if (code != TokenCode::Item) continue;
            const Ref<Object> object = TokenObject(owners_[at]);
            Operand operand{at, at, categoriesIn(object)};
            operand.isLevel = bool(as<Level>(object));
            operand.isMany = operand.isLevel || as<CategorySet>(object);
            const TokenCode word = at < 2 ? TokenCode::None : tokens_[at - 2].code;
            if (word == TokenCode::Catset || word == TokenCode::Level) {
                operand.first = at - 2;
                operand.last = at + 1;
            }
            const bool isWrong = std::ranges::any_of(operand.categories, [this](Ref<Category> category) {
                return category->flags.calculated || category->dimension != definition_->dimension;
            });
            if (isWrong || (!operand.isMany && operand.categories.empty()))
                return fail(MessageId::CategoryNotInDimension);
            operands_.push_back(std::move(operand));
        }
        return MessageId::None;
    }

    // ---- What to make

    Choice single() const {
        Choice choice;
        for (const Operand& operand : operands_) choice.push_back(operand.categories);
        return choice;
    }

    // All categories for a list, each with the next for a growth; of a level, those of each parent by themselves.
    std::vector<Choice> lists() const {
        const auto many = std::ranges::find_if(operands_, &Operand::isMany);
        std::vector<Categories> groups;
        std::map<Ref<Category>, std::size_t> groupOfParent;
        for (Ref<Category> category : many->categories) {
            const auto [group, isNew] =
                groupOfParent.emplace(many->isLevel ? CategoryParent(category) : Ref<Category>(), groups.size());
            if (isNew) groups.emplace_back();
            groups[group->second].push_back(category);
        }
        std::vector<Choice> choices;
        const auto add = [&](Categories categories) {
            choices.push_back(single());
            choices.back()[static_cast<std::size_t>(many - operands_.begin())] = std::move(categories);
        };
        for (Categories& group : groups) {
            if (calc::word(function_).forms[0].run)
                add(std::move(group));
            else
                for (std::size_t i = 1; i < group.size(); ++i) add({group[i - 1], group[i]});
        }
        return choices;
    }

    // Each part with all wholes above it. Levels can have a million categories, so only what is above is looked at.
    std::vector<Choice> shares() const {
        const Categories& wholes = operands_[1].categories;
        std::map<Ref<Category>, std::size_t> places;
        for (std::size_t i = 0; i < wholes.size(); ++i) places.emplace(wholes[i], i);
        std::vector<Choice> choices;
        for (Ref<Category> part : operands_[0].categories) {
            std::set<std::size_t> above;
            const auto climb = [&](const auto& self, Ref<Category> category) -> void {
                for (Ref<CategoryLink> link : parentsOf.of(category)) {
                    if (const auto whole = places.find(link->parent); whole != places.end())
                        above.insert(whole->second);
                    self(self, link->parent);
                }
            };
            climb(climb, part);
            for (const std::size_t place : above) choices.push_back({{part}, {wholes[place]}});
        }
        return choices;
    }

    // ---- One calculated category

    // It stands beside what it is made from; a share stands beside the whole.
    Ref<Category> parentFor(const Choice& choice) const {
        Ref<Category> parent;
        for (std::size_t i = function_ == TokenCode::Share ? choice.size() - 1 : 0; i < choice.size(); ++i)
            for (Ref<Category> category : choice[i]) {
                const Ref<Category> above = CategoryParent(category);
                if (parent && above != parent) return {};
                parent = above;
            }
        return parent;
    }

    Draft draftFor(const Choice& choice) const {
        Draft draft;
        const auto add = [&draft](PlainToken token, Ref<Object> object = {}) {
            draft.tokens.push_back(std::move(token));
            draft.objects.push_back(object);
        };
        std::size_t operand = 0;
        for (std::size_t at = 0; at < tokens_.size(); ++at) {
            if (operand == operands_.size() || at != operands_[operand].first) {
                add(tokens_[at]);
                continue;
            }
            for (Ref<Category> category : choice[operand]) {
                if (category != choice[operand].front()) add({TokenCode::Comma});
                add({TokenCode::Item, ValueKind::Category, CategoryGetLabelOrCode(category)}, category);
            }
            at = operands_[operand++].last;
        }
        draft.text = walk(draft.tokens, {.context = ObjectType::Category, .print = true}).text;
        while (draft.text.ends_with(' ')) draft.text.pop_back();
        return draft;
    }

    static Ref<Calculation> record(const Draft& draft) {
        const Ref<Calculation> calculation = CalcCreate(draft.text);
        for (std::size_t i = 0; i < draft.tokens.size(); ++i) {
            const PlainToken& token = draft.tokens[i];
            const bool isLiteral = token.code == TokenCode::Constant;
            CalculationAppend(calculation, ExpTokCreate(token.code, token.kind, itemOf(draft.objects[i]),
                                                        isLiteral ? std::string_view(token.text) : ""));
        }
        CalculationCheck(calculation, ObjectType::Category);
        return calculation;
    }

    Outcome add(const Choice& choice) {
        const Ref<Category> parent = parentFor(choice);
        if (!parent) return invalid();
        const Draft draft = draftFor(choice);
        Ref<Category>& category = calculatedBelow(parent)[draft.text];
        if (!category) {
            const Ref<Calculation> calculation = record(draft);
            category = makeCategory({parent, choice.back().back()->level}, {}, NormalizeName(draft.text));
            if (!category) return session().error;
            TRY(CategorySetExpVal(category, definition_, calculation));
            CategorySetLabel(category, draft.text);
            CalcDefAddCategory(definition_, category);
        } else if (CategoryContainer(category) != definition_) {
            edit(sideRecordOf<CalculationBlock>(category->id)).owner = definition_;
            CalcDefAddCategory(definition_, category);
        }
        before_.erase(category->id);
        return MessageId::None;
    }

    // The calculated categories below a parent by the texts of their expressions.
    std::map<std::string, Ref<Category>>& calculatedBelow(Ref<Category> parent) {
        const auto [known, isNew] = known_.try_emplace(parent);
        if (isNew)
            for (Ref<CategoryLink> link : childrenOf.of(parent->part))
                if (const Ref<Calculation> calculation = CategoryExpVal(link->child))
                    known->second.emplace(calculation->source.str(), link->child);
        return known->second;
    }

    Ref<CalculationDefinition> definition_;
    bool tell_;  // when nothing could be made
    std::vector<PlainToken> tokens_;
    std::vector<Ref<ExpressionToken>> owners_;
    TokenCode function_ = TokenCode::None;  // over sets, levels or categories
    std::vector<Operand> operands_;
    std::set<ObjectId> before_;  // made by an earlier run, and not by this one yet
    std::map<Ref<Category>, std::map<std::string, Ref<Category>>> known_;
    std::uint32_t count_ = 0;
};

Outcome generate(Ref<CalculationDefinition> definition, bool tell) {
    if (!definition || !definition->calculation || !definition->calculation->expression) return MessageId::None;
    return allOrNothing([=] { return Generator(definition, tell).run(); });
}

// Sets and levels may have changed. A definition that names something that is gone keeps what it made, and doesn't stop
// the user's action.
const FamilyRow generation{{.finishUserAction = [] {
    for (Ref<Dimension> dimension; (dimension = DimensionNextDimension(dimension));)
        for (Ref<CalculationDefinition> definition : definitionsOf.of(dimension))
            if (generate(definition, false) == MessageId::Cancelled) return MessageId::Cancelled;
    return MessageId::None;
}}};

}  // namespace

Outcome DimensionGenerateCalculations(Ref<Dimension>, Ref<CalculationDefinition> definition) {
    return generate(definition, true);
}

Outcome generateQuietly(Ref<CalculationDefinition> definition) {
    return generate(definition, false);
}

Outcome DimensionApplyCalcDef(Ref<Dimension> dimension, Ref<CalculationDefinition> definition) {
    if (!DimensionHasCategories(dimension)) return MessageId::None;
    for (Ref<CalculationDefinition> each : definitionsOf.of(dimension))
        if (!definition || each == definition) TRY(generate(each, true));
    ChangeScope::repaint(VisualKind::CategorySheet, Paint::NameChanged);
    return MessageId::None;
}

}  // namespace engine
