/*
 * Collects what to look for in the report and passes it to the find_ callback, once for each press
 * of "Find next"; accepting the dialog does the same and leaves it open.
 */
#include "client/windows/dialogs/finddialog.h"

#include "desktop/sheets/form.h"

namespace windows {

FindDialog::FindDialog(Find find, QWidget* parent)
    : Dialog("Find in report", parent), find_(std::move(find)), history_(FindHistory::read()) {
    // Closing deletes the dialog, so it has to be created with new.
    setAttribute(Qt::WA_DeleteOnClose);
    using Way = actions::FindSettings::Way;
    // Refers to a member, so the functions below may keep it after the constructor ends.
    actions::FindSettings& settings = history_.settings;
    desktop::Form form(body());
    fields_.emplace(form, bind, history_);
    bind(form.list("Dir&ection:", {{"Down", static_cast<int>(Way::Down)}, {"Up", static_cast<int>(Way::Up)}}),
         settings.way);
    fields_->addOptions(form, bind);
    form.group("Labels");
    const auto isAny = [&settings] {
        return settings.rows || settings.columns || settings.layers ? "" : "Choose at least one kind of labels.";
    };
    // One rule covers all three boxes: an empty text means that at least one is ticked.
    bind(form.check("All &row labels"), settings.rows).rule(isAny);
    bind(form.check("All column la&bels"), settings.columns);
    bind(form.check("All &layer labels"), settings.layers);
    bind(form.check("&In all layers"), settings.allLayers).usable([&settings] { return settings.layers; });
    addButton("&Find next", [this] { findNext(); });
    addButton("Close", [this] { reject(); });
}

void FindDialog::findNext() {
    // An empty text is neither remembered nor searched for.
    if (!taken() || history_.settings.text.empty()) return;
    fields_->remember();
    find_(history_.settings);
}

}  // namespace windows
