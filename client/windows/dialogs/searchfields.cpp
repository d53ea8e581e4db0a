/*
 * Puts the text to look for and the ways to compare it into a dialog's form, and binds each
 * control straight to the settings in the find history. Since the bindings hold references into
 * that history, it must outlive the dialog. addOptions adds the check boxes separately from the
 * constructor, and remember writes the history and then refills the list from it.
 */
#include "client/windows/dialogs/searchfields.h"

#include <QAbstractButton>
#include <QComboBox>
#include <QSignalBlocker>

#include "desktop/sheets/binder.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {

SearchFields::SearchFields(desktop::Form& form, desktop::Binder& bind, FindHistory& history) : history_(history) {
    using Where = actions::FindSettings::Where;
    actions::FindSettings& settings = history.settings;
    std::vector<desktop::Option> texts;
    // The number is the size before the push, so the texts are numbered 0, 1, 2 in the history's
    // order.
    for (const std::string& text : history.texts) texts.push_back({text, static_cast<std::int64_t>(texts.size())});
    text_ = form.editableList("&Text:", texts);
    bind(text_, settings.text);
    bind(form.list("&Simple patterns:", {{"Contains", static_cast<int>(Where::Contains)},
                                         {"Begins with", static_cast<int>(Where::Begins)},
                                         {"Ends with", static_cast<int>(Where::Ends)}}),
         settings.where)
        .usable([&settings] { return !settings.wholeLabel && !settings.wildcards; });
}

void SearchFields::addOptions(desktop::Form& form, desktop::Binder& bind) {
    actions::FindSettings& settings = history_.settings;
    // Whole category and wildcards rule each other out: while one is checked the other can't be
    // used, and either one turns off the simple patterns.
    bind(form.check("&Match the whole category"), settings.wholeLabel).usable([&settings] {
        return !settings.wildcards;
    });
    QAbstractButton* const wildcards = form.check("&Use wildcards");
    wildcards->setToolTip("* stands for any characters, ? for one: \"T*\" finds what begins with T.");
    bind(wildcards, settings.wildcards).usable([&settings] { return !settings.wholeLabel; });
    bind(form.check("Match &case"), settings.matchCase);
}

void SearchFields::remember() {
    history_.write();
    // Clearing and refilling changes the combo box's text and current entry; unblocked, its
    // listeners would take that for input by the user.
    const QSignalBlocker quiet(text_);
    text_->clear();
    for (const std::string& text : history_.texts) text_->addItem(desktop::qt(text));
}

}  // namespace windows
