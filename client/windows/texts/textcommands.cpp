/*
 * Edits the title, header and footer, both of an open report and of the preferences for new ones.
 * In either case the present text is copied into an EditedText, the text dialog changes that copy,
 * and it is written back if the user agrees. For a report this happens inside a grid::Change,
 * which makes it one step of undo; for preferences it goes straight into the object given. The
 * actions say what a command does and when it can be used, the commands how it looks in the menu,
 * and addTexts registers both.
 */
#include "client/windows/texts/textcommands.h"

#include <QApplication>
#include <QLabel>
#include <QPushButton>

#include "client/page/actions/edits.h"
#include "client/report/preferences.h"
#include "client/report/report.h"
#include "client/texts/pagetexts.h"
#include "client/windows/report/reportcommands.h"
#include "client/windows/texts/textdialog.h"
#include "desktop/dialogs/edits.h"
#include "desktop/guard.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

using actions::ActionState;
using actions::Scene;
using support::TextId;
using texts::Place;

// The texts that differ by place: the caption of the window and the names of the undo and redo
// steps.
struct Words {
    TextId window, undo, redo;
};
// In the order of Place, whose value is the index in wordsOf. A new place needs its row here at
// the same position, as the index is not checked.
constexpr Words words[] = {{TextId::TitleWindow, TextId::UndoTitle, TextId::RedoTitle},
                           {TextId::HeaderWindow, TextId::UndoHeader, TextId::RedoHeader},
                           {TextId::FooterWindow, TextId::UndoFooter, TextId::RedoFooter}};
constexpr const Words& wordsOf(Place place) {
    return words[static_cast<std::size_t>(place)];
}

// At 96 dots an inch, as texts are stored.
page::Size paperOf(const report::PageLayout& layout, Place place) {
    constexpr int DotsPerInch = 96, UnitsPerInch = 100;
    const report::PageSize size = layout.printable();
    // Multiplies before dividing, so that whole numbers lose little. A printable 800 by 1000
    // becomes 768 by 960, and a place with a share of 20 per cent gets a height of 192.
    return {size.width * DotsPerInch / UnitsPerInch,
            size.height * DotsPerInch / UnitsPerInch * texts::shareOf(place) / 100};
}

// ---- Of a report

template <Place place>
void edit(const Scene& scene) {
    // Relies on canEdit, which refuses the command where the scene has no texts.
    texts::PageTexts& texts = *scene.texts;
    EditedText edited{.title = std::string(text(wordsOf(place).window)),
                      .text = texts.text(place),
                      .font = texts::firstFont(texts::preferredOf(scene.report.options().texts, place)),
                      .paper = paperOf(scene.report.pageLayout(), place),
                      .report = &scene.report};
    // Left empty for header and footer; the dialog then has no check box for it, and the value_or
    // below keeps the present setting.
    if (place == Place::Title) edited.extendsPdfTitle = texts.extendsPdfTitle();
    if (!editText(edited, QApplication::activeWindow())) return;
    const bool extends = edited.extendsPdfTitle.value_or(texts.extendsPdfTitle());
    // OK on an unchanged text ends here, before a Change is begun, so that no empty step stands in
    // the history.
    if (edited.text == texts.text(place) && extends == texts.extendsPdfTitle()) return;
    // Text and PDF setting share one change, so a single undo takes back both.
    grid::Change change(scene.report.grid(), {wordsOf(place).undo, wordsOf(place).redo});
    texts.set(place, std::move(edited.text));
    texts.extendPdfTitle(extends);
    change.done();
}
ActionState canEdit(const Scene& scene) {
    return scene.texts != nullptr;
}

// Uses the texts unasked; showsTitle is what refuses the command where there are none or the title
// is empty.
void toggleTitle(const Scene& scene) {
    grid::Change change(scene.report.grid(), {TextId::UndoShowTitle, TextId::RedoShowTitle});
    scene.texts->showTitle(!scene.texts->isTitleShown());
    change.done();
}
ActionState showsTitle(const Scene& scene) {
    // An empty title counts as none, even if it is set to be shown.
    const bool hasTitle = scene.texts != nullptr && !scene.texts->text(Place::Title).isEmpty();
    return actions::ticked(hasTitle && scene.texts->isTitleShown(), hasTitle);
}

