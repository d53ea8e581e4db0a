/*
 * Reads and writes pointer files by calls of the data server, whose error dataServerFailure turns
 * into a Failure that names the user's path. To save, the data server first builds the file in a
 * private folder, and its finished bytes then go to the target through SafeFile. leadsToItself
 * guards both ends: neither the connection to be saved nor the file to be replaced may be a plain
 * cube file.
 */
#include "connections/pointer.h"

#include <filesystem>

#include "dataserver/api/qmds.h"
#include "platform/paths/paths.h"

namespace connections {

namespace {

using platform::fail;
using platform::Failure;
using platform::Result;

constexpr std::size_t SourceSize = 4097, NameSize = 129;

Failure dataServerFailure(const std::string& path) {
    const int number = static_cast<int>(qmdsGetError(0));
    char text[512] = "";
    qmdsExplain(0, text, sizeof text);
    return {number, "\"" + path + "\": " + text};
}

// A folder of this process alone, which goes with all in it.
class PrivateFolder {
  public:
    PrivateFolder() : path_(platform::joinPath(platform::temporaryFolder(), "pointer.XXXXXX")) {
        // mkdtemp puts the real name in place of the six X. An empty path marks a failure:
        // savePointer stops on it, and the destructor then removes nothing.
        if (!::mkdtemp(path_.data())) path_.clear();
    }
    ~PrivateFolder() {
        std::error_code ignored;
        if (!path_.empty()) std::filesystem::remove_all(path_, ignored);
    }
    PrivateFolder(const PrivateFolder&) = delete;
    PrivateFolder& operator=(const PrivateFolder&) = delete;

    const std::string& path() const { return path_; }

  private:
    std::string path_;
};

// A file that is opened through a provider doesn't count, so a pointer may lead to it.
bool leadsToItself(const Connection& connection) {
    return connection.isFile() && connection[Field::Provider].empty();
}

}  // namespace

Result<Pointer> readPointer(const std::string& path) {
    char source[SourceSize] = "", name[NameSize] = "";
    if (qmdsGetHeader(path.c_str(), source, name) != qmds::StatusOk) return fail(dataServerFailure(path));
    Pointer pointer{parse(source), {}};
    pointer.connection.name = name;
    if (leadsToItself(pointer.connection)) return pointer;

    std::uint16_t length = 0;
    // Without a buffer the call only tells the length. The second call fills the text, which has
    // one byte more for the closing zero.
    if (qmdsGetDrillTargets(path.c_str(), nullptr, &length) != qmds::StatusOk) return fail(dataServerFailure(path));
    std::string targets(length + 1u, '\0');
    if (qmdsGetDrillTargets(path.c_str(), targets.data(), &length) != qmds::StatusOk)
        return fail(dataServerFailure(path));
    pointer.drillTargets = targets.c_str();
    return pointer;
}

Result<void> savePointer(const std::string& path, const Connection& connection, const std::string& drillTargets) {
    if (leadsToItself(connection))
        return fail(Failure{NoPointerToFile, "A pointer file can't lead to a cube file. Open the cube file itself."});
    std::error_code ignored;
    if (std::filesystem::exists(path, ignored)) {
        // A file that can't be read as a pointer ends the save here with that failure, so it isn't
        // written over either.
        const Pointer old = TRY(readPointer(path));
        if (leadsToItself(old.connection))
            return fail(Failure{
                0, "\"" + path + "\" is a cube, which would be lost. Save the pointer file under another name."});
    }
    const PrivateFolder folder;
    if (folder.path().empty()) return fail(platform::systemFailure("create a folder in", platform::temporaryFolder()));
    const std::string made = platform::joinPath(folder.path(), "new.mdc");
    // Failures name the path that the user gave, not the file in the private folder, which he has
    // never seen.
    if (qmdsNew(made.c_str(), connection.text().c_str(), connection.name.c_str()) != qmds::StatusOk ||
        qmdsUpdateDrillTargets(made.c_str(), drillTargets.c_str(), static_cast<std::uint32_t>(drillTargets.size())) !=
            qmds::StatusOk)
        return fail(dataServerFailure(path));

    const std::string content = TRY(platform::readFile(made));
    auto file = TRY(platform::SafeFile::create(path));
    TRY(file.write(content));
    return file.commit();
}

}  // namespace connections
