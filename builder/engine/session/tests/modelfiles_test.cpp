/*
 * Takes model files through creating, saving, opening, resuming and backing out, with real files
 * in a temporary folder. The fixture holds that folder and small helpers to add measures and list
 * what is left. A second session is played by a forked child, by the model program or by a lock
 * taken in the test itself. Measures serve as markers: which names remain shows which state of the
 * model has been restored.
 */
#include "builder/engine/session/modelfiles.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "builder/engine/model/change.h"
#include "builder/engine/session/filelock.h"
#include "builder/engine/testhost/testmodel.h"

namespace engine {
namespace {

class ModelFilesTest : public testing::Test {
  protected:
    // Programs started with std::system inherit this, so the texts compared below don't follow the
    // locale of whoever runs the tests.
    ModelFilesTest() { ::setenv("LC_ALL", "C", 1); }

    // Appends at the end, so measures() lists names in the order of creation, each followed by a
    // space.
    static Ref<Measure> addMeasure(std::string_view name) {
        const Ref<Measure> measure = createObject<Measure>(ObjectType::Measure, 0, name);
        modelMeasures.addLast(session().application, measure);
        return measure;
    }
    static std::string measures() {
        std::string names;
        for (Ref<Measure> measure : modelMeasures.of(session().application)) names += measure->name.str() + " ";
        return names;
    }
    // What lies in the model's folder besides settings and logs.
    std::vector<std::string> filesLeft() const {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(model.folder.path()))
            if (const auto e = entry.path().extension(); e != ".ini" && e != ".log")
                names.push_back(entry.path().filename());
        // A directory is read in no particular order, while ElementsAre compares in order.
        std::ranges::sort(names);
        return names;
    }
    // Runs something in a process of its own; the signal that ended it, or its exit code.
    template <class Work>
    static int inOtherProcess(Work work) {
        // The child starts with a copy of the whole session. _exit ends it without running
        // destructors or exit handlers, so the child's copy of the fixture is never torn down.
        // Failed expectations in the child wouldn't reach the parent, so work must report through
        // its return value: exit code 2 comes back as 2, death by signal 9 as -9.
        const pid_t child = ::fork();
        if (child == 0) ::_exit(work());
        int status = 0;
        ::waitpid(child, &status, 0);
        return WIFSIGNALED(status) ? -WTERMSIG(status) : WEXITSTATUS(status);
    }

