// Unpacks a packed archive of 200 MB with 2,000 files, as an installation does, and lets tar do the same:
//
//     build/release/bin/bench_unpack          should tell a ratio of at most 1.5
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>

#include "bench/measure.h"
#include "installer/services/machine.h"
#include "platform/paths/paths.h"

using namespace installer;

namespace {

// 2,000 files of 100,000 bytes are the 200 MB, 50 files to a folder. Runs is odd, so that a single
// run stands in the middle.
constexpr int Files = 2000, Folders = 40, FileSize = 100'000, Runs = 7;

// Stands in for the person at the screen: it answers each question at once with the question's own
// escape value, offers no further disk and shows no progress, so nothing waits during the timing.
// It is its own Progress and must outlive the Machine that uses it.
struct NoUser : UserInterface, Progress {
    int ask(const Question& question) override { return question.escape; }
    std::optional<std::string> nextDisk(const std::string&) override { return {}; }
    bool goOnBeside(const std::vector<Running>&, bool) override { return true; }
    std::unique_ptr<Waiting> wait(const std::string&, const std::string&) override { return {}; }
    Progress& progress() override { return *this; }
    void setTotal(int) override {}
    void step(const std::string&) override {}
    void item(const std::string&) override {}
    void finish() override {}
};

// Half of it can be packed, as with programs.
void writeFiles(const std::string& folder) {
    // The fixed seed gives the same bytes each time the program runs.
    std::minstd_rand random(1);
    std::string content(FileSize, '\0');
    for (int file = 0; file < Files; ++file) {
        // In each 64 bytes the first 32 are random and don't pack, while the other 32 repeat one
        // value: byte 100 lies at 36 of its block and gets 100 / 64 = 1.
        for (std::size_t at = 0; at < content.size(); ++at)
            content[at] = static_cast<char>(at % 64 < 32 ? random() : at / 64);
        // File 47 goes to folder 7. The caller's folder has to end with a slash, since the number
        // is appended directly.
        const std::string path = folder + std::to_string(file % Folders) + "/";
        std::filesystem::create_directories(path);
        std::ofstream(path + std::to_string(file), std::ios::binary) << content;
    }
}

}  // namespace

int main() {
    // mkdtemp replaces the six X in place, and they must be the end of the text; hence the slash
    // is added only after the call.
    std::string folder = platform::temporaryFolder() + "/unpack-XXXXXX";
    if (!mkdtemp(folder.data())) return 1;
    folder += '/';
    NoUser user;
    Machine machine(user);
    machine.run.ownFolder = folder;
    machine.texts.loadDefault(platform::programDirectory() + "/resource/dw_en_rc.txt");
    machine.log.openTemporary();
    writeFiles(folder + "files/");
    const std::string archive = folder + "archive", target = folder + "target";
    // One flag for the packing, our extraction and tar's. The first failure ends the loop and
    // makes the exit code 1.
    bool isSound = machine.archives.createFromPath(archive, ".", folder + "files");

    // tar reads the very archive that the installer made, so both unpack the same bytes.
    const std::string command = "tar -xzf " + archive + " -C " + target;
    std::vector<double> ours, theirs;
    // Runs + 1 rounds, of which round 0 isn't counted.
    for (int run = 0; run <= Runs && isSound; ++run) {
        // Both begin with an empty folder, and the first run only warms up.
        const double mine = bench::seconds([&] { isSound &= machine.archives.extract(archive, target).whole; });
        std::filesystem::remove_all(target);
        // tar doesn't make the folder that -C names, so it is made here, outside the timing.
        std::filesystem::create_directory(target);
        // This time has the start of a shell and of tar in it.
        const double other = bench::seconds([&] { isSound &= std::system(command.c_str()) == 0; });
        std::filesystem::remove_all(target);
        if (run == 0) continue;
        ours.push_back(mine);
        theirs.push_back(other);
    }
    // Comes before the look at the flag, so that a failed run leaves no files behind either.
    std::filesystem::remove_all(folder);
    if (!isSound) return 1;
    std::ranges::sort(ours);
    std::ranges::sort(theirs);
    // Both lists are sorted by now, and index 3 of 7 is the median.
    bench::printRatio("extract", ours[Runs / 2], "tar", theirs[Runs / 2]);
}
