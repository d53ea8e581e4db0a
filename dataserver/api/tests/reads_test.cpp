/*
 * Reads a small sales cube and checks both the answers and how often the driver was asked for
 * them. ReadTest builds the cube, lets a derived class change it and only then opens it for
 * reading; WalkTest uses that step to add links beyond the main tree. callsOf takes the driver's
 * call count before and after a read, so a result of 0 means that the answer came from the cache.
 * The last test, on patterns, needs neither cube nor process.
 */
#include "dataserver/api/tests/apifixture.h"
#include "dataserver/api/tests/salescube.h"
#include "platform/stream/stream.h"

using namespace qmds;
using namespace salescube;

namespace {

class ReadTest : public ApiTest {
  protected:
    void SetUp() override {
        start();
        const auto path = settings.file("sales.mdc");
        build(client, path);
        // A change must close its own connection before it returns: an updater still at work would
        // keep the open below out, and the cube would not get number 1.
        change(path);
        cube = open(path);
        ASSERT_EQ(cube, 1) << explain(0);
    }
    // Adds to the cube before it is read.
    virtual void change(const std::string&) {}

    // How many calls a read makes to the driver.
    template <class Read>
    unsigned callsOf(Read&& read) {
        const auto before = driverCalls();
        read();
        return driverCalls() - before;
    }

