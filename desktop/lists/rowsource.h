// What a tree or list shows. Rows are named by ids, which stay while the row exists; so a refresh keeps selection, open
// branches and scroll position.
//
//     class Levels : public RowSource {
//         std::vector<RowId> children(RowId parent) override { return parent == Root ? dimensions() : levels(parent); }
//         bool hasChildren(RowId row) override { return isDimension(row); }
//         Look look(RowId row, int) override { return {.text = nameOf(row), .icon = "level"}; }
//     };
//
// Nothing is asked of closed branches, and looks only of what is painted: a branch can have a million rows.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class QMimeData;

namespace desktop {

using RowId = std::uint64_t;
inline constexpr RowId Root = 0;  // what the top rows lie below; never a row itself

enum class Tick { None, Some, All };

// Keeps the room of an icon, so that the texts of a list begin in one column.
inline constexpr char NoIcon[] = " ";

struct Look {
    std::string text;
    const char* icon = "";
    bool bold = false, italic = false;
    bool quiet = false;                      // of second rank, or not to be used now
    bool right = false;                      // numbers
    std::optional<Tick> tick = {};           // a box before the text
    std::optional<std::uint32_t> mark = {};  // a stored colour (icons/icon.h) behind it
    std::string tip = {};                    // without one, a text that is cut off shows whole
};

// Where something is dropped.
struct DropPlace {
    enum Where { On, Before, Behind };
    RowId row = Root;  // Root: below all rows
    Where where = On;
    bool operator==(const DropPlace&) const = default;
};

class RowSource {
  public:
    virtual ~RowSource() = default;

    virtual std::vector<RowId> children(RowId parent) = 0;
    // Asked for each row of an open branch, so it must be quick. A list has no children.
    virtual bool hasChildren(RowId) { return false; }
    virtual Look look(RowId row, int column) = 0;
    // Headings of the columns; none: one column without a heading.
    virtual std::vector<std::string> headings() { return {}; }
    // The row above; lets a row be selected whose branch was never open.
    virtual std::optional<RowId> parent(RowId) { return {}; }

    // Whether the text can be edited in place, and the text that was entered. False: it is refused, the user knows why.
    virtual bool canEdit(RowId, int /*column*/) { return false; }
    virtual bool edit(RowId, int /*column*/, const std::string& /*text*/) { return false; }
    // The user has clicked on the box before the text.
    virtual void tick(RowId, bool) {}

    // What is dragged with these rows; none: they can't be dragged.
    virtual std::unique_ptr<QMimeData> drag(std::span<const RowId> rows);
    // Whether this can be dropped there. Asked while the pointer moves, so it must be quick.
    virtual bool accepts(const QMimeData&, const DropPlace&) { return false; }
    // The drag has ended, so this may ask or open a window.
    virtual void drop(const QMimeData&, const DropPlace&) {}

    // These rows are about to be asked for their texts: a chance to read them at once.
    virtual void prepare(std::span<const RowId>) {}
    // For letters that are typed: the place of the first of these rows whose text begins with them, whatever the case;
    // their number when none does. Sources of very many rows have a quicker way.
    virtual std::size_t findText(std::span<const RowId> rows, std::string_view begin);
};

}  // namespace desktop
