// mirvane-directory: sets the secrets of the security directory, which nobody can write into its file by hand.

#include <termios.h>
#include <unistd.h>

#include <iostream>

#include "platform/directory/directoryfile.h"
#include "platform/text/text.h"

namespace {

using namespace platform;

constexpr const char* Usage =
    "Usage: mirvane-directory password|certificate|cube|sign-on NAMESPACE NAME\n"
    "  password     sets a user's password\n"
    "  certificate  prints a new certificate, with which a program signs on as the user\n"
    "  cube         sets the password that opens a cube\n"
    "  sign-on      sets the password of a database sign-on\n"
    "The directory is directory.json in the settings folder; all but its secrets is written there by hand.\n";

// One line, not shown while it's typed.
std::string readSecret() {
    termios shown{};
    // Fails when the input is a pipe or a file; the line is then read without a prompt and no
    // settings are touched.
    const bool terminal = ::tcgetattr(STDIN_FILENO, &shown) == 0;
    if (terminal) {
        std::cerr << "Password: ";
        auto hidden = shown;
        // Only the echo goes, so the terminal's line editing still works. TCSAFLUSH also drops
        // what was typed before the prompt.
        hidden.c_lflag &= ~static_cast<tcflag_t>(ECHO);
        ::tcsetattr(STDIN_FILENO, TCSAFLUSH, &hidden);
    }
    std::string secret;
    std::getline(std::cin, secret);
    if (terminal) {
        ::tcsetattr(STDIN_FILENO, TCSAFLUSH, &shown);
        // The Enter key wasn't echoed either, so the line is ended here.
        std::cerr << "\n";
    }
    return secret;
}

// The first match wins. The pointer leads into the vector and holds only until that grows or
// shrinks.
template <class Entry>
Entry* find(std::vector<Entry>& entries, std::string_view name) {
    for (auto& entry : entries) {
        if (equalIgnoringCase(entry.name, name)) {
            return &entry;
        }
    }
    return nullptr;
}

// Stores an entry's new secret, or draws it for a certificate; false when there is no such entry.
bool setSecret(DirectoryNamespace& space, std::string_view kind, std::string_view name, std::string& secret) {
    // A name that isn't found gives null, and as no later kind matches, control falls through to
    // false.
    if (auto* user = kind == "password" ? find(space.users, name) : nullptr) {
        user->password = hashPassword(secret).value();
        user->mustChangePassword = false;
        return true;
    }
    if (auto* user = kind == "certificate" ? find(space.users, name) : nullptr) {
        // Here `secret` is an output: the caller prints it.
        secret = drawCertificate(*user).value();
        return true;
    }
    if (auto* cube = kind == "cube" ? find(space.cubes, name) : nullptr) {
        // Enciphered, not hashed, because whoever opens the cube needs the password itself back.
        cube->password = directoryCipher().encipher(secret).value();
        return true;
    }
    if (auto* signOn = kind == "sign-on" ? find(space.signOns, name) : nullptr) {
        signOn->password = directoryCipher().encipher(secret).value();
        return true;
    }
    return false;
}

}  // namespace

int main(int count, char** arguments) {
    // Any other number of arguments leaves the kind empty and ends in the usage text, so
    // arguments[2] and [3] exist below.
    const std::string_view kind = count == 4 ? arguments[1] : "";
    if (kind != "password" && kind != "certificate" && kind != "cube" && kind != "sign-on") {
        std::cerr << Usage;
        return 2;
    }
    // Asked before changeDirectory, so that the folder isn't locked while a person types.
    auto secret = kind == "certificate" ? std::string() : readSecret();
    bool found = false;
    const auto changed = changeDirectory([&](DirectoryContent& content) {
        auto* space = find(content.namespaces, arguments[2]);
        found = space && setSecret(*space, kind, arguments[3], secret);
    });
    // Both are needed: `found` may be true although writing failed afterwards, and a successful
    // change may have found no entry.
    if (!changed || !found) {
        std::cerr << (changed ? "The directory has no such entry. Write it into directory.json first."
                              : changed.error().text)
                  << "\n";
        return 1;
    }
    // Printed only once its hash is stored. It can't be shown again later, as the directory keeps
    // nothing else of it.
    if (kind == "certificate") {
        std::cout << secret << "\n";
    }
    wipe(secret);
    return 0;
}
