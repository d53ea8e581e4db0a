/*
 * Lets the user write a formatted text with variables and pictures, in a modal window around a
 * TextEditor. Buttons and lists act on the editor, and the editor's looksChanged signal leads back
 * to follow(), which makes them show how the selection looks. Variables, names and pictures go in
 * by a menu, some after a further question. The dialog works on its own copies: the caller's
 * EditedText is written in agreed(), so giving up leaves it as it was.
 */
#include "client/windows/texts/textdialog.h"

#include <algorithm>
#include <utility>

#include <QAction>
#include <QCheckBox>
#include <QComboBox>
#include <QFontDatabase>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QToolButton>
#include <QVBoxLayout>

#include "client/report/report.h"
#include "client/support/rendition.h"
#include "client/texts/variables.h"
#include "client/windows/dialogs/colorlist.h"
#include "client/windows/format/fontfields.h"
#include "client/windows/texts/pickers.h"
#include "client/windows/texts/texteditor.h"
#include "desktop/application.h"
#include "desktop/dialogs/ask.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/dialogs/filetypes.h"
#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/icons/icon.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

using formats::Align;
using formats::Font;
using formats::TextLines;
using support::TextId;
using texts::VariableMenu;

constexpr int HelpOfTexts = 24250;

class TextDialog : public desktop::Dialog {
  public:
    TextDialog(EditedText& edited, QWidget* parent)
        : Dialog(edited.title, parent), edited_(edited), buttons_(new QHBoxLayout) {
        desktop::setHelp(*this, HelpOfTexts);
        // Relies on the body having a vertical layout; with another kind this cast would be wrong.
        auto* layout = static_cast<QVBoxLayout*>(body().layout());
        layout->setSpacing(desktop::space::Near);
        layout->addLayout(buttons_);
        // The row is made before the editor exists. Its handlers therefore reach the editor
        // through the member when pressed, not through a pointer copied now.
        addButtons();
        editor_ = new TextEditor(edited.paper, edited.font, &body());
        layout->addWidget(editor_, 1);
        editor_->setObjectName("text");
        editor_->setAccessibleName(desktop::qt(edited.title));
        editor_->setContextMenuPolicy(Qt::CustomContextMenu);
        // The whole width of an upright page, and where it ends.
        constexpr int MostWidth = 48, Height = 14, Beyond = 2;  // in heights of a line
        const int line = fontMetrics().height();
        editor_->setMinimumSize(std::min(edited.paper.width + Beyond * line, MostWidth * line), Height * line);
        connect(editor_, &TextEditor::looksChanged, this, [this] { follow(); });
        connect(editor_, &TextEditor::agreed, this, [this] { accept(); });
        connect(editor_, &QWidget::customContextMenuRequested, this,
                desktop::guard([this](const QPoint& where) { openMenu(editor_->viewport()->mapToGlobal(where)); }));
        // The box appears only if the caller gave a value. It is bound to a member of the dialog,
        // not to the caller's field, so Cancel changes nothing there.
        if (edited.extendsPdfTitle) {
            extendsPdfTitle_ = *edited.extendsPdfTitle;
            desktop::Form form(body());
            form.group("PDF Title");
            bind(form.check("&Display dimension bar information"), extendsPdfTitle_);
        }
        addOkCancel();
        setSizable();
        editor_->setText(edited.text);
        // Read back from the editor rather than copied from the caller, so that agreed() compares
        // two texts that both went through the editor.
        before_ = editor_->text();
        editor_->setFocus();
        // Brings the buttons in line with the text for the first time; all of them and the editor
        // must exist by now.
        follow();
    }

  protected:
    // What an editor makes of a text that nobody has changed is no change.
    bool agreed() override {
        // The caller's text is replaced only if something changed; otherwise it stays exactly as
        // given, and the caller can tell by comparing.
        if (texts::RichText now = editor_->text(); now != before_) edited_.text = std::move(now);
        // A caller that gave no value gets none back.
        if (edited_.extendsPdfTitle) edited_.extendsPdfTitle = extendsPdfTitle_;
        return true;
    }

