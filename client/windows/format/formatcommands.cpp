/*
 * Carries out the commands of the Format menu and registers them with their captions and menus.
 * Two tables share the command numbers: one gives the function that runs and the one that tells
 * its state, the other the texts. The functions get a Scene, read the selection and the report
 * from it, mostly ask the user through a dialog, and then write through a FormatEditor, a change
 * of the grid's settings or a grid::Change. Cancelled dialogs for looks, sensitivity and currency
 * leave the report as it was.
 */
#include "client/windows/format/formatcommands.h"

#include <algorithm>

#include <QApplication>
#include <QSlider>

#include "client/formats/formateditor.h"
#include "client/page/actions/edits.h"
#include "client/page/page.h"
#include "client/report/currencychoices.h"
#include "client/windows/format/currencydialog.h"
#include "client/windows/format/exceptiondialog.h"
#include "client/windows/format/formatsheet.h"
#include "client/windows/format/styledialog.h"
#include "client/windows/report/reportcommands.h"
#include "desktop/application.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

using actions::ActionState;
using actions::Scene;
using formats::Defaults;
using formats::Format;
using support::TextId;

// Commands ask for this where they need it and keep none between calls, so it works on the grid
// and formats of the scene at hand.
formats::FormatEditor editor(const Scene& scene) {
    return {scene.report.grid(), scene.report.formats()};
}

// ---- Looks of the selected headings

// A number format belongs to the measure that is shown. A heading that is a measure itself has one for all.
QmdsId formattedMeasure(const Scene& scene) {
    // The answer is 0 only when the selected members are all measures. One heading of another kind
    // in the selection is enough to tie the number format to the current measure.
    const bool areMeasures = scene.page.selection().all([&](grid::MemberRef each) {
        const grid::Axis& axis = actions::axis(scene, each.axis);
        return scene.report.cube().category(axis.category(each.member)).isMeasure();
    });
    return areMeasures ? 0 : scene.report.grid().currentMeasure();
}

// Gathers the looks that a format refers to by its parts. Labels and values have a font and a
// pattern of their own, between which isLabel chooses, while the alignment is common to both. A
// format without a number format for this measure falls back to the one that the list holds for
// the measure.
Defaults looksOf(const Scene& scene, const Format& format, QmdsId measure, bool isLabel) {
    const formats::FormatList& all = scene.report.formats();
    const formats::Atom<formats::NumberFormat>* number = all.number(format, measure);
    return {.font = all.font(format.parts[isLabel ? Format::LabelFont : Format::ValueFont]),
            .pattern = all.pattern(format.parts[isLabel ? Format::LabelPattern : Format::ValuePattern]),
            .alignment = all.alignment(format.parts[Format::Alignment]),
            .number = number != nullptr ? number->value : all.numberOf(measure)};
}

// Shows the common looks of the selection for editing, then applies just the differences. The part
// decides which pages the sheet has and whether a new font or pattern goes to the labels, the
// values or both.
template <FormatPart part>
void format(const Scene& scene) {
    const std::vector<grid::MemberRef> members = scene.page.selection().members();
    const QmdsId measure = formattedMeasure(scene);
    // The selection must not be empty here; canFormat() sees to that, as the state of the three
    // commands that use this template.
    const grid::MemberRef& first = members.front();
    // With measure 0 the headings are measures themselves, so the number format on display is that
    // of the first one selected.
    const QmdsId shown = measure != 0 ? measure : actions::axis(scene, first.axis).category(first.member);
    const Defaults before = looksOf(scene, editor(scene).commonFormat(members), shown, part == FormatPart::Labels);
    // The untouched copy in before is what the edited looks are compared with, to tell what the
    // user changed.
    Defaults looks = before;
    if (!editLooks("Format Categories", looks, part, QApplication::activeWindow()) || looks == before) return;
    // What stays unset here was not changed in the sheet. If only the font differs under
    // FormatPart::Both, the choice holds a valueFont and a labelFont, and neither patterns,
    // alignment nor number.
    formats::FormatChoice choice;
    choice.measure = measure;
    if (looks.font != before.font) {
        if (part != FormatPart::Labels) choice.valueFont = looks.font;
        if (part != FormatPart::Values) choice.labelFont = looks.font;
    }
    if (looks.pattern != before.pattern) {
        if (part != FormatPart::Labels) choice.valuePattern = looks.pattern;
        if (part != FormatPart::Values) choice.labelPattern = looks.pattern;
    }
    if (looks.alignment != before.alignment) choice.alignment = looks.alignment;
    if (looks.number != before.number) choice.number = looks.number;
    editor(scene).set(members, choice);
}
ActionState canFormat(const Scene& scene) {
    return !scene.page.selection().isEmpty();
}

