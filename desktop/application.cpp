#include "desktop/application.h"

#include <clocale>
#include <utility>

#include <QIcon>
#include <QKeyEvent>
#include <QMenu>
#include <QWidget>
#include <QWindow>

#include "desktop/dialogs/ask.h"
#include "desktop/guard.h"
#include "desktop/icons/theme.h"
#include "desktop/palette.h"
#include "desktop/style.h"
#include "desktop/text.h"
#include "desktop/texts.h"
#include "platform/log/log.h"

namespace desktop {
namespace {

constexpr char HelpPage[] = "helpPage";

// What happened, then each of its causes.
QString messageOf(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const std::exception& known) {
        const auto* nested = dynamic_cast<const std::nested_exception*>(&known);
        const bool more = nested && nested->nested_ptr();
        return qt(known.what()) + (more ? u'\n' + messageOf(nested->nested_ptr()) : QString());
    } catch (...) {
        return {};
    }
}

// The desktop sends keys to its active window alone. Qt misses which one that is when a question closes in front of
// progress that ends at once, and would then pass over all shortcuts.
void followKey(QObject* receiver) {
    const auto* widget = qobject_cast<const QWidget*>(receiver);
    const auto* pressed = widget ? widget->window()->windowHandle() : qobject_cast<const QWindow*>(receiver);
    for (QWidget* window : QApplication::topLevelWidgets())
        if (pressed && window->windowHandle() == pressed) return QApplication::setActiveWindow(window);
}

// Alt with a letter that no button or menu has, or one that is off just now. Qt would write it into the field.
bool isMissedLetter(const QObject* receiver, const QEvent* event) {
    if (event->type() != QEvent::KeyPress || !receiver->isWidgetType()) return false;
    const auto* key = static_cast<const QKeyEvent*>(event);
    return key->modifiers() == Qt::AltModifier && !key->text().isEmpty() && key->text().at(0).isPrint() &&
           static_cast<const QWidget*>(receiver)->testAttribute(Qt::WA_InputMethodEnabled);
}

}  // namespace

Application::Application(int& argc, char** argv, const char* name) : QApplication(argc, argv), name_(name) {
    std::setlocale(LC_NUMERIC, "C");
    setApplicationName(qt(name));  // with a display name each dialog's title would end with it
    setStyle(new Style);
    QStringList places = QIcon::themeSearchPaths();
    for (const char* place : {"/usr/share/icons", ":/icons"})
        if (!places.contains(QLatin1String(place))) places.append(QLatin1String(place));
    QIcon::setThemeSearchPaths(places);
    chooseIcons(palette());
}

// A menu starts work while it handles a click. It may be deleted only then, when that work has let events through, too:
// Qt goes on to use it.
class Application::MenuUse {
  public:
    MenuUse(Application& program, const QObject* receiver) : program_(program), counts_(isMenu(receiver)) {
        program_.usedMenus_ += counts_;
    }
    ~MenuUse() {
        program_.usedMenus_ -= counts_;
        if (program_.usedMenus_ > 0 || program_.menus_.empty()) return;
        // Its window is still on the way back from the click.
        const auto remove = [menus = std::exchange(program_.menus_, {})] {
            for (const QPointer<QObject>& menu : menus) delete menu;
        };
        QMetaObject::invokeMethod(&program_, remove, Qt::QueuedConnection);
    }
    MenuUse(const MenuUse&) = delete;
    MenuUse& operator=(const MenuUse&) = delete;

    static bool isMenu(const QObject* object) { return qobject_cast<const QMenu*>(object); }

  private:
    Application& program_;
    bool counts_;
};

// Slots are connected through guard(); this is for the events of widgets that forgot.
bool Application::notify(QObject* receiver, QEvent* event) {
    if (event->type() == QEvent::ApplicationPaletteChange) chooseIcons(palette());
    if (event->type() == QEvent::ShortcutOverride && !activeWindow()) followKey(receiver);
    if (event->type() == QEvent::KeyPress && receiver->isWidgetType() &&
        static_cast<QKeyEvent*>(event)->key() == Qt::Key_F1 && showHelp_) {
        showHelp();
        return true;
    }
    if (isMissedLetter(receiver, event)) return true;
    if (event->type() == QEvent::DeferredDelete && usedMenus_ > 0 && MenuUse::isMenu(receiver)) {
        menus_.emplace_back(receiver);
        return true;
    }
    const MenuUse use(*this, receiver);
    bool handled = true;
    guarded([&] { handled = QApplication::notify(receiver, event); });
    return handled;
}

void Application::showHelp() {
    for (const QWidget* widget = focusWidget() ? focusWidget() : activeWindow(); widget;
         widget = widget->parentWidget())
        if (const QVariant page = widget->property(HelpPage); page.isValid()) {
            guarded([&] { showHelp_(page.toInt()); });
            return;
        }
}

void setHelp(QWidget& widget, int page) {
    widget.setProperty(HelpPage, page);
}

void reportFailure() noexcept {
    std::exception_ptr failure = std::current_exception();
    const Application* application = Application::running();
    if (application && application->showFailure_) try {
            return application->showFailure_(failure);
        } catch (...) {
            failure = std::current_exception();  // the program doesn't know it
        }
    platform::logFailure(failure);
    try {
        ask({.text = utf8(shown(Text::Unexpected)),
             .help = utf8(shown(Text::UnexpectedHelp)),
             .details = utf8(messageOf(failure)),
             .mark = Mark::Failure});
    } catch (...) {
        // Nothing more can be shown.
    }
}

}  // namespace desktop
