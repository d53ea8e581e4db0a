/*
 * Writes the metadata of a cube into its file, driven by write(): classes first, then each
 * dimension with its levels and categories, then measures, allocations and currencies. For a
 * dimension, collect() walks the model's tree into members_, which is then thinned out and checked
 * before its categories are written and, last of all, linked. members_, places_ and hidden_ start
 * afresh with each dimension, while allocated_, periods_ and the exclusions of the classes grow
 * across them for later steps. addsNew_ decides how far this goes: without it, categories and
 * measures that the file already has get their texts refreshed, and their structure stays. A step
 * that fails returns false, which ends the whole run.
 */
#include "builder/engine/build/metadatawriter.h"

#include <algorithm>

#include "builder/engine/build/categorymarking.h"
#include "builder/engine/build/childlimit.h"
#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/expr/calculation.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/association.h"
#include "builder/engine/model/userclass.h"
#include "builder/engine/session/message.h"
#include "dataserver/util/configuration.h"

namespace engine {
namespace {

using qmds::ObjectKind;
using qmds::TextKind;

// Readers are known by their classes in the security directory. Classes that the directory doesn't have keep the
// model's own ids, for the builder alone.
QmdsId idOf(Ref<UserClass> user) {
    return user->directoryClass != 0 ? user->directoryClass : user->id;
}

// A transient category of a relative time can come back under another id.
bool replaceOld(TargetCube& file, Ref<Category> category) {
    // The old one is looked up by its code. If the file has that code under id 70 and the category
    // is now 85, 70 is removed before 85 is put, so the code doesn't stand for two categories.
    if (file.isNew() || !SpecialIsTransient(category)) return true;
    QmdsCategory old{};
    return !file.findCategory(category->dimension->id, CategoryGetCode(category), old) || old.id == category->id ||
           file.removeCategory(old.id);
}

// Whether hidden categories below one, whose rows lie at it, are closed to a class.
bool holdsClosed(const CubePlan::DimensionPlan& plan, Ref<Category> category, const ClassView& view) {
    // Follows only children without a place of their own in the cube, since their rows can't be
    // told from those of the category. The search stops at a child that is written itself, which
    // has its own access.
    if (!category->part) return false;
    for (Ref<CategoryLink> link : childrenOf.of(category->part)) {
        const Ref<Category> child = link->child;
        if (child->kind == CategoryKind::Special) continue;
        const bool isHere = child->kind == CategoryKind::Drill || plan.placeOf(child) == CubePlace::WithParent;
        if (isHere && (view.leavesOut(child) || holdsClosed(plan, child, view))) return true;
    }
    return false;
}

// Whether a calculated category of the cube needs it.
bool isOperand(const CubePlan::DimensionPlan& plan, Ref<Category> category) {
    // A calculation that isn't written to the cube doesn't keep its operands there.
    const Ref<Category> calculated = category->flags.hasSideData ? CategoryRefCalcCat(category) : Ref<Category>();
    return calculated && plan.placeOf(calculated) == CubePlace::Written;
}

// Takes the first association in that role. A level without one gives an empty text.
std::string columnOf(Ref<Level> level, AssociationRole role) {
    const Ref<Association> column = LevelNextAssociation(level, {}, AssociationType::None, role);
    return column ? AssociationGetEffectiveLabel(column) : std::string();
}

}  // namespace

// A new file has no structure to keep, so it gets everything even if the structure wasn't asked
// for.
MetadataWriter::MetadataWriter(TargetCube& file, CubePlan& plan, const MetadataParts& parts)
    : file_(file), plan_(plan), parts_(parts), addsNew_(parts.structure || file.isNew()) {
    // Empty children are allowed unless the setting is 0. If they aren't, writeCategory flags the
    // categories that have children.
    allowsEmpty_ = qmds::iniFile().number("Quellmark DataServer", "AllowEmptyChildren", 1) != 0;
}

bool MetadataWriter::text(ObjectKind kind, QmdsId id, TextKind text, const std::string& value) {
    // With texts switched off, a text that an existing file already has is kept, but one that is
    // missing is still written. In a new file every text is written.
    return (!parts_.texts && !file_.isNew() && file_.textOf(id, text)) || file_.putText(kind, id, text, value);
}

// Measures and categories are named by the same codes that are stored as their Code texts, which
// is how a reference in the cube finds its target. Other objects go by their names.
std::string MetadataWriter::calculationText(Ref<Calculation> calculation, ObjectType context) const {
    return CalculationGetExpressionText(calculation, context,
                                        {.mode = PrintMode::Cube, .cubeName = [](Ref<Object> object) {
                                             if (const Ref<Measure> measure = as<Measure>(object))
                                                 return measureCode(measure);
                                             const Ref<Category> category = as<Category>(object);
                                             return category ? CategoryGetCode(category) : ObjectGetNameEx(object);
                                         }});
}

bool MetadataWriter::write() {
    if (!writeReports(ObjectKind::Application, plan_.cube(), CubeItself) ||
        !text(ObjectKind::Application, CubeItself, TextKind::Description, UniqueDescription(plan_.cube()->id)) ||
        !writeClasses())
        return false;
    for (const CubePlan::DimensionPlan& dimension : plan_.dimensions())
        if (!writeDimension(dimension)) return false;
    // Allocations depend on the categories that writeDimension has gathered and on the measures,
    // so they can't move up.
    if (!writeMeasureDimension() || !writeAllocations() || !writeCurrencies()) return false;
    // Each dimension adds to the exclusions of a class, so the filters are set once all dimensions
    // are through.
    for (Class& one : classes_)
        if (!file_.setFilters(one.id, one.excluded)) return false;
    if (file_.isNew()) return true;
    // Each move puts a dimension last, so moving them in the order of the plan, and the measures
    // after them, leaves the file in just that order.
    for (const CubePlan::DimensionPlan& dimension : plan_.dimensions())
        if (!file_.moveDimensionToEnd(dimension.categories->dimension()->id)) return false;
    return file_.moveDimensionToEnd(MeasureDimension);
}

// ---- User classes

bool MetadataWriter::writeClasses() {
    // classes_ then stays empty, which turns the later loops over it into nothing and leaves the
    // access in the file as it is.
    if (!addsNew_) return true;
    for (const Ref<UserClass> user : userClassesOf(plan_.cube())) classes_.push_back({user, idOf(user), {}, {}, {}});
    // Classes that the cube no longer has are taken out of an existing file before the current
    // ones are put.
    for (const QmdsId old : file_.classes())
        if (std::ranges::none_of(classes_, [old](const Class& one) { return one.id == old; }) &&
            !file_.removeClass(old))
            return false;
    return std::ranges::all_of(classes_, [this](const Class& one) { return file_.putClass(one.id); });
}

bool MetadataWriter::writeCategoryAccess(const Member& member) {
    const Ref<Category> category = member.category;
    // The cube may leave out some of what is above it in the model.
    const auto isAbove = [&member](Ref<Category> at) {
        return std::ranges::find(member.parents, at->id, &TargetCube::Link::id) != member.parents.end();
    };
    // Ends at the nearest ancestor that the member is linked to in the cube, or at null, as for
    // the root.
    Ref<Category> parent = CategoryParent(category);
    while (parent && !isAbove(parent)) parent = CategoryParent(parent);
    for (Class& one : classes_) {
        // The view is the one that writeDimension has set for the current dimension, so this can't
        // run for categories of another.
        if (one.view->index == 0) continue;
        const ViewStatus status = CategoryViewStatus(category, one.view->index);
        // A mixed category is closed even if its own status is to be shown, because its rows can't
        // be parted from closed ones.
        const bool isMixed = one.mixed.contains(category.number);
        const bool visible =
            (status == ViewStatus::Shown || status == ViewStatus::Apex || status == ViewStatus::Summarized) && !isMixed;
        // A class that was never denied anything needs no grant.
        if ((!visible || !file_.isNew()) && !file_.setAccess(one.id, ObjectKind::Category, category->id, visible))
            return false;
        // Its rows go with those of the category above when that is left out, too.
        const auto leavesOut = [&one](Ref<Category> at) {
            return one.view->leavesOut(at) || one.mixed.contains(at.number);
        };
        // Only the topmost category left out is listed. If Europe and France below it are both
        // left out, the filter names Europe alone; if only France is, it names France.
        if (leavesOut(category) && !(parent && leavesOut(parent))) one.excluded.push_back(category->id);
    }
    return true;
}

// ---- Dimensions

bool MetadataWriter::writeDimension(const CubePlan::DimensionPlan& plan) {
    const Ref<Dimension> dimension = plan.categories->dimension();
    const std::string name = DimensionGetName(dimension);
    const QmdsId id = dimension->id;
    // The code of the default category is stored as the dimension's Calculation text, which is
    // empty when there is none.
    const Ref<Category> standard = DimensionDefaultCategory(dimension);
    if (!file_.put(QmdsDimension{id, DimensionTime(dimension) ? qmds::FlagTimeDimension : 0u, plan.root->id, 0}) ||
        !text(ObjectKind::Dimension, id, TextKind::Code, name) ||
        !text(ObjectKind::Dimension, id, TextKind::Label, name) ||
        !text(ObjectKind::Dimension, id, TextKind::Calculation, standard ? CategoryGetCode(standard) : "") ||
        !text(ObjectKind::Dimension, id, TextKind::Description, UniqueDescription(id)))
        return false;
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));)
        if (!writeLevel(level)) return false;
    for (Class& one : classes_) {
        const Ref<View> view = SubsetView(one.user->scope, dimension);
        // Replaces the view of the previous dimension. It has to be there before findMixed and
        // writeCategoryAccess, which both read it.
        one.view.emplace(one.user, dimension);
        const bool visible = !view || ViewType(view) != ViewKind::OmitDimension;
        if ((!visible || !file_.isNew()) && !file_.setAccess(one.id, ObjectKind::Dimension, id, visible)) return false;
    }
    members_.clear();
    places_.clear();
    hidden_.clear();
    // The root is added without a parent. Later steps know it by its empty list of parents.
    add(plan.root, {}, false);
    if (!plan.rootOnly) collect(plan, plan.root, plan.root, false);
    // Comes before the check on children, so that only what is really going to be written counts
    // towards the limit.
    leaveOutUncomputable();
    if (plan.foldsClosed) findMixed(plan);
    // places_ keeps its old indexes here, which no later step uses: writeCategory only asks
    // whether a category is in it.
    if (!addsNew_)
        std::erase_if(members_, [this](const Member& member) { return !file_.hasCategory(member.category->id); });
    // The message is kept in error_, because the return value tells no more than that writing
    // stopped.
    if (error_ = checkChildren(); error_ != MessageId::None) return false;
    for (const Member& member : members_)
        if (!writeCategory(member)) return false;
    if (DimensionTime(dimension)) findPeriods();
    return writeLinks();
}