    // Enter in the field of sizes takes the size, no more.
    bool eventFilter(QObject* object, QEvent* event) override {
        if (object != size_ || event->type() != QEvent::KeyPress) return Dialog::eventFilter(object, event);
        const int key = static_cast<QKeyEvent*>(event)->key();
        // All other keys go on to the field as usual.
        if (key != Qt::Key_Return && key != Qt::Key_Enter) return false;
        takeSize();
        // Leaving the field sends editingFinished, which calls takeSize() once more. That does no
        // harm, as the size is by then the one shown.
        editor_->setFocus();
        // The key ends here; passed on, it could press the default button and close the dialog.
        return true;
    }

  private:
    // ---- The buttons
    QToolButton* addButton(const char* name, const char* icon, const char* key, std::function<void()> press) {
        auto* button = new QToolButton(&body());
        button->setObjectName(name);
        button->setAccessibleName(name);
        // The key is merely named here, as in "Bold (Ctrl+B)"; no shortcut is set on the button,
        // and the editor answers the key.
        button->setToolTip(QStringLiteral("%1 (%2)").arg(name, key));
        button->setIcon(desktop::icon(icon));
        button->setIconSize({16, 16});
        button->setAutoRaise(true);
        // The focus stays in the editor, so typing can go on right after a click.
        button->setFocusPolicy(Qt::NoFocus);
        connect(button, &QToolButton::clicked, this, desktop::guard(std::move(press)));
        buttons_->addWidget(button);
        return button;
    }
    QComboBox* addList(const char* name, int width) {
        auto* list = new QComboBox(&body());
        list->setObjectName(name);
        list->setAccessibleName(name);
        list->setToolTip(name);
        // In heights of a line: a width of 9 is 144 pixels with lines of 16.
        list->setFixedWidth(width * fontMetrics().height());
        buttons_->addWidget(list);
        return list;
    }

    void addButtons() {
        buttons_->setSpacing(desktop::space::Tight);
        insert_ = new QPushButton(QStringLiteral("I&nsert..."), &body());
        insert_->setObjectName("Insert");
        // A push button in a dialog would otherwise offer itself as the default for Enter.
        insert_->setAutoDefault(false);
        buttons_->addWidget(insert_);
        connect(insert_, &QPushButton::clicked, this, desktop::guard([this] {
                    QMenu& menu = newMenu();
                    fillInsertMenu(menu);
                    addPictureEntry(menu);
                    // Returns at once, while the menu is still open; that is why the menu lives on
                    // the heap and deletes itself on closing.
                    menu.popup(insert_->mapToGlobal(insert_->rect().bottomLeft()));
                    editor_->setFocus();
                }));
        addFontLists();
        buttons_->addSpacing(desktop::space::Near);
        // A checkable button switches before it sends clicked, so isChecked() is already the
        // wanted state: from normal text a click reads true and sets bold. The capture is
        // evaluated at the click, not when the button is made.
        bold_ = addButton("Bold", "format-text-bold", "Ctrl+B", [this] {
            editor_->changeFont(
                [on = bold_->isChecked()](Font& font) { font.weight = on ? Font::Bold : Font::Normal; });
        });
        italic_ = addButton("Italic", "format-text-italic", "Ctrl+I", [this] {
            editor_->changeFont([on = italic_->isChecked()](Font& font) { font.italic = on; });
        });
        underline_ = addButton("Underline", "format-text-underline", "Ctrl+U", [this] {
            // Sets the whole value, so another kind of line gives way to the underline, and
            // switching off leaves no line at all.
            editor_->changeFont(
                [on = underline_->isChecked()](Font& font) { font.lines = on ? TextLines::Under : TextLines::None; });
        });
        for (QToolButton* button : {bold_, italic_, underline_}) button->setCheckable(true);
        buttons_->addSpacing(desktop::space::Near);
        constexpr std::tuple<const char*, const char*, const char*, Align> aligns[] = {
            {"Align Left", "format-justify-left", "Ctrl+L", Align::Left},
            {"Center", "format-justify-center", "Ctrl+E", Align::Center},
            {"Align Right", "format-justify-right", "Ctrl+R", Align::Right}};
        for (const auto& [name, icon, key, align] : aligns) {
            // The align is copied, as the loop's own is gone when the button is pressed. The pair
            // lets follow() check the button that fits the paragraph.
            aligns_.emplace_back(addButton(name, icon, key, [this, align = align] { editor_->setAlign(align); }),
                                 align);
            aligns_.back().first->setCheckable(true);
        }
        buttons_->addSpacing(desktop::space::Near);
        cut_ = addButton("Cut", "edit-cut", "Ctrl+X", [this] { editor_->cutSelected(); });
        copy_ = addButton("Copy", "edit-copy", "Ctrl+C", [this] { editor_->copy(); });
        paste_ = addButton("Paste", "edit-paste", "Ctrl+V", [this] { editor_->paste(); });
        buttons_->addStretch();
    }

