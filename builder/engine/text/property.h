// One table of properties for each kind of object drives reader and writer. A row tells a property's keyword, how its
// value is written, and where it lies in the settings of its kind:
//
//     using Row = Rows<MeasureText>;
//     const PropertyTable<MeasureText> Measures{
//         Row::text(Keyword::Label, &MeasureText::label),
//         Row::choice(Keyword::Rollup, &MeasureText::rollup, MessageId::KeywordsRollups),
//         ...
//
// The writer writes the rows in order. It leaves out empty texts, and numbers and words that new settings have anyway;
// truth values it always writes. The update form leaves out nothing. The reader takes properties in any order, and the
// last one of a kind wins.
#pragma once

#include <algorithm>
#include <functional>
#include <initializer_list>
#include <span>
#include <type_traits>
#include <vector>

#include "builder/engine/text/reader.h"
#include "builder/engine/text/writer.h"

namespace engine {

template <class S>
struct Property {
    Keyword keyword = Keyword::Unknown;
    std::function<void(Reader& reader, S& settings)> read{};  // behind the keyword
    // With the keyword. Empty: the reader alone knows it.
    std::function<void(Writer& writer, Keyword keyword, const S& settings)> write{};
    std::function<bool(const S& settings, const S& fresh)> isLeftOut{};  // never without it
    std::function<bool(const S& settings)> fits{};  // whether such an object has it; all do without
};

template <class S>
class PropertyTable {
  public:
    PropertyTable(std::initializer_list<Property<S>> rows) : places_(static_cast<std::size_t>(Keyword::KeywordCount)) {
        for (const Property<S>& row : rows) add(row);
    }
    void add(Property<S> row) {
        rows_.push_back(std::move(row));
        places_[static_cast<std::size_t>(meaning(rows_.back().keyword))] = static_cast<std::uint8_t>(rows_.size());
    }

    // All properties that come next. False when none did.
    bool read(Reader& reader, S& settings) const {
        bool any = false;
        while (readOne(reader, settings)) any = true;
        return any;
    }
    bool readOne(Reader& reader, S& settings) const {
        const std::size_t place = places_[static_cast<std::size_t>(reader.peekKeyword())];
        if (place == 0) return false;
        reader.take();
        rows_[place - 1].read(reader, settings);
        return true;
    }
    void write(Writer& writer, StatementForm form, const S& settings, const S& fresh) const {
        for (const Property<S>& row : rows_) {
            const bool leftOut = form != StatementForm::Update && row.isLeftOut && row.isLeftOut(settings, fresh);
            const bool fits = row.write && (!row.fits || row.fits(settings));
            if (fits && !leftOut) row.write(writer, row.keyword, settings);
        }
    }

  private:
    std::vector<Property<S>> rows_;
    std::vector<std::uint8_t> places_;  // by keyword: row + 1
};

// Written whatever its value.
template <class S>
Property<S> always(Property<S> row) {
    row.isLeftOut = {};
    return row;
}
// Written for objects that have it.
template <class S>
Property<S> when(bool (*fits)(const S& settings), Property<S> row) {
    row.fits = fits;
    return row;
}

// The kinds of values.
template <class S>
struct Rows {
    using Row = Property<S>;