// The code joins the qualified name and the distance, as in "Month 3", while the label is the name
// alone. The drill-through column is added only if the cube allows drilling through.
bool MetadataWriter::writeLevel(Ref<Level> level) {
    const QmdsId id = level->id;
    const std::string code = LevelGetQualifiedName(level) + " " + std::to_string(LevelDistance(level));
    return file_.put(QmdsLevel{id, level->dimension->id, LevelUnique(level) ? qmds::FlagUnique : 0u}) &&
           text(ObjectKind::Level, id, TextKind::Code, code) &&
           text(ObjectKind::Level, id, TextKind::Label, LevelGetEffectiveName(level)) &&
           text(ObjectKind::Level, id, TextKind::Tag, columnOf(level, AssociationRole::Source)) &&
           text(ObjectKind::Level, id, TextKind::Format, LevelGetCatLabFormat(level)) &&
           text(ObjectKind::Level, id, TextKind::Description, UniqueDescription(id)) &&
           (!CubyDrillThrough(plan_.cube()) ||
            text(ObjectKind::Level, id, TextKind::Query, columnOf(level, AssociationRole::DrillThrough)));
}

// ---- Categories

// Puts a category on the list, or notes a further parent of one that is there. True when it is new.
bool MetadataWriter::add(Ref<Category> category, Ref<Category> parent, bool alternate) {
    // places_ holds the index of each category in members_, so the two must change together. The
    // size is taken before the push and is thus the index of the new entry.
    const auto [place, added] = places_.try_emplace(category.number, members_.size());
    if (added) members_.push_back({category, {}});
    std::vector<TargetCube::Link>& parents = members_[place->second].parents;
    if (!parent) return added;
    const TargetCube::Link link{parent->id, alternate};
    // The same parent counts as a second link if one is alternate and the other isn't.
    if (std::ranges::find(parents, link) == parents.end()) parents.push_back(link);
    return added;
}

