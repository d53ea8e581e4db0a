#include "desktop/sheets/wizard.h"

#include <QBoxLayout>
#include <QListWidget>
#include <QPushButton>

#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/text.h"
#include "desktop/texts.h"

namespace desktop {
namespace {

constexpr QSize PageSize{26, 16};  // the least, in line heights
constexpr int StepsWidth = 10;

}  // namespace

Wizard::Wizard(const std::string& title, Subject& subject, QWidget* parent)
    : Dialog(title, parent), subject_(subject), pages_(new PageStack(&body())) {
    pages_->setObjectName("pages");
    pages_->setMinimumSize(PageSize * fontMetrics().height());
    auto* layout = static_cast<QBoxLayout*>(body().layout());
    layout->setDirection(QBoxLayout::LeftToRight);
    layout->setSpacing(space::Group);
    layout->addWidget(pages_, 1);

    connect(pages_, &PageStack::entering, this, &Wizard::setButtons);
    connect(pages_, &PageStack::moved, this, [this] {
        orderTabs(*this);
        if (!focusFirst(*pages_->current())) focusDefault();
    });
    buttons_[Back] = addButton(utf8(shown(Text::Back)), [this] { goBack(); });
    buttons_[Next] = addButton(utf8(shown(Text::Next)), [this] { goNext(); });
    buttons_[Finish] = addButton(utf8(shown(Text::Finish)), [this] { accept(); });
    buttons_[Cancel] = addButton(utf8(shown(Text::Cancel)), [this] { reject(); });
}

void Wizard::enable(Button button, bool enabled) {
    buttons_[button]->setEnabled(enabled && !locked_);
    const bool next = buttons_[Next]->isEnabled();
    buttons_[Back]->setDefault(false);
    buttons_[next ? Next : Finish]->setDefault(true);
}

void Wizard::setCaption(Button button, const std::string& caption) {
    buttons_[button]->setText(qt(caption));
}

void Wizard::lock(bool locked) {
    locked_ = locked;
    if (locked)
        for (QPushButton* button : buttons_) button->setEnabled(false);
    else
        setButtons(pages_->currentIndex());
}

void Wizard::showSteps(const std::vector<std::string>& steps) {
    if (!steps_) {
        auto* list = new QListWidget(&body());
        list->setObjectName("steps");
        list->setSelectionMode(QAbstractItemView::NoSelection);
        list->setFocusPolicy(Qt::NoFocus);
        list->setFrameShape(QFrame::NoFrame);
        list->viewport()->setAutoFillBackground(false);
        showPicture(list);
        steps_ = list;
    }
    steps_->clear();
    for (const std::string& step : steps) steps_->addItem(qt(step));
}

void Wizard::setStep(int step) {
    if (!steps_) return;
    for (int i = 0; i < steps_->count(); ++i) {
        QFont font = steps_->font();
        font.setBold(i == step);
        steps_->item(i)->setFont(font);
    }
}

void Wizard::showPicture(QWidget* picture) {
    delete side_;
    steps_ = nullptr;
    side_ = picture;
    side_->setFixedWidth(StepsWidth * fontMetrics().height());
    static_cast<QBoxLayout*>(body().layout())->insertWidget(0, side_);
}

void Wizard::setButtons(int place) {
    const int last = pages_->count() - 1;
    enable(Back, place > 0);
    enable(Finish, place == last);
    enable(Next, place < last);
    enable(Cancel, true);
}

// Pages that refused to be entered have had the buttons set for them.
void Wizard::step(int direction) {
    std::array<bool, 4> before;
    for (std::size_t i = 0; i < before.size(); ++i) before[i] = buttons_[i]->isEnabled();
    if (pages_->step(direction)) return;
    for (std::size_t i = 0; i < before.size(); ++i) enable(static_cast<Button>(i), before[i]);
}

void Wizard::goNext() {
    step(+1);
}

void Wizard::goBack() {
    step(-1);
}

void Wizard::reject() {
    if (locked_) return;
    bool ends = false;
    guarded([&] { ends = mayCancel(); });
    if (!ends) return;
    guarded([this] { subject_.revert(); });
    Dialog::reject();
}

bool Wizard::agreed() {
    return pages_->agree() && pages_->apply() && subject_.commit();
}

void Wizard::opening() {
    subject_.opened();
    pages_->go(0) || pages_->step(+1);
}

}  // namespace desktop
