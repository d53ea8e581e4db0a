/*
 * Keeps controls and the values they show in step. Binding a control wraps it and its value in one
 * of the Kinds and hands this to add(), which fills the control and listens for the user's
 * changes. A change goes through touched(): the binding tries to take it, then the followers run
 * and show() brings the controls up to date. What is refused stays pending, so show() leaves it
 * alone and take() can report it later. Bindings hold references to the values, which therefore
 * must outlive the binder.
 */
#include "desktop/sheets/binder.h"

#include <cmath>

#include <QAbstractButton>
#include <QButtonGroup>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QLocale>
#include <QPlainTextEdit>
#include <QSignalBlocker>

#include "desktop/dialogs/dateedit.h"
#include "desktop/dialogs/edits.h"
#include "desktop/dialogs/numberedit.h"
#include "desktop/guard.h"
#include "desktop/style.h"
#include "desktop/text.h"
#include "desktop/texts.h"
#include "platform/text/text.h"

namespace desktop {
namespace {

// A double keeps 15 decimal digits reliably, so 0.1 is shown as 0.1 and not as
// 0.10000000000000001.
constexpr int Digits = 15;

// Numbers as the user's region writes them, without signs between thousands: "1.5" is no German fifteen.
QLocale numbers() {
    QLocale locale;
    locale.setNumberOptions(QLocale::OmitGroupSeparator | QLocale::RejectGroupSeparator);
    return locale;
}

}  // namespace

Binding& Binding::named(std::string name) {
    name_ = std::move(name);
    return *this;
}
Binding& Binding::atMost(std::size_t characters) {
    atMost_ = characters;
    return *this;
}
// Text bindings check this even if the user changed nothing, so a field that was empty from the
// start is refused too; the limit of atMost() counts only once a change is pending.
Binding& Binding::required() {
    required_ = true;
    return *this;
}
Binding& Binding::between(double least, double most) {
    least_ = least;
    most_ = most;
    return *this;
}
Binding& Binding::rule(std::function<std::string()> refused) {
    refused_ = std::move(refused);
    return *this;
}
// add() has run before this is set, so the rule first takes effect at the next Binder::show().
Binding& Binding::usable(std::function<bool()> rule) {
    usable_ = std::move(rule);
    return *this;
}
Binding& Binding::changed(std::function<void()> follow) {
    changed_ = std::move(follow);
    return *this;
}

void Binding::enable(bool usable) {
    control_.setEnabled(usable);
}

// The label is found by its buddy among the labels under the control's parent, so there must be a
// parent. "&Source:" becomes "Source"; without such a label the objectName serves.
std::string Binding::name() const {
    if (!name_.empty()) return name_;
    for (const QLabel* label : control_.parentWidget()->findChildren<QLabel*>())
        if (label->buddy() == &control_) return utf8(label->text().remove(u'&').remove(u':'));
    return utf8(control_.objectName());
}

// The controls that can be bound.
class Binder::Kinds {
  public:
    // Texts: of a line, of several lines, of an editable list.
    template <class Control>
    class TextBinding : public Binding {
      public:
        TextBinding(Control& control, std::string& value) : Binding(control), control_(control), value_(value) {}

        // Text that is right already isn't set again, as that would move the cursor while the user
        // types. Signals are blocked because QPlainTextEdit::textChanged also reports changes by
        // code, which would count as the user's.
        void show() override {
            if (typed() == value_) return;
            const QSignalBlocker quiet(control_);
            if constexpr (std::same_as<Control, QPlainTextEdit>)
                control_.setPlainText(qt(value_));
            else if constexpr (std::same_as<Control, QComboBox>) {
                const int index = control_.findText(qt(value_));
                control_.setCurrentIndex(index);
                if (control_.isEditable()) control_.setEditText(qt(value_));
            } else
                control_.setText(qt(value_));
        }

