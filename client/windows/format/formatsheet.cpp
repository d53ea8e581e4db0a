#include "client/windows/format/formatsheet.h"

#include <algorithm>

#include <QComboBox>
#include <QFontDatabase>

#include "client/formats/numberwriter.h"
#include "client/windows/dialogs/colorlist.h"
#include "client/windows/dialogs/patternlist.h"
#include "client/windows/format/sample.h"
#include "desktop/application.h"
#include "desktop/sheets/form.h"
#include "desktop/sheets/sheet.h"
#include "desktop/text.h"

namespace windows {
namespace {

using formats::Align;
using formats::Defaults;
using formats::Font;
using formats::NumberFormat;
using formats::NumberMask;
using formats::TextLines;

class Page : public desktop::Page {
  public:
    explicit Page(Defaults& looks) : looks_(looks) {}

    void build() final {
        desktop::Form form(*this);
        fill(form);
        auto* sample = new Sample(looks_, this);
        form.add("Sample:", sample);
        bind.onChange([sample] { sample->update(); });
    }
    bool enter() override {
        for (QWidget* sample : findChildren<QWidget*>("sample")) sample->update();
        return true;
    }

  protected:
    virtual void fill(desktop::Form& form) = 0;
    Defaults& looks_;
};

class FontPage : public Page {
  public:
    explicit FontPage(Defaults& looks) : Page(looks), points_(looks.font.points()), style_(styleOf(looks.font)) {}

  protected:
    void fill(desktop::Form& form) override {
        constexpr int Smallest = 6, Largest = 127;
        Font& font = looks_.font;
        std::vector<desktop::Option> faces;
        for (const QString& family : QFontDatabase::families()) faces.push_back({desktop::utf8(family)});
        if (std::ranges::find(faces, font.face, &desktop::Option::text) == faces.end())
            faces.insert(faces.begin(), {font.face});  // one that this machine lacks
        bind(form.list("&Font:", faces), font.face);
        bind(form.number("&Size:"), points_).between(Smallest, Largest).changed([this] {
            looks_.font.setPoints(points_);
        });
        bind(form.list("S&tyle:", {{"Regular", Regular}, {"Bold", Bold}, {"Italic", Italic}, {"Bold Italic", Both}}),
             style_)
            .changed([this] {
                looks_.font.weight = style_ & Bold ? Font::Bold : Font::Normal;
                looks_.font.italic = (style_ & Italic) != 0;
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

  private:
    enum Style { Regular = 0, Bold = 1, Italic = 2, Both = Bold | Italic };
    static int styleOf(const Font& font) { return (font.isBold() ? Bold : 0) | (font.italic ? Italic : 0); }

    int points_, style_;
};

class NumberPage : public Page {
  public:
    explicit NumberPage(Defaults& looks) : Page(looks), mask_(formats::withoutDecimals(looks.number.mask)) {
        for (const std::uint8_t each :
             {NumberFormat::WhenZero, NumberFormat::WhenDividedByZero, NumberFormat::WhenMissing})
            blank_[each / 2] = (looks.number.blank & each) != 0;
    }

  protected:
    // The ways to write a number that differ in more than their decimals.
    void fill(desktop::Form& form) override {
        const support::Region region = support::Region::user();
        std::vector<desktop::Option> masks;
        for (int i = 0; i < formats::MaskCount; ++i) {
            const auto mask = static_cast<NumberMask>(i);
            if (formats::withoutDecimals(mask) == mask && (i != 0 || mask_ == mask))
                masks.push_back({formats::textOf(mask, region), i});
        }
        bind(form.list("Format &option:", masks), mask_).changed([this] { looks_.number.mask = mask_; });
        bind(form.number("&Decimal places:"), looks_.number.decimals)
            .between(0, NumberFormat::MostDecimals)
            .usable([this] { return mask_ != NumberMask::General && mask_ != NumberMask::Automatic; });
        form.group("Shown as blank");
        const char* const captions[] = {"Ze&ro values", "Division by &zero", "&Missing values"};
        for (std::size_t i = 0; i < std::size(captions); ++i)
            bind(form.check(captions[i]), blank_[i]).changed([this] {
                looks_.number.blank = 0;
                for (std::size_t bit = 0; bit < std::size(blank_); ++bit)
                    if (blank_[bit]) looks_.number.blank |= static_cast<std::uint8_t>(1U << bit);
            });
    }

  private:
    NumberMask mask_;
    bool blank_[3] = {};
};

class AlignmentPage : public Page {
  public:
    AlignmentPage(Defaults& looks, FormatPart part) : Page(looks), part_(part) {}

  protected:
    void fill(desktop::Form& form) override {
        const auto add = [&](const char* label, Align& align, bool isUsed) {
            bind(form.list(label, {{"Left", static_cast<int>(Align::Left)},
                                   {"Center", static_cast<int>(Align::Center)},
                                   {"Right", static_cast<int>(Align::Right)},
                                   {"Default", static_cast<int>(Align::Default)}}),
                 align)
                .usable([isUsed] { return isUsed; });
        };
        add("&Numbers:", looks_.alignment.numbers, part_ != FormatPart::Labels);
        add("&Row labels:", looks_.alignment.rows, part_ != FormatPart::Values);
        add("&Column labels:", looks_.alignment.columns, part_ != FormatPart::Values);
    }

  private:
    const FormatPart part_;
};

class PatternPage : public Page {
  public:
    using Page::Page;

  protected:
    void fill(desktop::Form& form) override { addPattern(form, bind, looks_.pattern); }
};

}  // namespace

bool editLooks(const std::string& title, Defaults& looks, FormatPart part, QWidget* parent) {
    Defaults edited = looks;
    desktop::Subject subject;
    desktop::Sheet sheet(title, subject, parent);
    desktop::setHelp(sheet, 22200);
    sheet.add(new FontPage(edited), "Font");
    if (part != FormatPart::Labels && part != FormatPart::ExceptionStyle) sheet.add(new NumberPage(edited), "Number");
    sheet.add(new AlignmentPage(edited, part), "Alignment");
    sheet.add(new PatternPage(edited), "Patterns");
    if (!sheet.run()) return false;
    looks = edited;
    return true;
}

}  // namespace windows
