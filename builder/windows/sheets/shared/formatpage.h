// How the values of a measure or calculated category are shown: a format from a list, its decimals, and an example.
#pragma once

#include "builder/windows/shell/objectkind.h"

namespace windows {

class FormatPage : public desktop::Page {
  public:
    FormatPage(std::string& format, unsigned& decimals) : format_(format), decimals_(decimals) {}
    void build() override;

  private:
    std::string& format_;
    unsigned& decimals_;
};

template <class T>
PageMaker formatPage() {
    constexpr int Help = 146;
    return {"Format", Help, [](EditedObject& edited) {
                typename T::Settings& settings = *dynamic_cast<EditCopy<T>&>(edited).edit;
                return new FormatPage(settings.format, settings.formatDecimals);
            }};
}

}  // namespace windows