    QmdsConnection cube = 0;
};

TEST_F(ReadTest, AsksTheDriverOnceForWhatDoesNotChange) {
    QmdsCategory category;
    const auto readTea = [&] { EXPECT_EQ(qmdsGetCategory(cube, Tea, &category), StatusOk); };
    const auto readRoot = [&] { EXPECT_EQ(qmdsGetCategory(cube, AllProducts, &category), StatusOk); };
    const auto findAle = [&] { EXPECT_EQ(qmdsFindCategory(cube, Products, "Ale", &category), StatusOk); };
    const auto readAle = [&] { EXPECT_EQ(qmdsGetCategory(cube, Ale, &category), StatusOk); };
    const auto readText = [&] { EXPECT_EQ(text(cube, Tea), "Tea"); };
    char buffer[8];
    const auto readNoText = [&] { EXPECT_EQ(qmdsGetText(cube, Tea, 4, buffer, sizeof buffer), StatusNotFound); };
    EXPECT_EQ(callsOf(readTea), 1u);
    EXPECT_EQ(callsOf(readTea), 0u);
    EXPECT_EQ(callsOf(readRoot), 1u);
    EXPECT_EQ(callsOf(readRoot), 1u);  // dynamic categories may have come
    EXPECT_EQ(callsOf(findAle), 1u);
    // Finding Ale by name has already brought its record into the cache, so reading it by id costs
    // no call.
    EXPECT_EQ(callsOf(readAle), 0u);
    EXPECT_EQ(category.id, Ale);
    EXPECT_EQ(callsOf(readText), 1u);
    EXPECT_EQ(callsOf(readText), 0u);
    EXPECT_EQ(callsOf(readNoText), 1u);
    // That a text doesn't exist is remembered as well.
    EXPECT_EQ(callsOf(readNoText), 0u);

    // Another view on the cube may look different.
    qmdsSetCategoryClass(cube, 1);
    EXPECT_EQ(callsOf(readTea), 1u);
}

TEST_F(ReadTest, CutsTextsAtTheBuffer) {
    const auto read = [&](std::uint16_t size) {
        // Fourteen question marks show what the call leaves untouched. With size 3 only "Bre" is
        // written, with no closing zero, so 11 marks remain; size 5 fits "Bread" but again no
        // zero. Only from size 6 on does the text end by itself.
        char buffer[16] = "??????????????";
        EXPECT_EQ(qmdsGetText(cube, Bread, 0, buffer, size), StatusOk);
        return std::string(buffer);
    };
    for (int round = 0; round < 2; ++round) {  // from the driver, then from the cache
        EXPECT_EQ(read(3), "Bre???????????");
        EXPECT_EQ(read(5), "Bread?????????");
        EXPECT_EQ(read(6), "Bread");
    }
}

TEST_F(ReadTest, FindsDimensionsForDriversThatCannot) {
    QmdsDimension dimension;
    EXPECT_EQ(qmdsFindDimension(cube, "Years", &dimension), StatusOk);
    EXPECT_EQ(dimension.id, Years);
    // Names are compared with their case, so "years" is not found.
    EXPECT_EQ(qmdsFindDimension(cube, "years", &dimension), StatusFailed);
    EXPECT_EQ(error(cube), Error::NameNotFound);
    EXPECT_EQ(explain(cube), messageText(Error::NameNotFound));
    // Fetching the text has used up the error.
    EXPECT_EQ(explain(cube), "no error");
}

TEST_F(ReadTest, AnswersForDriversThatLackAnOperation) {
    std::uint32_t classBits = 0;
    EXPECT_EQ(qmdsGetCategoryClass(cube, Tea, 0, &classBits), StatusOk);
    // Without a better answer a category gets 7, which is all three low bits.
    EXPECT_EQ(classBits, 7u);
    QmdsCurrency currency;
    // Four letters are too long for a currency code, which is told before anything is looked up.
    EXPECT_EQ(qmdsGetCurrency(cube, "EURO", &currency), StatusFailed);
    EXPECT_EQ(error(cube), Error::CurrencyCodeTooLong);
    QmdsId id = 0;
    EXPECT_EQ(qmdsGetDefaultCurrency(cube, &id), StatusNotSupported);
    EXPECT_EQ(error(cube), Error::NotSupported);
    // The null record is reported first, although 999 is unknown too. With a real record the
    // driver is asked, and its own number 59 and its own text reach the caller.
    EXPECT_EQ(qmdsGetMeasure(cube, 999, nullptr), StatusFailed);
    EXPECT_EQ(error(cube), Error::InvalidArgument);
    QmdsMeasure measure;
    EXPECT_EQ(qmdsGetMeasure(cube, 999, &measure), StatusFailed);
    EXPECT_EQ(qmdsGetError(cube), 59u);
    EXPECT_EQ(explain(cube), "Test driver: error 59");
}

class WalkTest : public ReadTest {
    // Tea is also sold as a gift, and gifts hang on the top by an alternate link.
    void change(const std::string& path) override {
        ASSERT_EQ(qmdsAlter(client, path.c_str(), nullptr, CreateSubcube, nullptr, nullptr, nullptr, nullptr, nullptr,
                            nullptr),
                  1);
        const QmdsCategory gifts{Gifts, 0, Products, 0, 0, 0, 0, 0, 0};
        EXPECT_EQ(qmdsInsertCategory(1, &gifts), StatusOk);
        // When links are inserted 1 stands for an alternate link and 0 for a main one. Gifts
        // therefore has no main link upwards, while Tea and Bread hang below it by main links.
        EXPECT_EQ(qmdsInsertDrill(1, AllProducts, Gifts, 1), StatusOk);
        EXPECT_EQ(qmdsInsertDrill(1, Gifts, Tea, 0), StatusOk);
        // Bread is added after Tea but placed before it, which the order of the children shows
        // later.
        EXPECT_EQ(qmdsInsertDrillAtPosition(1, Gifts, Bread, Tea, 0), StatusOk);
        EXPECT_EQ(qmdsClose(1), StatusOk);
    }

  protected:
    static constexpr QmdsId Gifts = 30;

