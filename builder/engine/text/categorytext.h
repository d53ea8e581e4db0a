// What the text of a model says of a category: its properties, in the order in which they are written.
#pragma once

#include "builder/engine/dimension/relativetime.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/text/expressions.h"
#include "builder/engine/text/objects.h"

namespace engine {

struct OrderValue {
    Reference drillPath;
    std::string value;
};

struct CategoryText : CategorySettings {
    CategoryKind kind = CategoryKind::Leaf;
    bool dated = false;                                 // it lies on a date level
    bool inLevel = false;                               // as roots of sub-dimensions do, too
    bool sourceValueGiven = false, labelGiven = false;  // also empty ones
    bool valueShown = false;                            // given so, not just left out
    Reference shared, dateDrill;
    std::uint32_t lastUse = 0, date = 0;  // YYYYMMDD
    bool splitWeek = false, current = false, keyOrphanage = false, truncated = false, blanks = false;
    std::string description;
    std::vector<OrderValue> orders;
    ExpressionText expression;
    Reference definition;  // that made it
    std::string format;    // of a calculated one
    // Of specials
    bool rollup = true;
    RelativeTimeSettings time;
    std::optional<std::int16_t> periodsBack;  // as older files gave it, with the level in whose period they count
    std::string priorLevel;
    std::vector<Reference> members;
    // Of drill paths
    bool primaryDrill = false;
    std::uint32_t yearBegins = 0;
    PartialWeek partialWeek = PartialWeek::Split;
    ExtraWeek extraWeek = ExtraWeek::None;
    std::uint8_t weekBegins = 1;  // as the list of words counts: 1 is Sunday
};

const PropertyTable<CategoryText>& categoryProperties();
CategoryText categoryTextOf(Ref<Category> category);
void readOrder(Reader& reader, CategoryText& category);  // what follows OrderBy
// Gives the category what the text says. Objects that come later in the text are found when it has been read.
void applyCategoryText(Reader& reader, Ref<Category> category, CategoryText& text, StatementForm form);

}  // namespace engine
