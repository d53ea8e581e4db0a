// Finding categories by a pattern over one of their texts, forth and back. There is one search at a time.
#pragma once

#include <functional>

#include "builder/engine/dimension/tree.h"

namespace engine {

struct CategorySearchSettings {
    std::string pattern{};
    bool matchCase = false;
    std::uint32_t options = 0;  // platform::PatternOption
    SearchField field = SearchField::LabelOrCode;
    std::string dimension{}, level{};  // names, or the texts for all
    std::function<bool()> abort{};
};
Outcome LoomCatFindFirst(const CategorySearchSettings& settings, Ref<Category>& found);
Outcome LoomCatGenericFind(Ref<Category>& found, std::string_view pattern, bool matchCase);
Outcome LoomCatGenericFindPrev(Ref<Category>& found, std::string_view pattern, bool matchCase);
void LoomClearFindContext();

}  // namespace engine