// The defaults are written back as a whole, not as differences, and need no selection.
void formatDefaults(const Scene& scene) {
    Defaults looks = scene.report.formats().defaults();
    if (editLooks("Format Default", looks, FormatPart::Defaults, QApplication::activeWindow()))
        editor(scene).setDefaults(looks);
}

// The editor's method is a template argument, so each use is a plain function of a Scene that fits
// into the table of actions.
template <void (formats::FormatEditor::*toggle)(const formats::FormatEditor::Members&)>
void toggleLook(const Scene& scene) {
    formats::FormatEditor edit = editor(scene);
    (edit.*toggle)(scene.page.selection().members());
}

// The dialog starts from the looks of the selection's values, not of its labels, with the number
// format of the current measure.
void editStyles(const Scene& scene) {
    const Format& format = editor(scene).commonFormat(scene.page.selection().members());
    StyleDialog(scene, looksOf(scene, format, scene.report.grid().currentMeasure(), false),
                QApplication::activeWindow())
        .run();
}

// ---- Figures that stand out

void highlight(const Scene& scene) {
    // Read before the change, because the undo texts depend on the direction: if highlighting is
    // on, this command turns it off and needs the texts for clearing.
    const bool isOn = scene.report.grid().settings().automaticExceptions;
    constexpr grid::UndoText on{TextId::UndoException, TextId::RedoException},
        off{TextId::UndoClearException, TextId::RedoClearException};
    actions::changeSettings(scene, isOn ? off : on,
                            [](grid::Settings& settings) { settings.automaticExceptions ^= true; });
}
// The tick tells whether highlighting is on; whether the command can be used depends on the report
// being an Explorer.
ActionState highlights(const Scene& scene) {
    return actions::ticked(scene.report.grid().settings().automaticExceptions, actions::isExplorer(scene));
}

// Lets the slider write straight into the caller's variable, which must outlive the dialog. After
// Cancel it may hold a moved value, so the caller has to go by the result of run().
class SensitivityDialog : public desktop::Dialog {
  public:
    SensitivityDialog(int& sensitivity, QWidget* parent) : Dialog("Automatic Exception Sensitivity", parent) {
        constexpr int Low = 1, High = 10;
        desktop::setHelp(*this, 767);
        desktop::Form form(body());
        auto* slider = new QSlider(Qt::Horizontal);
        // The range comes before the value, since a QSlider forces its value into the range it has
        // at that time. The signal is connected after both, so that setting up the slider doesn't
        // write to the caller's variable.
        slider->setRange(Low, High);
        slider->setPageStep(1);
        slider->setTickPosition(QSlider::TicksBelow);
        slider->setValue(sensitivity);
        form.add("Adjust &exception sensitivity:", slider);
        form.note("Further to the right more figures stand out.");
        connect(slider, &QSlider::valueChanged, this, [&sensitivity](int value) { sensitivity = value; });
        addOkCancel();
    }
};

void setSensitivity(const Scene& scene) {
    // A local copy takes the slider's movements; the settings get it only after OK, as one change
    // with its own undo text.
    int sensitivity = scene.report.grid().settings().sensitivity;
    if (!SensitivityDialog(sensitivity, QApplication::activeWindow()).run()) return;
    actions::changeSettings(scene, grid::UndoText::Sensitivity,
                            [&](grid::Settings& settings) { settings.sensitivity = sensitivity; });
}
ActionState canSetSensitivity(const Scene& scene) {
    return actions::isExplorer(scene);
}

void editExceptions(const Scene& scene) {
    ExceptionDialog(scene, QApplication::activeWindow()).run();
}

// ---- Currencies

void convertCurrency(const Scene& scene) {
    CurrencyDialog dialog(scene, QApplication::activeWindow());
    if (!dialog.run()) return;
    report::CurrencyChoices& choices = scene.report.currencies();
    // Relies on the currency choices having an entry for each measure that the dialog returns.
    const auto isOther = [&](QmdsId measure) { return choices.find(measure)->currency.name() != dialog.currency(); };
    const std::vector<QmdsId> measures = dialog.measures();
    // Nothing is recorded when the measures already have the chosen currency, or when the dialog
    // returned no measures. One that differs is enough to go on.
    if (std::ranges::none_of(measures, isOther)) return;
    // The change is opened before the choices are altered and closed after the grid was told that
    // its values are touched, so both steps lie within it.
    grid::Change change(scene.report.grid(), {TextId::UndoFormat, TextId::RedoFormat});
    for (const QmdsId measure : measures) choices.choose(measure, dialog.currency());
    scene.report.grid().touch(grid::Grid::Touched::Values);
    change.done();
}
// Converting takes a measure with a currency and a second currency to turn to; a cube with just
// one offers nothing to choose.
ActionState hasCurrencies(const Scene& scene) {
    return !scene.report.currencies().empty() && scene.report.cube().currencies().size() > 1;
}

