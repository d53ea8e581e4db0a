// Ties controls to the values that they show.
//
//     bind(name, edit->label).atMost(255).required();
//     bind(kind, edit->kind).changed([this] { chooseKind(*edit); });
//     bind(weight, edit->weight).usable([this] { return edit->kind == Kind::Average; });
//
// A value is written when the user changes its control, and only then: a list that lacks the value leaves it as it is.
// What can't be taken yet stays in the control, untouched, until take() says why.
#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

class QAbstractButton;
class QButtonGroup;
class QComboBox;
class QLineEdit;
class QPlainTextEdit;
class QWidget;

namespace desktop {

class DateEdit;
class NumberEdit;

// Why a control's value can't be taken.
struct Refusal {
    QWidget* field;
    std::string text;
    std::string help;
};

class Binding {
  public:
    virtual ~Binding() = default;
    // How messages call it; without this, as its label does.
    Binding& named(std::string name);
    Binding& atMost(std::size_t characters);
    Binding& required();
    Binding& between(double least, double most);
    // A rule of its own: the reason why the value, which was taken already, is refused, or "".
    Binding& rule(std::function<std::string()> refused);
    // Whether the control can be used now.
    Binding& usable(std::function<bool()> rule);
    // The user has changed the control and the value was taken.
    Binding& changed(std::function<void()> follow);

  protected:
    friend class Binder;
    explicit Binding(QWidget& control) : control_(control) {}
    virtual void show() = 0;  // the control from the value
    virtual void enable(bool usable);
    virtual std::optional<Refusal> take() = 0;
    std::string name() const;

    QWidget& control_;
    std::string name_;
    std::size_t atMost_ = std::numeric_limits<std::size_t>::max();
    bool required_ = false;
    double least_ = std::numeric_limits<double>::lowest(), most_ = std::numeric_limits<double>::max();
    std::function<std::string()> refused_;
    std::function<bool()> usable_;
    std::function<void()> changed_;
    std::function<void()> exchange_;  // the value with the one that it had at first
    bool edited_ = false;
    bool pending_ = false;  // the user has changed it, and it wasn't taken yet
};

template <class Value>
concept Whole = (std::integral<Value> && !std::same_as<Value, bool>) || std::is_enum_v<Value>;

class Binder {
  public:
    Binder();
    ~Binder();

    Binding& operator()(QLineEdit* edit, std::string& value);
    Binding& operator()(QPlainTextEdit* edit, std::string& value);
    Binding& operator()(QComboBox* list, std::string& value);  // the chosen or typed text
    Binding& operator()(QAbstractButton* box, bool& value);
    Binding& operator()(QLineEdit* edit, double& value);
    Binding& operator()(NumberEdit* edit, double& value);
    template <std::integral Value>
    Binding& operator()(QLineEdit* edit, Value& value) {
        return number(edit, accessTo(value));
    }
    template <std::integral Value>
    Binding& operator()(DateEdit* edit, Value& value) {
        return date(edit, accessTo(value));
    }
    template <Whole Value>
    Binding& operator()(QComboBox* list, Value& value) {
        return choice(list, accessTo(value));
    }
    template <Whole Value>
    Binding& operator()(QButtonGroup* buttons, Value& value) {
        return choice(buttons, accessTo(value));
    }

    // Controls follow their values, but for what was typed and couldn't be taken yet.
    void show();
    // Takes what the user changed. The first refusal ends it.
    std::optional<Refusal> take();
    // Of the controls that the user has changed, the one without whose change `agrees` would be true; null: none is.
    // Groups of buttons are never to blame: they only say what the other controls mean.
    QWidget* toBlame(const std::function<bool()>& agrees);
    // These are called, in their order, after each change by the user and the binding's own `changed`.
    void onChange(std::function<void()> follow) { changed_.push_back(std::move(follow)); }
    // For labels and buttons, which no value is bound to: called whenever controls follow their values, before these.
    void onShow(std::function<void()> follow) { shown_.push_back(std::move(follow)); }

  private:
    struct Access {
        std::function<std::int64_t()> get;
        std::function<void(std::int64_t)> set;
        double least, most;
        std::function<void()> exchange() const;
    };
    template <class Value>
    static Access accessTo(Value& value) {
        double least = 0, most = 0;
        if constexpr (std::integral<Value>) {
            least = static_cast<double>(std::numeric_limits<Value>::min());
            most = static_cast<double>(std::numeric_limits<Value>::max());
        }
        return {[&value] { return static_cast<std::int64_t>(value); },
                [&value](std::int64_t number) { value = static_cast<Value>(number); }, least, most};
    }
    Binding& number(QLineEdit* edit, Access access);
    Binding& date(DateEdit* edit, Access access);
    Binding& choice(QComboBox* list, Access access);
    Binding& choice(QButtonGroup* buttons, Access access);
    template <class Value>
    static std::function<void()> exchangeOf(Value& value) {
        return [&value, other = value]() mutable { std::swap(value, other); };
    }
    // `edited` is the control's signal for a change by the user.
    template <class Control, class Signal>
    Binding& add(Control* control, Signal edited, std::unique_ptr<Binding> binding, std::function<void()> exchange);
    // The user has changed the control.
    void touched(Binding& binding);
    class Kinds;

    std::vector<std::unique_ptr<Binding>> bindings_;
    std::vector<std::function<void()>> changed_, shown_;
};

}  // namespace desktop