// Joined to the commands below by the same ids; a new command needs an entry in both lists.
constexpr actions::Action textActions[] = {
    {EditTitle, edit<Place::Title>, canEdit},
    {ShowTitle, toggleTitle, showsTitle},
    {EditHeader, edit<Place::Header>, canEdit},
    {EditFooter, edit<Place::Footer>, canEdit},
};
constexpr desktop::Command textCommands[] = {
    {EditTitle, "&Title...", "Writes the title of the report.\nTitle", "", "report-title"},
    {ShowTitle, "Titl&e", "Shows or hides the title of the report.\nShow title"},
    {EditHeader, "&Header...", "Writes what stands at the top of each page.\nHeader", "", "report-header"},
    {EditFooter, "&Footer...", "Writes what stands at the bottom of each page.\nFooter", "", "report-footer"},
};

// ---- Of new reports

// The first line, without what it looks like.
QString preview(const report::PreferredText& preferred) {
    const std::string plain =
        plainText(texts::fromPreferences(preferred), [](const std::string& name) { return name; });
    // Without a line break find gives npos, and substr takes the whole text: "Sales\n2025" becomes
    // "Sales", and "Sales" stays.
    return plain.empty() ? QStringLiteral("None") : desktop::qt(plain.substr(0, plain.find('\n')));
}

// There is no report here, so the paper comes from a default page layout and the report of the
// EditedText stays unset.
void editPreferred(report::PreferredTexts& all, Place place, QWidget* parent) {
    // A reference into the preferences, so that writing to it below changes them directly.
    report::PreferredText& preferred = texts::preferredOf(all, place);
    EditedText edited{.title = std::string(text(wordsOf(place).window)),
                      .text = texts::fromPreferences(preferred),
                      .font = texts::firstFont(preferred),
                      .paper = paperOf({}, place)};
    if (place == Place::Title) edited.extendsPdfTitle = all.extendsPdfTitle;
    if (!editText(edited, parent)) return;
    texts::toPreferences(edited.text, preferred);
    all.extendsPdfTitle = edited.extendsPdfTitle.value_or(all.extendsPdfTitle);
}

void titles(desktop::Form& form, desktop::Binder&, report::Preferences& all) {
    form.note("New reports begin with these texts.");
    constexpr std::tuple<Place, const char*, const char*> rows[] = {{Place::Title, "Title:", "&Title..."},
                                                                    {Place::Header, "Header:", "&Header..."},
                                                                    {Place::Footer, "Footer:", "&Footer..."}};
    for (const auto& [place, label, caption] : rows) {
        auto* shown = new desktop::CutLabel;
        // Gives names such as "Title: text", by which the label can be found.
        shown->setObjectName(QStringLiteral("%1 text").arg(label));
        shown->setText(preview(texts::preferredOf(all.texts, place)));
        form.add(label, shown);
        QPushButton* button = form.button(caption);
        // The place is copied, since the loop is over by the time of a click; the preferences are
        // held by reference and must outlive the button. With the button as context, the
        // connection ends when it goes.
        QObject::connect(button, &QPushButton::clicked, button, desktop::guard([&all, place = place, shown, button] {
                             editPreferred(all.texts, place, button);
                             shown->setText(preview(texts::preferredOf(all.texts, place)));
                         }));
    }
}

}  // namespace

void addTexts(Registry& registry) {
    // The separator sets these four off from what the display menu already has.
    constexpr int entries[] = {desktop::Separator, EditTitle, ShowTitle, EditHeader, EditFooter};
    registry.add(textActions, textCommands);
    registry.add(DisplayMenu, entries);
    registry.add(PreferencePage{"Titles", titles});
}

}  // namespace windows
