/*
 * Edits a FindQuery that belongs to the caller, and agrees only if that query finds something in
 * the cube. The fields are bound to the caller's object itself, save the dimension, which goes
 * through dimension_ and becomes the scope in agreed(). So the search and the queries must outlive
 * the dialog.
 */
#include "client/windows/viewer/searchdialog.h"

#include <QPushButton>

#include "client/support/texts/texts.h"
#include "desktop/dialogs/ask.h"
#include "desktop/dialogs/busy.h"
#include "desktop/sheets/form.h"

namespace windows {

using support::Match;
using support::NameKind;

SearchDialog::SearchDialog(queries::FindQuery& search, const queries::Queries& queries, QWidget* parent)
    : Dialog("Find in cube", parent), search_(search), queries_(queries) {
    const auto option = [](const char* text, auto value) {
        return desktop::Option{text, static_cast<std::int64_t>(value)};
    };
    std::vector<desktop::Option> dimensions = {option("All dimensions", 0)};
    for (const cube::Dimension& dimension : queries.cube().dimensions()) {
        dimensions_.push_back(dimension);
        // Stored first, so the size is the place counted from 1, and 0 stays free for all
        // dimensions: the third one gets 3 here and is dimensions_[2] in agreed().
        dimensions.push_back({dimension.label(), static_cast<std::int64_t>(dimensions_.size())});
        if (search.scope == queries::CubeObject(dimension.root())) dimension_ = static_cast<int>(dimensions_.size());
    }
    desktop::Form form(body());
    bind(form.edit("&Text:"), search.text).required();
    bind(form.list("&Simple patterns:", {option("Contains", Match::Anywhere), option("Begins with", Match::AtStart),
                                         option("Ends with", Match::AtEnd)}),
         search.match)
        .usable([&search] { return !search.wholeName && !search.wildcards; });
    bind(form.list("&Dimension(s):", dimensions), dimension_);
    bind(form.list("N&ame:", {option("Long name", NameKind::Long), option("Short name", NameKind::Short),
                              option("Description", NameKind::Description)}),
         search.name);
    // Whole category and wildcards shut each other out: while one is ticked the other can't be
    // used, and the simple patterns need both to be off.
    bind(form.check("&Match the whole category"), search.wholeName).usable([&search] { return !search.wildcards; });
    bind(form.check("&Use wildcards"), search.wildcards).usable([&search] { return !search.wholeName; });
    bind(form.check("Match &case"), search.matchCase);
    addButton("Sa&ve Subset", [this] { accept(); });
    addButton("Cancel", [this] { reject(); });
}

// The scope has to be set before the query is built from search_. If nothing is found, the user is
// told so and the result is false.
bool SearchDialog::agreed() {
    search_.scope = dimension_ == 0 ? queries::CubeObject()
                                    : queries::CubeObject(dimensions_[static_cast<std::size_t>(dimension_) - 1].root());
    const desktop::Busy busy;
    if (!queries_.cube().run(queries::query(search_, queries_)).ids.empty()) return true;
    const desktop::Busy::Asking asking;
    desktop::ask(
        {.text = std::string(support::text(support::TextId::NoCategoryFound)), .mark = desktop::Mark::Information},
        this);
    return false;
}

}  // namespace windows