    TestModel model{false};
};

TEST_F(ModelFilesTest, AModelIsSavedAndOpenedByAnother) {
    const std::string path = model.file("sales.lmi");
    ASSERT_EQ(CreateQMDIL(""), MessageId::None);
    const ObjectId id = addMeasure("Revenue")->id;
    ASSERT_EQ(SaveDocument(path), MessageId::None);
    EXPECT_EQ(ApplicationGetClientPath(), path);
    EXPECT_FALSE(session().modified);
    // Added after the save, so it must be gone when the file is opened again.
    addMeasure("Unsaved");
    CloseModelIL();
    EXPECT_THAT(filesLeft(), testing::ElementsAre("sales.lmi"));

    // Returns 1 if the file can't be opened, 2 if its content is wrong. The measure must be found
    // under its old id, alone in the list, and the next object must get id + 2.
    EXPECT_EQ(inOtherProcess([&] {
                  if (ModelFileOpenIL("sales.lmi") != MessageId::None) return 1;
                  const Ref<Object> measure = UniqueObject(id);
                  return measure && measure->name.view() == "Revenue" && measures() == "Revenue " &&
                                 addMeasure("x")->id == id + 2
                             ? 0
                             : 2;
              }),
              0);
    // The child ended without closing its model, so a work copy of its own may lie here. It can be
    // deleted because the lock went with the process.
    for (const auto& entry : std::filesystem::directory_iterator(model.folder.path()))
        EXPECT_TRUE(entry.path().extension() != ".qyi" || DeleteSuspendedModelFile(entry.path()));
}

TEST_F(ModelFilesTest, AModelInUseIsLeftAlone) {
    const std::string path = model.file("sales.lmi");
    ASSERT_EQ(CreateQMDIL(""), MessageId::None);
    ASSERT_EQ(SaveDocument(path), MessageId::None);
    const auto before = filesLeft();
    // The output goes to a .log file, which filesLeft skips, so it doesn't disturb the comparison
    // with before.
    const std::string output = model.file("output.log");
    const std::string list = platform::programDirectory() + "/model list " + path + " >" + output + " 2>&1";
    EXPECT_NE(std::system(list.c_str()), 0);
    EXPECT_THAT(*platform::readFile(output), testing::HasSubstr("Loomwright couldn't open the file"));
    EXPECT_THAT(*platform::readFile(output), testing::HasSubstr("another session has open"));
    EXPECT_EQ(filesLeft(), before);
    // The session's own work copy is neither deleted nor found as suspended, although it lies in
    // the folder that is searched.
    EXPECT_FALSE(DeleteSuspendedModelFile(session().workFile));
    EXPECT_EQ(FindFirstSuspendedModel(), "");
}

TEST_F(ModelFilesTest, NobodySavesOverAModelInUse) {
    const std::string own = model.file("own.lmi"), others = model.file("others.lmi"), link = model.file("link.lmi");
    ASSERT_EQ(CreateQMDIL(""), MessageId::None);
    // Saving to own afterwards makes that the session's file, so others is free for the lock taken
    // below.
    ASSERT_EQ(SaveDocument(others), MessageId::None);
    ASSERT_EQ(SaveDocument(own), MessageId::None);
    const std::string saved = *platform::readFile(others);
    addMeasure("new");
    {
        // Stands for another session that has the file open. Both ways of saving must refuse, and
        // leave the file's content and the session's path alone.
        const FileLock other = FileLock::existing(others);
        EXPECT_EQ(SaveDocument(others), MessageId::CannotSaveReadOnly);
        EXPECT_EQ(BatchSaveDocument(others), MessageId::CannotSaveReadOnly);
    }
    EXPECT_EQ(*platform::readFile(others), saved);
    EXPECT_EQ(ApplicationGetClientPath(), own);
    // The link is a second name for the file that this session has open itself, so its own lock
    // mustn't count as somebody else's.
    std::filesystem::create_hard_link(own, link);
    EXPECT_EQ(SaveDocument(link), MessageId::None);
    // The same call was refused above; it succeeds now that the lock has ended with its block.
    EXPECT_EQ(BatchSaveDocument(others), MessageId::None);
}

TEST_F(ModelFilesTest, AKilledProcessIsResumed) {
    const std::string path = model.file("sales.lmi");
    // The child dies without any cleaning up. "checked" was added before its last checkpoint and
    // "lost" after it, so only the first may come back on resuming.
    ASSERT_EQ(-SIGKILL, inOtherProcess([&] {
        CreateQMDIL("");
        SaveDocument(path);
        addMeasure("checked");
        Checkpoint();
        SaveDocument(model.file("no/such/folder.lmi"));  // it keeps its name
        addMeasure("lost");
        return ::raise(SIGKILL);
    }));
    const std::string suspended = FindFirstSuspendedModel();
    ASSERT_NE(suspended, "");
    EXPECT_EQ(FindNextSuspendedModel(), "");
    // Reads the path from the copy without resuming it; the failed save in the child mustn't have
    // changed it.
    EXPECT_EQ(GetModelPathFromQYFile(suspended), path);
    ASSERT_EQ(CheckResume(suspended), MessageId::None);
    EXPECT_EQ(measures(), "checked ");
    EXPECT_EQ(session().modelFile, path);
    EXPECT_TRUE(session().restart);
    // The answers are given in turn: No leaves the restart flag set, so the second call asks
    // again, and Yes clears it.
    model.host.answer(MessageId::LoseUnfinishedJob, {Answer::No, Answer::Yes});
    EXPECT_FALSE(CanChangeModel());
    EXPECT_TRUE(CanChangeModel());
    EXPECT_EQ(SaveDocument(path), MessageId::None);
    // Set by hand, because the answer above has already cleared it.
    session().restart = true;
    ASSERT_EQ(CreateQMDIL(""), MessageId::None);
    EXPECT_FALSE(session().restart);  // another model has no unfinished job
    CloseModelIL();
    EXPECT_THAT(filesLeft(), testing::ElementsAre("sales.lmi"));
}

TEST_F(ModelFilesTest, WhatWasSavedCanBeTakenBack) {
    ASSERT_EQ(CreateQMDIL(""), MessageId::None);
    addMeasure("kept");
    // The second round saves under another name, so the path changes between checkpoint and
    // backing out. It starts from "kept" alone, as the first round left it.
    for (const std::string& path : {model.file("sales.lmi"), model.file("other.lmi")}) {
        ASSERT_EQ(Checkpoint(), MessageId::None);
        addMeasure("regretted");
        ASSERT_EQ(SaveDocument(path), MessageId::None);
        EXPECT_FALSE(session().modified);
        ASSERT_EQ(Checkpoint(), MessageId::None);
        // Without the newer checkpoint, DoBackout goes back to the one before "regretted" was
        // added. The model then differs from the file just saved, so it counts as modified, while
        // the path stays that of the save.
        ForgetCheckpoint();  // what it was for has been refused
        ASSERT_EQ(DoBackout(), MessageId::None);
        EXPECT_EQ(measures(), "kept ");
        EXPECT_TRUE(session().modified);  // the file has the other one
        EXPECT_EQ(ApplicationGetClientPath(), path);
    }
}

// A copy that can't be read must stay on disk, with its name in the error, until it is deleted on
// request. That the deletion works shows that the failed resume has left no lock on it.
TEST_F(ModelFilesTest, AResumeThatFailsLeavesTheWorkCopy) {
    const std::string copy = model.file("qmd00001.qyi");
    std::ofstream(copy) << "no model";
    const Outcome error = CheckResume(copy);
    EXPECT_EQ(error, MessageId::PlainText);
    EXPECT_THAT(error.text(), testing::HasSubstr("qmd00001.qyi"));
    EXPECT_TRUE(std::filesystem::exists(copy));
    EXPECT_TRUE(DeleteSuspendedModelFile(copy));
    EXPECT_FALSE(std::filesystem::exists(copy));
}

TEST_F(ModelFilesTest, TheOldModelSurvivesWhatGoesWrong) {
    const std::string path = model.file("sales.lmi");
    ASSERT_EQ(CreateQMDIL(""), MessageId::None);
    addMeasure("old");
    ASSERT_EQ(SaveDocument(path), MessageId::None);
    const std::string saved = *platform::readFile(path);
    // Enough measures to outgrow the old file by more than the 4096 bytes that the limit below
    // allows.
    for (int i = 0; i < 3000; ++i) addMeasure("new " + std::to_string(i));
    session().modified = true;

    // No room: the system refuses files beyond this size.
    const rlimit small{saved.size() + 4096, RLIM_INFINITY}, none{RLIM_INFINITY, RLIM_INFINITY};
    ::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &small);
    // With SIGXFSZ ignored, a write beyond the limit fails with an error instead of ending the
    // process. Only the soft limit is lowered, so it can be raised again afterwards.
    EXPECT_EQ(Checkpoint(), MessageId::PlainText);
    EXPECT_EQ(SaveDocument(path), MessageId::CannotWriteTemporaryModel);
    ::setrlimit(RLIMIT_FSIZE, &none);
    EXPECT_TRUE(session().modified);
    // The save fails at its temporary file, before the old model is touched.
    EXPECT_EQ(*platform::readFile(path), saved);

