// Scripts can stand in for a file dialog of the builder: a running instance says that its dialog is open, and whoever
// chooses a file hands its name over. All instances of a user share this, by files in the user's runtime folder.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace modelaccess {

enum class FileDialog : std::uint8_t { Open, Save };

struct ChosenFile {
    std::string file{}, text{};
    friend bool operator==(const ChosenFile&, const ChosenFile&) = default;
};

// Held while the dialog is open. It ends with its process, so none stays behind.
class OpenFileDialog {
  public:
    explicit OpenFileDialog(FileDialog dialog);
    ~OpenFileDialog();
    OpenFileDialog(OpenFileDialog&&) noexcept;
    OpenFileDialog& operator=(OpenFileDialog&&) noexcept;

    explicit operator bool() const { return bool(state_); }  // false: another instance has this dialog open

  private:
    struct State;
    std::unique_ptr<State> state_;
};
bool isOpen(FileDialog dialog);  // in any instance

// False and none while no instance has this dialog open.
bool choose(FileDialog dialog, const ChosenFile& chosen);
std::optional<ChosenFile> chosen(FileDialog dialog);

}  // namespace modelaccess
