// The two menu texts of a change, by their string ids: what undo and redo would do.
#pragma once

#include <cstdint>

namespace grid {

struct UndoText {
    std::uint16_t undo = 0;
    std::uint16_t redo = 0;

    constexpr explicit operator bool() const { return undo != 0; }
    constexpr bool operator==(const UndoText&) const = default;

    // Those of the grid. Whoever changes something else brings the ids of his own texts.
    static const UndoText None, AddCategory, InsertCategories, DragCategories, DeleteCategories, DeleteLevel,
        DeleteLayer, CutCategories, Paste, Swap, HideCategories, UnhideCategories, InsertBlanks, DragSize, DrillDown,
        DrillUp, Sort, Filter, ResetToTop, ZeroSuppression, ClearZeroSuppression, Shares, ShowValuesAs, ShowSummaries,
        CalculatedCategories, Sensitivity, ToReporter, ToExplorer, AddSubset, BreakSubset, DeleteSubset, RenameLabel,
        Precedence;
};

inline constexpr UndoText UndoText::None{};
inline constexpr UndoText UndoText::AddCategory{8008, 10000};
inline constexpr UndoText UndoText::InsertCategories{20127, 20128};
inline constexpr UndoText UndoText::DragCategories{10044, 10045};
inline constexpr UndoText UndoText::DeleteCategories{10055, 10056};
inline constexpr UndoText UndoText::DeleteLevel{10061, 10062};
inline constexpr UndoText UndoText::DeleteLayer{8009, 10001};
inline constexpr UndoText UndoText::CutCategories{10063, 10064};
inline constexpr UndoText UndoText::Paste{4495, 4496};
inline constexpr UndoText UndoText::Swap{8013, 10005};
inline constexpr UndoText UndoText::HideCategories{8030, 10022};
inline constexpr UndoText UndoText::UnhideCategories{8016, 10008};
inline constexpr UndoText UndoText::InsertBlanks{10067, 10068};
inline constexpr UndoText UndoText::DragSize{8026, 10018};
inline constexpr UndoText UndoText::DrillDown{8023, 10015};
inline constexpr UndoText UndoText::DrillUp{8024, 10016};
inline constexpr UndoText UndoText::Sort{10042, 10043};
inline constexpr UndoText UndoText::Filter{10035, 10034};
inline constexpr UndoText UndoText::ResetToTop{10032, 10033};
inline constexpr UndoText UndoText::ZeroSuppression{8010, 10002};
inline constexpr UndoText UndoText::ClearZeroSuppression{8021, 10013};
inline constexpr UndoText UndoText::Shares{8072, 8073};
inline constexpr UndoText UndoText::ShowValuesAs{8056, 8057};
inline constexpr UndoText UndoText::ShowSummaries{4544, 4546};
inline constexpr UndoText UndoText::CalculatedCategories{8076, 8077};
inline constexpr UndoText UndoText::Sensitivity{8082, 8083};
inline constexpr UndoText UndoText::ToReporter{24359, 24360};
inline constexpr UndoText UndoText::ToExplorer{24361, 24362};
inline constexpr UndoText UndoText::AddSubset{8022, 10014};
inline constexpr UndoText UndoText::BreakSubset{8044, 8052};
inline constexpr UndoText UndoText::DeleteSubset{8060, 8066};
inline constexpr UndoText UndoText::RenameLabel{8058, 8059};
inline constexpr UndoText UndoText::Precedence{8084, 8085};

}  // namespace grid