// Lists what of the categories below `above` goes into the cube: those in use, and what holds them. `parent` is the
// nearest one above that does.
void MetadataWriter::collect(const CubePlan::DimensionPlan& plan, Ref<Category> above, Ref<Category> parent,
                             bool alternate) {
    if (!above->part) return;
    for (Ref<CategoryLink> link : childrenOf.of(above->part)) {
        const Ref<Category> category = link->child;
        // The primary drill category is not written. Its children hang on the parent directly, as
        // part of the normal way down.
        if (category->kind == CategoryKind::Drill && DrillPrimary(category)) {
            collect(plan, category, parent, false);
            continue;
        }
        const CubePlace place = plan.placeOf(category);
        if (place == CubePlace::Out) continue;
        if (place == CubePlace::WithParent || place == CubePlace::Unseen) {
            // What is below a folded category is linked to the nearest parent that is written:
            // with the quarters folded, months hang on their year. An unseen category with rows is
            // listed too, to be hidden later, but nothing is linked below it.
            const bool hasRows = isInUse(category) || plan_.isGroup() || file_.hasCategory(category->id);
            if (place == CubePlace::Unseen && hasRows) {
                add(category, parent, alternate);
                members_[places_.at(category.number)].unseen = true;
            }
            collect(plan, category, parent, alternate);
            continue;
        }
        // Further ways down from the root add nothing to its total.
        const bool beside = above->kind == CategoryKind::Root &&
                            (category->kind == CategoryKind::Drill || category->kind == CategoryKind::Special);
        // A category is added before it is known whether anything below needs it. If the list had
        // 7 entries, it has 8 with this one, and more after the descent means that something new
        // below was kept. Children of a special category may be listed already and add nothing, so
        // its own count of children decides as well.
        const std::size_t before = members_.size();
        // A category reached a second time just gets a further parent, as what is below it has
        // been dealt with.
        if (!add(category, parent, alternate || beside)) continue;
        collect(plan, category, category, category->kind == CategoryKind::Special && !SpecialRollup(category));
        const bool holds = members_.size() > before + 1 ||
                           (category->kind == CategoryKind::Special && CategoryKidCount(category) != 0);
        // What has rows from earlier builds stays, in its place among the others; a group's members may have such rows.
        if (holds || isInUse(category) || isOperand(plan, category) || plan_.isGroup() ||
            file_.hasCategory(category->id))
            continue;
        // Nothing was listed after this category, so it is still the last entry and can be popped
        // without shifting the indexes of others.
        members_.pop_back();
        places_.erase(category.number);
    }
}

