// The two menu texts of a change, as numbers of client/support/texts: what undo and redo would do.
#pragma once

#include "client/support/texts/texts.h"

namespace grid {

// A plain pair of text numbers without a constructor, so it can be filled with braces and made at
// compile time. Its constants are of its own type, which is still incomplete inside the braces;
// that is why they are only declared there.
struct UndoText {
    using TextId = support::TextId;
    // Left out, both are the zero value of TextId, which here means that there is no text.
    TextId undo{}, redo{};

    // Looks at undo alone: a pair with nothing but a redo text counts as empty. Being explicit, it
    // works in conditions but doesn't turn a pair into a number by accident.
    constexpr explicit operator bool() const { return undo != TextId{}; }
    // Compares both numbers, so two changes that share just the undo text are still different.
    constexpr bool operator==(const UndoText&) const = default;

    // Those of the grid. Whoever changes something else brings his own.
    static const UndoText None, AddCategory, InsertCategories, DragCategories, DeleteCategories, DeleteLevel,
        DeleteLayer, CutCategories, Paste, Swap, HideCategories, UnhideCategories, InsertBlanks, DragSize, DrillDown,
        DrillUp, Sort, Filter, ResetToTop, ZeroSuppression, ClearZeroSuppression, Shares, ShowValuesAs, ShowSummaries,
        CalculatedCategories, Sensitivity, ToReporter, ToExplorer, AddSubset, BreakSubset, DeleteSubset, RenameLabel,
        Precedence;
};

// The definitions give the constants their values and make them constexpr; inline allows the
// header to be included in many places. A new constant needs its name in the struct and a line
// here. With the declaration alone, code that uses it compiles but may not link. None has empty
// braces and is therefore false in a condition.
inline constexpr UndoText UndoText::None{};
// The undo text comes first, then the redo text. Both have the same type, so the compiler doesn't
// notice when they are exchanged.
inline constexpr UndoText UndoText::AddCategory{TextId::UndoAddCategory, TextId::RedoAddCategory};
inline constexpr UndoText UndoText::InsertCategories{TextId::UndoInsertCategories, TextId::RedoInsertCategories};
inline constexpr UndoText UndoText::DragCategories{TextId::UndoDragCategories, TextId::RedoDragCategories};
inline constexpr UndoText UndoText::DeleteCategories{TextId::UndoDeleteCategories, TextId::RedoDeleteCategories};
inline constexpr UndoText UndoText::DeleteLevel{TextId::UndoDeleteLevel, TextId::RedoDeleteLevel};
inline constexpr UndoText UndoText::DeleteLayer{TextId::UndoDeleteLayer, TextId::RedoDeleteLayer};
inline constexpr UndoText UndoText::CutCategories{TextId::UndoCutCategories, TextId::RedoCutCategories};
inline constexpr UndoText UndoText::Paste{TextId::UndoPaste, TextId::RedoPaste};
inline constexpr UndoText UndoText::Swap{TextId::UndoSwap, TextId::RedoSwap};
inline constexpr UndoText UndoText::HideCategories{TextId::UndoHideCategories, TextId::RedoHideCategories};
// The names of these texts are in the singular, unlike that of the constant.
inline constexpr UndoText UndoText::UnhideCategories{TextId::UndoUnhideCategory, TextId::RedoUnhideCategory};
inline constexpr UndoText UndoText::InsertBlanks{TextId::UndoInsertBlanks, TextId::RedoInsertBlanks};
inline constexpr UndoText UndoText::DragSize{TextId::UndoDragSize, TextId::RedoDragSize};
inline constexpr UndoText UndoText::DrillDown{TextId::UndoDrillDown, TextId::RedoDrillDown};
inline constexpr UndoText UndoText::DrillUp{TextId::UndoDrillUp, TextId::RedoDrillUp};
inline constexpr UndoText UndoText::Sort{TextId::UndoSort, TextId::RedoSort};
inline constexpr UndoText UndoText::Filter{TextId::UndoFilter, TextId::RedoFilter};
inline constexpr UndoText UndoText::ResetToTop{TextId::UndoResetToTop, TextId::RedoResetToTop};
inline constexpr UndoText UndoText::ZeroSuppression{TextId::UndoZeroSuppression, TextId::RedoZeroSuppression};
// Clearing has texts of its own, so it doesn't compare equal to ZeroSuppression.
inline constexpr UndoText UndoText::ClearZeroSuppression{TextId::UndoClearZeroSuppression,
                                                         TextId::RedoClearZeroSuppression};
inline constexpr UndoText UndoText::Shares{TextId::UndoShares, TextId::RedoShares};
inline constexpr UndoText UndoText::ShowValuesAs{TextId::UndoShowValuesAs, TextId::RedoShowValuesAs};
inline constexpr UndoText UndoText::ShowSummaries{TextId::UndoShowSummaries, TextId::RedoShowSummaries};
inline constexpr UndoText UndoText::CalculatedCategories{TextId::UndoCalculatedCategories,
                                                         TextId::RedoCalculatedCategories};
inline constexpr UndoText UndoText::Sensitivity{TextId::UndoSensitivity, TextId::RedoSensitivity};
// Each direction of the change of mode has its own pair; whoever makes the change picks the one
// that names the mode it leads to.
inline constexpr UndoText UndoText::ToReporter{TextId::UndoToReporter, TextId::RedoToReporter};
inline constexpr UndoText UndoText::ToExplorer{TextId::UndoToExplorer, TextId::RedoToExplorer};
inline constexpr UndoText UndoText::AddSubset{TextId::UndoAddSubset, TextId::RedoAddSubset};
inline constexpr UndoText UndoText::BreakSubset{TextId::UndoBreakSubset, TextId::RedoBreakSubset};
inline constexpr UndoText UndoText::DeleteSubset{TextId::UndoDeleteSubset, TextId::RedoDeleteSubset};
inline constexpr UndoText UndoText::RenameLabel{TextId::UndoRenameLabel, TextId::RedoRenameLabel};
inline constexpr UndoText UndoText::Precedence{TextId::UndoPrecedence, TextId::RedoPrecedence};

}  // namespace grid
