// Circular lists of records: the owner holds the last member, whose next is the first. A list is declared once, beside
// the records:
//
//     inline constexpr List modelLevels{&Application::levels, &Level::inModel};
//     for (Ref<Level> level : modelLevels.of(model)) ...
//
// A member may lie in several lists, each with links of its own.
#pragma once

#include <cstddef>
#include <iterator>

#include "platform/recordstore/recordstore.h"

namespace recordstore {

template <class T>
struct Links {
    Ref<T> next, previous;
};

// `Head` is the struct that declares the owner's field, `Member` the one that declares the links.
template <class Head, class Member>
class List {
  public:
    constexpr List(Ref<Member> Head::*last, Links<Member> Member::*links) : last_(last), links_(links) {}

    Ref<Member> first(Ref<Head> owner) const { return next(owner, {}); }
    Ref<Member> last(Ref<Head> owner) const { return (*owner).*last_; }
    // Null gives the first member, the last one gives null.
    Ref<Member> next(Ref<Head> owner, Ref<Member> previous) const {
        const Ref<Member> last = (*owner).*last_;
        if (!last || previous == last) return {};
        return after(previous ? previous : last);
    }
    Ref<Member> previous(Ref<Head> owner, Ref<Member> next) const {
        const Ref<Member> last = (*owner).*last_;
        if (!last) return {};
        if (!next) return last;
        return next == after(last) ? Ref<Member>() : ((*next).*links_).previous;
    }
    bool empty(Ref<Head> owner) const { return !last(owner); }
    // Whether the record lies in a list through these links.
    bool contains(Ref<Member> member) const { return bool(((*member).*links_).next); }

    void addLast(Ref<Head> owner, Ref<Member> member) const {
        insertAfter(last(owner), member);
        edit(owner).*last_ = member;
    }
    void addFirst(Ref<Head> owner, Ref<Member> member) const {
        const bool only = empty(owner);
        insertAfter(last(owner), member);
        if (only) edit(owner).*last_ = member;
    }
    void addAfter(Ref<Head> owner, Ref<Member> place, Ref<Member> member) const {
        if (place == last(owner)) return addLast(owner, member);
        insertAfter(place, member);
    }
    void remove(Ref<Head> owner, Ref<Member> member) const {
        const Links<Member> links = (*member).*links_;
        if (!links.next) return;
        if (links.next == member) {
            edit(owner).*last_ = nullptr;
        } else {
            (edit(links.previous).*links_).next = links.next;
            (edit(links.next).*links_).previous = links.previous;
            if (last(owner) == member) edit(owner).*last_ = links.previous;
        }
        edit(member).*links_ = {};
    }

    // Puts all members in this order.
    void arrange(Ref<Head> owner, const std::vector<Ref<Member>>& order) const {
        for (std::size_t i = 0; i < order.size(); ++i) {
            const Ref<Member> next = order[i + 1 == order.size() ? 0 : i + 1];
            const Ref<Member> previous = i == 0 ? order.back() : order[i - 1];
            const Links<Member>& links = (*order[i]).*links_;
            if (links.next != next || links.previous != previous) edit(order[i]).*links_ = {next, previous};
        }
        const Ref<Member> last = order.empty() ? Ref<Member>() : order.back();
        if (this->last(owner) != last) edit(owner).*last_ = last;
    }

    // A range over the members. The current member may be removed or dropped meanwhile, the following one may not.
    class Range {
      public:
        class Iterator {
          public:
            using difference_type = std::ptrdiff_t;
            using value_type = Ref<Member>;
            Iterator() = default;
            Iterator(const List* list, Ref<Member> member, Ref<Member> last) : list_(list), last_(last) { set(member); }
            Ref<Member> operator*() const { return member_; }
            Iterator& operator++() {
                set(member_ == last_ ? Ref<Member>() : following_);
                return *this;
            }
            void operator++(int) { ++*this; }
            friend bool operator==(const Iterator& a, std::default_sentinel_t) { return !a.member_; }

          private:
            void set(Ref<Member> member) {
                member_ = member;
                if (member) following_ = list_->after(member);
            }
            const List* list_ = nullptr;
            Ref<Member> member_, following_, last_;
        };
        Range(const List* list, Ref<Member> last) : list_(list), last_(last) {}
        Iterator begin() const { return {list_, last_ ? list_->after(last_) : last_, last_}; }
        std::default_sentinel_t end() const { return {}; }

      private:
        const List* list_;
        Ref<Member> last_;
    };
    Range of(Ref<Head> owner) const { return {this, last(owner)}; }

  private:
    Ref<Member> after(Ref<Member> member) const { return ((*member).*links_).next; }
    void insertAfter(Ref<Member> place, Ref<Member> member) const {
        if (contains(member)) throw EngineFailure{FailureKind::Message, 0, "A record was put into a list twice."};
        if (!place) {
            edit(member).*links_ = {member, member};
            return;
        }
        const Ref<Member> next = after(place);
        edit(member).*links_ = {next, place};
        (edit(place).*links_).next = member;
        (edit(next).*links_).previous = member;
    }

    Ref<Member> Head::*last_;
    Links<Member> Member::*links_;
};

}  // namespace recordstore
