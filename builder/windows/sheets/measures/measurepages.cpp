/*
 * Builds the three pages that edit a measure: its general settings, where its values come from,
 * and how they roll up. The pages share one working copy and the type kept beside it, so a type
 * picked on one page decides what the others offer. Each page reads the model once, then works out
 * anew what can be chosen whenever it is shown; its controls ask that result whether they are
 * usable. Where a change can make other settings invalid, the page puts them right at once through
 * the rules for measure choices.
 */
#include "builder/windows/sheets/measures/measurepages.h"

#include <algorithm>

#include <QAbstractButton>
#include <QButtonGroup>
#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>

#include "builder/windows/sheets/shared/associationlist.h"
#include "builder/windows/sheets/shared/calculationbutton.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "desktop/guard.h"
#include "desktop/sheets/sheet.h"
#include "desktop/text.h"

namespace windows {

using desktop::Form;

// A derived page calls this before it adds controls, because they read model_, facts_ and can_.
// The facts are taken once, so they describe the model as it was when the page was built.
void MeasurePage::build() {
    model_ = BuilderWindow::of(*this).document().model();
    facts_ = factsOf(model_, edit.object());
    can_ = choicesFor(*edit, type(), facts_);
    // can_ has to be fresh before the callbacks of the derived page use it, so this one is
    // registered ahead of them.
    bind.onShow([this] { can_ = choicesFor(*edit, type(), facts_); });
}

// The type is read when the function runs, not when it is made, so a later change of type is
// respected.
std::function<void()> MeasurePage::settles() {
    return [this] { settle(*edit, type(), facts_); };
}

// ---- General

void MeasureGeneralPage::build() {
    constexpr int LargestScale = 16;
    MeasurePage::build();
    Form form(*this);
    // Reads can_ at the moment of asking. A copy of the flag taken here would stay as it was at
    // build time.
    const auto hasValues = [this] { return can_.values.enabled; };
    const auto name = [&](const char* label, std::string& value) {
        QLineEdit* field = form.edit(label);
        field->setPlaceholderText(desktop::qt(textOf(MessageId::PlaceholderFromMeasureName)));
        bind(field, value).usable(hasValues);
    };
    name("M&easure label:", edit->label);
    name("&Short name:", edit->shortName);
    buildStorage(form);
    bind(form.number("&Output scale:"), edit->scale).between(0, LargestScale).usable(hasValues);
    bind(form.list("&Missing value:", options(MessageId::ListMissingValue)), edit->missingValue)
        .usable(hasValues)
        .changed(settles());
    bind(form.check("&Reverse the sign"), edit->reverseSign).usable(hasValues);
    bind(form.check("Allow currency con&version"), edit->currency).usable([this] { return can_.currency.enabled; });
    bind(form.check("Measure Folder"), edit->folder).usable([this] { return can_.folder.enabled; });
}

void MeasureGeneralPage::buildStorage(Form& form) {
    constexpr int MostDecimals = 9;
    QComboBox* storage = form.list("Storage &type:", options(MessageId::ListStorageType));
    // The choice goes through chooseStorage instead of settle, since the decimals depend on the
    // storage.
    bind(storage, edit->storage).usable([this] { return can_.storage.enabled; }).changed([this] {
        chooseStorage(*edit, type(), edit->storage);
    });
    bind(form.number("&Precision:"), edit->decimals).between(0, MostDecimals).usable([this] {
        return can_.decimals.enabled;
    });
    bind.onShow([this, storage] { setShown(*storage, can_.storage.shown); });
}

// ---- Type

void MeasureTypePage::build() {
    constexpr int Lines = 4;
    MeasurePage::build();
    Form form(*this);
    QButtonGroup* types =
        form.choice("Values from:", {{"C&olumn", static_cast<int>(MeasureType::Column)},
                                     {"&Calculated", static_cast<int>(MeasureType::Calculated)},
                                     {"Cate&gory Count", static_cast<int>(MeasureType::CategoryCount)}});
    // type() returns a reference into the working copy, so the buttons write to the very place
    // that the other pages and the final check read.
    bind(types, type()).changed([this] { chooseType(); });

    auto* columns = new AssociationList(ObjectType::Measure, edit->associations, {}, this);
    columns_ = edit->associations.size();
    connect(columns, &AssociationList::changed, this, desktop::guard([this] {
                // Only the step from no column to some takes over the storage. Going from 0 to 1
                // does, going from 1 to 2 doesn't, so a further column leaves the storage alone.
                if (columns_ == 0 && !edit->associations.empty()) takeStorage();
                columns_ = edit->associations.size();
                sheet()->refresh();
            }));
    QPlainTextEdit* calculation = form.text("Calc&ulation:", Lines);
    bind(calculation, edit->expression);
    QPushButton* write = addCalculationButton(form, bind, edit.copy(), MessageId::MeasureCalculation);
    buildLevels(form);
    form.fill(columns);
    // The pointers to the controls are locals of build and must be captured by value, as this runs
    // after build has returned.
    bind.onShow([=, this] {
        for (QAbstractButton* button : types->buttons())
            button->setEnabled(std::ranges::count(can_.type.values, types->id(button)) > 0);
        columns->setVisible(can_.columns.shown);
        columns->setEnabled(can_.columns.enabled);
        setShown(*calculation, can_.calculation.shown);
        write->setVisible(can_.calculation.shown);
    });
}

// Without it a measure keeps whole numbers only, and the decimals of its column would be lost.
void MeasureTypePage::takeStorage() {
    // A storage that was already chosen stays. The caller has made sure that there is an
    // association, which front() below relies on.
    if (edit->storage != MeasureStorage::Default) return;
    const std::string& name = edit->associations.front().label;
    const std::vector<LwColumn> all = associationColumns(model_, edit->associations);
    // The first association decides, found by its label among the columns. Without a match,
    // storage and decimals stay as they are.
    const auto column = std::ranges::find(all, name, [](const LwColumn& each) { return each.name(); });
    if (column == all.end()) return;
    const NumberForm form = column->measureStorage();
    edit->storage = form.storage;
    edit->decimals = form.decimals;
}

void MeasureTypePage::chooseType() {
    // The level lists may show a level that nobody picked, so the first switch to counting takes
    // what they show. A level that is set already is kept.
    if (type() == MeasureType::CategoryCount && !edit->countedLevel) chooseLevel();
    settle(*edit, type(), facts_);
}

void MeasureTypePage::buildLevels(Form& form) {
    std::vector<desktop::Option> names;
    for (const LwDimension& dimension : model_.dimensions()) {
        if (countableLevels(dimension).empty()) continue;
        // The size before the push is the place this dimension is about to get. Dimensions without
        // countable levels take no place: if the second of three has none, the third gets place 1.
        if (edit->countedLevel && edit->countedLevel.dimension() == dimension)
            dimension_ = static_cast<int>(dimensions_.size());
        names.push_back({dimension.name(), static_cast<std::int64_t>(dimensions_.size())});
        dimensions_.push_back(dimension);
    }
    QComboBox* dimensions = form.list("&Dimension:", names);
    bind(dimensions, dimension_).changed([this] {
        // The old place belongs to the levels of the previous dimension and could lie beyond the
        // end of the new list.
        level_ = 0;
        showLevels();
        chooseLevel();
    });
    levelList_ = form.list("&Level:");
    showLevels();
    const auto place = std::ranges::find(levels_, edit->countedLevel);
    // A counted level that isn't listed gives -1, so that no other level passes for it. With no
    // counted level the place is meaningless, and the next line sets it to 0.
    level_ = edit->countedLevel && place == levels_.end() ? -1 : static_cast<int>(place - levels_.begin());
    if (!edit->countedLevel) level_ = 0;
    bind(levelList_, level_).changed([this] { chooseLevel(); });
    bind.onShow([this, dimensions] {
        for (QComboBox* list : {dimensions, levelList_}) {
            setShown(*list, can_.countedLevel.shown);
            list->setEnabled(can_.countedLevel.enabled);
        }
    });
}

void MeasureTypePage::showLevels() {
    levels_.clear();
    if (!dimensions_.empty()) levels_ = countableLevels(dimensions_[static_cast<std::size_t>(dimension_)]);
    levelList_->clear();
    // The count before the item is added is its place in levels_, which chooseLevel uses to find
    // the level again.
    for (const LwLevel& level : levels_) levelList_->addItem(desktop::qt(level.name()), levelList_->count());
}

void MeasureTypePage::chooseLevel() {
    // A level_ of -1 becomes a huge number here and fails the range check, as does 0 when there
    // are no levels. Both end in an empty level.
    const auto place = static_cast<std::size_t>(level_);
    edit->countedLevel = place < levels_.size() ? levels_[place] : LwLevel();
}

// ---- Rollup

void MeasureRollupPage::build() {
    MeasurePage::build();
    for (const LwMeasure& measure : model_.measures()) {
        const Edit<LwMeasure> settings(measure);
        // Default counts as adding up, just like Sum. Folders and the measure itself can't be
        // weights and are left out below.
        const bool addsUp = settings->rollup == Rollup::Default || settings->rollup == Rollup::Sum;
        if (measure != edit.object() && !settings->folder) candidates_.push_back({settings->name, addsUp});
    }
    Form form(*this);
    const auto list = [&](const char* label, MessageId entries, auto& value, Choice MeasureChoices::*choice) {
        QComboBox* made = form.list(label);
        // The pointer to member lets one helper serve four lists, each looking up its own choice
        // in the current can_. The full set of options is copied into the callback, which outlives
        // build.
        bind.onShow([=, this, all = options(entries)] { offer(*made, all, can_.*choice); });
        bind(made, value).usable([this, choice] { return (can_.*choice).enabled; }).changed(settles());
    };
    list("Regu&lar timing:", MessageId::ListTiming, edit->timing, &MeasureChoices::timing);
    list("Regular rollu&p:", MessageId::ListRollup, edit->rollup, &MeasureChoices::rollup);
    addWeight(form, "Regular &weight:", weight_, &MeasureChoices::weight);
    list("T&ime state rollup:", MessageId::ListTimeRollup, edit->timeRollup, &MeasureChoices::timeRollup);
    addWeight(form, "&Time state weight:", timeWeight_, &MeasureChoices::timeWeight);
    list("Dupli&cates rollup:", MessageId::ListDuplicatesRollup, edit->duplicatesRollup,
         &MeasureChoices::duplicatesRollup);
    addWeight(form, "&Duplicate weight:", duplicatesWeight_, &MeasureChoices::duplicatesWeight);
    bind(form.check("I&gnore missing values in average and weighted average time-state rollups"), edit->ignoreMissing)
        .usable([this] { return can_.ignoreMissing.enabled; });
}

void MeasureRollupPage::addWeight(Form& form, const char* label, Weight& weight, Choice MeasureChoices::*choice) {
    weight.list = form.list(label);
    bind.onShow([this, &weight, choice] { showWeight(weight, can_.*choice); });
    bind(weight.list, weight.choice).usable([this, choice] { return (can_.*choice).enabled; }).changed([this, &weight] {
        // Place 0 is the entry without a measure and stores an empty name. The others are one
        // higher than their index, so place 3 means candidates_[2].
        const auto place = static_cast<std::size_t>(weight.choice);
        (*edit).*weight.name = place == 0 ? std::string() : candidates_[place - 1].name;
    });
}

// What weighs a regular average must add up. A count takes any measure: it counts where that one has values.
void MeasureRollupPage::showWeight(Weight& weight, const Choice& choice) {
    // The three weights differ only by address here; the label and the filter concern the regular
    // one alone.
    const bool counts = type() == MeasureType::CategoryCount, isRegular = &weight == &weight_;
    const std::string& now = (*edit).*weight.name;
    if (isRegular)
        setLabel(*weight.list, textOf(counts ? MessageId::ActivityMeasureLabel : MessageId::RegularWeightLabel) + ":");
    setShown(*weight.list, choice.shown);
    weight.list->clear();
    weight.list->addItem(counts ? desktop::qt(textOf(MessageId::AllMeasures)) : QString(), 0);
    // If the stored name is no longer among the candidates, the choice stays at -1 and the name
    // isn't replaced by another.
    weight.choice = now.empty() ? 0 : -1;
    for (std::size_t i = 0; i < candidates_.size(); ++i) {
        const Candidate& each = candidates_[i];
        const int place = static_cast<int>(i) + 1;
        // The stored weight is listed even if it doesn't add up, so that showing the page doesn't
        // hide it. Skipped candidates keep their place: if the second of three is skipped, the
        // entries carry 0, 1 and 3.
        if (isRegular && !counts && !each.addsUp && each.name != now) continue;
        weight.list->addItem(desktop::qt(each.name), place);
        if (each.name == now) weight.choice = place;
    }
}

}  // namespace windows
