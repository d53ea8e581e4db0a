// Everything that a user does to the looks of a report. Each call is one step that he can undo; one that finds nothing
// to do changes nothing.
#pragma once

#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "client/formats/formatlist.h"
#include "client/grid/grid.h"
#include "platform/result.h"

namespace formats {

// What a format shall set in place of what it set before.
struct FormatChoice {
    std::optional<Font> valueFont = {}, labelFont = {};
    std::optional<Pattern> valuePattern = {}, labelPattern = {};
    std::optional<Alignment> alignment = {};
    std::optional<NumberFormat> number = {};  // of one measure; 0: of all
    QmdsId measure = 0;
};

class FormatEditor {
  public:
    using Members = std::vector<grid::MemberRef>;

    FormatEditor(grid::Grid& report, FormatList& formats) : report_(report), formats_(formats) {}

    // ---- Members
    void set(const Members& members, const FormatChoice& choice);
    // All fonts of a member the other way; money: its numbers, with the decimals that they have.
    void toggleBold(const Members& members);
    void toggleItalic(const Members& members);
    void showAsMoney(const Members& members);
    // "Hidden style" hides them. False: there is no style of this name.
    bool applyStyle(const Members& members, std::string_view name);
    // What all members have in common; an empty format where they differ.
    const Format& commonFormat(const Members& members) const;

    void hide(const Members& members);
    void hideOthers(const grid::Selection& selection);
    void hideAboveLowest();
    void unhideAll();

    // ---- All of the report
    void setDefaults(const Defaults& defaults);
    void setNumber(std::span<const QmdsId> measures, const NumberFormat& number);
    // Shared styles are kept for the user's other reports as well, which may fail; this report has them in any case.
    platform::Result<void> setStyle(std::string_view name, const StyleDefinition& definition, bool isShared = false);
    platform::Result<void> removeStyle(int style);

    // ---- Exceptions, for the current measure; selected measures each have their own
    // A rule for a selection takes `members`, others take what they are for. False: there is none of this name.
    bool applyException(std::string_view name, const Members& members = {});
    void clearExceptions();
    void clearException(std::string_view name, QmdsId measure = 0);  // 0: for all measures
    void setException(const ExceptionRule& rule);  // new, or in place of the one of its name, which stays applied
    void removeException(std::string_view name);

  private:
    template <class Change>
    void edit(const Members& members, grid::UndoText text, Change&& change);
    template <class Change>
    void change(grid::UndoText text, Change&& change);
    template <class Change>
    void toggle(const Members& members, Change&& change);
    Members walk(grid::Walk which, const grid::Selection* selection = nullptr) const;
    Members withExceptions(std::optional<grid::AxisId> axis = {}) const;
    void takeFromMembers(const Members& members, QmdsId measure, std::string_view name);
    grid::FormatId formatOf(const grid::MemberRef& member) const;
    void setFormat(const Members& members, grid::FormatId format);

    grid::Grid& report_;
    FormatList& formats_;
};

}  // namespace formats