    void addFontLists() {
        constexpr int FaceWidth = 9, SizeWidth = 4, ColorWidth = 6;  // in heights of a line
        constexpr int sizes[] = {8, 9, 10, 11, 12, 14, 16, 18, 20, 24, 28, 36, 48, 72};
        face_ = addList("Font", FaceWidth);
        face_->addItems(QFontDatabase::families());
        // This signal comes from the user's choices, not from setCurrentIndex, so follow() can set
        // the lists without changing the font again. The same holds for size and color.
        connect(face_, &QComboBox::textActivated, this, desktop::guard([this](const QString& face) {
                    editor_->changeFont([&](Font& font) { font.face = desktop::utf8(face); });
                    editor_->setFocus();
                }));
        size_ = addList("Size", SizeWidth);
        size_->setEditable(true);
        // A typed size such as 13 is used but does not join the list.
        size_->setInsertPolicy(QComboBox::NoInsert);
        // Sends the keys of this field through eventFilter(), which keeps Enter from closing the
        // dialog.
        size_->installEventFilter(this);
        for (const int size : sizes) size_->addItem(QString::number(size));
        connect(size_, &QComboBox::textActivated, this, desktop::guard([this] {
                    takeSize();
                    editor_->setFocus();
                }));
        // Takes a size that was typed without Enter when the field loses the focus.
        connect(size_->lineEdit(), &QLineEdit::editingFinished, this, desktop::guard([this] { takeSize(); }));
        color_ = addList("Color", ColorWidth);
        fillColorList(*color_);
        connect(color_, &QComboBox::activated, this, desktop::guard([this] {
                    // Read as the same number type with which follow() looks for the color in the
                    // list.
                    const auto color = static_cast<formats::Color>(color_->currentData().toLongLong());
                    editor_->changeFont([color](Font& font) { font.color = color; });
                    editor_->setFocus();
                }));
    }

    // One that no text can have is forgotten.
    void takeSize() {
        // Letters or an empty field give 0. A size is used if it lies in the range and differs
        // from the one shown, so leaving the field untouched changes no font.
        const int points = size_->currentText().toInt();
        if (points >= texts::LeastPoints && points <= texts::MostPoints && points != shownPoints_)
            editor_->changeFont([points](Font& font) { font.setPoints(points); });
        // Also after a refusal, where it puts the old size back into the field: 128 typed over 24
        // becomes 24 again.
        follow();
    }

