/*
 * Runs one search at a time over the categories of a model, a dimension or a level.
 * LoomCatFindFirst checks the settings, compiles the pattern and sets up the walk; the generic
 * finds then need that search and continue it forwards or backwards, with a new pattern if one is
 * given. Going forward first replays what was found before and then walks on, while going back
 * uses only the remembered ids. The search ends with LoomClearFindContext, with a pattern that
 * doesn't compile, or when a model is loaded.
 */
#include "builder/engine/dimension/categorysearch.h"

#include <array>
#include <optional>

#include "builder/engine/session/family.h"
#include "builder/engine/session/message.h"
#include "platform/pattern/pattern.h"
#include "platform/result.h"

namespace engine {
namespace {

using platform::Pattern;

std::string fieldOf(Ref<Category> category, SearchField field) {
    switch (field) {
        case SearchField::LabelOrCode:
            return CategoryGetLabelOrCode(category);
        case SearchField::Code:
            return CategoryGetCode(category);
        case SearchField::Id:
            return std::to_string(category->id);
        case SearchField::SourceValue:
            return CategoryGetKeyName(category);
        // Categories without a level, such as roots and specials, are matched as if their order
        // value were empty.
        case SearchField::OrderValue:
            return category->level ? CategoryGetOrderValue(category) : std::string();
        default:
            return UniqueDescription(category->id);
    }
}

// Depends on the order of the enum: single fields stand before AnyButDescription, and those tried
// in turn follow one another from LabelOrCode, with Description after OrderValue.
bool matches(const Pattern& pattern, Ref<Category> category, SearchField field) {
    if (field < SearchField::AnyButDescription) return pattern.matches(fieldOf(category, field));
    const SearchField last = field == SearchField::Any ? SearchField::Description : SearchField::OrderValue;
    for (auto one = SearchField::LabelOrCode; one <= last; one = static_cast<SearchField>(static_cast<int>(one) + 1))
        if (pattern.matches(fieldOf(category, one))) return true;
    return false;
}

// What was found is kept by id, so that it can be gone through again while the model changes.
class Search {
  public:
    Search(const CategorySearchSettings& settings, Pattern pattern, CategoryWalk walk)
        : settings_(settings), pattern_(std::move(pattern)), walk_(std::move(walk)) {}

    Outcome usePattern(std::string_view text, bool matchCase);
    Outcome next(Ref<Category>& found);
    Outcome previous(Ref<Category>& found);

  private:
    static constexpr std::size_t Remembered = 500;

    // Takes the number of a find among all finds, not a slot: find 503 lies in slot 3. Gives null
    // when the object is gone or no longer matches a changed pattern, and callers then skip it.
    Ref<Category> known(std::size_t place) const {
        const Ref<Category> category = as<Category>(UniqueObject(history_[place % Remembered]));
        return category && (!changed_ || matches(pattern_, category, settings_.field)) ? category : Ref<Category>();
    }
    Outcome report(MessageId message) const { return fail(message, pattern_.text()); }

