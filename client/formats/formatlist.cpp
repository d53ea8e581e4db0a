#include "client/formats/formatlist.h"

#include <algorithm>

namespace formats {

const Format& FormatList::format(grid::FormatId id) const {
    static const Format Nothing;
    const Format* found = formats_.find(id & ~grid::FormatBit);
    return found == nullptr ? Nothing : *found;
}

const FormatList::Owned<NumberFormat>* FormatList::number(const Format& format, QmdsId measure) const {
    auto found = std::ranges::find(format.numbers, measure, &ForMeasure<AtomReference>::measure);
    if (found == format.numbers.end())
        found = std::ranges::find(format.numbers, QmdsId{0}, &ForMeasure<AtomReference>::measure);
    return found == format.numbers.end() ? nullptr : numbers_.find(found->what & ~AtomReference{NumberAtom});
}

NumberFormat FormatList::numberOf(QmdsId measure) const {
    if (const auto chosen = measures_.find(measure); chosen != measures_.end()) return chosen->second;
    const std::string text = cube_.category(measure).text(cube::Text::Format);
    return parseCubeFormat(text).value_or(defaults_.number);
}

}  // namespace formats