// A calculation can't do without what the cube's view leaves out.
void MetadataWriter::leaveOutUncomputable() {
    // The first operand that isn't listed is enough: it ends the search, and a message names it
    // together with the calculation that is dropped for it.
    const auto lacksOperand = [this](const Member& member) {
        Ref<Category> missing;
        if (member.category->flags.calculated)
            anyOperand(CategoryExpVal(member.category), [&](Ref<Object> operand) {
                const Ref<Category> category = as<Category>(operand);
                if (category && !places_.contains(category.number)) missing = category;
                return bool(missing);
            });
        if (missing)
            Message_PutMessage({MessageId::SuppressedCategoryInCalculation, CategoryGetLabelOrCode(missing),
                                CategoryGetLabelOrCode(member.category)},
                               missing);
        return bool(missing);
    };
    // Dropping one calculation can rob another of its operand. If A needs B and B needs a missing
    // C, the first pass drops B, the second A, and the third finds nothing and ends. Erasing
    // shifts the entries, so places_ is rebuilt before the next pass.
    while (std::erase_if(members_, lacksOperand) != 0) {
        places_.clear();
        for (std::size_t i = 0; i < members_.size(); ++i) places_.emplace(members_[i].category.number, i);
    }
}

// Where nothing parts the rows that a class may see from others, it gets neither.
void MetadataWriter::findMixed(const CubePlan::DimensionPlan& plan) {
    // Has to be complete before any category is written, because writeCategoryAccess also looks at
    // the marks of the parent.
    for (Class& one : classes_)
        for (const Member& member : members_)
            if (one.view->index != 0 && holdsClosed(plan, member.category, *one.view))
                one.mixed.insert(member.category.number);
}