        std::optional<Refusal> take() override {
            std::string text = typed();
            const std::size_t length = platform::characterCount(text);
            if (required_ && platform::trim(text).empty())
                return Refusal{&control_, utf8(shown(Text::Required, {qt(name())})), utf8(shown(Text::RequiredHelp))};
            if (!pending_) return {};
            if (length > atMost_)
                return Refusal{&control_, utf8(shown(Text::TooLong, {qt(name()), QString::number(atMost_)})),
                               utf8(shown(Text::TooLongHelp, {QString::number(length)}))};
            // Stored as typed: trimming serves only the test for emptiness, so " a" keeps its
            // blank.
            value_ = std::move(text);
            return {};
        }

      private:
        std::string typed() const {
            if constexpr (std::same_as<Control, QPlainTextEdit>)
                return utf8(typedText(control_));
            else if constexpr (std::same_as<Control, QComboBox>)
                return utf8(control_.currentText());
            else
                return utf8(control_.text());
        }
        Control& control_;
        std::string& value_;
    };

    class NumberBinding : public Binding {
      public:
        using Get = std::function<double()>;
        using Set = std::function<void(double)>;
        NumberBinding(QLineEdit& edit, bool whole, Get get, Set set)
            : Binding(edit), edit_(edit), whole_(whole), get_(std::move(get)), set_(std::move(set)) {}

        // Compares numbers, not texts: if the value is 1.5, a typed "1.50" stays as it is. `ok`
        // matters because text that is no number reads as 0, which may well be the value.
        void show() override {
            bool ok = false;
            if (numbers().toDouble(edit_.text(), &ok) == get_() && ok) return;
            edit_.setText(numbers().toString(get_(), 'g', Digits));
        }

        // The value is written after the last test, so it keeps its former number while the field
        // holds something unusable. A whole number has to equal its floor: 3 passes, 2.5 doesn't.
        std::optional<Refusal> take() override {
            if (!pending_) return {};
            bool ok = false;
            const QString text = edit_.text().trimmed();
            const double number = numbers().toDouble(text, &ok);
            const QString half = numbers().toString(0.5);
            if (!ok || !std::isfinite(number) || (whole_ && number != std::floor(number)))
                return refused(whole_ ? shown(Text::WholeNumber, {qt(name())})
                                      : shown(Text::Number, {qt(name()), half}));
            if (number < least_ || number > most_)
                return refused(shown(Text::Between, {qt(name()), numbers().toString(least_, 'g', Digits),
                                                     numbers().toString(most_, 'g', Digits)}));
            set_(number);
            return {};
        }

      private:
        Refusal refused(const QString& text) {
            const QString typed = edit_.text();
            return {&edit_, utf8(text), utf8(typed.isEmpty() ? QString() : shown(Text::NotOne, {typed}))};
        }
        QLineEdit& edit_;
        bool whole_;
        Get get_;
        Set set_;
    };

    // A box with a tick, or one of several values.
    class ChoiceBinding : public Binding {
      public:
        ChoiceBinding(QWidget& control, std::function<void()> show, std::function<void()> take)
            : Binding(control), show_(std::move(show)), take_(std::move(take)) {}
        void show() override { show_(); }
        std::optional<Refusal> take() override {
            if (pending_) take_();
            return {};
        }

      private:
        std::function<void()> show_, take_;
    };

    class DateBinding : public ChoiceBinding {
      public:
        DateBinding(DateEdit& edit, std::function<void()> show, std::function<void()> take)
            : ChoiceBinding(edit, std::move(show), std::move(take)), edit_(edit) {}
        // What the edit itself refuses is reported whether or not a change is pending, and the
        // value isn't touched.
        std::optional<Refusal> take() override {
            if (edit_.refused().isEmpty()) return ChoiceBinding::take();
            return Refusal{&edit_, utf8(shown(Text::DateRefused, {qt(name()), edit_.refused()})),
                           utf8(shown(Text::DateRefusedHelp))};
        }

      private:
        DateEdit& edit_;
    };

