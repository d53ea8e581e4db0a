/*
 * Opens, alters, creates, packs and drops cube files through the C interface and checks the
 * connection number or the error that comes back. SetUp starts the process and builds a sales
 * cube, alter changes that file over an update connection, and openBy opens it by a token stream
 * instead of plain arguments. Failed opens return 0 and leave their error under connection 0.
 * Several tests expect the number 1, so connections opened earlier in them must be closed by then.
 */
#include <random>

#include "dataserver/api/tests/apifixture.h"
#include "dataserver/api/tests/salescube.h"
#include "platform/stream/stream.h"

using namespace qmds;

namespace {

class OpenTest : public ApiTest {
  protected:
    void SetUp() override {
        // Building the cube needs the client, so the start comes first.
        start();
        path = settings.file("sales.mdc");
        salescube::build(client, path);
    }
    // Opens for changes, runs `change`, and closes.
    template <class Change>
    void alter(Change&& change) {
        const auto cube = qmdsAlter(client, path.c_str(), nullptr, CreateSubcube, nullptr, nullptr, nullptr, nullptr,
                                    nullptr, nullptr);
        // A failed ASSERT leaves only this helper, without running `change`; the test that called
        // it goes on.
        ASSERT_EQ(cube, 1) << explain(0);
        change(cube);
        ASSERT_EQ(qmdsClose(cube), StatusOk);
    }
    QmdsConnection openBy(std::initializer_list<unsigned> marks, const char* password = nullptr,
                          std::uint8_t** result = nullptr) {
        // The request carries token 10 with the path, token 32 with the password if there is one,
        // then the marks as bare tokens. It has to be closed before its bytes are handed over.
        platform::StreamWriter request(7, 1);
        request.putToken(10);
        request.putString(path);
        if (password != nullptr) {
            request.putToken(32);
            request.putString(password);
        }
        for (const auto mark : marks) request.putToken(mark);
        request.close();
        return qmdsOpenEx2(client, request.bytes().data(), result);
    }

