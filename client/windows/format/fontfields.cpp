/*
 * Builds the entry fields for a font and ties them to a Font of the caller, within a larger form
 * or in a small dialog that adds a sample. Face, lines, colour and strikethrough are bound to the
 * font itself. Size and style pass through a Shown, which is filled from the font when the binder
 * shows its fields and written back when a field changes. The dialog works on a copy, so
 * editFont() changes the caller's font only after OK.
 */
#include "client/windows/format/fontfields.h"

#include <algorithm>
#include <memory>

#include <QComboBox>
#include <QFontDatabase>

#include "client/windows/dialogs/colorlist.h"
#include "client/windows/format/sample.h"
#include "desktop/application.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

using formats::Font;
using formats::TextLines;

constexpr int HelpOfFonts = 802;

// What a font keeps in another form than its fields show it.
struct Shown {
    // These are bits: Both is 1 | 2 = 3, so one list entry can carry bold and italic together.
    enum Style { Regular = 0, Bold = 1, Italic = 2, Both = Bold | Italic };

    void follow(const Font& font) {
        points = font.points();
        style = (font.isBold() ? Bold : 0) | (font.italic ? Italic : 0);
    }
    int points = 0, style = Regular;
};

class FontDialog : public desktop::Dialog {
  public:
    FontDialog(const std::string& title, const Font& font, QWidget* parent) : Dialog(title, parent) {
        // The sample draws from a whole Defaults, so the font sits in one, though nothing else in
        // it is edited here.
        looks_.font = font;
        desktop::setHelp(*this, HelpOfFonts);
        desktop::Form form(body());
        addFont(form, bind, looks_.font);
        auto* sample = new Sample(looks_, &body(), "Sample text");
        form.add("Sample:", sample);
        bind.onChange([sample] { sample->update(); });
        addOkCancel();
    }
    const Font& font() const { return looks_.font; }

  private:
    formats::Defaults looks_;
};

}  // namespace

void addFont(desktop::Form& form, desktop::Binder& bind, Font& font) {
    constexpr int Smallest = 6, Largest = 127;
    // The callbacks stay with the binder after this function has returned, so they share ownership
    // of this state.
    const auto shown = std::make_shared<Shown>();
    shown->follow(font);
    // Without this the size and style fields would keep old values when the font is replaced and
    // the binder shows its fields again.
    bind.onShow([shown, &font] { shown->follow(font); });

    std::vector<desktop::Option> faces;
    for (const QString& family : QFontDatabase::families()) faces.push_back({desktop::utf8(family)});
    // The font's own face must be among the entries for the list to show it, so an absent one is
    // put in front.
    if (std::ranges::find(faces, font.face, &desktop::Option::text) == faces.end())
        faces.insert(faces.begin(), {font.face});  // one that this machine lacks
    bind(form.list("&Font:", faces), font.face);
    bind(form.number("&Size:"), shown->points).between(Smallest, Largest).changed([shown, &font] {
        font.setPoints(shown->points);
    });
    bind(form.list("S&tyle:", {{"Regular", Shown::Regular},
                               {"Bold", Shown::Bold},
                               {"Italic", Shown::Italic},
                               {"Bold Italic", Shown::Both}}),
         shown->style)
        .changed([shown, &font] {
            // Taking "Bold Italic" apart: 3 & 1 makes the weight Bold and 3 & 2 sets italic.
            // "Italic" is 2, so 2 & 1 is 0 and the weight becomes Normal.
            font.weight = shown->style & Shown::Bold ? Font::Bold : Font::Normal;
            font.italic = (shown->style & Shown::Italic) != 0;
        });
    bind(form.list("&Overline or underline:",
                   {{"None", static_cast<int>(TextLines::None)},
                    {"Overline", static_cast<int>(TextLines::Over)},
                    {"Underline", static_cast<int>(TextLines::Under)},
                    {"Double underline", static_cast<int>(TextLines::DoubleUnder)},
                    {"Overline and underline", static_cast<int>(TextLines::OverAndUnder)},
                    {"Overline and double underline", static_cast<int>(TextLines::OverAndDoubleUnder)}}),
         font.lines);
    bind(addColorList(form, "&Color:"), font.color);
    bind(form.check("Stri&kethrough"), font.strikeOut);
}

bool editFont(const std::string& title, Font& font, QWidget* parent) {
    FontDialog dialog(title, font, parent);
    if (!dialog.run()) return false;
    font = dialog.font();
    return true;
}

}  // namespace windows
