/*
 * Turns lists of file types into filters for Qt's file dialogs and hands back what the user chose.
 * The types come from the caller or from parse(), and their order matters: an index into the list
 * names a type in typeOf(), withType() and the result of save(). Saving goes through SaveDialog,
 * which uses these two to complete the typed name before Qt checks it. A cancelled dialog gives an
 * empty optional.
 */
#include "desktop/dialogs/filetypes.h"

#include <algorithm>

#include <QFileDialog>
#include <QHeaderView>
#include <QLineEdit>
#include <QTreeView>

#include "desktop/dialogs/ask.h"
#include "desktop/drawing.h"
#include "desktop/text.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace desktop {
namespace {

// Keeps the order of the types, so the index of a filter is also that of its type. Extensions
// "lmi" and "mdl" become "(*.lmi *.mdl)" after the name; a type without any gets "(*)".
QStringList filtersOf(const std::vector<FileType>& types) {
    QStringList filters;
    for (const FileType& type : types) {
        QStringList patterns;
        for (const std::string& extension : type.extensions) patterns.append("*." + qt(extension));
        if (patterns.isEmpty()) patterns.append("*");
        filters.append(qt(type.name) + " (" + patterns.join(u' ') + ")");
    }
    return filters;
}

// Qt's own dialog cuts sizes and dates, as it leaves no room round them.
void makeRoom(QFileDialog& dialog) {
    auto* files = dialog.findChild<QTreeView*>();
    if (!files) return;  // it is the desktop's
    const QFontMetrics font = files->fontMetrics();
    int width = 0;
    for (const auto& [column, widest] : {std::pair{0, "Sales of all countries and years.mdc"},
                                         {1, "1,023.99 KiB"},
                                         {2, "Quellmark archive report"},
                                         {3, "30 Sep 2024 22:59:59"}}) {
        const int room = font.horizontalAdvance(widest) + 3 * space::Near;
        files->header()->resizeSection(column, room);
        width += room;
    }
    // The columns get their full width, and a quarter of it is added for the places. A dialog that
    // is larger already isn't shrunk.
    const int places = width / 4;  // the list at the left
    dialog.resize(std::max(dialog.width(), width + places), std::max(dialog.height(), width / 2));
}

// The name gets its extension before Qt looks whether such a file exists. Qt itself takes the ".5" of "Sales 1.5" for
// one.
class SaveDialog : public QFileDialog {
  public:
    SaveDialog(const FileTypes& types, QWidget* parent, const QString& title, const QString& folder)
        : QFileDialog(parent, title, folder), types_(types) {}

    // indexOf() gives -1 for a filter that isn't in the list; the first type then stands in, so
    // the result can serve as an index.
    int type() const { return std::max(0, static_cast<int>(nameFilters().indexOf(selectedNameFilter()))); }

  protected:
    void accept() override {
        auto* name = findChild<QLineEdit*>();
        // Qt takes them for the ends of several names, and saves under what stands between the first two.
        if (name && name->text().contains(u'"'))
            return refuseValue(*name, "A name can't hold quotation marks here.", "Leave them out.");
        const bool isFile = !QFileInfo(selectedFiles().value(0)).isDir();  // else the dialog goes there
        // ".5" belongs to no type, so "Sales 1.5" becomes "Sales 1.5.lmi" when the chosen type has
        // "lmi" first. An extension of any listed type stays as typed, whichever type is chosen.
        if (name && isFile && types_.typeOf(utf8(name->text())) < 0)
            name->setText(qt(types_.withType(utf8(name->text()), type())));
        QFileDialog::accept();
    }

  private:
    // Only a reference, so the types must outlive the dialog; save() passes its own object and
    // runs the dialog within the call.
    const FileTypes& types_;
};

}  // namespace