// Pairs a command with what it does and with what tells its state. StylesMenu, StyleList and
// ExceptionsMenu are absent, because they have a caption and a place in a menu but nothing to run.
constexpr actions::Action all[] = {
    {FormatLabels, format<FormatPart::Labels>, canFormat},
    {FormatValues, format<FormatPart::Values>, canFormat},
    {FormatLabelsAndValues, format<FormatPart::Both>, canFormat},
    {FormatDefaults, formatDefaults, actions::always},
    {ToggleBold, toggleLook<&formats::FormatEditor::toggleBold>, canFormat},
    {ToggleItalic, toggleLook<&formats::FormatEditor::toggleItalic>, canFormat},
    {ShowAsMoney, toggleLook<&formats::FormatEditor::showAsMoney>, canFormat},
    {EditStyles, editStyles, actions::always},
    {HighlightExceptions, highlight, highlights},
    {SetSensitivity, setSensitivity, canSetSensitivity},
    {EditExceptions, editExceptions, actions::always},
    {ConvertCurrency, convertCurrency, hasCurrencies},
};
// The numbers must match those in the table of actions. In the longer texts a line break parts the
// description from a short name; a shortcut and an icon name may follow.
constexpr desktop::Command commands[] = {
    {FormatLabels, "&Labels Only...", "Changes the font, alignment, and patterns for labels.\nFormat labels"},
    {FormatValues, "&Values Only...", "Changes the numbers, font, alignment, and patterns for values.\nFormat values"},
    {FormatLabelsAndValues, "Labels &and Values...", "Changes the looks of labels and their values.\nFormat"},
    {FormatDefaults, "&Default...", "Changes the looks of all that has no other ones.\nDefault format"},
    {ToggleBold, "&Bold", "Makes the selection bold, or takes it back.\nBold", "Ctrl+B", "format-text-bold"},
    {ToggleItalic, "&Italic", "Makes the selection italic, or takes it back.\nItalic", "Ctrl+I", "format-text-italic"},
    {ShowAsMoney, "C&urrency", "Shows the selection's values as money.\nCurrency", "", "format-currency"},
    {StylesMenu, "St&yle"},
    {StyleList, "Styles"},
    {EditStyles, "&Styles...",
     "Defines a specific combination of format, font, color, pattern, and alignment.\nStyles"},
    {ExceptionsMenu, "&Exceptions"},
    {HighlightExceptions, "&Highlight", "Highlights values that differ from what was to be expected.\nHighlight"},
    {SetSensitivity, "Set &Sensitivity...", "Sets automatic exceptions sensitivity.\nAutomatic Exceptions Sensitivity"},
    {ConvertCurrency, "&Currency Conversion...", "Shows measures in another currency.\nCurrency conversion"},
    {EditExceptions, "Custom &Exceptions...", "Highlights values by rules of your own.\nCustom exceptions"},
};

}  // namespace

void addFormats(Registry& registry) {
    // The order here is the order in the menu. StylesMenu and ExceptionsMenu are entries of this
    // menu and get their own contents by the later calls of add().
    constexpr int formatMenu[] = {
        FormatLabelsAndValues, FormatLabels, FormatValues, FormatDefaults,     desktop::Separator, ToggleBold,
        ToggleItalic,          ShowAsMoney,  StylesMenu,   desktop::Separator, ExceptionsMenu,     ConvertCurrency};
    constexpr int styles[] = {StyleList, desktop::Separator, EditStyles};
    constexpr int exceptions[] = {HighlightExceptions, SetSensitivity, desktop::Separator, EditExceptions};
    registry.add(all, commands);
    registry.add(FormatMenu, formatMenu);
    registry.add(StylesMenu, styles);
    registry.add(ExceptionsMenu, exceptions);
}

// Makes one entry for each style in the report's list, in the order of that list. Whether an entry
// is enabled is settled when the list is made, from the selection at that time.
std::vector<desktop::MenuEntry> styleEntries(const Scene& scene) {
    std::vector<desktop::MenuEntry> entries;
    for (const auto& [number, style] : scene.report.formats().styles()) {
        entries.push_back(
            {.caption = desktop::utf8(desktop::qt(style.name).replace(u'&', QStringLiteral("&&"))),
             .run = [scene, name = style.name] { editor(scene).applyStyle(scene.page.selection().members(), name); },
             .state = canFormat(scene).isEnabled});
    }
    return entries;
}

}  // namespace windows
