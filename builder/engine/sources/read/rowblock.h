// Rows as a source gave them, some thousand at a time.
//
// A field is a view of the text that lies in the reader's buffer, or a value of the database. The views are good until
// the reader fills the block again. Texts are UTF-8, except in rows of fixed width: there a row is one text, its fields
// are cut out by position (fixedreader.h).
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

namespace engine {

enum class FieldKind : std::uint8_t {
    Missing,   // null, or the row has no such field
    Text,      // numbers and dates in it are written as the source's settings say
    Decimal,   // a number as text, with "." before its decimals
    Integer,   //
    Real,      //
    Date,      // YYYYMMDD
    Time,      // HHMMSSmmm
    Interval,  // milliseconds
};

struct Field {
    union {
        const char* text = nullptr;
        std::int64_t integer;
        double real;
    };
    std::uint32_t length = 0;  // of a text
    FieldKind kind = FieldKind::Missing;
    bool trimmed = false;    // blanks were cut from its end
    bool openQuote = false;  // it begins with a double quote that nothing closes

    static Field of(std::string_view text, FieldKind kind = FieldKind::Text) {
        Field field;
        field.text = text.data();
        field.length = static_cast<std::uint32_t>(text.size());
        field.kind = kind;
        return field;
    }
    static Field ofInteger(std::int64_t value, FieldKind kind = FieldKind::Integer) {
        Field field;
        field.integer = value;
        field.kind = kind;
        return field;
    }
    static Field ofReal(double value) {
        Field field;
        field.real = value;
        field.kind = FieldKind::Real;
        return field;
    }
    std::string_view view() const { return {text, length}; }
};
inline constexpr Field NoField;

class RowBlock {
  public:
    std::size_t rows() const { return rows_.size(); }
    std::size_t fields(std::size_t row) const { return rows_[row].size(); }
    const Field& field(std::size_t row, std::size_t slot) const {
        const std::span<Field> fields = rows_[row];
        return slot < fields.size() ? fields[slot] : NoField;
    }

    std::size_t openQuotes = 0;  // how many fields begin with one

    // ---- For readers

    void clear();
    // Room for more fields behind the last row; write them and give their number to endRow. `kept` of them stand there
    // already when a row outgrows its room.
    Field* room(std::size_t count, std::size_t kept = 0) {
        if (static_cast<std::size_t>(end_ - next_) < count) grow(count, kept);
        return next_;
    }
    void endRow(std::size_t fields) {
        rows_.emplace_back(next_, fields);
        next_ += fields;
    }
    std::span<Field> lastRow() { return rows_.back(); }
    void dropLastRow();
    // The rows of another block as the next ones. They stay where they are, and good until that one is filled again.
    void append(const RowBlock& more);
    // Memory that lives as long as the block's rows, for texts that the reader's buffer doesn't hold as they are.
    char* keep(std::size_t bytes);
    std::string_view keep(std::string_view text);

  private:
    void grow(std::size_t count, std::size_t kept);

    struct Piece {
        std::unique_ptr<char[]> bytes;
        std::size_t size = 0;
    };
    std::vector<std::span<Field>> rows_;
    std::vector<std::unique_ptr<Field[]>> fields_;  // each piece larger than the one before; rows never move
    std::size_t pieceSize_ = 0;                     // of the last one
    Field *next_ = nullptr, *end_ = nullptr;        // what is free of it
    std::vector<Piece> pieces_;
    std::size_t piece_ = 0, used_ = 0;
};

}  // namespace engine