    EXPECT_EQ(SaveDocument(model.file("no/such/folder.lmi")), MessageId::SaveFailed);
    EXPECT_EQ(ApplicationGetClientPath(), path);
    EXPECT_TRUE(session().modified);
    // File modes don't stop root from writing, so the refusal can be tested only as another user.
    if (::geteuid() != 0) {
        ::chmod(path.c_str(), 0400);
        EXPECT_EQ(SaveDocument(path), MessageId::CannotSaveReadOnly);
        ::chmod(path.c_str(), 0600);
    }
    // The same model is saved after all these failures, which shows that none of them cost the
    // session its content.
    EXPECT_EQ(SaveDocument(path), MessageId::None);
    EXPECT_GT(platform::readFile(path)->size(), saved.size());
}

TEST_F(ModelFilesTest, AnyNameWillDo) {
    // A name without an extension, and two with one other than .lmi, must each open under exactly
    // the name they were saved with.
    for (const char* name : {"sales", "sales.2024", "sales.def"}) {
        ASSERT_EQ(CreateQMDIL(""), MessageId::None);
        addMeasure("Revenue");
        ASSERT_EQ(SaveDocument(model.file(name)), MessageId::None);
        CloseModelIL();
        EXPECT_EQ(ModelFileOpenIL(model.file(name)), MessageId::None) << name << session().error.text();
        EXPECT_EQ(measures(), "Revenue ");
        CloseModelIL();
    }
}

