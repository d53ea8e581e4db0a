// The displays of a report: which there are, how they share the page, how a crosstab is laid out.
#include <algorithm>

#include "client/page/actions/edits.h"
#include "client/page/actions/reportactions.h"
#include "client/page/crosstab/crosstab.h"
#include "client/page/page.h"

namespace actions {
namespace {

using support::TextId;

// A change of the page alone is a step for undo, too.
template <class Edit>
void changePage(const Scene& scene, TextId undo, TextId redo, Edit&& edit) {
    // If the edit throws, done() is not reached and the step is not completed.
    grid::Change change(scene.report.grid(), {undo, redo});
    edit();
    change.done();
}

// Objects are left out of the count, so they don't help to make up the two displays that tiling
// needs.
std::ptrdiff_t displays(const Scene& scene) {
    return std::ranges::count_if(scene.page.frames(),
                                 [](const auto& frame) { return frame->role() == page::Role::Display; });
}
// Null is allowed and counts as no object, so callers can pass the active frame unchecked.
bool isObject(const page::Frame* frame) {
    return frame != nullptr && frame->role() == page::Role::Object;
}
// Displays and objects can lie over each other.
bool canOverlap(const std::unique_ptr<page::Frame>& frame) {
    return frame->role() == page::Role::Display || isObject(frame.get());
}

void deleteDisplay(const Scene& scene) {
    // The active frame is used unchecked here and in restackActive, so the action's state must
    // have been asked first.
    changePage(scene, TextId::UndoDeleteDisplay, TextId::RedoDeleteDisplay,
               [&] { scene.page.remove(*scene.page.active()); });
}
ActionState canDeleteDisplay(const Scene& scene) {
    // An object can go at any time. Otherwise there must be more than one display, so the last one
    // stays on the page.
    ActionState state(isObject(scene.page.active()) || (scene.page.active() && displays(scene) > 1));
    if (isObject(scene.page.active())) state.caption = "&Delete OLE Object";
    return state;
}

// ---- Which lies over which, in the page view

template <bool inFront>
void restackActive(const Scene& scene) {
    // The direction is fixed when the template is instantiated, and the texts for undo and redo
    // follow from it.
    changePage(scene, inFront ? TextId::UndoBringToFront : TextId::UndoSendToBack,
               inFront ? TextId::RedoBringToFront : TextId::RedoSendToBack,
               [&] { scene.page.restack(*scene.page.active(), inFront); });
}
// The display at the back comes to the front, or the one in front goes to the back; the one that is in front then is
// active.
template <bool isNext>
void turnDisplays(const Scene& scene) {
    const auto& frames = scene.page.frames();
    // The frames run from back to front. This is a function and not a stored frame because the
    // answer changes with restacking. It needs at least one frame that can overlap, which
    // canRestack makes sure of.
    const auto last = [&] { return std::ranges::find_if(frames.rbegin(), frames.rend(), canOverlap)->get(); };
    changePage(scene, TextId::UndoBringToFront, TextId::RedoBringToFront, [&] {
        // With A, B, C from back to front, the next display gives B, C, A with A active, and the
        // previous one gives C, A, B with B active.
        scene.page.restack(isNext ? **std::ranges::find_if(frames, canOverlap) : *last(), isNext);
        scene.page.setActive(*last());
    });
}
ActionState canRestack(const Scene& scene) {
    // Order matters in the page view alone, and it takes two frames that can overlap to change it.
    return scene.page.isPageView() && scene.page.active() && std::ranges::count_if(scene.page.frames(), canOverlap) > 1;
}

template <page::Tiling tiling>
void tile(const Scene& scene) {
    changePage(scene, TextId::UndoTileDisplays, TextId::RedoTileDisplays, [&] { scene.page.tile(tiling); });
}
template <page::Tiling tiling>
ActionState isTiled(const Scene& scene) {
    // The tick shows the page's present tiling, even when there are too few displays to choose
    // another.
    return ticked(scene.page.tiling() == tiling, displays(scene) > 1);
}

// ---- Crosstabs

page::Crosstab* crosstab(const Scene& scene) {
    // The result is null if no frame is active or the active one is of another kind. The state
    // functions test for that, while the edits below rely on it not being so.
    return dynamic_cast<page::Crosstab*>(scene.page.active());
}

template <page::CrosstabLayout layout>
void setLayout(const Scene& scene) {
    changePage(scene, TextId::UndoCrosstabLayout, TextId::RedoCrosstabLayout, [&] {
        // The settings are copied, changed in one field and set as a whole, so the others keep
        // their values.
        page::CrosstabSettings settings = crosstab(scene)->settings();
        settings.layout = layout;
        crosstab(scene)->set(settings);
    });
}
template <page::CrosstabLayout layout>
ActionState hasLayout(const Scene& scene) {
    const page::Crosstab* active = crosstab(scene);
    // The indented layout is open to Explorer reports alone, the others to both kinds. Without an
    // active crosstab there is neither a tick nor a choice.
    return ticked(active && active->settings().layout == layout,
                  active && (layout != page::CrosstabLayout::Indented || isExplorer(scene)));
}

void highlightSubsets(const Scene& scene) {
    changePage(scene, TextId::UndoHighlightSubsets, TextId::RedoHighlightSubsets, [&] {
        page::CrosstabSettings settings = crosstab(scene)->settings();
        // Exclusive or with true turns the flag over, so the same command switches the
        // highlighting on and off.
        settings.showSets ^= true;
        crosstab(scene)->set(settings);
    });
}
ActionState highlightsSubsets(const Scene& scene) {
    const page::Crosstab* active = crosstab(scene);
    // Explorer reports don't offer this, though the tick still shows the stored setting.
    return ticked(active && active->settings().showSets, active && !isExplorer(scene));
}

// Turning and restacking share canRestack, so the searches in turnDisplays find a frame whenever
// their commands are enabled.
constexpr Action all[] = {
    {DeleteDisplay, deleteDisplay, canDeleteDisplay},
    {NextDisplay, turnDisplays<true>, canRestack},
    {PreviousDisplay, turnDisplays<false>, canRestack},
    {BringToFront, restackActive<true>, canRestack},
    {SendToBack, restackActive<false>, canRestack},
    {TileBestFit, tile<page::Tiling::Square>, isTiled<page::Tiling::Square>},
    {TileBelow, tile<page::Tiling::Below>, isTiled<page::Tiling::Below>},
    {TileBeside, tile<page::Tiling::Beside>, isTiled<page::Tiling::Beside>},
    {StandardLayout, setLayout<page::CrosstabLayout::Standard>, hasLayout<page::CrosstabLayout::Standard>},
    {OutlineLayout, setLayout<page::CrosstabLayout::Outline>, hasLayout<page::CrosstabLayout::Outline>},
    {IndentedLayout, setLayout<page::CrosstabLayout::Indented>, hasLayout<page::CrosstabLayout::Indented>},
    {HighlightSubsets, highlightSubsets, highlightsSubsets},
};

}  // namespace

// The span points to a constant table that lasts as long as the program, so callers may keep it.
std::span<const Action> displayActions() {
    return all;
}

}  // namespace actions
