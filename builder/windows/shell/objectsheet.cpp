/*
 * Runs the editing of one object as a dialog whose pages share a single edit copy. The constructor
 * opens a savepoint on the model, then builds the name row, the pages of the kind and, where the
 * copy has one, the description page. With OK, commit() verifies the copy, writes it in a
 * savepoint of its own and keeps the outer one. With Cancel, revert() drops the savepoint unkept.
 * A sheet opened from within another one leaves the start of the Undo step to the outermost.
 */
#include "builder/windows/shell/objectsheet.h"

#include <QApplication>
#include <QLineEdit>
#include <QPlainTextEdit>

#include "builder/language/preferences.h"
#include "builder/windows/shell/builderwindow.h"
#include "desktop/application.h"
#include "desktop/dialogs/edits.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

class DescriptionPage : public desktop::Page {
  public:
    // Holds a reference into the edit copy, so the copy must live as long as the page.
    explicit DescriptionPage(std::string& description) : description_(description) {}
    void build() override {
        auto* text = new desktop::TextEdit(this);
        text->setObjectName("Description");
        text->setTabChangesFocus(true);
        desktop::Form(*this).fill(text);
        bind(text, description_).named("Description");
    }

  private:
    std::string& description_;
};

constexpr int DescriptionHelp = 258;

// What the preference "DlgTitle" asks for, as a sum. Between them lie the values of TitleText.
enum TitleFlag : unsigned { ShowKind = 1, ShowName = 2, ShowId = 4, ShowIdText = 0x40 };

std::string inBrackets(std::uint32_t id) {
    return "[" + std::to_string(id) + "]";
}

}  // namespace

// Puts the title together in a fixed order, whatever the flags. With flags 7, a kind "Level", id
// 12 and the name "Year" it gives "Level - [12]Year". A new object without a name gets no dash,
// and parts that need an object are left out for it.
std::string sheetTitle(const ObjectKind& kind, const LwObject& object, const std::string& name) {
    const auto flags = static_cast<unsigned>(language::GetMainPreferences()[MessageId::KeyDlgTitle].number());
    std::string title;
    if (flags & ShowKind) title += kind.name(object) + (object || !name.empty() ? " - " : "");
    if (object) {
        if (flags & ShowId) title += inBrackets(object.id());
        for (const TitleText text : {TitleText::Code, TitleText::ShortName, TitleText::Source})
            if (flags & static_cast<unsigned>(text))
                if (const std::string shown = kind.titleText(object, text); !shown.empty()) title += "(" + shown + ")";
        if (flags & ShowIdText) title += inBrackets(object.id());
    }
    if (flags & ShowName) title += kind.titleName(object, name);
    return title;
}

// The parent is the dialog in front, if there is one, and of() climbs from there to find the outer
// sheet. Subject is the first base, so it exists by the time Sheet is given *this.
ObjectSheet::ObjectSheet(BuilderWindow& window, const ObjectKind& kind, std::unique_ptr<EditedObject> edited)
    : Sheet("", *this, QApplication::activeModalWidget() ? QApplication::activeModalWidget() : &window),
      window_(window),
      kind_(kind),
      edited_(std::move(edited)),
      savepoint_(std::make_unique<Savepoint>(window.document().model())),
      outer_(parentWidget() ? of(*parentWidget()) : nullptr) {
    constexpr QSize Room{34, 19};  // in line heights: enough for most pages, so that the buttons stay where they are
    pages().setMinimumSize(Room * fontMetrics().height());
    const LwObject object = edited_->object();
    QLineEdit* name = showName(kind.nameLabel(object), edited_->name(), [this] { showTitle(); });
    name->setPlaceholderText(desktop::qt(kind.emptyName(object)));
    for (const PageMaker& maker : kind.pages(object)) {
        desktop::Page* page = maker.make(*edited_);
        if (maker.help) desktop::setHelp(*page, maker.help);
        if (maker.usable)
            add(page, maker.title, [this, usable = maker.usable] { return usable(*edited_); });
        else
            add(page, maker.title);
    }
    if (std::string* description = edited_->description()) {
        auto* page = new DescriptionPage(*description);
        desktop::setHelp(*page, DescriptionHelp);
        add(page, "Description");
    }
    showTitle();
}

ObjectSheet::~ObjectSheet() = default;

ObjectSheet* ObjectSheet::of(const QWidget& widget) {
    for (const QWidget* place = &widget; place; place = place->parentWidget())
        if (auto* sheet = dynamic_cast<const ObjectSheet*>(place)) return const_cast<ObjectSheet*>(sheet);
    return nullptr;
}

void ObjectSheet::showTitle() {
    setWindowTitle(desktop::qt(sheetTitle(kind_, edited_->object(), edited_->name())));
}

// Goes up to the outermost sheet, so that nested sheets share one step. There begun_ lets only the
// first call through, however many pages ask.
void ObjectSheet::beginStep() {
    if (outer_) return outer_->beginStep();
    if (!std::exchange(begun_, true)) savepoint_->beginStep();
}

// To the one field without whose change the model would take all the rest.
void ObjectSheet::goToRefused() {
    const WindowHost::Quiet quiet(window_.host());
    const auto agrees = [this] {
        try {
            edited_->verify();
            return true;
        } catch (const std::exception&) {
            return false;
        }
    };
    QWidget* field = bind.toBlame(agrees);
    if (!field) field = pages().toBlame(agrees);
    if (!field) return;
    field->setFocus();
    if (auto* text = qobject_cast<QLineEdit*>(field)) text->selectAll();
}

bool ObjectSheet::commit() {
    const std::string placeholder = kind_.emptyName(edited_->object());
    // The placeholder counts wherever it stands in the name: one typed character beside it doesn't
    // save the rest, and the whole name is cleared. This comes before verify(), which thus sees
    // the empty name.
    if (!placeholder.empty() && edited_->name().find(placeholder) != std::string::npos) edited_->name().clear();
    try {
        edited_->verify();
    } catch (const LwError& error) {
        // A cancelled error names no field to go to. Either way it is thrown on, and nothing has
        // been written yet.
        if (!error.isCancelled()) goToRefused();
        throw;
    }
    if (!edited_->isChanged()) {
        // The copy is as it was, but pages may have changed the model at once; that is kept here,
        // or it would be taken back with the savepoint.
        if (!savepoint_->isEmpty()) savepoint_->keep();
        return true;
    }
    beginStep();
    {
        // If update() throws halfway, this one ends without keep() and takes the parts already
        // written with it, while savepoint_ stays open for another try.
        Savepoint whole(window_.document().model());  // an edited object can consist of several parts
        edited_->update();
        whole.keep();
    }
    savepoint_->keep();
    return true;
}

void ObjectSheet::revert() {
    savepoint_.reset();
}

}  // namespace windows
