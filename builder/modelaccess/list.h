// Lists of objects as the model has them: read at each use, so they never go stale.
//
//     for (const LwLevel& level : dimension.levels()) ...
//     const LwMeasure revenue = model.measures().find("Revenue");
//
// A list remembers every 64th place that it passed for as long as nothing changes. So loops by position and jumps are
// cheap, also over a million categories.
#pragma once

#include <iterator>
#include <memory>
#include <optional>
#include <vector>

#include "builder/modelaccess/object.h"

namespace modelaccess {

struct ListState;

// What all lists share.
class MemberList {
  public:
    MemberList(const LwObject& owner, ObjectType kind, Which which = Which::Own);

    std::size_t count() const;
    bool empty() const { return !member(next(0)); }
    std::optional<std::size_t> position(const LwObject& object) const;

  protected:
    using Cursor = std::uint32_t;  // a place in the engine's list; 0 before the first and after the last
    Cursor next(Cursor place) const;
    Cursor seek(std::size_t position) const;
    Cursor search(std::string_view name) const;
    LwObject member(Cursor place) const;

    std::shared_ptr<ListState> state_;
};

template <class T>
class ObjectList : public MemberList {
  public:
    using MemberList::MemberList;
    explicit ObjectList(const MemberList& list) : MemberList(list) {}

    T operator[](std::size_t position) const { return T(member(seek(position))); }  // empty past the end
    // By its whole name, of a category by its code; empty when there is none.
    T find(std::string_view name) const { return T(member(search(name))); }
    std::vector<T> all() const { return {begin(), end()}; }  // for loops that change the list

    class Iterator {
      public:
        using value_type = T;
        using difference_type = std::ptrdiff_t;
        using iterator_category = std::input_iterator_tag;
        using pointer = const T*;
        using reference = T;

        T operator*() const { return T(list_->member(place_)); }
        Iterator& operator++() {
            place_ = list_->next(place_);
            return *this;
        }
        Iterator operator++(int) {
            const Iterator before = *this;
            ++*this;
            return before;
        }
        friend bool operator==(const Iterator& a, const Iterator& b) { return a.place_ == b.place_; }

      private:
        friend class ObjectList;
        Iterator(const ObjectList* list, Cursor place) : list_(list), place_(place) {}
        const ObjectList* list_;
        Cursor place_;
    };
    Iterator begin() const { return {this, next(0)}; }
    Iterator end() const { return {this, 0}; }
};

}  // namespace modelaccess