    // The buttons show how what is selected looks, where that is one way.
    void follow() {
        // There must be at least one font, since the first is the measure for all the others.
        const std::vector<Font> fonts = editor_->fonts();
        // Compares one property of all fonts with that of the first. Sizes 10, 10 and 12 are not
        // the same, so the size field goes blank, while a face they share is still shown.
        const auto isSame = [&](auto value) {
            return std::ranges::all_of(fonts, [&](const Font& font) { return value(font) == value(fonts.front()); });
        };
        const Font& font = fonts.front();
        const QString face = desktop::qt(font.face);
        // Put in front so that it can be shown; it stays in the list and is found the next time.
        if (face_->findText(face) < 0) face_->insertItem(0, face);  // one that this machine lacks
        face_->setCurrentIndex(isSame([](const Font& each) { return each.face; }) ? face_->findText(face) : -1);
        shownPoints_ = isSame([](const Font& each) { return each.points(); }) ? font.points() : 0;
        size_->setEditText(shownPoints_ == 0 ? QString() : QString::number(shownPoints_));
        const bool hasColor = isSame([](const Font& each) { return each.color; });
        // Blank when the selection has several colors, and also when its one color is not in the
        // list.
        color_->setCurrentIndex(hasColor ? color_->findData(QVariant::fromValue<qlonglong>(font.color)) : -1);
        bold_->setChecked(font.isBold() && isSame([](const Font& each) { return each.isBold(); }));
        italic_->setChecked(font.italic && isSame([](const Font& each) { return each.italic; }));
        // Every value but None and Over counts as underlined. The answers are compared below, not
        // the values, so different kinds of underline still check the button.
        const auto isUnderlined = [](const Font& each) {
            return each.lines != TextLines::None && each.lines != TextLines::Over;
        };
        underline_->setChecked(isUnderlined(font) && isSame(isUnderlined));
        for (const auto& [button, align] : aligns_) button->setChecked(editor_->align() == align);
        const bool hasSelection = editor_->textCursor().hasSelection();
        // A picture can be cut without any text being selected, but not copied.
        cut_->setEnabled(hasSelection || editor_->hasPicture());
        copy_->setEnabled(hasSelection && !editor_->hasPicture());
        paste_->setEnabled(editor_->canPaste());
    }

    // ---- What can be put in
    // Goes when it is closed.
    QMenu& newMenu() {
        // Belongs to the dialog as well, so it goes with it if it is still open then.
        auto* menu = new QMenu(this);
        menu->setAttribute(Qt::WA_DeleteOnClose);
        return *menu;
    }
    void addPictureEntry(QMenu& menu) {
        menu.addAction(QStringLiteral("&Picture Object..."), this, desktop::guard([this] { putPicture(); }));
    }
    void fillInsertMenu(QMenu& menu) {
        // The letter after & in each caption is the key that opens the group; it has to differ
        // from the others and from the picture entry beside them.
        constexpr std::pair<VariableMenu, const char*> menus[] = {{VariableMenu::Report, "&Report"},
                                                                  {VariableMenu::Cube, "&MDC"},
                                                                  {VariableMenu::Variable, "&Variable"},
                                                                  {VariableMenu::Numbers, "&Numbers"},
                                                                  {VariableMenu::Dimension, "&Dimension"}};
        for (const auto& [which, caption] : menus) {
            QMenu* group = menu.addMenu(caption);
            for (const texts::Variable& variable : texts::variables()) {
                // The whole table is read for each group, so entries keep the order of the table
                // and a separator goes before the one that begins a part.
                if (variable.menu != which) continue;
                if (variable.beginsGroup) group->addSeparator();
                // Holds the variable by reference, so the table of variables must outlive the
                // menu. An entry that stands for a registered name is disabled where that name is
                // empty.
                group->addAction(variable.caption, this, desktop::guard([this, &variable] { put(variable); }))
                    ->setEnabled(!variable.isText || !registered(variable).empty());
            }
            if (which == VariableMenu::Dimension)
                group->addAction(QStringLiteral("&Individual Dimensions..."), this,
                                 desktop::guard([this] { putDimensions(); }));
        }
    }

    // User or company.
    static std::string registered(const texts::Variable& variable) {
        // Any variable but the user's gets the company, so this is to be called for those two
        // alone.
        return variable.name == TextId::VariableUser ? support::registeredUser() : support::registeredCompany();
    }
    void put(const texts::Variable& variable) {
        // Goes in as plain letters, which stay as they are from then on, not as a variable.
        if (variable.isText) return editor_->putText(registered(variable));
        std::string name(text(variable.name));
        if (variable.format != texts::AskedFormat::None) {
            // Without a report, as for the preferences, the user's own region gives the forms.
            const support::Region region =
                edited_.report != nullptr ? edited_.report->options().region : support::Region::user();
            const auto format = chooseFormat(variable.format, region, this);
            if (!format) return;
            // Date with the picture yyyy-MM-dd becomes "Date(yyyy-MM-dd)"; the usual form adds an
            // empty text and leaves "Date". Giving up has ended this above, with nothing put in.
            name += *format;
        }
        editor_->putVariable(name);
    }