Outcome MetadataWriter::checkChildren() const {
    // With no more members than that, no single parent can have too many, which spares the
    // counting for smaller dimensions.
    if (members_.size() <= MostChildren) return MessageId::None;
    std::unordered_map<std::uint64_t, std::size_t> children;
    for (const Member& member : members_)
        for (const TargetCube::Link& parent : member.parents) {
            // The lowest bit of the key tells alternate links from normal ones, so they are
            // counted apart: parent 5 has the keys 10 and 11.
            if (++children[std::uint64_t{parent.id} << 1 | parent.alternate] <= MostChildren) continue;
            const auto isParent = [&parent](const Member& one) { return one.category->id == parent.id; };
            return tooManyChildren(std::ranges::find_if(members_, isParent)->category);
        }
    return MessageId::None;
}

bool MetadataWriter::writeCategory(const Member& member) {
    const Ref<Category> category = member.category;
    const QmdsId id = category->id;
    const Ref<Dimension> dimension = category->dimension;
    const bool calculated = category->flags.calculated;
    std::uint32_t flags = 0;
    // None of these flags is set on a calculated category, whatever its settings in the model.
    if (!calculated) {
        if (CategorySign(category)) flags |= qmds::FlagDebit;
        if (DimensionCurrentPeriod(dimension) == category) flags |= qmds::FlagCurrentPeriod;
        if (category->level) flags |= qmds::FlagUnique;
        if (!allowsEmpty_ && category->part) flags |= qmds::FlagHideEmpty;
    }
    const Ref<Category> share = CategoryShare(category);
    const bool hasShare = share && places_.contains(share.number);
    // Readers don't find hidden copies of themselves.
    const QmdsId related = member.unseen            ? id
                           : hasShare               ? share->id
                           : member.parents.empty() ? 0
                                                    : member.parents.front().id;
    const QmdsCategory record{id, ObjectUniqueId(category->level), dimension->id, flags, related, 0, 0, 0, 0};
    if (addsNew_ && (!replaceOld(file_, category) || !file_.put(record))) return false;
    const bool hidesValue = !calculated && CategoryHideValue(category) && category->kind != CategoryKind::Leaf;
    // The record goes in without the hidden flag first. writeLinks puts this flagged copy when the
    // links are done.
    if (addsNew_ && (hidesValue || member.unseen)) {
        hidden_.push_back(record);
        hidden_.back().flags |= qmds::FlagHidden;
    }
    if (!text(ObjectKind::Category, id, TextKind::Code, CategoryGetCode(category)) ||
        !text(ObjectKind::Category, id, TextKind::Label, CategoryGetLabelOrCode(category)) ||
        !text(ObjectKind::Category, id, TextKind::Alias, CategoryGetTag(category)) ||
        !text(ObjectKind::Category, id, TextKind::Description, UniqueDescription(id)))
        return false;
    if (!addsNew_) return true;
    if (calculated && !file_.putCalculation(ObjectKind::Category, id,
                                            calculationText(CategoryExpVal(category), ObjectType::Category)))
        return false;
    // Noted for writeAllocations: categories with allocations of their own or of their level, and
    // the root in any case.
    const bool byLevel = category->level && sideRecordOf<AllocationBlock>(category->level->id);
    if (sideRecordOf<AllocationBlock>(id) || byLevel || member.parents.empty()) allocated_.push_back(category);
    return writeCategoryAccess(member);
}

// The leaves that the cube has of its calendar.
void MetadataWriter::findPeriods() {
    // A leaf is judged by the links in the cube and not by the model, so a month whose days were
    // left out counts as one.
    std::unordered_set<QmdsId> parents;
    for (const Member& member : members_)
        for (const TargetCube::Link& parent : member.parents) parents.insert(parent.id);
    for (const Member& member : members_)
        if (CategoryPrimary(member.category) && !parents.contains(member.category->id))
            periods_.push_back(member.category);
}

// After all categories are there.
bool MetadataWriter::writeLinks() {
    if (!addsNew_) return true;
    for (const Member& member : members_)
        if (!member.parents.empty() && !file_.putParents(member.category->id, member.parents)) return false;
    if (!file_.isNew()) {
        // Puts the children in an existing file into the order of members_, so that new ones don't
        // simply end up behind the older ones.
        std::map<QmdsId, std::vector<QmdsId>> children;
        for (const Member& member : members_)
            for (const TargetCube::Link& parent : member.parents) children[parent.id].push_back(member.category->id);
        for (const auto& [parent, below] : children)
            if (!file_.orderChildren(parent, below)) return false;
    }
    // What is linked below a hidden category would be hidden, too.
    return std::ranges::all_of(hidden_, [this](const QmdsCategory& record) { return file_.put(record, true); });
}

}  // namespace engine