    template <class Walk, class... Arguments>
    std::vector<QmdsId> ids(Walk walk, Arguments... arguments) {
        // The array is filled with 99 so that the closing 0 behind the last id can be told from an
        // untouched place. A walk may thus find at most 15 ids here.
        std::vector<QmdsId> found(16, 99);
        std::uint32_t count = 0;
        const auto status = walk(cube, arguments..., 16, found.data(), &count);
        // A failure comes back as a single made-up id, so expected lists can name it: 1002 stands
        // for status 2.
        if (status != StatusOk) return {1000u + status};
        EXPECT_EQ(found[count], 0u);
        found.resize(count);
        return found;
    }
};

TEST_F(WalkTest, GoesUpAndDownOverAllLinks) {
    using Ids = std::vector<QmdsId>;
    EXPECT_EQ(children(cube, Gifts), (Ids{Bread, Tea}));
    // Walks go level by level and name each category once. Tea has the parents Drinks and Gifts,
    // and the top that both lead to comes once, at the end. Downwards, Tea and Bread are not
    // repeated for Gifts.
    EXPECT_EQ(ids(qmdsGetAncestors, Tea), (Ids{Drinks, Gifts, AllProducts}));
    EXPECT_EQ(ids(qmdsGetDescendants, AllProducts), (Ids{Drinks, Bread, Gifts, Tea, Ale}));
    EXPECT_EQ(ids(qmdsGetAncestorsInPath, Tea, QmdsId{0}), (Ids{Drinks, AllProducts}));
    // The path through Gifts ends there, because Gifts hangs on the top only by an alternate link.
    // Ale is not below Gifts at all, so the next walk fails.
    EXPECT_EQ(ids(qmdsGetAncestorsInPath, Tea, QmdsId{Gifts}), (Ids{Gifts}));
    EXPECT_EQ(ids(qmdsGetAncestorsInPath, Ale, QmdsId{Gifts}), (Ids{1002}));
    EXPECT_EQ(ids(qmdsGetAncestorsInPath, AllProducts, QmdsId{0}), Ids{});

    std::uint32_t count = 0;
    QmdsId first = 0;
    // There is room for one id only, but the count still tells all 5, so a caller can see that the
    // list was cut.
    EXPECT_EQ(qmdsGetDescendants(cube, AllProducts, 1, &first, &count), StatusOk);
    EXPECT_EQ(count, 5u);
    EXPECT_EQ(first, Drinks);

    QmdsId common = 0;
    EXPECT_EQ(qmdsGetCommonAncestor(cube, Tea, Ale, &common), StatusOk);
    EXPECT_EQ(common, Drinks);
    // Tea and a year lie in different dimensions and have nothing above them in common.
    EXPECT_EQ(qmdsGetCommonAncestor(cube, Tea, Year2024, &common), StatusNotFound);
}

TEST_F(ReadTest, ResolvesManyNames) {
    // Token 1 brings the name of a dimension. Token 2 brings a category, with the place of its
    // dimension in this same list, counted from 0.
    platform::StreamWriter names(6, 1);
    for (const char* name : {"Years", "Nothing"}) {
        names.putToken(1);
        names.putString(name);
    }
    for (const auto& [place, name] : {std::pair{0u, "2025"}, {0u, "2099"}, {1u, "Tea"}}) {
        names.putToken(2);
        names.putUnsigned(place);
        names.putString(name);
    }
    names.close();
    QmdsDimension dimensions[2];
    QmdsCategory categories[3];
    // Unknown names don't make the call fail. A missing dimension is marked by a root category of
    // 0xFFFFFFFF and a missing category by id 0. Tea gets 0 as well, because it is looked for in
    // "Nothing".
    EXPECT_EQ(qmdsResolveNames(cube, names.bytes().data(), 2, dimensions, 3, categories), StatusOk);
    EXPECT_EQ(dimensions[0].id, Years);
    EXPECT_EQ(dimensions[1].rootCategory, 0xFFFFFFFF);
    EXPECT_EQ(categories[0].id, Year2025);
    EXPECT_EQ(categories[1].id, 0u);
    EXPECT_EQ(categories[2].id, 0u);
    // Three categories are asked for but there is room for two, so the whole call is refused.
    EXPECT_EQ(qmdsResolveNames(cube, names.bytes().data(), 2, dimensions, 2, categories), StatusFailed);
}

TEST_F(ReadTest, TurnsBothNumbersOfLinksTheSameWay) {
    // Reading and inserting number the links the opposite way round: 1 is the main link when read,
    // 0 when inserted. Mixing them up would swap main and alternate links.
    EXPECT_EQ(linkOfRead(1), Link::Main);
    EXPECT_EQ(linkOfRead(0), Link::Alternate);
    EXPECT_EQ(linkOfInsertion(0), Link::Main);
    EXPECT_EQ(linkOfInsertion(1), Link::Alternate);
}

TEST_F(ReadTest, ListsSourcesServersAndFileTypes) {
    setting("Quellmark Server List", "Qor", "1");
    setting("Quellmark Server List", "Essbase", "0");
    setting("Quellmark Server List", "Oracle", "1");
    char list[64];
    EXPECT_EQ(qmdsGetDLLList(client, list, sizeof list), StatusOk);
    EXPECT_STREQ(list, "QMDSRemote\tQor\tOracle");
    // "QMDSRemote\tQor" takes 14 characters and a closing zero, so it fits into 16 bytes. The next
    // name doesn't, and is left out whole instead of being cut.
    EXPECT_EQ(qmdsGetDLLList(client, list, 16), StatusOk);
    EXPECT_STREQ(list, "QMDSRemote\tQor");
    EXPECT_EQ(qmdsGetUpdateDLLList(nullptr, client, list, sizeof list), StatusOk);
    EXPECT_STREQ(list, "Oracle");
    EXPECT_EQ(iqmdsTypeGetLibrary("Qor"), 1);
    EXPECT_EQ(qmdsGetServerList(nullptr, "Oracle", list, sizeof list), StatusOk);
    EXPECT_STREQ(list, "Oracle server\t");
    // Qor appears in the list above although its library can't be loaded; this shows only when its
    // servers are asked for.
    EXPECT_EQ(qmdsGetServerList(nullptr, "Qor", list, sizeof list), StatusFailed);
    EXPECT_EQ(error(0), Error::LibraryNotLoadable);

    setting("Quellmark Server - Local", "Library", driverPath("mv"));
    std::uint8_t* block = nullptr;
    ASSERT_EQ(qmdsGetFileTypes("Local", &block), StatusOk);
    auto stream = platform::StreamReader::fromPointer(block);
    std::string label, type, shown;
    std::int32_t id = 0;
    EXPECT_EQ(stream.checkHeader(9, 1), platform::StreamStatus::Ok);
    // The stream has to be read in exactly this order, since each get takes the next item: three
    // tokens, label, number, type and filter text, then the two closing tokens.
    for (const unsigned token : {0u, 4u, 9u}) EXPECT_EQ(stream.getToken(), token);
    EXPECT_EQ(stream.getString(label), platform::StreamStatus::Ok);
    EXPECT_EQ(stream.getSigned(id), platform::StreamStatus::Ok);
    EXPECT_EQ(stream.getString(type), platform::StreamStatus::Ok);
    EXPECT_EQ(stream.getString(shown), platform::StreamStatus::Ok);
    EXPECT_EQ(id, 3);
    EXPECT_EQ(type, "Local");
    EXPECT_EQ(shown, label + "|*.mdc");
    for (const unsigned token : {1u, 201u}) EXPECT_EQ(stream.getToken(), token);
    // The block was allocated by the call and goes back as kind 7, under connection 0.
    qmdsDestroyAllocatedObject(0, 7, &block);
}

TEST(Patterns, KeepTheirCompiledFormInTheCallersBuffer) {
    char compiled[32];
    std::uint16_t needed = 0;
    // With no buffer the call answers 110 but still tells the size it needs, which the second call
    // then passes as the size of its buffer.
    EXPECT_EQ(qmdsCompileRegExpEx("^[0-9]+$", nullptr, 0, &needed, 0), 110);
    EXPECT_EQ(qmdsCompileRegExpEx("^[0-9]+$", compiled, needed, &needed, 0), 0);
    std::uint8_t match = 0;
    EXPECT_EQ(qmdsEvaluateRegExp("123", compiled, &match), 0);
    EXPECT_EQ(match, 1);
    // A text that doesn't match is no error: the call returns 0 and only `match` tells the result.
    EXPECT_EQ(qmdsEvaluateRegExp("12a", compiled, &match), 0);
    EXPECT_EQ(match, 0);
    // The open bracket is never closed, so the pattern can't be compiled. The code returned is
    // what the explaining call takes.
    const auto wrong = qmdsCompileRegExpEx("(", compiled, sizeof compiled, &needed, 0);
    char text[100];
    EXPECT_EQ(qmdsExplainRegExpError(wrong, text, sizeof text), StatusOk);
    EXPECT_EQ(text, messageText(Error::PatternWrong));
}

}  // namespace
