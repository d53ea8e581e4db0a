/*
 * Lets the user define, change and delete the report's named styles. The typed name leads:
 * followName() looks it up, loads its looks and ticks and enables the buttons, then followParts()
 * works out what the sample shows. Buttons and OK write through save(), which refreshes the list
 * and fields afterwards. Only ticked looks become part of a style; the rest is left open in its
 * definition.
 */
#include "client/windows/format/styledialog.h"

#include <QComboBox>
#include <QPushButton>

#include "client/report/report.h"
#include "client/windows/dialogs/confirm.h"
#include "client/windows/format/formatsheet.h"
#include "client/windows/format/sample.h"
#include "desktop/application.h"
#include "desktop/dialogs/ask.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"
#include "platform/text/text.h"

namespace windows {

using formats::StyleKind;

namespace {

constexpr std::size_t MostCharacters = 30;

void tellFailure(const platform::Result<void>& shared, QWidget* parent) {
    if (!shared) desktop::ask({.text = "The style can't be shared.", .help = shared.error().text}, parent);
}

}  // namespace

StyleDialog::StyleDialog(const actions::Scene& scene, formats::Defaults looks, QWidget* parent)
    : Dialog("Styles", parent), scene_(scene), ofSelection_(std::move(looks)) {
    desktop::setHelp(*this, 24200);
    desktop::Form form(body());
    names_ = form.editableList("Style &name:");
    bind(names_, name_).atMost(MostCharacters).changed([this] { followName(); });
    const char* const captions[Parts] = {"N&umber", "&Font", "Ali&gnment", "&Pattern"};
    for (std::size_t part = 0; part < Parts; ++part)
        bind(form.check(captions[part]), isSet_[part]).changed([this] { followParts(); });
    // The sample keeps a reference to shown_, so followParts() has to change that member in place
    // and then repaint.
    sample_ = new Sample(shown_);
    form.add("Sample:", sample_);
    bind(form.check("&Shared"), isShared_);
    addOkCancel();
    modify_ = addButton("&Modify...", [this] { modify(); });
    add_ = addButton("&Add", [this] { save(); });
    remove_ = addButton("&Delete", [this] { remove(); });
    showNames();
    // The first name is taken once the buttons exist, because followName() enables or disables
    // them. With no named style itemText() gives an empty text, and all three buttons stay off.
    name_ = desktop::utf8(names_->itemText(0));
    followName();
}

formats::FormatEditor StyleDialog::editor() const {
    return {scene_.report.grid(), scene_.report.formats()};
}
const formats::FormatList& StyleDialog::formats() const {
    return scene_.report.formats();
}

// ---- The fields

// Those that every report has can be typed in, to change how they look.
void StyleDialog::showNames() {
    names_->clear();
    for (const auto& [number, style] : formats().styles())
        if (formats::kindOfStyle(style.name) == StyleKind::Named) names_->addItem(desktop::qt(style.name));
    // Clearing and refilling the list changes the text in its edit field, so the name is put back
    // last.
    names_->setEditText(desktop::qt(name_));
}

int StyleDialog::known() const {
    return formats().findStyle(platform::trim(name_));
}

void StyleDialog::followName() {
    const int number = known();
    // The selection's looks fill in whatever the style leaves open. For an unknown name they are
    // all there is, while the ticks stay as they were.
    looks_ = ofSelection_;
    if (number != 0) {
        const formats::StyleDefinition style = formats().definition(number);
        looks_ = {.font = style.font.value_or(looks_.font),
                  .pattern = style.pattern.value_or(looks_.pattern),
                  .alignment = style.alignment.value_or(looks_.alignment),
                  .number = style.number.value_or(looks_.number)};
        // The order must be that of the enum Part: number, font, alignment, pattern.
        isSet_ = {style.number.has_value(), style.font.has_value(), style.alignment.has_value(),
                  style.pattern.has_value()};
        isShared_ = formats().styles().at(number).isShared;
    }
    const StyleKind kind = formats::kindOfStyle(platform::trim(name_));
    // A known style that isn't hidden can be modified, but only a Named one deleted. Adding needs
    // a name that is neither empty nor taken.
    modify_->setEnabled(number != 0 && kind != StyleKind::Hidden);
    add_->setEnabled(number == 0 && !platform::trim(name_).empty());
    remove_->setEnabled(number != 0 && kind == StyleKind::Named);
    followParts();
    bind.show();
}

void StyleDialog::followParts() {
    // Starting from the defaults makes a look fall back when its tick is removed; looks_ still
    // holds it, so ticking again brings it back.
    shown_ = formats().defaults();
    if (isSet_[Number]) shown_.number = looks_.number;
    if (isSet_[Font]) shown_.font = looks_.font;
    if (isSet_[Alignment]) shown_.alignment = looks_.alignment;
    if (isSet_[Pattern]) shown_.pattern = looks_.pattern;
    sample_->update();
}

formats::StyleDefinition StyleDialog::definition() const {
    formats::StyleDefinition style;
    if (isSet_[Number]) style.number = looks_.number;
    if (isSet_[Font]) style.font = looks_.font;
    if (isSet_[Alignment]) style.alignment = looks_.alignment;
    if (isSet_[Pattern]) style.pattern = looks_.pattern;
    return style;
}

// ---- The buttons

void StyleDialog::save() {
    const int number = known();
    // An existing style keeps its own spelling: typing "total" where "Total" exists writes to
    // "Total" and makes no second style.
    name_ = number != 0 ? formats().styles().at(number).name : platform::trim(name_);
    tellFailure(editor().setStyle(name_, definition(), isShared_), this);
    showNames();
    followName();
}

void StyleDialog::modify() {
    const bool isForExceptions = formats::kindOfStyle(name_) != StyleKind::Named;
    const formats::Defaults before = looks_;
    if (!editLooks("Format Categories", looks_, isForExceptions ? FormatPart::ExceptionStyle : FormatPart::Both, this))
        return;
    // A look that was changed gets its tick by itself, since it would not be saved otherwise.
    // Ticks that were set remain, even if their look is unchanged.
    isSet_[Number] = isSet_[Number] || looks_.number != before.number;
    isSet_[Font] = isSet_[Font] || looks_.font != before.font;
    isSet_[Alignment] = isSet_[Alignment] || looks_.alignment != before.alignment;
    isSet_[Pattern] = isSet_[Pattern] || looks_.pattern != before.pattern;
    save();
}

void StyleDialog::remove() {
    if (!confirm("Do you want to delete the style “" + name_ + "”?", "What looks like it gets the default looks.",
                 this))
        return;
    tellFailure(editor().removeStyle(known()), this);
    showNames();
    // The deleted name is no longer in the list, so the dialog moves on to the first one left.
    name_ = desktop::utf8(names_->itemText(0));
    followName();
}

// Returning false keeps the dialog open. An empty name, a hidden style or a style without changes
// is accepted with nothing saved. A new name is saved without a question, and only a changed
// existing style asks before it is replaced.
bool StyleDialog::agreed() {
    const int number = known();
    if (platform::trim(name_).empty() || formats::kindOfStyle(name_) == StyleKind::Hidden) return true;
    if (number != 0) {
        if (formats().definition(number) == definition() && formats().styles().at(number).isShared == isShared_)
            return true;
        if (!confirm(name_ + "\n\nDo you want to replace this existing style?", {}, this)) return false;
    }
    save();
    return true;
}

}  // namespace windows
