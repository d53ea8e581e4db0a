// The kinds of files that a program opens and saves, and the dialogs for it.
//
//     const FileTypes models({{"Model files", {"lmi"}}, {"Exported model files", {"mdl"}}});
//     if (const auto chosen = models.save(this, "Save As", document.path())) save(chosen->path, chosen->type);
//
// Opening is the desktop's own dialog. When saving, the name's extension follows the chosen type, and only then comes
// the question about overwriting.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

class QWidget;

namespace desktop {

struct FileType {
    std::string name;                     // "Model files"
    std::vector<std::string> extensions;  // "lmi", "mdl"; none: all files
};

struct ChosenFile {
    std::string path;
    int type = 0;  // the index of the chosen type
};

class FileTypes {
  public:
    explicit FileTypes(std::vector<FileType> types) : types_(std::move(types)) {}
    // "Model files (*.lmi & *.mdl)|*.lmi;*.mdl|All files (*.*)|*.*|"
    static FileTypes parse(std::string_view filter);

    const std::vector<FileType>& types() const { return types_; }
    // The first type that takes this name by its extension; -1: none does.
    int typeOf(std::string_view name) const;
    // The name with the extension of this type in place of one that another type has.
    std::string withType(std::string_view name, int type) const;

    std::optional<std::string> open(QWidget* parent, const std::string& title, const std::string& folder = {}) const;
    // `path` is suggested: its name, folder, and the type that fits.
    std::optional<ChosenFile> save(QWidget* parent, const std::string& title, const std::string& path) const;

  private:
    std::vector<FileType> types_;
};

std::optional<std::string> chooseFolder(QWidget* parent, const std::string& title, const std::string& folder = {});

}  // namespace desktop
