/*
 * Builds the two pages of a data source's sheet. SourcePage takes the file rows from SourceForm
 * and adds type, place and sign-ons around them; a change of type or place affects which of these
 * rows are shown or usable, which the onShow functions work out anew. SourceTimingPage keeps
 * several settings in members of its own, because their stored form differs from what the widgets
 * show: readTiming() and storeTiming() translate between the two. Both pages write to edit as the
 * user makes changes.
 */
#include "builder/windows/sheets/sources/sourcepage.h"

#include <algorithm>

#include <QAbstractButton>
#include <QButtonGroup>
#include <QComboBox>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>

#include "builder/windows/sheets/shared/buttonrow.h"
#include "builder/windows/sheets/shared/choice.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"
#include "builder/windows/shell/objectsheet.h"
#include "desktop/guard.h"
#include "desktop/text.h"

namespace windows {

using desktop::Form;

// ---- Source

void SourcePage::build() {
    // Kept in a member because the handlers of the rows refer to it after build() has returned.
    // The kind is passed as a function, since the type can change while the page is open.
    rows_ = std::make_unique<SourceForm>(*this, *edit, [this] { return kind(); });
    Form form(*this);
    rows_->addFile(form, "&Local data file:");
    QLineEdit* server = form.edit("Ser&ver data file:");
    bind(server, edit->serverPath);
    addType(form);
    rows_->addReading(form);
    addPlace(form);
    rows_->addSeparator(form, "F&ield delimiter:");
    addSignOns(form);
    addSynchronize(form);
    // Looked up by object name, which is the label given to addFile() without its ampersand and
    // colon; the two have to change together.
    auto* file = findChild<QLineEdit*>("Local data file");
    bind.onShow([=, this] {
        // On the server, a kind with a server path shows the server row and leaves the local file
        // usable too. Without such a path, the row is hidden and the local file can't be changed.
        const bool hasServerPath = kind() && kind()->onServer && edit->type != SourceType::DataSource;
        setShown(*server, edit->onServer && hasServerPath);
        file->setEnabled(!edit->onServer || hasServerPath);
    });
    // A file that isn't there now is no news to whoever only looks.
    const WindowHost::Quiet quiet(BuilderWindow::of(*this).host());
    try {
        rows_->readRanges();
    } catch (const LwError&) {
    }
}

// Kelvane models can't be read any more, but those that are there keep their type.
void SourcePage::addType(Form& form) {
    QComboBox* list = form.list("Source &type:");
    // Settled once, when the page is built. A new source has no object yet, so only its type
    // counts.
    const bool isFixed = isKelvane(edit->type) || (edit.object() && edit.object().package());
    bind(list, edit->type).usable([isFixed] { return !isFixed; }).changed([this] {
        // A kind that can't be on the server takes the source back to local. The tables are read
        // again because readRanges() compares the type as well as the path.
        if (!kind()->onServer) edit->onServer = false;
        rows_->readRanges();
    });
    bind.onShow([this, list] {
        // Filled anew at each show, because the place limits the choice: on the server, kinds that
        // can't be there are left out. The current kind is listed in either case, even if it is no
        // longer offered, so the list can show what the source has.
        list->clear();
        std::vector<const SourceKind*> kinds = offeredKinds();
        if (std::ranges::find(kinds, kind()) == kinds.end() && kind()) kinds.push_back(kind());
        for (const SourceKind* each : kinds)
            if (!edit->onServer || each->onServer || each == kind())
                list->addItem(desktop::qt(textOf(each->name)), static_cast<qlonglong>(each->type));
    });
}

void SourcePage::addPlace(Form& form) {
    bind(form.choice("Data source location:", {{"Lo&cal", 0}, {"Se&rver", 1}}), onServer_)
        .usable([this] { return kind() && kind()->onServer; })
        .changed([this] { edit->onServer = onServer_ != 0; });
    bind.onShow([this] { onServer_ = edit->onServer; });
}

void SourcePage::addSignOns(Form& form) {
    constexpr int Rows = 3;
    signOns_ = new QListWidget(this);
    // Room for three rows: with a font height of 16, 3 * (16 + 4) + 2 gives 62 pixels.
    signOns_->setMaximumHeight(Rows * (fontMetrics().height() + 4) + 2);
    form.add("Database Signons:", signOns_);
    QPushButton* change = form.button("&Edit...");
    connect(change, &QPushButton::clicked, this, desktop::guard([this] { editSignOn(); }));
    connect(signOns_, &QListWidget::itemActivated, this, desktop::guard([this] { editSignOn(); }));
    bind.onShow([this, change] {
        // Clearing the list loses the current row, so it is noted before and set again after.
        const int before = signOns_->currentRow();
        signOns_->clear();
        for (const LwSignOn& signOn : edit->signOns) signOns_->addItem(desktop::qt(signOn.name()));
        signOns_->setCurrentRow(before);
        setShown(*signOns_, !edit->signOns.empty());
        change->setVisible(!edit->signOns.empty());
    });
}

void SourcePage::editSignOn() {
    if (edit->signOns.empty()) return;
    // Without a current row currentRow() is -1, and the first sign-on is taken.
    const auto place = static_cast<std::size_t>(std::max(signOns_->currentRow(), 0));
    if (BuilderWindow::of(*this).showProperties(edit->signOns[place])) bind.show();
}

// Of a source that belongs to a package model.
void SourcePage::addSynchronize(Form& form) {
    // Only a source that is already in the model can be matched, so a new one gets no button.
    if (!edit.object() || !(isKelvane(edit->type) || edit.object().package())) return;
    auto* buttons = new ButtonRow(this);
    buttons->add("Synchroni&ze", [this] {
        ObjectSheet::of(*this)->beginStep();
        edit.object().matchColumns();
        ask(messageOf({MessageId::PackageSourceSynchronized}));
    });
    form.add(buttons);
}

bool SourcePage::leave() {
    auto* server = findChild<QLineEdit*>("Server data file");
    // A hidden server field doesn't count as missing, since the user couldn't fill it in. If it is
    // shown and empty, the page is left only when the user answers yes.
    const bool isMissing = edit->onServer && edit->serverPath.empty() && server->isVisible();
    if (!isMissing || ask(messageOf({MessageId::NoServerDataSource}, Answer::Yes)) == Answer::Yes) return true;
    server->setFocus();
    return false;
}

// ---- General

void SourceTimingPage::build() {
    const bool isPackage = edit->type == SourceType::Package;
    const bool isOfPackage = edit.object() && edit.object().kind() == ObjectType::PackageQuery;
    Form form(*this);
    form.group("Timing");
    const auto store = [this] { storeTiming(); };
    bind(form.check("&Generate categories"), categories_).changed(store);
    bind(form.check("&Dimvault creation"), cubes_).changed(store);
    // The pass matters only while cubes are made, so the choice is locked otherwise but keeps its
    // value.
    bind(form.choice("", {{"De&fault", 0}, {"G&enerate categories only", 1}, {"Create the Dimvault&s", 2}}), pass_)
        .usable([this] { return cubes_; })
        .changed(store);

    form.group("Uniqueness verification");
    bind(form.choice("", {{"&Verify category uniqueness", 0}, {"Ma&ximize data access speed", 1}}), fast_)
        .changed([this] {
            edit->maximizeSpeed = fast_ != 0;
            if (edit->maximizeSpeed) ask(messageOf({MessageId::AccessSpeedChosen}));
        });

    form.group("Processing");
    bind(form.check("Sets the current peri&od"), edit->setsCurrentPeriod);
    if (!isPackage && !isOfPackage)
        bind(form.check("&Contains externally rolled up measure values"), edit->preSummarized);
    // Multi-processing can be chosen for kinds on the server other than KelvaneQuery, and for a
    // type without a known kind.
    const auto canShare = [this] {
        const SourceKind* kind = sourceKind(edit->type);
        return !kind || (kind->onServer && edit->type != SourceType::KelvaneQuery);
    };
    bind(form.check("Enable &multi-processing"), processes_).usable(canShare).changed([this] {
        edit->multiProcess = processes_;
    });
    if (isOfPackage) bind(form.check("Perform in-database &aggregation"), edit->preAggregate);
    if (!isPackage) addSigns(form);
    if (isPackage || isOfPackage) {
        auto* buttons = new ButtonRow(this);
        buttons->add("&Reset Defaults", [this] { reset(); });
        form.add(buttons);
    }
    bind.onShow([this, canShare] {
        readTiming();
        fast_ = edit->maximizeSpeed;
        // Where the user can't choose, the box shows a fixed value: ticked for KelvaneQuery, clear
        // for the others. The stored setting isn't touched by this.
        processes_ = canShare() ? edit->multiProcess : edit->type == SourceType::KelvaneQuery;
    });
}

void SourceTimingPage::addSigns(Form& form) {
    form.group("International");
    // The inner functions outlive this call. They refer to the member and the field passed in, not
    // to the parameters, so they stay valid. A zero character stands for no sign and shows as an
    // empty field.
    const auto sign = [&](const char* label, std::string& typed, char& value) {
        bind(form.number(label), typed).atMost(1).changed([&typed, &value] {
            value = typed.empty() ? '\0' : typed.front();
        });
        bind.onShow([&typed, &value] { typed = value ? std::string(1, value) : std::string(); });
    };
    sign("100&0 separator:", thousands_, edit->thousandsSeparator);
    sign("Decimal se&parator:", decimal_, edit->decimalPoint);
}

// Two settings in one code: whether categories are made, and in which pass the cubes get their data.
void SourceTimingPage::readTiming() {
    constexpr std::int64_t Never = 4;
    // Codes 1 to 3 are the passes 0 to 2, while 0 and 4 both mean no cubes. Code 2, for instance,
    // gives pass_ 1, categories only. Without cubes pass_ is left alone, so ticking the box again
    // brings back the last choice.
    const std::int64_t cubes = std::get<std::int64_t>(edit.copy().get("GenerateDimvault"));
    categories_ = std::get<bool>(edit.copy().get("GenerateCategories"));
    cubes_ = cubes != 0 && cubes != Never;
    if (cubes_) pass_ = static_cast<int>(cubes) - 1;
}

void SourceTimingPage::storeTiming() {
    constexpr std::int64_t Never = 4;
    // The reverse of readTiming(): pass_ 2 is stored as 3, and no cubes as 4, also where 0 was
    // stored before.
    edit.copy().set("GenerateDimvault", cubes_ ? std::int64_t{pass_} + 1 : Never);
    edit.copy().set("GenerateCategories", categories_);
}

// Timing goes through the members and storeTiming(), which makes code 1 of pass 0. The other
// settings are written straight to edit, so the refresh at the end is needed to bring fast_ and
// processes_ into line. In-database aggregation and the signs stay as they are.
void SourceTimingPage::reset() {
    categories_ = cubes_ = true;
    pass_ = 0;
    storeTiming();
    if (edit->type != SourceType::Package) {
        edit->multiProcess = edit->preSummarized = edit->maximizeSpeed = false;
        edit->setsCurrentPeriod = true;
    }
    ObjectSheet::of(*this)->refresh();
}

}  // namespace windows
