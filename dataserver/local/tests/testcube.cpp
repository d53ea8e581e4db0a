#include "dataserver/local/tests/testcube.h"

#include <filesystem>

namespace local::testing {

using cubestore::linkedStorage;
using cubestore::StorageOps;

CubePath::CubePath() {
    std::string name = platform::joinPath(platform::temporaryFolder(), "cube.XXXXXX");
    folder_ = ::mkdtemp(name.data());
    path_ = platform::joinPath(folder_, "test.mdc");

    cubestore::StorageInstance* instance = linkedStorage.Initial("");
    cubestore::StorageDatabase* database = linkedStorage.OpenDBMS(instance, "", "", path_.c_str());
    EXPECT_EQ(linkedStorage.CreateCDB(instance, database, path_.c_str(), 0), cubestore::Success);
    EXPECT_EQ(linkedStorage.OpenCDB(instance, database, path_.c_str(), 1, 1, 0, 0, 0, 0, 0), cubestore::Success);
    MainRecord main;
    cubestore::StorageRecord record{&main, sizeof main};
    EXPECT_EQ(linkedStorage.InsertApplication60(instance, database, &record, 1), cubestore::Success);
    EXPECT_EQ(linkedStorage.Commit(instance, database), cubestore::Success);
    linkedStorage.CloseCDB(instance, database, 1);
    linkedStorage.CloseDBMS(instance, database);
    linkedStorage.Final(instance);
}

CubePath::~CubePath() {
    std::filesystem::remove_all(folder_);
}

OpenedCube::OpenedCube(const std::string& path, CubeMode mode) {
    auto library = std::make_shared<StorageLibrary>();
    library->operations = linkedStorage;
    library->instance = linkedStorage.Initial("");
    auto session = std::make_shared<StorageSession>();
    session->library = library;
    session->database = linkedStorage.OpenDBMS(library->instance, "", "", path.c_str());
    const std::uint16_t id = context.nextCube();
    EXPECT_EQ(linkedStorage.OpenCDB(library->instance, session->database, path.c_str(), static_cast<int>(mode), id, 0,
                                    0, 0, 0, 0),
              cubestore::Success);
    context.cubes.push_back(std::make_unique<CubeConnection>(context, id, mode));
    (*this)->file = StorageFile(session, id);
    readMain();
}

void OpenedCube::readMain() {
    ASSERT_DONE((*this)->file.call(&StorageOps::GetApplication60, Location::Header, (*this)->main));
    ASSERT_DONE((*this)->loadTables());
}

void OpenedCube::commit() {
    ASSERT_DONE((*this)->writeRecords());
    ASSERT_DONE((*this)->file.call(&StorageOps::UpdateApplication60, Location::Header, (*this)->main));
    ASSERT_DONE((*this)->file.call(&StorageOps::Commit, Location::Commit));
}

void OpenedCube::rollback() {
    ASSERT_DONE((*this)->file.call(&StorageOps::Rollback, Location::Rollback));
    (*this)->discardRecords();
    readMain();
}

DynamicCube::DynamicCube() {
    context.cubes.push_back(std::make_unique<CubeConnection>(context, context.nextCube(), CubeMode::Query));
    (*this)->main.format |= Format::Dynamic;
}

}  // namespace local::testing
