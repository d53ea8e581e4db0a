// The window of the builder's preferences. They are stored when all of its pages have agreed.
#include <QColorDialog>

#include "builder/windows/dialogs/preferences/preferencepages.h"
#include "builder/windows/kinds.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "desktop/application.h"
#include "desktop/icons/icon.h"
#include "desktop/sheets/sheet.h"

namespace windows {
namespace {

// Colours that users mixed for themselves, by the places that the colour dialog has for them.
template <class Use>
void forCustomColours(Use use) {
    // The place is appended to the key, so the entries end in 0, 1, 2 and so on, up to one less
    // than the count of the colour dialog.
    const std::string key = textOf(MessageId::KeyCustomColor);
    for (int place = 0; place < QColorDialog::customCount(); ++place)
        use(place, language::GetMainPreferences()[key + std::to_string(place)]);
}

// What the sheet edits: it owns the copy that the pages share, and commit() moves the result into
// the main preferences.
class PreferenceSubject : public desktop::Subject {
  public:
    explicit PreferenceSubject(BuilderWindow& window) : window_(window) {}
    PreferenceCopy copy;

    void opened() override {
        forCustomColours([this](int place, const auto& stored) {
            // A place without a stored colour keeps the one that the dialog has already.
            if (!stored.text().empty())
                QColorDialog::setCustomColor(
                    place, desktop::colour(static_cast<std::uint32_t>(stored.number()), window_.palette()));
        });
    }
    bool commit() override {
        // Must come before updatePreferences(), so that the window finds the new values.
        copy.store();
        forCustomColours([](int place, auto stored) {
            const auto now = static_cast<std::int32_t>(desktop::colourNumber(QColorDialog::customColor(place)));
            if (stored.number() != now) stored = now;
        });
        window_.updatePreferences();
        return true;
    }

  private:
    BuilderWindow& window_;
};

void showPreferences(BuilderWindow& window) {
    // Declared before the sheet and so destroyed after it, because the pages hold references to
    // its copy.
    PreferenceSubject subject(window);
    desktop::Sheet sheet(textOf(MessageId::PreferencesCaption), subject, &window);
    const auto add = [&](desktop::Page* page, const char* title, int help) {
        desktop::setHelp(*page, help);
        sheet.add(page, title);
    };
    const std::span<const PreferencePageRows> pages = preferencePages();
    const auto addTable = [&](std::size_t place) {
        add(new PreferencePage(subject.copy, pages[place].rows), pages[place].title, pages[place].help);
    };
    // The order of these calls is the order of the pages, in which the tests step through them.
    addTable(0);
    add(new DirectoryPage(subject.copy), "Directories", 160);
    addTable(1);
    add(new DiagramPage(subject.copy), "Diagram", 162);
    addTable(2);
    add(new TitlePage(subject.copy), "Titles", 167);
    add(new ColourPage(subject.copy, mapColours()), "Dimension Map", 165);
    add(new LoggingPage(subject.copy), "Logging", 164);
    add(new ViewerPreferencePage(subject.copy), "Viewer", 436);
    sheet.run();
}

}  // namespace

void addPreferences(Registry& registry) {
    registry.add(ModelCommand{.id = Preferences, .run = showPreferences, .withoutModel = true});
}

}  // namespace windows