    std::string path;
};

TEST_F(OpenTest, FindsTheTypeInTheStringOrInTheFile) {
    // The type may stand before the path in any case, behind key=value parts, or be left out, in
    // which case the file tells it. "CubeName=Sales;" has neither type nor path, hence
    // NoSourceType.
    const struct {
        std::string source;
        Error error;
    } cases[] = {{path, Error::None},
                 {"Local;" + path, Error::None},
                 {"dimvault;" + path, Error::None},
                 {"CubeName=Sales;Dimvault;" + path, Error::None},
                 {"/nowhere.mdc", Error::HeaderDriverFailed},
                 {"Local;/nowhere.mdc", Error::HeaderDriverFailed},
                 {"CubeName=Sales;", Error::NoSourceType},
                 {"Qor;server", Error::LibraryNotLoadable},
                 {"Oracle;server", Error::HeaderDriverFailed}};  // the local driver asks its storage for it
    for (const auto& [source, expected] : cases) {
        const auto cube = open(source);
        EXPECT_EQ(cube != 0, expected == Error::None) << source << ": " << explain(0);
        if (cube == 0) {
            // The open is repeated because a failure message above would already have used up the
            // error through explain(0); it also shows that the second try fails like the first.
            EXPECT_EQ(open(source), 0);
            EXPECT_EQ(error(0), expected) << source;
        } else {
            EXPECT_EQ(qmdsClose(cube), StatusOk);
        }
    }
    EXPECT_EQ(qmdsOpen(client, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), 0);
}

TEST_F(OpenTest, LetsAnUpdaterHaveTheProcessToItself) {
    const auto reader = open(path);
    const auto tryAlter = [&] {
        return qmdsAlter(client, path.c_str(), nullptr, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    };
    // The exclusion works both ways: an open reader keeps the updater out, and an open updater
    // keeps readers out. Closing the reader is enough to let the updater in, under the number 1
    // that the reader had.
    EXPECT_EQ(tryAlter(), 0);
    EXPECT_EQ(error(0), Error::ConnectionsOpen);
    EXPECT_EQ(qmdsClose(reader), StatusOk);
    EXPECT_EQ(tryAlter(), 1);
    EXPECT_EQ(open(path), 0);
    EXPECT_EQ(error(0), Error::ExclusiveConnection);
}

TEST_F(OpenTest, TellsPasswordsApart) {
    alter([&](QmdsConnection cube) {
        EXPECT_EQ(qmdsSetPassword(cube, client, "open sesame"), StatusOk);
        // A password of 256 characters is refused, and the one set before must stay in force: the
        // cube opens with "open sesame" further down.
        EXPECT_EQ(qmdsSetPassword(cube, client, std::string(256, 'x').c_str()), StatusFailed);
        EXPECT_EQ(error(cube), Error::InvalidArgument);
        char stored[256];
        EXPECT_EQ(qmdsGetPassword(cube, stored), StatusOk);
        // The string is built over all 256 bytes, not up to the first zero, so plain text behind a
        // zero byte would be found too.
        EXPECT_EQ(std::string(stored, sizeof stored).find("sesame"), std::string::npos);
    });
    EXPECT_EQ(open(path), 0);
    EXPECT_EQ(error(0), Error::CubePasswordWrong);
    EXPECT_EQ(open(path, "open barley"), 0);
    EXPECT_EQ(error(0), Error::CubePasswordWrong);
    EXPECT_EQ(qmdsAlter(client, path.c_str(), nullptr, 0, nullptr, nullptr, "barley", nullptr, nullptr, nullptr), 0);
    const auto drop = [&](const char* password) {
        return qmdsDrop(client, path.c_str(), nullptr, password, nullptr, nullptr, nullptr);
    };
    EXPECT_EQ(drop("barley"), StatusFailed);
    EXPECT_EQ(error(0), Error::CubePasswordWrong);
    const auto cube = open(path, "open sesame");
    EXPECT_EQ(cube, 1) << explain(0);
    qmdsClose(cube);

    std::uint8_t* result = nullptr;
    // The open returns 0 but still hands out a report that tells which password was wrong. The
    // report belongs to the caller, who gives it back as kind 7 under connection 0, since no
    // connection came of the call; this also sets the pointer to null.
    EXPECT_EQ(openBy({}, "barley", &result), 0);
    auto report = platform::StreamReader::fromPointer(result);
    EXPECT_EQ(report.checkHeader(8, 1), platform::StreamStatus::Ok);
    EXPECT_EQ(report.getToken(), 62u);  // the cube's password was refused
    EXPECT_EQ(qmdsDestroyAllocatedObject(0, 7, &result), StatusOk);
    EXPECT_EQ(result, nullptr);
    EXPECT_EQ(drop("open sesame"), StatusOk) << explain(0);
    // Even the right password fails now, because the drop has removed the cube.
    EXPECT_EQ(open(path, "open sesame"), 0);
}

TEST_F(OpenTest, OpensACubeWithClassesOnlyWithoutThem) {
    alter([](QmdsConnection cube) {
        const std::uint32_t rights = RightOpen;
        EXPECT_EQ(qmdsInsertClass(cube, 7, &rights), StatusOk);
    });
    EXPECT_EQ(open(path), 0);
    EXPECT_EQ(error(0), Error::SignOnRefused);
    // Token 74 carries no value; it alone lets the cube open although nobody has signed on.
    EXPECT_EQ(openBy({74}), 1);
}

TEST_F(OpenTest, TellsAllAtOnceAndThenNeedsNoDriver) {
    QmdsCubeInfo cube;
    QmdsOpenInfo info;
    const auto number =
        qmdsOpenEx(client, path.c_str(), nullptr, "context", nullptr, nullptr, nullptr, nullptr, nullptr, &cube, &info);
    ASSERT_EQ(number, 1) << explain(0);
    // These are ASSERTs because the arrays below are indexed by what the counts promise.
    ASSERT_EQ(cube.dimensions, 3);
    ASSERT_EQ(cube.measures, 2);
    ASSERT_EQ(cube.levels, 1);
    EXPECT_EQ(info.dimensions[1].id, salescube::Years);
    EXPECT_EQ(info.categories[0].id, salescube::AllProducts);
    // The two measures follow at places 3 and 4, after as many entries as there are dimensions.
    EXPECT_EQ(info.categories[3].id, salescube::Sales);
    EXPECT_EQ(info.categories[4].id, salescube::Costs);
    EXPECT_STREQ(info.texts[0].text, "Products");
    // The texts have no count of their own and end at an entry with id 0. The expected number is
    // 15 + 2 + 4 = 21.
    std::size_t texts = 0;
    while (info.texts[texts].id != 0) ++texts;
    EXPECT_EQ(texts, 5u * 3 + 2 + 4);
    EXPECT_EQ(info.status->state, 0);

    // The header is a stream of its own, in which token 1 brings a key and token 2 its value.
    auto header = platform::StreamReader::fromPointer(info.header);
    EXPECT_EQ(header.checkHeader(2, 2), platform::StreamStatus::Ok);
    std::string key;
    std::uint32_t value = 0;
    EXPECT_EQ(header.getToken(), 1u);
    EXPECT_EQ(header.getString(key), platform::StreamStatus::Ok);
    EXPECT_EQ(header.getToken(), 2u);
    EXPECT_EQ(header.getUnsigned(value), platform::StreamStatus::Ok);
    EXPECT_EQ(key, "SaveasMDC");
    EXPECT_EQ(value, 1u);

    // From here on each read must be answered from what the open has already fetched. A single
    // read that goes to the driver raises the count and fails the comparison below.
    const auto before = driverCalls();
    for (const auto& dimension : std::span(info.dimensions, cube.dimensions)) {
        QmdsDimension record;
        EXPECT_EQ(qmdsGetDimension(number, dimension.id, &record), StatusOk);
        EXPECT_EQ(record.rootCategory, dimension.rootCategory);
        EXPECT_EQ(salescube::text(number, dimension.id), salescube::text(number, dimension.id));
    }
    QmdsLevel level;
    QmdsMeasure measure;
    EXPECT_EQ(qmdsGetLevel(number, salescube::ProductGroup, &level), StatusOk);
    EXPECT_EQ(qmdsGetMeasure(number, salescube::Costs, &measure), StatusOk);
    EXPECT_EQ(salescube::text(number, salescube::AllYears), "All years");
    EXPECT_EQ(driverCalls(), before);

    // Destroying clears the pointers in the record, so doing it twice is harmless and still gives
    // StatusOk. A kind that doesn't fit, such as 8, is refused.
    EXPECT_EQ(qmdsDestroyAllocatedObject(number, 3, &info), StatusOk);
    EXPECT_EQ(info.dimensions, nullptr);
    EXPECT_EQ(qmdsDestroyAllocatedObject(number, 3, &info), StatusOk);
    EXPECT_EQ(qmdsDestroyAllocatedObject(number, 8, &info), StatusFailed);
}

TEST_F(OpenTest, UnpacksAPackedCube) {
    ASSERT_EQ(qmdsPackMDC(path.c_str()), StatusOk);
    EXPECT_EQ(open(path), 0);
    EXPECT_EQ(error(0), Error::CubePacked);
    // The same packed file that the plain open has just refused is opened by qmdsOpenEx, without
    // any step in between to unpack it.
    const auto number = qmdsOpenEx(client, path.c_str(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                   nullptr, nullptr);
    EXPECT_EQ(number, 1) << explain(0);
}

// Damaged and random requests give an error, never a crash.
TEST_F(OpenTest, WithstandsRandomRequests) {
    const auto cube = open(path);
    ASSERT_EQ(cube, 1);
    // The seed is fixed and mt19937 gives the same numbers everywhere, so a failing round can be
    // repeated.
    std::mt19937 random(7);
    QmdsDimension dimension;
    QmdsCategory category;
    QmdsOpenInfoEx info;
    std::uint8_t* answer = nullptr;
    for (int round = 0; round < 20000; ++round) {
        constexpr std::uint8_t grammars[] = {7, 13, 22, 24};
        // The size runs from 9 to 32 bytes, so it fits into the one length byte set below. Nine is
        // the smallest that holds the eight fixed bytes in front and the closing 201, a request
        // with nothing in it.
        std::vector<std::uint8_t> bytes(9 + random() % 24);
        // About one byte in four falls between 200 and 231, where the frame's own 200, 201 and 210
        // lie, and the rest between 0 and 89. This mixes control bytes into ordinary tokens and
        // values.
        for (auto& byte : bytes)
            byte = static_cast<std::uint8_t>(random() % 4 == 0 ? 200 + random() % 32 : random() % 90);
        // The frame is made to look right: the size in the fourth byte, one of four grammar
        // numbers, the version 1 and 201 at the end. Otherwise the requests would fail at the
        // header and the random bytes behind it would never be parsed.
        bytes[0] = bytes[1] = bytes[2] = 0;
        bytes[3] = static_cast<std::uint8_t>(bytes.size());
        bytes[4] = 200;
        bytes[5] = grammars[random() % 4];
        bytes[6] = 210;
        bytes[7] = 1;
        bytes.back() = 201;
        const auto* request = bytes.data();
        EXPECT_EQ(qmdsOpenEx2(client, request, nullptr), 0);
        qmdsResolveNames(cube, request, 1, &dimension, 1, &category);
        // The record is filled only on success, so only then is there something to destroy.
        if (qmdsGetOpenInfoEx(cube, request, &answer, &info) == StatusOk) qmdsDestroyAllocatedObject(cube, 6, &info);
        const auto basic =
            qmdsOpenBasicEx(client, "Dimvault;demo", nullptr, nullptr, nullptr, nullptr, nullptr, request, nullptr);
        // Some of these requests may be accepted. Their connections are closed at once, or they
        // would pile up over 20000 rounds.
        if (basic != 0) qmdsClose(basic);
    }
    // The connection that took all those requests must still close normally.
    EXPECT_EQ(qmdsClose(cube), StatusOk);
}

TEST_F(OpenTest, TellsTheFirstCategoriesWhenAsked) {
    const auto cube = open("Dimvault;demo");
    ASSERT_NE(cube, 0);
    platform::StreamWriter request(13, 1);
    for (const unsigned token : {1, 3, 2}) request.putToken(token);
    request.close();
    QmdsOpenInfoEx info;
    ASSERT_EQ(qmdsGetOpenInfoEx(cube, request.bytes().data(), nullptr, &info), StatusOk) << explain(cube);
    ASSERT_EQ(info.firstCount, 3u);
    EXPECT_EQ(info.first[1].id, 13u);
    EXPECT_EQ(info.secondCount, 1u);
    EXPECT_EQ(qmdsDestroyAllocatedObject(cube, 6, &info), StatusOk);
    // Without a request the call succeeds too, but leaves `first` null; such a record may be
    // destroyed like a full one.
    ASSERT_EQ(qmdsGetOpenInfoEx(cube, nullptr, nullptr, &info), StatusOk);
    EXPECT_EQ(info.first, nullptr);
    EXPECT_EQ(qmdsDestroyAllocatedObject(cube, 6, &info), StatusOk);
}

TEST_F(OpenTest, PointsToOtherSourcesFromACubeFile) {
    const auto pointer = settings.file("pointer.mdc");
    // This file holds a source string and a name rather than data, so opening it leads on to the
    // demo cube, whose category 12 reads "Tea".
    ASSERT_EQ(qmdsNew(pointer.c_str(), "Dimvault;demo", "Demo cube"), StatusOk);
    // qmdsGetHeader is told no sizes, so the caller has to bring buffers that are large enough.
    char source[4097], name[129];
    ASSERT_EQ(qmdsGetHeader(pointer.c_str(), source, name), StatusOk);
    EXPECT_STREQ(source, "Dimvault;demo");
    EXPECT_STREQ(name, "Demo cube");
    const auto cube = open(pointer);
    ASSERT_EQ(cube, 1) << explain(0);
    EXPECT_EQ(salescube::text(cube, 12), "Tea");
    EXPECT_EQ(qmdsClose(cube), StatusOk);

    const std::string targets = "\"a.qmx\",\"Detail\"";
    // The targets are 16 characters, passed without their closing zero. A length of 70000 is far
    // beyond the string, so the call has to refuse it before reading, and it would not fit the
    // 16-bit length of the getter either.
    EXPECT_EQ(qmdsUpdateDrillTargets(pointer.c_str(), targets.data(), 16), StatusOk);
    EXPECT_EQ(qmdsUpdateDrillTargets(pointer.c_str(), targets.data(), 70000), StatusFailed);
    // A cube with data of its own takes no drill targets.
    EXPECT_EQ(qmdsUpdateDrillTargets(path.c_str(), targets.data(), 16), StatusNotSupported);
    std::uint16_t length = 0;
    char read[20];
    // A null buffer asks for the length only: 16 characters and the closing zero make 17. The next
    // call passes that value back in as the buffer's size.
    EXPECT_EQ(qmdsGetDrillTargets(pointer.c_str(), nullptr, &length), StatusOk);
    EXPECT_EQ(length, 17);
    EXPECT_EQ(qmdsGetDrillTargets(pointer.c_str(), read, &length), StatusOk);
    EXPECT_EQ(read, targets);
}

TEST_F(OpenTest, LeavesNothingOfACubeThatCannotBeMade) {
    const auto half = settings.file("half.mdc");
    const auto create = [&](const char* security) {
        return qmdsCreate(client, half.c_str(), ("Local;" + half).c_str(), "Half", nullptr, 0, security, nullptr,
                          nullptr, nullptr);
    };
    EXPECT_EQ(create("refuse"), 0);  // a text that the test driver doesn't take
    EXPECT_EQ(error(0), Error::NotFound);
    // The second try uses the same path and gets number 1, so neither a file nor a connection of
    // the failed one stands in its way.
    EXPECT_EQ(create(nullptr), 1) << explain(0);
}

TEST_F(OpenTest, SharesOutValuesAsTheMapSays) {
    const auto map = settings.file("average.txt");
    ASSERT_TRUE(platform::SafeFile::create(map).and_then([](platform::SafeFile&& file) {
        // The commit runs only if the write succeeded. The map mixes both line ends and has blanks
        // behind an entry, so its reader has to cope with these.
        return file.write("Other\nSALES cube  \r\n").and_then([&] { return file.commit(); });
    }));
    // Asks for average allocation and tells whether the cube really got it. It closes connection 1
    // again, so it can be called repeatedly.
    const auto format = [&] {
        QmdsCubeInfo info;
        EXPECT_EQ(qmdsAlter(client, path.c_str(), nullptr, CreateAverageAllocation, nullptr, nullptr, nullptr, nullptr,
                            nullptr, nullptr),
                  1)
            << explain(0);
        EXPECT_EQ(qmdsGetInfo(1, &info), StatusOk);
        EXPECT_EQ(qmdsClose(1), StatusOk);
        return info.format & CreateAverageAllocation;
    };
    // Without a map the flag is dropped silently: the alter itself succeeds. The setting is added
    // while the process runs, so it has to take effect without a restart.
    EXPECT_EQ(format(), 0u);
    setting("Quellmark DataServer", "Average Allocation Map", map);
    EXPECT_NE(format(), 0u);
}

}  // namespace