    class GroupBinding : public ChoiceBinding {
      public:
        // The first button stands for the group as its control, so the group needs a button before
        // it is bound. Whether that button is enabled decides for the whole group in
        // Binder::take().
        GroupBinding(QButtonGroup& buttons, std::function<void()> show, std::function<void()> take)
            : ChoiceBinding(*buttons.buttons().front(), std::move(show), std::move(take)), buttons_(buttons) {}
        void enable(bool usable) override {
            for (QAbstractButton* button : buttons_.buttons()) button->setEnabled(usable);
        }

      private:
        QButtonGroup& buttons_;
    };
};

Binder::Binder() = default;
Binder::~Binder() = default;

// The control is filled before its signal is connected, so this first show() isn't taken for a
// change by the user. Bindings are held by pointer, so `added` stays valid when the vector grows.
// The connection captures `this`: the binder has to stay in place while the control can send
// signals.
template <class Control, class Signal>
Binding& Binder::add(Control* control, Signal edited, std::unique_ptr<Binding> binding,
                     std::function<void()> exchange) {
    binding->exchange_ = std::move(exchange);
    binding->show();
    Binding& added = *bindings_.emplace_back(std::move(binding));
    QObject::connect(control, edited, control, guard([this, &added] { touched(added); }));
    return added;
}

Binding& Binder::operator()(QLineEdit* edit, std::string& value) {
    return add(edit, &QLineEdit::textEdited, std::make_unique<Kinds::TextBinding<QLineEdit>>(*edit, value),
               exchangeOf(value));
}

Binding& Binder::operator()(QPlainTextEdit* edit, std::string& value) {
    return add(edit, &QPlainTextEdit::textChanged, std::make_unique<Kinds::TextBinding<QPlainTextEdit>>(*edit, value),
               exchangeOf(value));
}

Binding& Binder::operator()(QComboBox* list, std::string& value) {
    Binding& binding = add(list, &QComboBox::activated, std::make_unique<Kinds::TextBinding<QComboBox>>(*list, value),
                           exchangeOf(value));
    // `activated` reports a chosen entry, not typing, so the line of an editable list is connected
    // too. The list must be editable before it is bound, or lineEdit() is null here.
    if (QLineEdit* edit = list->lineEdit())
        QObject::connect(edit, &QLineEdit::textEdited, list, guard([this, &binding] { touched(binding); }));
    return binding;
}

// Relies on `clicked`, which setChecked() doesn't send; with `toggled`, show() would look like a
// change by the user.
Binding& Binder::operator()(QAbstractButton* box, bool& value) {
    const auto show = [box, &value] { box->setChecked(value); };
    const auto take = [box, &value] { value = box->isChecked(); };
    return add(box, &QAbstractButton::clicked, std::make_unique<Kinds::ChoiceBinding>(*box, show, take),
               exchangeOf(value));
}

Binding& Binder::operator()(QLineEdit* edit, double& value) {
    const auto get = [&value] { return value; };
    const auto set = [&value](double number) { value = number; };
    return add(edit, &QLineEdit::textEdited, std::make_unique<Kinds::NumberBinding>(*edit, false, get, set),
               exchangeOf(value));
}

Binding& Binder::operator()(NumberEdit* edit, double& value) {
    const auto show = [edit, &value] {
        if (edit->value() != value || !edit->hasValue()) edit->setValue(value);
    };
    const auto take = [edit, &value] { value = edit->value(); };
    return add(edit, &QLineEdit::textEdited, std::make_unique<Kinds::ChoiceBinding>(*edit, show, take),
               exchangeOf(value));
}

Binding& Binder::date(DateEdit* edit, Access access) {
    const auto show = [edit, get = access.get] { edit->setValue(static_cast<int>(get())); };
    const auto take = [edit, set = access.set] { set(edit->value()); };
    return add(edit, &DateEdit::changed, std::make_unique<Kinds::DateBinding>(*edit, show, take), access.exchange());
}

// The limits come from the type of the value: for a std::int8_t they are -128 and 127, so 200 is
// refused rather than mangled by the cast. A later between() replaces them.
Binding& Binder::number(QLineEdit* edit, Access access) {
    const auto get = [get = access.get] { return static_cast<double>(get()); };
    const auto set = [set = access.set](double number) { set(static_cast<std::int64_t>(number)); };
    return add(edit, &QLineEdit::textEdited, std::make_unique<Kinds::NumberBinding>(*edit, true, get, set),
               access.exchange())
        .between(access.least, access.most);
}

Binding& Binder::choice(QComboBox* list, Access access) {
    const auto show = [list, get = access.get] {
        list->setCurrentIndex(list->findData(QVariant::fromValue<qlonglong>(get())));
    };
    const auto take = [list, set = access.set] {
        if (list->currentIndex() >= 0) set(list->currentData().toLongLong());
    };
    return add(list, &QComboBox::activated, std::make_unique<Kinds::ChoiceBinding>(*list, show, take),
               access.exchange());
}

// The values serve as button ids, and checkedId() is -1 if no button is checked. An exclusive
// group won't let its checked button be unchecked, hence the switch around the loop. The empty
// exchange makes toBlame() pass the group over.
Binding& Binder::choice(QButtonGroup* buttons, Access access) {
    const auto show = [buttons, get = access.get] {
        if (QAbstractButton* button = buttons->button(static_cast<int>(get()))) return button->setChecked(true);
        buttons->setExclusive(false);  // a value that none of them has: none is chosen
        for (QAbstractButton* button : buttons->buttons()) button->setChecked(false);
        buttons->setExclusive(true);
    };
    const auto take = [buttons, set = access.set] {
        if (buttons->checkedId() != -1) set(buttons->checkedId());
    };
    return add(buttons, &QButtonGroup::idClicked, std::make_unique<Kinds::GroupBinding>(*buttons, show, take), {});
}

// `other` starts as the value at the time of binding. If that was 5 and the user made it 8, the
// first call writes 5 and keeps 8, and the second writes 8 again.
std::function<void()> Binder::Access::exchange() const {
    return [get = get, set = set, other = get()]() mutable {
        const std::int64_t now = get();
        set(std::exchange(other, now));
    };
}

// `pending_` is set before take(), which would otherwise write nothing. After a refusal no
// follower runs and the value keeps its former content. The flag is cleared before show(), so that
// this control is also brought in line with its value. A rule() isn't asked here but in
// Binder::take().
void Binder::touched(Binding& binding) {
    refuse(binding.control_, false);
    binding.edited_ = binding.pending_ = true;
    if (binding.take()) return;
    binding.pending_ = false;
    if (binding.changed_) binding.changed_();
    for (const auto& follow : changed_) follow();
    show();
}

// A pending control keeps what was typed, but its usable() rule is asked all the same. It can thus
// be disabled while it holds a refused entry, and take() then skips it.
void Binder::show() {
    for (const auto& follow : shown_) follow();
    for (const auto& binding : bindings_) {
        if (!binding->pending_) binding->show();
        if (binding->usable_) binding->enable(binding->usable_());
    }
}

// The first exchange puts back the value from the time of binding, the second restores the current
// one, so the calls must stay paired. One change is undone at a time: if two controls each break
// `agrees`, undoing either isn't enough and the result is null.
QWidget* Binder::toBlame(const std::function<bool()>& agrees) {
    for (const auto& binding : bindings_) {
        if (!binding->edited_ || !binding->exchange_) continue;
        binding->exchange_();
        const bool agreed = agrees();
        binding->exchange_();
        if (agreed) return &binding->control_;
    }
    return nullptr;
}

// Disabled controls are skipped, so a required field that can't be used now doesn't hold up the
// user. Values taken before a refusal stay written. A rule() runs after its binding was taken and
// can therefore read the new value, which stays written even if the rule refuses it.
std::optional<Refusal> Binder::take() {
    for (const auto& binding : bindings_) {
        if (!binding->control_.isEnabled()) continue;
        if (auto refusal = binding->take()) return refusal;
        binding->pending_ = false;
        if (!binding->refused_) continue;
        if (std::string text = binding->refused_(); !text.empty())
            return Refusal{&binding->control_, std::move(text), {}};
    }
    return {};
}

}  // namespace desktop
