// The fonts, patterns, alignments or number formats of a report. References to them carry a bit that tells the kind.
#pragma once

#include "client/formats/format.h"
#include "client/formats/numberedtable.h"

namespace formats {

template <class Value>
struct Atom {
    Value value;
    int owner = OfAll;  // an Owner, or the number of a style
    auto operator<=>(const Atom&) const = default;
};

template <class Value, AtomKind Kind>
class AtomTable : public NumberedTable<Atom<Value>> {
    using Table = NumberedTable<Atom<Value>>;

  public:
    // Equal atoms of one owner are one.
    AtomReference add(const Value& value, int owner) { return Kind | Table::add({value, owner}); }
    // Null for NoAtom, for references of another kind, and for what went with its style.
    const Atom<Value>* find(AtomReference reference) const {
        return (reference & Kind) == 0 ? nullptr : Table::find(reference & ~AtomReference{Kind});
    }
    void change(AtomReference reference, const Value& value) {
        if (const Atom<Value>* atom = find(reference))
            Table::put(reference & ~AtomReference{Kind}, Atom<Value>{value, atom->owner});
    }
    // From then on it belongs to this owner.
    void give(AtomReference reference, int owner) {
        if (const Atom<Value>* atom = find(reference))
            Table::put(reference & ~AtomReference{Kind}, Atom<Value>{atom->value, owner});
    }
    static Atom<Value> emptyAtom() { return {}; }
    void removeAllOf(int owner) {
        std::vector<std::uint32_t> theirs;
        for (const auto& [number, atom] : *this)
            if (atom.owner == owner) theirs.push_back(number);
        for (const std::uint32_t number : theirs) Table::remove(number);
    }
};

}  // namespace formats