TEST_F(ModelFilesTest, OtherFilesAreRefused) {
    std::ofstream(model.file("text.lmi")) << "this is no model";
    // A file that is there but is no model gives the store's text as PlainText, a missing one its
    // own message; both name the file. Afterwards no application is set and no work copy remains.
    const Outcome error = ModelFileOpenIL("text.lmi");
    EXPECT_EQ(error, MessageId::PlainText);
    EXPECT_THAT(error.text(), testing::HasSubstr("text.lmi"));
    const Outcome missing = ModelFileOpenIL("missing.lmi");
    EXPECT_EQ(missing, MessageId::CannotOpenFileForReading);
    EXPECT_THAT(missing.text(), testing::HasSubstr("missing.lmi"));
    EXPECT_FALSE(session().application);
    EXPECT_THAT(filesLeft(), testing::ElementsAre("text.lmi"));
    // Moves the working folder away so that no work copy can be created in it, and back again
    // after the check.
    ASSERT_EQ(::rename(model.folder.path().c_str(), (model.folder.path() + "x").c_str()), 0);
    EXPECT_EQ(CreateQMDIL(""), MessageId::NoAccessToWorkingPath);
    ASSERT_EQ(::rename((model.folder.path() + "x").c_str(), model.folder.path().c_str()), 0);
}

TEST_F(ModelFilesTest, BackOutReturnsToTheCheckpoint) {
    ASSERT_EQ(CreateQMDIL(""), MessageId::None);
    const Ref<Measure> kept = addMeasure("kept");
    {
        // A commit inside an open savepoint, which is then undone.
        Savepoint outer;
        addMeasure("in the checkpoint");
        ASSERT_EQ(Checkpoint(), MessageId::None);
        addMeasure("later");
        // Undoing the savepoint reaches back past the checkpoint and takes out both measures in
        // memory. The checkpoint itself stays as it was, which DoBackout shows below by bringing
        // the first of them back.
        outer.undo();
        EXPECT_EQ(measures(), "kept ");
        change(kept, &Measure::decimals, std::uint8_t{5});
    }
    const ObjectId highest = addMeasure("last")->id;
    bool closed = false;
    host().closeDialogs = [&closed] { closed = true; };
    EXPECT_EQ(DoBackout(), MessageId::None);
    EXPECT_TRUE(closed);
    EXPECT_EQ(measures(), "kept in the checkpoint ");
    // The reference taken before the backing out is still good and shows the restored value, not
    // the 5 set after the checkpoint.
    EXPECT_EQ(kept->decimals, 0);
    // Ids of objects that were backed out aren't given out again.
    EXPECT_GT(addMeasure("new")->id, highest);
    // While switched off, Checkpoint reports success but records nothing, so DoBackout still
    // returns to the old checkpoint and "new" disappears.
    session().checkpointsOff = true;
    EXPECT_EQ(Checkpoint(), MessageId::None);
    session().checkpointsOff = false;
    DoBackout();
    EXPECT_EQ(measures(), "kept in the checkpoint ");
}

}  // namespace
}  // namespace engine