FileTypes FileTypes::parse(std::string_view filter) {
    std::vector<FileType> types;
    const QStringList parts = qt(filter).split(u'|');
    // Names and patterns take turns. A name needs its patterns, so the empty part after a closing
    // "|" is passed over.
    for (qsizetype i = 0; i + 1 < parts.size(); i += 2) {
        FileType type{utf8(parts[i].section(QStringLiteral(" (*"), 0, 0)), {}};
        // What follows the first "." is the extension: "*.lmi" gives "lmi". "*.*" gives "*", which
        // is dropped, so that type has no extensions and stands for all files.
        for (const QString& pattern : parts[i + 1].split(u';', Qt::SkipEmptyParts))
            if (const QString extension = pattern.section(u'.', 1); !extension.isEmpty() && extension != "*")
                type.extensions.push_back(utf8(extension));
        types.push_back(std::move(type));
    }
    return FileTypes(std::move(types));
}

// Compares without regard to case, in the order of the list, so an extension that two types share
// belongs to the earlier one. A type without extensions is never the answer.
int FileTypes::typeOf(std::string_view name) const {
    for (std::size_t type = 0; type < types_.size(); ++type)
        for (const std::string& extension : types_[type].extensions)
            if (platform::equalIgnoringCase(platform::splitPath(name).extension, "." + extension))
                return static_cast<int>(type);
    return -1;
}

// `type` must be a valid index. A name that already has one of the type's extensions stays, so a
// second extension such as "mdl" isn't replaced by the first.
std::string FileTypes::withType(std::string_view name, int type) const {
    const auto& extensions = types_[type].extensions;
    if (name.empty() || extensions.empty()) return std::string(name);
    const std::string old = platform::splitPath(name).extension;
    for (const std::string& extension : extensions)
        if (platform::equalIgnoringCase(old, "." + extension)) return std::string(name);
    // Only an extension that some type knows is cut off. With "lmi" wanted, "Sales.mdl" becomes
    // "Sales.lmi", but "Sales 1.5" keeps its ".5" and becomes "Sales 1.5.lmi".
    if (typeOf(name) >= 0) name.remove_suffix(old.size());
    return std::string(name) + "." + extensions.front();
}

std::optional<std::string> FileTypes::open(QWidget* parent, const std::string& title, const std::string& folder) const {
    QFileDialog dialog(parent ? parent : frontWindow(), qt(title), qt(folder));
    dialog.setObjectName("open");
    dialog.setFileMode(QFileDialog::ExistingFile);
    dialog.setNameFilters(filtersOf(types_));
    makeRoom(dialog);
    if (dialog.exec() != QDialog::Accepted || dialog.selectedFiles().isEmpty()) return {};
    return utf8(dialog.selectedFiles().front());
}

std::optional<std::string> chooseFolder(QWidget* parent, const std::string& title, const std::string& folder) {
    const QString path = QFileDialog::getExistingDirectory(parent, qt(title), qt(folder));
    return path.isEmpty() ? std::nullopt : std::optional(utf8(path));
}

std::optional<ChosenFile> FileTypes::save(QWidget* parent, const std::string& title, const std::string& path) const {
    const platform::PathParts parts = platform::splitPath(path);
    SaveDialog dialog(*this, parent ? parent : frontWindow(), qt(title), qt(parts.folder));
    dialog.setObjectName("save");
    // The name field must be Qt's own widget: accept() and the handler below find it as a child
    // and change its text.
    dialog.setOption(QFileDialog::DontUseNativeDialog);
    dialog.setAcceptMode(QFileDialog::AcceptSave);
    makeRoom(dialog);
    const QStringList filters = filtersOf(types_);
    dialog.setNameFilters(filters);
    // A path whose extension fits no type starts with the first one. There must be at least one
    // type, as a filter is read here in any case.
    dialog.selectNameFilter(filters[std::max(typeOf(path), 0)]);
    dialog.selectFile(qt(parts.name + parts.extension));
    auto* name = dialog.findChild<QLineEdit*>();
    // Choosing another type changes the extension in the field at once, so the user sees the name
    // that will be saved.
    QObject::connect(&dialog, &QFileDialog::filterSelected, &dialog, [&] {
        if (name) name->setText(qt(withType(utf8(name->text()), dialog.type())));
    });
    if (dialog.exec() != QDialog::Accepted || dialog.selectedFiles().isEmpty()) return {};
    return ChosenFile{utf8(dialog.selectedFiles().front()), dialog.type()};
}

}  // namespace desktop
