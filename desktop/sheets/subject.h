// What a sheet or wizard edits.
#pragma once

namespace desktop {

class Subject {
  public:
    virtual ~Subject() = default;
    virtual void opened() {}
    // All pages have agreed and applied. False, or an exception: the sheet stays open with everything typed.
    virtual bool commit() { return true; }
    // The user has cancelled; nothing may remain.
    virtual void revert() {}
};

}  // namespace desktop
