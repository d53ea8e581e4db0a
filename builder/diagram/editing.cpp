// How a diagram changes the model.
#include <algorithm>
#include <set>

#include "builder/diagram/diagrameditor.h"
#include "builder/modelaccess/savepoint.h"
#include "desktop/dialogs/busy.h"
#include "desktop/dialogs/edits.h"
#include "desktop/guard.h"

namespace diagram {

// Runs the work as one step of the model and then brings the diagram up to date. The inner block
// ends the busy state before refresh() starts. If the step throws, refresh() is skipped.
void DiagramEditor::change(const std::function<void()>& work) {
    {
        const desktop::Busy busy;
        changeInOneStep(host_.model(), work);
    }
    refresh();
}

// Worked out at the first call and then served from chosen_. Without an open diagram all fields
// keep their defaults.
const Chosen& DiagramEditor::chosen() const {
    if (chosen_) return *chosen_;
    Chosen& chosen = chosen_.emplace();
    if (!isOpen()) return chosen;
    const LwView shown = view();
    for (const LwObject& object : selectedObjects())
        if (const auto level = object.as<LwLevel>())
            chosen.levels.push_back(level);
        else
            chosen.categories.push_back(object.as<LwCategory>());
    chosen.restricted = host_.isRestricted();
    if (shown) {
        const Edit<LwView> edit(shown);
        chosen.userView = edit->kind == ViewKind::Custom;
        chosen.ownView = bool(edit->userClass);
        chosen.isApex =
            selection().size() == 1 && !chosen.categories.empty() && edit->apex == chosen.categories.front();
    }
    // Counts boxes, not objects: selectedObjects() names a category once even when two of its
    // boxes are selected, and then neither `single` nor `status` is set.
    if (selection().size() != 1) return chosen;
    if (!chosen.categories.empty()) chosen.single = chosen.categories.front();
    // A custom view has its own status for categories and levels alike. Elsewhere the model's own
    // flags decide, and filtered wins over suppressed when both hold.
    if (chosen.userView) {
        chosen.status = shown.status(selectedObject());
    } else if (chosen.single) {
        chosen.status = chosen.single.isFiltered()     ? ViewStatus::Filtered
                        : chosen.single.isSuppressed() ? ViewStatus::Suppressed
                                                       : ViewStatus::Shown;
    } else if (!chosen.levels.empty()) {
        const LevelStatus status = chosen.levels.front().categoryStatus();
        chosen.status = status == LevelStatus::Clipped      ? ViewStatus::Filtered
                        : status == LevelStatus::Suppressed ? ViewStatus::Suppressed
                                                            : ViewStatus::Shown;
    }
    return chosen;
}

// ---- Plans

void DiagramEditor::carryOut(const Plan& plan, const std::vector<Carried>& carried) {
    // Moving a level uses only the first carried object, so `carried` must not be empty there.
    // Kinds that aren't listed change nothing.
    switch (plan.kind) {
        case Plan::Kind::NewCategory:
        case Plan::Kind::NewSpecial:
        case Plan::Kind::NewLevel:
            return create(plan);
        case Plan::Kind::MoveCategories:
            return moveAll(plan, carried);
        case Plan::Kind::MoveLevel: {
            const LwLevel level(carried.front().object);
            return change([&] { plan.behind ? level.moveAfter(plan.level) : level.moveBefore(plan.level); });
        }
        default:
            break;
    }
}

// Has its own savepoint instead of change(), because the step is kept only when insert() gave an
// object back. refresh() comes before reveal(), which needs the new object in the diagram.
void DiagramEditor::create(const Plan& plan) {
    Savepoint step(host_.model());
    step.beginStep();
    LwObject made;
    if (plan.kind == Plan::Kind::NewLevel)
        made = host_.insert(plan.behind ? plan.level.newLevelAfter() : plan.level.newLevelBefore());
    else if (plan.kind == Plan::Kind::NewSpecial)
        made = host_.insert(plan.parent.newSpecial(plan.before));
    else
        made = host_.insert(plan.parent.newCategory(plan.level, plan.before));
    if (made) step.keep();
    refresh();
    if (made) reveal(made);
}

void DiagramEditor::connectAll(const Plan& plan, const Grip& from) {
    change([&] {
        // A drill-down takes the one category under the grip and leaves the selection aside.
        if (plan.drillDown) return plan.parent.connect(from.box.node.row.category, plan.drillDown);
        for (const LwCategory& category : chosen().categories) {
            if (category == plan.parent) continue;
            // Asks whether the plan's parent may stand below the chosen category, not the other
            // way round. The first refusal throws, so the categories after it aren't connected.
            if (const Outcome refused = plan.parent.canMoveBelow(category); refused != MessageId::None)
                throw LwError(messageOf(language::Message(refused)));
            plan.parent.connect(category);
        }
    });
}

void DiagramEditor::moveAll(const Plan& plan, const std::vector<Carried>& carried) {
    change([&] {
        for (const Carried& one : carried) {
            const LwCategory category(one.object);
            // A member is moved within its special category only; its own level and parents aren't
            // touched here.
            if (one.special) {
                one.special.moveMember(category, plan.parent, plan.before);
                continue;
            }
            if (plan.level && category.level() && category.level() != plan.level) category.moveToLevel(plan.level);
            category.moveBelow(plan.parent, plan.before);
        }
    });
    // Comes after change(), which has refreshed the diagram, so that the target shows what was
    // dropped on it.
    setFolded(plan.target, false);
}

// ---- Commands

void DiagramEditor::toggleFolded() {
    // Runs over a copy, which stays good if folding alters the selection. A box that is no longer
    // shown, perhaps because one above it was just folded, is skipped.
    for (const BoxName& name : std::vector(selection())) {
        const std::optional<Box> box = layout().find(name);
        if (!box) continue;
        const NodeKind kind = box->node.kind;
        if (box->kind == BoxKind::Level)
            diagram().setHidden(box->level, !box->level.hidden);
        else if (box->kind == BoxKind::Category)
            setFolded(name, kind != NodeKind::Collapsed && kind != NodeKind::SuppressedCollapsed);
    }
    refresh();
}

// Levels first, since categories go with them. Members only leave their special category.
void DiagramEditor::removeSelected() {
    const std::vector<BoxName> names = selection();
    change([&] {
        std::vector<std::pair<LwCategory, LwCategory>> categories;  // with the special one that loses it
        for (const BoxName& name : names) {
            const std::optional<Box> box = layout().find(name);
            if (!box) continue;
            if (box->kind == BoxKind::Level) {
                // The same level can be selected at several heads; after the first removal it no
                // longer exists.
                if (box->level.level.exists()) box->level.level.remove();
                continue;
            }
            LwCategory special;
            // The path without its last id names the special category: for a member at {1, 5, 9}
            // that is {1, 5}.
            if (box->kind == BoxKind::Category && box->node.member)
                special =
                    layout().find({BoxKind::Category, {name.path.begin(), name.path.end() - 1}})->node.row.category;
            categories.emplace_back(box->node.row.category, special);
        }
        // Memberships go before any category is removed. Each pass asks exists() again, because an
        // earlier removal may have taken a later entry with it. Boxes of other parents of the base
        // have no special category and so are removed as categories in the second pass.
        for (const auto& [category, special] : categories)
            if (special && special.exists() && category.exists()) special.removeMember(category);
        for (const auto& [category, special] : categories)
            if (!special && category.exists()) category.remove();
    });
}

// ---- Names

void DiagramEditor::beginRename() {
    if (selection().size() != 1 || selection().front().kind == BoxKind::Parent) return;
    const LwObject object = selectedObject();
    const std::optional<Box> box = layout().find(selection().front());
    if (!object || !box) return;
    // Must come before rectOf(), which is empty for a box that isn't shown.
    bringIntoSight(*box);
    constexpr int Least = 120;
    QRect field = rectOf(selection().front()).adjusted(-1, -3, 1, 3);
    // Leaves room to type when zoomed out: a box 30 pixels wide gives 32 with the margin, and so
    // 120.
    field.setWidth(std::max(field.width(), Least));
    rename(object, field, object.name());
}

// A refused name stays as it was typed, with the reason in front.
void DiagramEditor::rename(const LwObject& object, const QRect& field, const std::string& typed) {
    auto* edit = new desktop::InPlaceEdit(typed, field, viewport());
    edit->setMaxLength(256);
    edit->selectAll();
    // Object and field are captured by value, since the text is entered long after this call has
    // returned. By then the object may be gone, which is why exists() is asked first, and again
    // before the field is opened anew with the typed text.
    connect(edit, &desktop::InPlaceEdit::entered, this, [this, object, field](const std::string& text) {
        if (!object.exists() || text == object.name()) return;
        if (desktop::guarded([&] { change([&] { object.rename(text); }); })) return setFocus();
        if (object.exists()) rename(object, field, text);
    });
}

}  // namespace diagram
