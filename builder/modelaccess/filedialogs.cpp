/*
 * Lets processes of one user meet at two files for each kind of dialog: a lock file, held for as
 * long as the dialog is open, and a file with the choice that was handed over. Every function
 * starts with a Shared, which locks the folder and names both files, so that testing for an open
 * dialog and acting on the answer are one step. choose() writes only while some instance holds the
 * lock file, and chosen() reads the same text back.
 */
#include "builder/modelaccess/filedialogs.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "builder/engine/session/filelock.h"
#include "platform/paths/paths.h"
#include "platform/settings/folderlock.h"

namespace modelaccess {
namespace {

using engine::FileLock;

// Readable by the user only.
std::string runtimeFolder() {
    const char* given = std::getenv("XDG_RUNTIME_DIR");
    const std::string folder =
        given && *given ? platform::joinPath(given, "mirvane")
                        : platform::joinPath(platform::temporaryFolder(), "mirvane-" + std::to_string(::getuid()));
    std::error_code ignored;
    if (std::filesystem::create_directories(folder, ignored))
        std::filesystem::permissions(folder, std::filesystem::perms::owner_all, ignored);
    return folder;
}

// While it lives, nobody else opens a dialog, asks for one, or hands anything over.
struct Shared {
    explicit Shared(FileDialog dialog)
        : folder(runtimeFolder()),
          lock(folder),
          name(platform::joinPath(folder, dialog == FileDialog::Open ? "file-open" : "file-save")) {}

    std::string busy() const { return name + ".busy"; }
    // The lock can't be had while a dialog is open. One that this test does get is a temporary and
    // is gone at once.
    bool isOpen() const { return !FileLock::beside(busy()); }

    // Initialised in this order: `lock` and `name` are made from `folder`.
    std::string folder;
    platform::FolderLock lock;
    std::string name;
};

constexpr char Between = '\0';

}  // namespace

struct OpenFileDialog::State {
    FileLock busy;
};

OpenFileDialog::OpenFileDialog(FileDialog dialog) {
    const Shared shared(dialog);
    FileLock busy = FileLock::beside(shared.busy());
    // Only the new holder may remove a choice left by an earlier dialog; anyone else would delete
    // one meant for the open dialog.
    if (!busy) return;
    ::unlink(shared.name.c_str());
    state_ = std::make_unique<State>(State{std::move(busy)});
}
OpenFileDialog::~OpenFileDialog() = default;
OpenFileDialog::OpenFileDialog(OpenFileDialog&&) noexcept = default;
OpenFileDialog& OpenFileDialog::operator=(OpenFileDialog&&) noexcept = default;

bool isOpen(FileDialog dialog) {
    return Shared(dialog).isOpen();
}

bool choose(FileDialog dialog, const ChosenFile& chosen) {
    const Shared shared(dialog);
    if (!shared.isOpen()) return false;
    auto file = platform::SafeFile::create(shared.name);
    return file && file->write(chosen.file + Between + chosen.text) && file->commit();
}

std::optional<ChosenFile> chosen(FileDialog dialog) {
    const Shared shared(dialog);
    if (!shared.isOpen()) return {};
    const auto text = platform::readFile(shared.name);
    // Open, but nothing to read yet: an empty choice, which callers can tell from none.
    if (!text) return ChosenFile();
    // Splits at the first zero byte, so the text may hold more of them.
    const auto end = text->find(Between);
    return ChosenFile{text->substr(0, end), end == text->npos ? std::string() : text->substr(end + 1)};
}

}  // namespace modelaccess
