// How measures are spread over what lies below a dimension, level or category: the page for it, and the edit copy that
// keeps it beside the object's settings.
//
//     std::unique_ptr<EditedObject> copy(Edit<LwLevel> edit) const { return make_unique<PlaceCopy<LwLevel>>(...); }
//     pages() { return {..., allocationPage()}; }
#pragma once

#include <optional>

#include "builder/modelaccess/allocation.h"
#include "builder/windows/shell/objectkind.h"

namespace windows {

class AllocatedObject {
  public:
    virtual ~AllocatedObject() = default;
    std::vector<Allocation>& allocations(const LwObject& place);

  protected:
    bool isReallocated() const { return now_ != before_; }
    void storeAllocations(const LwObject& place);

  private:
    std::optional<std::vector<Allocation>> before_, now_;  // none: nobody has asked for them
};

template <class T>
class PlaceCopy : public EditCopy<T>, public AllocatedObject {
  public:
    using EditCopy<T>::EditCopy;
    bool isChanged() const override { return EditCopy<T>::isChanged() || isReallocated(); }
    void update() override {
        if (isReallocated()) storeAllocations(this->object());
        EditCopy<T>::update();
    }
};

PageMaker allocationPage();

}  // namespace windows
