#include "client/windows/dialogs/finddialog.h"

#include <QComboBox>
#include <QSignalBlocker>

#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {

FindDialog::FindDialog(Find find, QWidget* parent)
    : Dialog("Find in report", parent), find_(std::move(find)), history_(FindHistory::read()) {
    setAttribute(Qt::WA_DeleteOnClose);
    using Where = actions::FindSettings::Where;
    using Way = actions::FindSettings::Way;
    actions::FindSettings& settings = history_.settings;
    desktop::Form form(body());
    std::vector<desktop::Option> texts;
    for (const std::string& text : history_.texts) texts.push_back({text, static_cast<std::int64_t>(texts.size())});
    text_ = form.editableList("&Text:", texts);
    bind(text_, settings.text);
    bind(form.list("&Simple patterns:", {{"Contains", static_cast<int>(Where::Contains)},
                                         {"Begins with", static_cast<int>(Where::Begins)},
                                         {"Ends with", static_cast<int>(Where::Ends)}}),
         settings.where)
        .usable([&settings] { return !settings.wholeLabel && !settings.wildcards; });
    bind(form.list("Dir&ection:", {{"Down", static_cast<int>(Way::Down)}, {"Up", static_cast<int>(Way::Up)}}),
         settings.way);
    bind(form.check("&Match the whole category"), settings.wholeLabel).usable([&settings] {
        return !settings.wildcards;
    });
    bind(form.check("&Use wildcards"), settings.wildcards).usable([&settings] { return !settings.wholeLabel; });
    bind(form.check("Match &case"), settings.matchCase);
    form.group("Labels");
    const auto isAny = [&settings] {
        return settings.rows || settings.columns || settings.layers ? "" : "Choose at least one kind of labels.";
    };
    bind(form.check("All &row labels"), settings.rows).rule(isAny);
    bind(form.check("All column la&bels"), settings.columns);
    bind(form.check("All &layer labels"), settings.layers);
    bind(form.check("&In all layers"), settings.allLayers).usable([&settings] { return settings.layers; });
    addButton("&Find next", [this] { findNext(); });
    addButton("Close", [this] { reject(); });
}

void FindDialog::findNext() {
    if (!taken() || history_.settings.text.empty()) return;
    history_.write();
    const QSignalBlocker quiet(text_);
    text_->clear();
    for (const std::string& text : history_.texts) text_->addItem(desktop::qt(text));
    find_(history_.settings);
}

}  // namespace windows
