/*
 * Fills and reads three linked controls: a mode, the objects which that mode offers, and for
 * drill-through reports the reports of the chosen object. Each feeds the next: a new mode refills
 * the objects, and refilling the objects refills the reports. A choice by the user ends in show_,
 * called when the lists already hold the new state; refilling alone doesn't call it.
 */
#include "builder/windows/views/map/scopepanel.h"

#include <QButtonGroup>
#include <QComboBox>
#include <QHBoxLayout>
#include <QRadioButton>
#include <QSignalBlocker>

#include "builder/document/objectlists.h"
#include "builder/language/strings.h"
#include "builder/modelaccess/edit.h"
#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/text.h"

namespace windows {
namespace {

// Indexed by Mode, so the order must be that of the enum. The ampersand marks the shortcut letter
// and is taken out again for the object name.
constexpr const char* Captions[] = {"&Measures", "&Data Sources", "D&rillThrough"};

// What kind of object an entry is, where several stand in one list.
std::string withKind(const LwObject& object) {
    const auto cube = object.as<LwCube>();
    if (!cube) return "Measure: " + object.name();
    const LwCube group = cube.group();
    return group ? "Child Cube: " + group.name() + "\\" + cube.name() : "Dimvault: " + cube.name();
}

// Cubes and measures both carry reports; for any other object the list is empty.
std::vector<Report> reportsOf(const LwObject& owner) {
    if (const auto cube = owner.as<LwCube>()) return Edit<LwCube>(cube)->reports;
    if (const auto measure = owner.as<LwMeasure>()) return Edit<LwMeasure>(measure)->reports;
    return {};
}

}  // namespace

ScopePanel::ScopePanel(Document& document, std::function<void()> show, QWidget* parent)
    : QWidget(parent), document_(document), show_(std::move(show)), modes_(new QButtonGroup(this)) {
    using desktop::space::Edge;
    using desktop::space::Near;
    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins(Edge, Near, Edge, Near);
    layout->setSpacing(Edge);
    for (int mode = Measures; mode <= Reports; ++mode) {
        auto* button = new QRadioButton(Captions[mode], this);
        button->setObjectName(QString(Captions[mode]).remove('&'));
        modes_->addButton(button, mode);
        layout->addWidget(button);
    }
    // Checked before fillObjects() runs, because that asks mode(), and checkedId() is -1 as long
    // as no button is checked.
    modes_->button(Measures)->setChecked(true);
    for (QComboBox** list : {&objects_, &reports_}) {
        *list = new QComboBox(this);
        (*list)->setSizeAdjustPolicy(QComboBox::AdjustToContents);
        layout->addWidget(*list);
        // The lambda keeps the address of the member, not the box, and tells by it which list it
        // serves. activated comes only from the user, so setCurrentIndex() in the fill methods
        // doesn't lead back here.
        connect(*list, &QComboBox::activated, this, desktop::guard([this, list] {
            if (*list == objects_) fillReports();
            show_();
        }));
    }
    objects_->setObjectName("scope of");
    objects_->setAccessibleName("Scope of");
    reports_->setObjectName("report");
    reports_->setAccessibleName("Report");
    layout->addStretch();
    connect(modes_, &QButtonGroup::idClicked, this, desktop::guard([this] {
                fillObjects();
                show_();
            }));
    fillObjects();
}

ScopePanel::Mode ScopePanel::mode() const {
    return static_cast<Mode>(modes_->checkedId());
}
// The list holds ids, not objects, so each call looks the object up in the model as it is now. An
// index of -1 means that the list is empty.
LwObject ScopePanel::object() const {
    if (!document_.isOpen() || objects_->currentIndex() < 0) return {};
    return document_.model().find(objects_->currentData().toUInt());
}
std::string ScopePanel::report() const {
    return desktop::utf8(reports_->currentText());
}
bool ScopePanel::isComplete() const {
    return object() && (mode() != Reports || reports_->currentIndex() >= 0);
}

// The titles stand in the order of Mode, and each text must contain a %s: without one, replace()
// would throw.
std::string ScopePanel::title() const {
    if (!isComplete()) return {};
    constexpr MessageId titles[] = {MessageId::CaptionMeasureScope, MessageId::CaptionSourceScope,
                                    MessageId::CaptionReportScope};
    std::string title = language::LoadStringT(titles[mode()]);
    return title.replace(title.find("%s"), 2, mode() == Reports ? report() : object().name());
}

// What was chosen stays so, when the list still has it.
void ScopePanel::fillObjects() {
    // Kept before clear() drops it. As it is the id, the choice also survives a rename.
    const QVariant before = objects_->currentData();
    const QSignalBlocker quiet(objects_);
    objects_->clear();
    const auto add = [this](const LwObject& object, const std::string& text) {
        objects_->addItem(desktop::qt(text), object.id());
    };
    if (document_.isOpen()) {
        const LwModel model = document_.model();
        if (mode() == Sources)
            for (const LwDataSource& source : model.sources()) add(source, source.name());
        else
            for (const LwMeasure& measure : model.measures()) {
                const Edit<LwMeasure> settings(measure);
                // A folder with an expression of its own stays in the list; one that only groups
                // other measures is left out.
                if (settings->folder && settings->expression.empty()) continue;
                add(measure, mode() == Reports ? withKind(measure) : measure.name());
            }
        if (mode() == Reports)
            for (const LwCube& cube : cubeTree(model)) add(cube, withKind(cube));
    }
    // If the object with id 12 was chosen and is gone, findData() gives -1 and the first entry
    // takes its place; an empty list ends at -1.
    const int same = before.isValid() ? objects_->findData(before) : -1;
    objects_->setCurrentIndex(same >= 0 ? same : objects_->count() ? 0 : -1);
    fillReports();
}

void ScopePanel::fillReports() {
    // Reports are found again by name, so one of the same name stays chosen even when the object
    // above has changed.
    const QString before = reports_->currentText();
    reports_->clear();
    reports_->setVisible(mode() == Reports);
    if (mode() != Reports) return;
    for (const Report& report : reportsOf(object())) reports_->addItem(desktop::qt(report.name));
    const int same = reports_->findText(before);
    reports_->setCurrentIndex(same >= 0 ? same : reports_->count() ? 0 : -1);
}

// Anything but a measure counts as a data source. Checking a button from code doesn't send
// idClicked, so the list is refilled and show_ called by hand. An object that the list leaves out,
// such as a bare folder, doesn't change what fillObjects() chose.
void ScopePanel::choose(const LwObject& object) {
    modes_->button(object.as<LwMeasure>() ? Measures : Sources)->setChecked(true);
    fillObjects();
    if (const int place = objects_->findData(object.id()); place >= 0) objects_->setCurrentIndex(place);
    show_();
}

void ScopePanel::refresh() {
    fillObjects();
}

}  // namespace windows
