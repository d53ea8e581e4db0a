/*
 * Keeps the records of the builder's windows in a list of the model, with what each still has to
 * redraw. Reads and writes of single fields go through two helpers that accept a null record and
 * call edit just for a real change. A repaint request reaches all records of a kind and can only
 * raise what is pending, until "unchanged" is stored.
 */
#include "builder/engine/model/visual.h"

#include "builder/engine/model/application.h"
#include "builder/engine/session/session.h"

namespace engine {
namespace {

// A null record reads as the zero value of the field's type, such as VisualKind::None or a
// position of 0.
template <class Value>
Value get(Ref<Visual> visual, Value Visual::*field) {
    return visual ? (*visual).*field : Value{};
}
template <class Value>
void set(Ref<Visual> visual, Value Visual::*field, Value value) {
    if (visual && (*visual).*field != value) edit(visual).*field = value;
}

}  // namespace

Ref<Visual> VisualNextVisual(Ref<Visual> previous) {
    const Ref<Application> model = session().application;
    return model ? modelVisuals.next(model, previous) : Ref<Visual>();
}

void VisualSetFirst(Ref<Visual> visual) {
    // Taken out before it is put back, since the record has links for one place in the list.
    modelVisuals.remove(session().application, visual);
    modelVisuals.addFirst(session().application, visual);
}

void VisualSetLast(Ref<Visual> visual) {
    modelVisuals.remove(session().application, visual);
    modelVisuals.addLast(session().application, visual);
}

VisualKind VisualType(Ref<Visual> visual) {
    return get(visual, &Visual::kind);
}
Paint VisualPaint(Ref<Visual> visual) {
    return get(visual, &Visual::paint);
}
WindowState VisualState(Ref<Visual> visual) {
    return get(visual, &Visual::state);
}
std::int32_t VisualXPos(Ref<Visual> visual) {
    return get(visual, &Visual::x);
}
std::int32_t VisualYPos(Ref<Visual> visual) {
    return get(visual, &Visual::y);
}
std::int32_t VisualXSize(Ref<Visual> visual) {
    return get(visual, &Visual::width);
}
std::int32_t VisualYSize(Ref<Visual> visual) {
    return get(visual, &Visual::height);
}

void VisualSetState(Ref<Visual> visual, WindowState state) {
    set(visual, &Visual::state, state);
}
void VisualSetXPos(Ref<Visual> visual, std::int32_t x) {
    set(visual, &Visual::x, x);
}
void VisualSetYPos(Ref<Visual> visual, std::int32_t y) {
    set(visual, &Visual::y, y);
}
void VisualSetXSize(Ref<Visual> visual, std::int32_t width) {
    set(visual, &Visual::width, width);
}
void VisualSetYSize(Ref<Visual> visual, std::int32_t height) {
    set(visual, &Visual::height, height);
}

void VisualSetPaint(Ref<Visual> visual, Paint paint) {
    // Relies on the order of the Paint values. With StructureChanged pending, NameChanged is lower
    // and ignored; after Unchanged has been stored, NameChanged is higher and gets through.
    if (paint == Paint::Unchanged || paint > VisualPaint(visual)) set(visual, &Visual::paint, paint);
}

Ref<Visual> windowOf(VisualKind kind) {
    // Gives the first of its kind in list order and adds one if there is none, so a repeated call
    // doesn't pile up records.
    for (Ref<Visual> visual : modelVisuals.of(session().application))
        if (visual->kind == kind) return visual;
    return addWindow(kind);
}

Ref<Visual> addWindow(VisualKind kind) {
    const Ref<Visual> visual = make<Visual>();
    edit(visual).kind = kind;
    // A new window has drawn nothing yet, so it starts with a full redraw pending.
    edit(visual).paint = Paint::StructureChanged;
    modelVisuals.addLast(session().application, visual);
    return visual;
}

void removeWindow(Ref<Visual> visual) {
    if (!visual) return;
    // Out of the list first, while the record and its links still exist.
    modelVisuals.remove(session().application, visual);
    drop(visual);
}

void repaintVisuals(VisualKind kind, Paint paint) {
    // Changes can be reported while no model is open; then there is nothing to mark.
    if (!session().application) return;
    for (Ref<Visual> visual : modelVisuals.of(session().application))
        if (visual->kind == kind) VisualSetPaint(visual, paint);
}

}  // namespace engine