    void putDimensions() {
        const std::vector<std::string> names = chooseDimensions(edited_.report, this);
        for (const std::string& name : names) {
            // A space goes between the names but not before the first, which is told by its
            // address. If the user gave up, the list is empty and front() is not reached.
            if (&name != &names.front()) editor_->putText(" ");
            editor_->putVariable(name);
        }
    }

    void putPicture() {
        const desktop::FileTypes types({{"Pictures", {"bmp", "gif", "jpg", "jpeg", "png"}}});
        const auto path = types.open(this, std::string(text(TextId::SelectPicture)));
        if (!path) return;
        // Read before anything is put in, so a file that is no readable picture leads to the
        // message and leaves the text alone.
        if (auto image = texts::readPicture(*path)) {
            texts::Picture picture = texts::placed(std::move(image));
            picture.file = *path;
            editor_->putPicture(std::move(picture));
        } else {
            desktop::ask({.text = support::text(TextId::PictureNotReadable, {*path}),
                          .help = "Choose a picture of the kind BMP, GIF, JPEG or PNG.",
                          .mark = desktop::Mark::Failure},
                         this);
        }
    }

    void openMenu(const QPoint& where) {
        QMenu& menu = newMenu();
        // Goes by the state that follow() gave the buttons. Copy may stand inside, because
        // whatever can be copied can also be cut.
        if (cut_->isEnabled()) {
            // What follows the tab is shown as the key but makes no shortcut.
            menu.addAction(QStringLiteral("Cut\tCtrl+X"), this, [this] { editor_->cutSelected(); });
            if (copy_->isEnabled()) menu.addAction(QStringLiteral("Copy\tCtrl+C"), editor_, &QTextEdit::copy);
        }
        if (editor_->canPaste()) menu.addAction(QStringLiteral("Paste\tCtrl+V"), editor_, &QTextEdit::paste);
        menu.addSeparator();
        fillInsertMenu(*menu.addMenu(QStringLiteral("&Insert Field")));
        menu.addAction(QStringLiteral("&Font..."), this, desktop::guard([this] {
                           // Begins with the editor's present font and, on OK, gives the whole of
                           // it to the selection, so runs that looked different become alike.
                           Font font = editor_->font();
                           if (editFont("Font", font, this)) editor_->changeFont([&](Font& each) { each = font; });
                       }));
        addPictureEntry(menu);
        menu.popup(where);
    }

    // Held by reference: the caller's object must live until run() has ended.
    EditedText& edited_;
    // Not deleted here, like the buttons and lists below: the widgets have the dialog's body as
    // parent and go with it.
    TextEditor* editor_ = nullptr;
    QHBoxLayout* buttons_;
    QPushButton* insert_ = nullptr;
    QComboBox *face_ = nullptr, *size_ = nullptr, *color_ = nullptr;
    QToolButton *bold_ = nullptr, *italic_ = nullptr, *underline_ = nullptr;
    std::vector<std::pair<QToolButton*, Align>> aligns_;
    QToolButton *cut_ = nullptr, *copy_ = nullptr, *paste_ = nullptr;
    // The text as the editor gave it at the start, the measure for whether anything was changed.
    texts::RichText before_;
    int shownPoints_ = 0;  // 0: several
    bool extendsPdfTitle_ = false;
};

}  // namespace

// Waits until the dialog is closed. True means that the user agreed, which does not say that the
// text is a different one; callers that care compare.
bool editText(EditedText& edited, QWidget* parent) {
    return TextDialog(edited, parent).run();
}

}  // namespace windows
