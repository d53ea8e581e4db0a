/*
 * Shows the tabbed sheet in which looks are edited and hands the result back only after OK. All
 * pages refer to one shared copy of the looks and write to it as fields change, so a change on one
 * page shows in the samples of the others. The part being formatted decides whether there is a
 * page for numbers and which alignments can be set.
 */
#include "client/windows/format/formatsheet.h"

#include <QComboBox>

#include "client/formats/numberwriter.h"
#include "client/windows/dialogs/patternlist.h"
#include "client/windows/format/fontfields.h"
#include "client/windows/format/sample.h"
#include "desktop/application.h"
#include "desktop/sheets/form.h"
#include "desktop/sheets/sheet.h"

namespace windows {
namespace {

using formats::Align;
using formats::Defaults;
using formats::NumberFormat;
using formats::NumberMask;

class Page : public desktop::Page {
  public:
    explicit Page(Defaults& looks) : looks_(looks) {}

    // Lets the page add its own fields first and puts the sample below them. It is final, so a
    // page can vary only fill() and can't lose the sample or its repainting.
    void build() final {
        desktop::Form form(*this);
        fill(form);
        auto* sample = new Sample(looks_, this);
        form.add("Sample:", sample);
        bind.onChange([sample] { sample->update(); });
    }
    bool enter() override {
        // Another page may have changed the shared looks in the meantime, which this page's binder
        // doesn't notice. The search relies on the object name that Sample gives itself.
        for (QWidget* sample : findChildren<QWidget*>("sample")) sample->update();
        return true;
    }

  protected:
    virtual void fill(desktop::Form& form) = 0;
    Defaults& looks_;
};

class FontPage : public Page {
  public:
    using Page::Page;

  protected:
    void fill(desktop::Form& form) override { addFont(form, bind, looks_.font); }
};

class NumberPage : public Page {
  public:
    // The list offers masks without their decimals, so the current one is reduced in the same way
    // to match an entry. The looks keep the full mask until another is chosen.
    explicit NumberPage(Defaults& looks) : Page(looks), mask_(formats::withoutDecimals(looks.number.mask)) {
        // Halving turns the flags 1, 2 and 4 into the indexes 0, 1 and 2. The order must be that
        // of the captions in fill().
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
            // A mask that changes when its decimals are removed is a variant of another one and is
            // left out. Mask 0 is offered only if it is the current one.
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
                // Rebuilt from all three ticks: with the first and the last set it is 1 | 4 = 5.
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
        // All three lists are there for any part, but those that don't concern it are disabled:
        // labels have no use for the alignment of numbers, nor values for that of rows and
        // columns.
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
    // The pages keep references to this copy, so it is declared before the sheet and outlives it.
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