    static Row text(Keyword keyword, std::string S::*member) {
        return text(keyword, member, &Reader::text, &Writer::text);
    }
    // One that names nothing else in the model, so that no quote in it may change.
    static Row exactText(Keyword keyword, std::string S::*member) {
        return text(keyword, member, &Reader::exactText, &Writer::exactText);
    }
    static Row longText(Keyword keyword, std::string S::*member) {
        return text(keyword, member, &Reader::longText, &Writer::longText);
    }
    static Row text(Keyword keyword, std::string S::*member, std::string (Reader::*read)(),
                    void (Writer::*write)(std::string_view text)) {
        return {keyword, [member, read](Reader& reader, S& settings) { settings.*member = (reader.*read)(); },
                [member, write](Writer& writer, Keyword word, const S& settings) {
                    writer.word(word);
                    (writer.*write)(settings.*member);
                },
                [member](const S& settings, const S& fresh) {
                    return (settings.*member).empty() && (fresh.*member).empty();
                }};
    }
    static Row character(Keyword keyword, char S::*member) {
        return {keyword,
                [member](Reader& reader, S& settings) {
                    if (const std::string text = reader.text(); !text.empty()) settings.*member = text.front();
                },
                [member](Writer& writer, Keyword word, const S& settings) {
                    writer.word(word);
                    writer.text({&(settings.*member), 1});
                }};
    }
    static Row flag(Keyword keyword, bool S::*member) {
        return {keyword, [member](Reader& reader, S& settings) { settings.*member = reader.flag(); },
                [member](Writer& writer, Keyword word, const S& settings) {
                    writer.word(word);
                    writer.flag(settings.*member);
                }};
    }
    // A keyword that says all.
    static Row mark(Keyword keyword, bool S::*member) {
        return {keyword, [member](Reader& reader, S& settings) { settings.*member = reader.flag(); },
                [member](Writer& writer, Keyword word, const S& settings) {
                    if (settings.*member) writer.word(word);
                }};
    }
    template <class Number, class Base>
    static Row number(Keyword keyword, Number Base::*of) {
        Number S::*member = of;
        return {keyword,
                [member](Reader& reader, S& settings) {
                    const std::int64_t value = reader.signedNumber();
                    if (!std::in_range<Number>(value)) reader.refuse();
                    settings.*member = static_cast<Number>(value);
                },
                [member](Writer& writer, Keyword word, const S& settings) {
                    writer.word(word);
                    writer.signedNumber(settings.*member);
                },
                [member](const S& settings, const S& fresh) { return settings.*member == fresh.*member; }};
    }
    // A word of a list. Where the file leaves it out behind the keyword, the setting stays as it is.
    template <class Code, class Base>
    static Row choice(Keyword keyword, Code Base::*of, MessageId list) {
        Code S::*member = of;
        return {keyword,
                [member, list](Reader& reader, S& settings) {
                    const auto code = codeOf(list, reader.peekKeyword());
                    if (!code) return;
                    reader.take();
                    settings.*member = static_cast<Code>(*code);
                },
                [member, list](Writer& writer, Keyword word, const S& settings) {
                    if (static_cast<unsigned>(settings.*member) == 0) return;
                    writer.word(word);
                    writer.item(list, static_cast<unsigned>(settings.*member));
                },
                [member](const S& settings, const S& fresh) { return settings.*member == fresh.*member; }};
    }
    static Row reference(Keyword keyword, Reference S::*member) {
        return {keyword, [member](Reader& reader, S& settings) { settings.*member = reader.reference(); },
                [member](Writer& writer, Keyword word, const S& settings) {
                    writer.word(word);
                    writer.reference((settings.*member).object);
                }};
    }
    // One that stands only where it names something.
    static Row optionalReference(Keyword keyword, Reference S::*member) {
        Row row = reference(keyword, member);
        row.isLeftOut = [member](const S& settings, const S&) { return !(settings.*member).object; };
        return row;
    }
    // Read for the sake of old files: the object has no such setting.
    static Row ignored(Keyword keyword) {
        return {keyword, [](Reader& reader, S&) {
                    while (reader.atText() || reader.atNumber() || reader.atTruth()) reader.take();
                }};
    }
    static Row ignored(Keyword keyword, std::span<const Keyword> words) {
        return {keyword, [all = std::vector(words.begin(), words.end())](Reader& reader, S&) {
                    if (std::ranges::find(all, reader.peekKeyword()) != all.end() || reader.atTruth()) reader.take();
                }};
    }
    static Row ignored(Keyword keyword, std::initializer_list<Keyword> words) {
        return ignored(keyword, std::span(words.begin(), words.size()));
    }
};

}  // namespace engine