    CategorySearchSettings settings_;
    Pattern pattern_;
    CategoryWalk walk_;
    // It is not set back, since finds of an earlier pattern may stay in the history.
    bool changed_ = false;  // the pattern, since the history was written
    std::array<ObjectId, Remembered> history_{};
    // May exceed Remembered; the history then holds only the last 500.
    std::size_t count_ = 0;     // of all that was found
    // A forward step reads the find at this number, a backward step starts two before it.
    std::size_t position_ = 0;  // behind the one that was given last
};

std::optional<Search> search;

Outcome compile(std::string_view text, std::uint32_t options, std::optional<Pattern>& pattern) {
    auto compiled = Pattern::compile(text, options);
    if (!compiled) {
        // A pattern that fails ends the whole search, so the next forward find reports that
        // nothing was found.
        search.reset();
        return fail(MessageId::SearchPatternError, compiled.error().text);
    }
    pattern = *std::move(compiled);
    return MessageId::None;
}

// Changes only the case option and keeps the others. The history, the position and the walk stay,
// so categories that were already passed over are not tried with the new pattern.
Outcome Search::usePattern(std::string_view text, bool matchCase) {
    const std::uint32_t options =
        matchCase ? pattern_.options() | platform::PatternMatchCase : pattern_.options() & ~platform::PatternMatchCase;
    if (text == pattern_.text() && options == pattern_.options()) return MessageId::None;
    std::optional<Pattern> pattern;
    // When this fails the search, and with it this object, is gone. Nothing of it may be used on
    // the way out, and callers test the outcome before they go on.
    TRY(compile(text, options, pattern));
    pattern_ = *pattern;
    changed_ = true;
    return MessageId::None;
}

Outcome Search::next(Ref<Category>& found) {
    for (;;) {
        // Asked for each category, so that a long stretch without a match can still be cancelled.
        if (settings_.abort && settings_.abort()) return fail(MessageId::Cancelled);
        if (position_ < count_) {
            // The position moves on even when the find is no longer valid, which is how such
            // entries are skipped.
            if ((found = known(position_++))) return MessageId::None;
            continue;
        }
        found = walk_.next();
        if (!found) return report(count_ != 0 ? MessageId::SearchFinished : MessageId::SearchFoundNothing);
        if (!matches(pattern_, found, settings_.field)) continue;
        // Reached only when the history has been replayed to its end, so both counters agree again
        // afterwards. Find number 500, counted from 0, overwrites slot 0, the oldest.
        history_[count_ % Remembered] = found->id;
        position_ = ++count_;
        return MessageId::None;
    }
}

Outcome Search::previous(Ref<Category>& found) {
    const std::size_t oldest = count_ > Remembered ? count_ - Remembered : 0;
    // With three finds given, position_ is 3: place becomes 2, find 1 is returned, and position_ 2
    // makes the next forward step give find 2 again. The bound stops before entries that were
    // overwritten. If nothing is left, the position stays.
    for (std::size_t place = position_; place-- > oldest + 1;)
        if ((found = known(place - 1))) {
            position_ = place;
            return MessageId::None;
        }
    return fail(MessageId::NoPreviousMatch);
}

// The dimension or level of the names; none for all.
bool findPlace(const CategorySearchSettings& settings, Ref<Dimension>& dimension, Ref<Level>& level) {
    const bool everywhere = settings.dimension == language::LoadStringT(MessageId::SearchAllDimensions);
    if (!everywhere && !(dimension = DimensionFindByName(settings.dimension))) return false;
    if (settings.level == language::LoadStringT(MessageId::SearchAllLevels)) return true;
    if (!everywhere) return bool(level = DimensionFindLevelByName(dimension, settings.level));
    // With a level name but no dimension, the first dimension that has such a level is taken. The
    // dimension stays null, and the level alone limits the walk.
    for (Ref<Dimension> one; !level && (one = DimensionNextDimension(one));)
        level = DimensionFindLevelByName(one, settings.level);
    return bool(level);
}

// A search doesn't outlive its model.
const FamilyRow closing{{.afterLoad =
                             [] {
                                 LoomClearFindContext();
                                 return MessageId::None;
                             },
                         .stop = LoomClearFindContext}};

}  // namespace

Outcome LoomCatFindFirst(const CategorySearchSettings& settings, Ref<Category>& found) {
    // Comes before the checks, so a refused request also ends the earlier search.
    LoomClearFindContext();
    found = {};
    return guarded([&]() -> Outcome {
        if (settings.field == SearchField::None || settings.field > SearchField::Any)
            return MessageId::SearchTypeInvalid;
        Ref<Dimension> dimension;
        Ref<Level> level;
        if (!findPlace(settings, dimension, level)) return MessageId::SearchPlaceNotInModel;
        std::optional<Pattern> pattern;
        const std::uint32_t options = settings.options | (settings.matchCase ? platform::PatternMatchCase : 0u);
        TRY(compile(settings.pattern, options, pattern));
        // The settings are copied into the search, so whatever the abort function refers to must
        // live until the search is cleared.
        search.emplace(settings, *pattern, CategoryWalk(dimension, {}, level));
        return search->next(found);
    });
}

Outcome LoomCatGenericFind(Ref<Category>& found, std::string_view pattern, bool matchCase) {
    found = {};
    return guarded([&] {
        if (!search) {
            return Outcome(MessageId::SearchFoundNothing, std::string(pattern));
        }
        const Outcome error = search->usePattern(pattern, matchCase);
        return error == MessageId::None ? search->next(found) : error;
    });
}

Outcome LoomCatGenericFindPrev(Ref<Category>& found, std::string_view pattern, bool matchCase) {
    found = {};
    return guarded([&]() -> Outcome {
        if (!search) return MessageId::NoPreviousMatch;
        const Outcome error = search->usePattern(pattern, matchCase);
        return error == MessageId::None ? search->previous(found) : error;
    });
}

void LoomClearFindContext() {
    search.reset();
}

}  // namespace engine
