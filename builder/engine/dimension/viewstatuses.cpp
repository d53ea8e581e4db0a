// The statuses of a category or level in the custom views, as one interned text.
//
//     '\1'  views 2 and 3  views 4 and 5 ...     the lower view in the lower four bits
//
// The first byte keeps such a text apart from all names. Zeros at the end are left out, and a category that is simply
// shown everywhere has no text at all.
#include <algorithm>
#include <array>

#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"

namespace engine {
namespace {

constexpr char Marker = '\1';
constexpr unsigned FirstCustom = 2;

// Views 2 and 3 are in byte 1, views 4 and 5 in byte 2, and view 10001 in byte 5000. The index
// must be at least 2, or the subtraction wraps around.
std::size_t byteOf(unsigned viewIndex) {
    return 1 + (viewIndex - FirstCustom) / 2;
}
// Even views have the lower half and odd ones the upper half: view 5 gives 3 % 2 * 4, a shift of
// 4.
unsigned shiftOf(unsigned viewIndex) {
    return (viewIndex - FirstCustom) % 2 * 4;
}
// A view past the end of the text is Shown, which is why trailing zeros can be left out. The mask
// keeps three bits, so a status must not exceed 7.
ViewStatus statusAt(std::string_view text, unsigned viewIndex) {
    const std::size_t byte = byteOf(viewIndex);
    return byte < text.size() ? static_cast<ViewStatus>(text[byte] >> shiftOf(viewIndex) & 7) : ViewStatus::Shown;
}
// Grows the text only for a status other than Shown. For view 5 and an empty text, it becomes
// three bytes: the marker, a zero for views 2 and 3, and the status in the upper half of the last
// one.
void setStatusAt(std::string& text, unsigned viewIndex, ViewStatus status) {
    const std::size_t byte = byteOf(viewIndex);
    if (byte >= text.size()) {
        if (status == ViewStatus::Shown) return;
        text.resize(byte + 1);
        text[0] = Marker;
    }
    const unsigned shift = shiftOf(viewIndex);
    // Clears this view's four bits before setting them; the other view in the byte keeps its own.
    text[byte] = static_cast<char>((text[byte] & ~(15 << shift)) | static_cast<int>(status) << shift);
}

// Returns a part of the given text, which must outlive the result. A text of which only the marker
// is left becomes empty, so equal statuses have equal texts.
std::string_view trimmed(const std::string& text) {
    std::size_t size = text.size();
    while (size > 1 && text[size - 1] == 0) --size;
    return size <= 1 ? std::string_view() : std::string_view(text).substr(0, size);
}

// Both halves of a byte at once.
template <class Next>
std::array<char, 256> tableOf(Next next) {
    // For the byte 0x21 the table holds next(1) in the lower half and next(2) in the upper one.
    // All eight values of three bits are passed to next, so it has to accept values that aren't in
    // use.
    std::array<char, 256> table{};
    for (int byte = 0; byte < 256; ++byte)
        table[static_cast<std::size_t>(byte)] =
            static_cast<char>(static_cast<int>(next(static_cast<ViewStatus>(byte & 7))) |
                              static_cast<int>(next(static_cast<ViewStatus>(byte >> 4 & 7))) << 4);
    return table;
}

}  // namespace

ViewStatus statusIn(Tag statuses, unsigned viewIndex) {
    return viewIndex < FirstCustom || !statuses ? ViewStatus::Shown : statusAt(statuses.view(), viewIndex);
}

// Works on a copy of the text, since other records may share the tag. Nothing is interned when the
// status stays the same.
void setStatusIn(Tag& field, unsigned viewIndex, ViewStatus status) {
    if (viewIndex < FirstCustom || statusIn(field, viewIndex) == status) return;
    std::string text = field.str();
    setStatusAt(text, viewIndex, status);
    setTag(field, trimmed(text));
}

StatusChange::~StatusChange() {
    // Gives back the share that the table took of each result; records that were changed hold
    // their own.
    for (const auto& [before, next] : known_) releaseTag(next);
}

// Results are remembered by the number of the old tag, so next must depend on nothing but the
// status it is given.
Tag StatusChange::after(Tag statuses) {
    if (viewIndex_ < FirstCustom) return statuses;  // the two views that each dimension has keep none
    const auto [place, added] = known_.try_emplace(statuses.number);
    if (!added) return place->second;
    std::string text = statuses.str();
    if (viewIndex_ == AllViews) {
        const auto table = tableOf(next_);
        // Starts behind the marker. Views that the text doesn't reach aren't passed to next, so in
        // this form an object without statuses stays without them.
        for (std::size_t i = 1; i < text.size(); ++i) text[i] = table[static_cast<unsigned char>(text[i])];
    } else {
        setStatusAt(text, viewIndex_, next_(statusAt(text, viewIndex_)));
    }
    return place->second = internTag(trimmed(text));
}

// A suppressed parent falls under the default: it only steps aside and hides nothing below it.
// Summarized and cloaked parents both leave their children Hidden, while the parents keep their
// own status.
ViewStatus inheritedStatus(ViewStatus parent) {
    switch (parent) {
        case ViewStatus::Excluded:
        case ViewStatus::Filtered:
            return ViewStatus::Excluded;
        case ViewStatus::Summarized:
        case ViewStatus::Hidden:
        case ViewStatus::Cloaked:
            return ViewStatus::Hidden;
        default:
            return ViewStatus::Shown;
    }
}

// True when the parent is out of sight only through cloaked drill paths and the category's level
// also lies on an open one. With a level on path A, cloaked, and path B, open, a category below A
// gives true; once B is cloaked too, it gives false.
bool isOpenOnOtherPath(Ref<Category> parent, Ref<Category> category, unsigned viewIndex) {
    const auto isCloaked = [viewIndex](Ref<Category> path) {
        return statusIn(path->statuses, viewIndex) == ViewStatus::Cloaked;
    };
    if (!category->level || category->kind == CategoryKind::Special) return false;
    if (parent->kind == CategoryKind::Drill) {
        if (!isCloaked(parent)) return false;
    } else {
        if (!parent->level) return false;
        // If the parent's own level lies on an open path, something other than cloaked paths hides
        // the parent, and that holds for the child as well.
        for (Ref<DrillMembership> place : membershipsOf.of(parent->level))
            if (!isCloaked(place->drillPath)) return false;
    }
    for (Ref<DrillMembership> place : membershipsOf.of(category->level))
        if (!isCloaked(place->drillPath)) return true;
    return false;
}

namespace {

// What a new category below this parent has in all views. `mixed`: reasons to hide it and to show it met in a view;
// then a user class has to look at what the class above it sees.
std::string impliedStatuses(Ref<Category> category, Ref<Category> parent, bool& mixed) {
    mixed = false;
    static const auto inherited = tableOf(inheritedStatus);
    // Either may be missing; when both are, nothing is implied and most new categories end here
    // without any text being built.
    const Tag above = parent->statuses, level = category->level ? category->level->statuses : Tag();
    if (!above && !level) return {};
    std::string text = above.str();
    for (std::size_t i = 1; i < text.size(); ++i) text[i] = inherited[static_cast<unsigned char>(text[i])];
    if (category->level && LevelDrillCount(category->level) > 1)
        for (unsigned index = FirstCustom; byteOf(index) < text.size(); ++index)
            if (statusAt(text, index) == ViewStatus::Hidden && isOpenOnOtherPath(parent, category, index)) {
                // Hidden came from the parent, but another path shows the category. The user class
                // above may see less, so the caller has to look again.
                setStatusAt(text, index, ViewStatus::Shown);
                mixed = true;
            }
    // What the user gave to the whole level holds for its new categories too.
    const unsigned views = level ? static_cast<unsigned>(level.view().size() - 1) * 2 : 0;
    // Each byte behind the marker holds two views: a level text of three bytes covers views 2 to
    // 5.
    for (unsigned index = FirstCustom; index < FirstCustom + views; ++index) {
        const ViewStatus own = statusIn(level, index), inherits = statusAt(text, index);
        // The level's status fills in only where the parent implies nothing; what comes from the
        // parent goes first. This may lengthen the text.
        if (inherits == ViewStatus::Shown) setStatusAt(text, index, own);
        mixed = mixed || (inherits == ViewStatus::Hidden && own == ViewStatus::Filtered);
    }
    return std::string(trimmed(text));
}

// Works the category out view by view. Views tied to a user class are always included, other
// custom views only on request, and the predefined ones never, as they store no statuses.
void settleViews(Ref<Category> category, bool ofClassesOnly) {
    for (Ref<View> view : viewsOf.of(category->dimension))
        if (view->user || (view->kind == ViewKind::Custom && !ofClassesOnly)) ViewInheritCategoryStatus(view, category);
}

}  // namespace

// Meant for new categories: it replaces all statuses at once, including any set before. The slower
// look at each view follows only for user classes, and only when reasons met.
void inheritStatuses(Ref<Category> category, Ref<Category> parent) {
    bool mixed = false;
    const std::string statuses = impliedStatuses(category, parent, mixed);
    if (category->statuses.view() != statuses) setTag(edit(category).statuses, statuses);
    if (mixed) settleViews(category, true);
}

void parentsChanged(Ref<Category> category) {
    bool agree = true, mixed = false;
    Ref<Category> first;
    for (Ref<CategoryLink> link : parentsOf.of(category)) {
        // For a primary category only primary parents count; its other parents don't decide what
        // it inherits.
        if (CategoryPrimary(category) && !CategoryPrimary(link->parent)) continue;
        if (!first) first = link->parent;
        // Equal statuses share one tag, so comparing tags is enough.
        agree = agree && link->parent->statuses == first->statuses;
    }
    if (!first || (agree && !category->statuses && !first->statuses)) return;
    // Skips the work when all parents agree and the category has exactly what they imply.
    // impliedStatuses sets mixed, so the test of mixed must stay behind it.
    const bool follows =
        agree && !category->part && category->statuses.view() == impliedStatuses(category, first, mixed) && !mixed;
    if (!follows) settleViews(category, false);
}

// A status stored for the view goes before what holds in the whole dimension. Otherwise suppressed
// comes before clipped, and this applies to view 0 too.
ViewStatus CategoryViewStatus(Ref<Category> category, unsigned viewIndex) {
    if (!category) return ViewStatus::Shown;
    if (viewIndex == 1) return ViewStatus::Excluded;
    const ViewStatus status = statusIn(category->statuses, viewIndex);
    if (status != ViewStatus::Shown) return status;
    // What leaves the dimension leaves all of its views.
    if (CategorySuppressed(category)) return ViewStatus::Suppressed;
    if (!CategoryClipped(category)) return ViewStatus::Shown;
    // The topmost clipped category is Filtered and those below it are Excluded, just as if the
    // view itself had clipped it.
    for (Ref<CategoryLink> link : parentsOf.of(category))
        if (CategoryClipped(link->parent)) return ViewStatus::Excluded;
    return ViewStatus::Filtered;
}

ViewStatus LevelViewStatus(Ref<Level> level, unsigned viewIndex) {
    if (!level || viewIndex == 0) return ViewStatus::Shown;
    return viewIndex == 1 ? ViewStatus::Excluded : statusIn(level->statuses, viewIndex);
}

// Compares with the stored status, not with CategoryViewStatus: a category suppressed in the
// dimension already reads as Suppressed, yet the view's own status must still be stored. Views 0
// and 1 are ignored.
void CategoryViewSetStatus(Ref<Category> category, unsigned viewIndex, ViewStatus status) {
    if (!category) return;
    if (viewIndex >= FirstCustom && statusIn(category->statuses, viewIndex) != status)
        setStatusIn(edit(category).statuses, viewIndex, status);
}

// Stores the level's status only and leaves its categories as they are; LevelViewSetStatus changes
// both.
void LevelViewSetLevelStatus(Ref<Level> level, unsigned viewIndex, ViewStatus status) {
    if (!level) return;
    if (viewIndex >= FirstCustom && LevelViewStatus(level, viewIndex) != status)
        setStatusIn(edit(level).statuses, viewIndex, status);
}

}  // namespace engine
