// Installing the whole suite from its media against unpacking their archives with tar: bench_install [MEDIA]. It should
// take at most 1.5 times as long.
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "bench/measure.h"

namespace {

namespace fs = std::filesystem;

// Drops the output of the command but not its error messages. Only an exit status of 0 counts as
// success.
bool run(const std::string& command) {
    return std::system((command + " >/dev/null").c_str()) == 0;
}

}  // namespace

int main(int count, char** arguments) {
    const fs::path media = fs::absolute(count > 1 ? arguments[1] : "build/media");
    if (!fs::exists(media / "setup.msp")) {
        std::fprintf(stderr, "There are no media in %s. scripts/media makes them.\n", media.c_str());
        return 1;
    }
    const fs::path folder = fs::temp_directory_path() / "bench_install", answers = folder / "site.ans";
    fs::remove_all(folder);
    for (const char* name : {"home", "data", "settings"}) fs::create_directories(folder / name);
    // Commands started by system() inherit these, so home, data and settings lie in the folder
    // that is deleted at the end.
    for (const auto& [name, below] : {std::pair("HOME", "home"), std::pair("XDG_DATA_HOME", "data"),
                                      std::pair("XDG_DATA_DIRS", "data"), std::pair("MIRVANE_SETTINGS", "settings")})
        ::setenv(name, (folder / below).c_str(), 1);
    // The stream is a temporary that closes with this statement, so the answers are complete
    // before the first installation reads them.
    std::ofstream(answers) << "[Dialog3]\nAPPPATH=" << (folder / "suite").string()
                           << "\n[Component List]\nLOOMWRIGHT=1\nQUELLMARK=1\nEXAMPLES=1\n";

    bool succeeded = true;
    // Both sides first remove what their last run left, and this is timed on both.
    const auto [install, unpack] = bench::medianSecondsOfBoth(
        [&] {
            fs::remove_all(folder / "suite");
            // With &= the command runs even after an earlier one has failed, where && would skip
            // it.
            succeeded &= run("'" + (media / "suitesetup").string() + "' -nogui -s '" + answers.string() + "'");
        },
        [&] {
            fs::remove_all(folder / "tar");
            fs::create_directory(folder / "tar");
            for (const fs::directory_entry& archive : fs::directory_iterator(media / "zipfiles"))
                succeeded &= run("tar -xzf '" + archive.path().string() + "' -C '" + (folder / "tar").string() + "'");
        },
        5);
    // Comes before the check, so that a failed run leaves no folder behind either.
    fs::remove_all(folder);
    if (!succeeded) {
        std::fprintf(stderr, "Not everything could be installed or unpacked.\n");
        return 1;
    }
    bench::printRatio("install", install, "tar", unpack);
}
