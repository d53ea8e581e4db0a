// Finds records by an owner and a tag, an id or another number below it. An index is declared once, with the function
// that tells a record's key:
//
//     inline Index<Category> categoryCodes([](Ref<Category> c) { return Key{c->dimension, c->code}; });
//     Ref<Category> found = categoryCodes.find({dimension, findTag("2004")});
//
// It isn't stored: it is filled again when a store opens, side by side with the others, so the function may only read
// records. Undo takes the index along.
#pragma once

#include "platform/recordstore/recordstore.h"

namespace recordstore {

struct Key {
    Number owner = 0, key = 0;

    constexpr Key() = default;  // none: the record isn't in the index
    constexpr Key(Number owner, Number key) : owner(owner), key(key) {}
    template <class T>
    constexpr Key(Ref<T> owner, Number key) : owner(owner.number), key(key) {}
    template <class T>
    constexpr Key(Ref<T> owner, Tag tag) : owner(owner.number), key(tag.number) {}
    constexpr explicit Key(Tag tag) : key(tag.number) {}
    constexpr explicit operator bool() const { return key != 0; }
    friend constexpr bool operator==(Key, Key) = default;
};

namespace detail {

class IndexBase {
  public:
    // Enters all records of a store that was just read.
    virtual void fill() const = 0;

  protected:
    IndexBase();
    ~IndexBase() = default;
    void fillNumber(Key key, Number number) const;
    Number findNumber(Key key) const;
    bool addNumber(Key key, Number number) const;
    void removeNumber(Key key, Number number) const;

  private:
    std::uint16_t ordinal_;
};

}  // namespace detail

template <class T>
class Index final : public detail::IndexBase {
  public:
    using KeyOf = Key (*)(Ref<T>);
    explicit Index(KeyOf keyOf) : keyOf_(keyOf) {}

    // Null when no record has this key.
    Ref<T> find(Key key) const { return Ref<T>(key ? findNumber(key) : 0); }
    // False when another record has the same key, which then keeps it. A record without a key is left out.
    bool add(Ref<T> record) const {
        const Key key = keyOf_(record);
        return !key || addNumber(key, record.number);
    }
    // To be called while the record still has the key that it was added with: before its fields change.
    void remove(Ref<T> record) const {
        if (const Key key = keyOf_(record)) removeNumber(key, record.number);
    }

    void fill() const override {
        forEach<T>([this](Ref<T> record) {
            if (const Key key = keyOf_(record)) fillNumber(key, record.number);
        });
    }

  private:
    KeyOf keyOf_;
};

}  // namespace recordstore
