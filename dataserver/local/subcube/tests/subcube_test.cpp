// Subcubes against the cubes that they were taken from.
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "dataserver/local/check/tests/soundcube.h"
#include "dataserver/local/engine/tests/rowscube.h"
#include "dataserver/local/subcube/tests/subcubes.h"
#include "dataserver/local/tests/filesinmemory.h"
#include "dataserver/local/virtual/tests/splitcube.h"
#include "platform/paths/paths.h"
#include "platform/stream/stream.h"

namespace local::testing {
namespace {

// Extracts subcubes from cubes with known rows, reads the new files back and compares their cells
// with the source or with amounts worked out by hand. A test opens a source, enters classes where
// they matter, calls extract with the chosen ids and opens the result as a cube of its own. When
// extract gives 3, the reason is in the error of the source's context. A cell that doesn't name a
// dimension stands for the chosen category of that dimension, so tests add the chosen ids before
// they look in the source.
TEST(Subcube, HasTheValuesOfItsSource) {
    for (const bool partitioned : {false, true}) {
        NewPath path;
        const RowsCube source(*path, partitioned, 20000);
        ReadCube whole(*path);
        // An empty cell is the subcube's total, which in the source is the cell of the chosen
        // categories.
        const struct {
            Ids chosen;
            std::vector<Ids> cells;
        } cases[] = {
            {{110, 320}, {{}, {111}, {112, 203}, {110, 321}, {115, 204, 322}, {206}}},
            {{201}, {{}, {111}, {120}, {190}, {190, 310}, {121, 321}}},
            {{111, 203, 311}, {{}, {111, 203, 311}}},
        };
        for (const auto& [chosen, cells] : cases) {
            NewPath partPath;
            ASSERT_EQ(extract(*whole, chosen, *partPath), 0) << static_cast<int>((*whole).context.error.number);
            expectSound(*partPath);
            ReadCube part(*partPath);
            for (const MeasureUnderTest& measure : source.measures) {
                if (measure.rollup == RollupKind::None && partitioned) continue;
                for (Ids cell : cells) {
                    // Translates the cell for the source: its ids replace chosen ones of the same
                    // dimension, the rest stay. With {110, 320} chosen, {112, 203} becomes {320,
                    // 112, 203}.
                    Ids inSource = chosen;
                    for (const QmdsId id : cell) {
                        // The hundreds tell the dimension, so the special category 190 replaces a
                        // chosen product as well.
                        std::erase_if(inSource, [&](QmdsId other) { return other / 100 == id / 100; });
                        inSource.push_back(id);
                    }
                    // What isn't rolled up lies at the coordinates that are asked for, not at the new root.
                    if (measure.rollup == RollupKind::None && inSource.size() != 3) continue;
                    // Added after the translation, because expected() gets the measure apart from
                    // the categories.
                    cell.push_back(measure.id);
                    expectSame(cellOf(*part, cell), source.expected(measure, inSource),
                               words(cell) + "of " + words(chosen) + (partitioned ? "in parts" : ""));
                }
            }
        }
    }
}

TEST(Subcube, RefusesWhatIsNoPartAndLeavesNoFile) {
    NewPath path, partPath;
    const RowsCube source(*path, false, 100, {1101});
    ReadCube cube(*path);
    // Nothing chosen and roots alone both mean the whole cube. 77 is no category here, and 110 and
    // 111 belong to the same dimension.
    const std::pair<Ids, Error> cases[] = {{{}, Error::WholeCube},
                                           {{100, 200}, Error::WholeCube},
                                           {{77}, Error::SubcubeCategories},
                                           {{110, 111}, Error::SubcubeCategories}};
    for (const auto& [chosen, error] : cases) {
        EXPECT_EQ(extract(*cube, chosen, *partPath), 3);
        EXPECT_EQ((*cube).context.error.number, error) << words(chosen);
        EXPECT_NE(::access((*partPath).c_str(), F_OK), 0);
    }
    // The target is the source's own file, so anything written would destroy the cube that is
    // being read.
    EXPECT_EQ(extract(*cube, {110}, *path), 3) << "a file that is there stays as it is";
    EXPECT_EQ((*cube).context.error.number, Error::CubeExists);
    expectSame(cellOf(*cube, {1101}), source.expected(source.measures[0], {}), "still there");
    // A refused subcube doesn't stay open in the source's context.
    EXPECT_EQ((*cube).context.cubes.size(), 1u);
}

// Products 100 > 110 (111, 112), 120 (121); 190 (special) holds 111 and 112, 150 and 160 are calculated; all three hang
// on 110. Time 200 > 210 (211, 212).
class BudgetCube {
  public:
    // Sales is 1101 and the others follow, up to Plan with 1105. The formula of Price, the order
    // of values in the rows and the tests' comparisons with 1000 rely on these numbers.
    enum Measure : QmdsId { Sales = 1101, Pieces, Price, Budget, Plan };
    enum Class : QmdsId { NoAle = 61, NoBread, OnlyPrice };

    BudgetCube() {
        CubeBuild build(*path_);
        void* const driver = build.driver();
        const QmdsConnection cube = build.connection();
        build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
        build.dimension(1, 100);
        build.dimension(2, 200, qmds::FlagTimeDimension);
        for (const auto& [id, parent] : {std::pair{110u, 100u}, {120, 100}, {111, 110}, {112, 110}, {121, 120}})
            build.category(id, 1, parent);
        for (const auto& [id, parent] : {std::pair{210u, 200u}, {211, 210}, {212, 210}}) build.category(id, 2, parent);
        // It has no parent; the drills give it its members and the place where it hangs.
        build.category(190, 1, 0);
        for (const QmdsId member : {111, 112}) build.done(qmdsmvInsertDrill(driver, cube, 190, member, 0));
        // 150 can be worked out within 110. 160 needs the root 100 and so can't be kept in a
        // subcube of 110.
        const std::pair<QmdsId, const char*> calculated[] = {{150, R"("111" / "110")"}, {160, R"("111" / "100")"}};
        for (const auto& [id, text] : calculated) {
            build.category(id, 1, 0);
            build.done(qmdsmvSetCategoryCalculation(driver, cube, id, text));
        }
        for (const QmdsId id : {190, 150, 160}) build.done(qmdsmvInsertDrill(driver, cube, 110, id, 1));
        for (const QmdsId id : {Sales, Pieces, Price, Budget, Plan})
            build.measure(id, RollupKind::Sum, 0, 0, qmds::FlagMissing);
        build.done(qmdsmvSetMeasureCalculation(driver, cube, Price, R"("1101" / "1102")"));
        // Both measures have their amounts at 210 and are shared out to the months below it,
        // Budget by Sales and Plan without a measure to go by.
        build.done(qmdsmvSetLeaf(driver, cube, Budget, 210, 3, Sales));
        build.done(qmdsmvSetLeaf(driver, cube, Plan, 210, 2, 0));
        const std::uint32_t open = qmds::RightOpen;
        for (const auto& [id, filter] : {std::pair{NoAle, 112u}, {NoBread, 121u}}) {
            build.done(qmdsmvInsertClass(driver, cube, id, &open));
            // The list of filters ends with 0.
            const QmdsId filters[] = {filter, 0};
            build.done(qmdsmvSetUserClassFilters(driver, cube, id, filters));
        }
        // This class has closed objects in place of a filter. Sales and 112 can't be seen, but 112
        // still counts in the totals above it.
        build.done(qmdsmvInsertClass(driver, cube, OnlyPrice, &open));
        for (const auto& [id, kind] :
             {std::pair{QmdsId{Sales}, qmds::ObjectKind::Measure}, {112, qmds::ObjectKind::Category}})
            build.done(qmdsmvRevokeAccess(driver, cube, OnlyPrice, id, static_cast<std::uint16_t>(kind)));
        const QmdsValue none = QmdsValue::absent(State::Missing);
        // Over both months 111 has sales of 40 and 5 pieces, 112 has 80 and 11, 121 has 8 and 4.
        // That makes 120 and 16 for 110, from which the tests below take their numbers.
        const struct {
            QmdsId product, month;
            int sales, pieces;
        } rows[] = {{111, 211, 10, 2}, {111, 212, 30, 3}, {112, 211, 20, 5}, {112, 212, 60, 6}, {121, 211, 8, 4}};
        // The values stand in the order of the measure ids. Price is calculated, so it stays
        // missing like the two measures that have rows of their own.
        for (const auto& [product, month, sales, pieces] : rows)
            build.row({product, month}, {QmdsValue::int32(sales), QmdsValue::int32(pieces), none, none, none});
        // These rows lie at 210, where the two measures end, not at a month.
        for (const auto& [product, amount] : {std::pair{111u, 80}, {112u, 160}, {121u, 10}})
            build.row({product, 210}, {none, none, none, QmdsValue::int32(amount), QmdsValue::int32(amount)});
        build.commit();
        build.close();
    }
    const std::string& operator*() const { return *path_; }

  private:
    NewPath path_;
};

TEST(Subcube, TakesAlongWhatCalculationsAndAllocationsNeed) {
    const BudgetCube source;
    ReadCube whole(*source);
    // A chosen measure stands last in its list; the checks at the end of the loop rely on that.
    const struct {
        Ids chosen;
        std::vector<Ids> cells;
    } cases[] = {
        {{110, 211},
         {{BudgetCube::Sales},
          {BudgetCube::Price},
          {BudgetCube::Budget},
          {BudgetCube::Plan},
          {111, BudgetCube::Plan},
          {190, BudgetCube::Sales},
          {150, BudgetCube::Sales},
          {112, BudgetCube::Price}}},
        {{111, BudgetCube::Price}, {{BudgetCube::Price}, {212, BudgetCube::Price}}},
        {{BudgetCube::Budget}, {{BudgetCube::Budget}, {111, 212, BudgetCube::Budget}}},
    };
    for (const auto& [chosen, cells] : cases) {
        NewPath path;
        ASSERT_EQ(extract(*whole, chosen, *path), 0) << static_cast<int>((*whole).context.error.number);
        expectSound(*path);
        ReadCube part(*path);
        for (const Ids& cell : cells) {
            Ids inSource = cell;
            // The chosen categories apply in the source too. A chosen measure is left out, since
            // each cell names its own.
            for (const QmdsId id : chosen)
                if (id < 1000) inSource.push_back(id);
            // A share that was worked out once is an integer now.
            const QmdsValue value = cellOf(*part, cell), expected = cellOf(*whole, inSource);
            // State and number are compared apart, because the types of the two values may differ.
            EXPECT_EQ(value.state, expected.state) << words(cell) << "of " << words(chosen);
            EXPECT_EQ(qmds::unpack(value).toDouble(), qmds::unpack(expected).toDouble())
                << words(cell) << "of " << words(chosen);
        }
        // Nobody sees the measures that were only needed.
        const auto* sales = (*part).measures.find(BudgetCube::Sales);
        ASSERT_NE(sales, nullptr);
        // If the last chosen id is above 1000, a measure was chosen, and Sales is there just for
        // Price or Budget. Without a chosen measure it stays visible.
        EXPECT_EQ((sales->flags & qmds::FlagHidden) != 0, chosen.back() > 1000);
        // A calculated category needs what it is calculated from.
        EXPECT_EQ((*part).categories.get(160).has_value(), chosen.front() > 1000);
    }
}

TEST(Subcube, HoldsNothingThatItsMakerMayNotSee) {
    const BudgetCube source;
    ReadCube whole(*source);
    // Without 112, the sales of 110 are 10 + 30 = 40. NoBread doesn't filter 112, and what either
    // class sees is taken, so both together give the full 120.
    const struct {
        Ids classes;
        double sales;
    } cases[] = {{{BudgetCube::NoAle}, 40}, {{BudgetCube::NoAle, BudgetCube::NoBread}, 120}};
    for (const auto& [classes, sales] : cases) {
        useClasses(*whole, classes);
        NewPath path;
        ASSERT_EQ(extract(*whole, {110}, *path), 0) << static_cast<int>((*whole).context.error.number);
        expectSound(*path);
        ReadCube part(*path);
        // No class is entered in the subcube before this, so 40 shows that the rows of 112 aren't
        // in the file at all.
        EXPECT_EQ(qmds::unpack(cellOf(*part, {BudgetCube::Sales})).toDouble(), sales);
        EXPECT_EQ((*part).classes.size(), classes.size());
    }
}

TEST(Subcube, OfAVirtualCubeIsVirtualUnlessOneMemberWillDo) {
    const SplitCube split(false, 3000);
    ReadCube whole(split.path());
    // The members are split by year. {110} needs both of them, while 310 lies in one, from which
    // an ordinary cube can be made.
    const struct {
        Ids chosen;
        bool isVirtual;
        std::vector<Ids> cells;
    } cases[] = {{{110}, true, {{}, {111}, {310}, {115, 321}, {204, 322}}},
                 {{201, 310}, false, {{}, {111}, {120, 312}}}};
    for (const auto& [chosen, isVirtual, cells] : cases) {
        NewPath path;
        ASSERT_EQ(extract(*whole, chosen, *path), 0) << static_cast<int>((*whole).context.error.number);
        ReadCube part(*path);
        EXPECT_EQ((*part).virtualCube != nullptr, isVirtual);
        for (const Ids& cell : cells)
            for (const MeasureUnderTest& measure : split.whole.measures) {
                if (measure.rollup == RollupKind::None) continue;
                // Chosen ids are added for the dimensions that the cell doesn't name: of {110},
                // the cell {310} becomes {310, 110}, while {111} stays as it is.
                Ids inSource = cell, asked = cell;
                for (const QmdsId id : chosen)
                    if (std::ranges::none_of(cell, [&](QmdsId other) { return other / 100 == id / 100; }))
                        inSource.push_back(id);
                asked.push_back(measure.id);
                expectSame(cellOf(*part, asked), split.whole.expected(measure, inSource),
                           words(asked) + "of " + words(chosen));
            }
    }
}

// Its definition may be missing, or that of a cube that lay there before.
TEST(Subcube, OfAVirtualCubeNamesItsMembersItself) {
    const SplitCube split(false, 500);
    NewPath path;
    {
        // Closed at the end of the block, so the subcube is read below without its source being
        // open.
        ReadCube whole(split.path());
        ASSERT_EQ(extract(*whole, {110}, *path), 0) << static_cast<int>((*whole).context.error.number);
    }
    const std::string definition = std::filesystem::path(*path).replace_extension(".vcd");
    const auto check = [&](const char* what) {
        // Opened anew for each state of the definition, so nothing read earlier can stand in for
        // it.
        ReadCube part(*path);
        expectSame(cellOf(*part, {310, 1103}), split.whole.expected(split.whole.measures[2], {110, 310}), what);
    };
    // Names a member file that doesn't exist. If the subcube went by this definition, the cell of
    // 310 couldn't be read.
    std::ofstream(definition) << "cube \"310\" ./gone.mdc\n";
    check("another's");
    std::filesystem::remove(definition);
    check("none");
}

enum NarrowClass : QmdsId { Narrow = 1901, OneYear };

// One class sees products below 120 only, and not the first measure; the other doesn't see the second year.
void addNarrowClasses(CubeBuild& build, bool isControl) {
    const std::uint32_t rights = qmds::RightOpen;
    for (const QmdsId id : {Narrow, OneYear})
        build.done(qmdsmvInsertClass(build.driver(), build.connection(), id, &rights));
    // Closes the object to Narrow unless another class is given.
    const auto revoke = [&](QmdsId id, qmds::ObjectKind kind, QmdsId from = Narrow) {
        build.done(qmdsmvRevokeAccess(build.driver(), build.connection(), from, id, static_cast<std::uint16_t>(kind)));
    };
    revoke(1101, qmds::ObjectKind::Measure);
    revoke(320, qmds::ObjectKind::Category, OneYear);
    // With isControl the products stay open; the measure and the year are closed either way.
    if (isControl) return;
    // The root 100 is closed along with 110 and its products. 120 and what lies below it stay
    // open.
    for (const QmdsId id : {100, 110, 111, 112, 113, 114, 115, 116, 117, 190, 191, 192})
        revoke(id, qmds::ObjectKind::Category);
}

TEST(Subcube, OfAVirtualCubeHoldsNothingThatItsMakerMayNotSee) {
    const SplitCube split(false, 3000, addNarrowClasses);
    // The first choice lies within one year and so in one member, the second spans both.
    for (const Ids& chosen : {Ids{201, 310}, Ids{201}}) {
        // values[0] comes from the undivided cube, values[1] from the virtual one. Both are filled
        // in the same order of measures and cells, which lets the last loop compare them by index.
        std::vector<QmdsValue> values[2];
        for (const bool joined : {false, true}) {
            ReadCube source(joined ? split.path() : split.wholePath());
            useClasses(*source, {Narrow});
            NewPath path;
            ASSERT_EQ(extract(*source, chosen, *path), 0) << static_cast<int>((*source).context.error.number);
            ReadCube part(*path);
            // What is closed to the maker has to be gone from the file, not merely closed in it.
            // No class is entered in the subcube to look for it.
            EXPECT_EQ((*part).measures.find(1101), nullptr) << words(chosen) << joined;
            EXPECT_FALSE((*part).categories.get(111)) << words(chosen) << joined;
            for (const QmdsId measure : {1103, 1115})
                for (const Ids& cell : {Ids{}, Ids{121}, Ids{311}, Ids{120, 312}}) {
                    Ids ids = cell;
                    ids.push_back(measure);
                    values[joined].push_back(cellOf(*part, ids));
                }
        }
        for (std::size_t i = 0; i < values[0].size(); ++i)
            expectSame(values[1][i], values[0][i], words(chosen) + std::to_string(i));
    }
    ReadCube source(split.path());
    useClasses(*source, {OneYear});
    NewPath path;
    // {201} covers both years, and this class doesn't see 320. It gets no subcube rather than one
    // that lacks a year.
    EXPECT_EQ(extract(*source, {201}, *path), 3) << "a cube that can't be opened is none";
    EXPECT_EQ((*source).context.error.number, Error::NotVisible);
    EXPECT_NE(::access((*path).c_str(), F_OK), 0);
}

// In partitioned cubes a special category can't be a root. The subcube is complete with that above it.
TEST(Subcube, TakesWhatASpecialCategoryHangsOn) {
    const SplitCube split(true, 3000);
    for (const std::string& path : {split.wholePath(), split.path()}) {
        ReadCube source(path);
        NewPath partPath;
        // Here 3 is no refusal: the subcube is written, and the error tells that it holds more
        // than was asked for.
        EXPECT_EQ(extract(*source, {RowsCube::Special, 310}, *partPath), 3);
        EXPECT_EQ((*source).context.error.number, Error::SpecialReplaced);
        ReadCube part(*partPath);
        // The source's cell names 310 only. The special category gave way to the root on which it
        // hangs, so the products are complete.
        expectSame(cellOf(*part, {1103}), split.whole.expected(split.whole.measures[2], {310}), path);
    }
}

TEST(Subcube, KeepsNeededMeasuresClosed) {
    const BudgetCube source;
    ReadCube whole(*source);
    useClasses(*whole, {BudgetCube::OnlyPrice});
    NewPath path;
    ASSERT_EQ(extract(*whole, {110}, *path), 0) << static_cast<int>((*whole).context.error.number);
    ReadCube part(*path);
    useClasses(*part, {BudgetCube::OnlyPrice});
    // Includes the closed 112 with 80 of the 120 sales and 11 of the 16 pieces. Closing a category
    // doesn't take it out of the totals above it, as a filter does.
    EXPECT_EQ(qmds::unpack(cellOf(*part, {BudgetCube::Price})).toDouble(), 120.0 / 16);
    // Sales is in the subcube because Price needs it, and has to stay as closed to the class as it
    // was in the source.
    EXPECT_FALSE(qmds::isPresent(cellOf(*part, {BudgetCube::Sales}).state));
    EXPECT_FALSE((*part).categories.get(190)) << "without 112 its totals would be wrong";
}

TEST(Subcube, ReadsItsOptions) {
    const BudgetCube source;
    ReadCube whole(*source);
    platform::SettingsFolder settings;
    ASSERT_TRUE(qmds::iniFile().set(qmds::DataServerSection, "DropEmptyCategoriesFromSubcube", "1"));
    // wrong differs from the others in its first number, unknown in the token that it gets below.
    platform::StreamWriter options(4, 1), wrong(5, 1), unknown(4, 1);
    // The same option is given twice, and the later text is the description that counts.
    for (const char* text : {"First", "Tea in March"}) {
        options.putToken(1);
        options.putString(text);
    }
    unknown.putToken(2);
    // The messages have to be closed before extractWith takes their bytes.
    for (platform::StreamWriter* one : {&options, &wrong, &unknown}) one->close();
    NewPath path;
    // The exported function is called directly here and takes a list that ends with 0.
    const QmdsId chosen[] = {120, 0};
    const auto extractWith = [&](const platform::StreamWriter& message) {
        // The error is looked at only after a failure, so one left by an earlier call doesn't
        // count.
        const QmdsStatus status =
            qmdsmvExtractSubcubeEx(&(*whole).context, (*whole).number, chosen, (*path).c_str(), message.bytes().data());
        return status == 0 ? Error::None : (*whole).context.error.number;
    };
    // The refused calls come first and must leave the path free, or the last one would fail
    // because the file exists.
    EXPECT_EQ(extractWith(wrong), Error::OptionGrammarWrong);
    EXPECT_EQ(extractWith(unknown), Error::OptionUnknown);
    EXPECT_EQ(extractWith(options), Error::None);
    ReadCube part(*path);
    auto description = (*part).texts.get(CubeObject, TextKind::Format);
    ASSERT_TRUE(description);
    EXPECT_EQ(*description, "Tea in March");
    // 121, the one product of 120, has sales in 211 only, so the setting drops 212.
    EXPECT_TRUE((*part).categories.get(211));
    EXPECT_FALSE((*part).categories.get(212)) << "a month without rows";
}

// Of a subcube and what lies beside it.
std::vector<std::string> filesAt(const std::string& path) {
    // Goes by the beginning of the name, so the definition and the member files of a virtual
    // subcube are found too, built320.mdc for example.
    std::vector<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator(platform::splitPath(path).folder))
        if (file.path().filename().string().starts_with(platform::splitPath(path).name))
            names.push_back(file.path().filename());
    return names;
}

TEST(Subcube, StopsWhenItsUserSaysSo) {
    const SplitCube split(false, 500);
    for (const std::string& path : {split.wholePath(), split.path()}) {
        ReadCube source(path);
        // The callback set next returns 0 each time, so the work ends at the first question.
        NewPath partPath;
        (*source).callbacks = {[](std::uint32_t, void*) -> std::uint8_t { return 0; }};
        EXPECT_EQ(extract(*source, {110}, *partPath), 3);
        EXPECT_EQ((*source).context.error.number, Error::Interrupted);
        // For a virtual cube this covers the definition and the members that were already written.
        EXPECT_TRUE(filesAt(*partPath).empty()) << path;
    }
}

TEST(Subcube, OfAVirtualCubeLeavesOtherFilesAlone) {
    const SplitCube split(false, 100);
    ReadCube whole(split.path());
    // Names that the subcube itself would need, for its definition and for its member of 320.
    for (const char* name : {"built.vcd", "built320.mdc"}) {
        const NewPath partPath;
        const std::string theirs = platform::joinPath(platform::splitPath(*partPath).folder, name);
        std::ofstream(theirs) << "theirs";
        // The file that is there must be neither overwritten nor removed when the attempt is given
        // up, and nothing new may remain beside it.
        EXPECT_EQ(extract(*whole, {110}, *partPath), 3);
        EXPECT_EQ(*platform::readFile(theirs), "theirs");
        EXPECT_EQ(filesAt(*partPath), std::vector<std::string>{name});
    }
}

TEST(Subcube, IsOpenedByAnotherProcess) {
    const NewPath path;
    // Two processes, one after the other: nothing that the first holds in memory can help the
    // second to read the file.
    inAnotherProcess([&] {
        const BudgetCube source;
        ReadCube whole(*source);
        EXPECT_EQ(extract(*whole, {110}, *path), 0);
    });
    inAnotherProcess([&] {
        ReadCube part(*path);
        EXPECT_EQ(qmds::unpack(cellOf(*part, {BudgetCube::Sales})).toDouble(), 120);
        // 112 has sales of 20 + 60 and 5 + 6 pieces.
        EXPECT_EQ(qmds::unpack(cellOf(*part, {BudgetCube::Price, 112})).toDouble(), 80.0 / 11);
    });
}

// What is read of a damaged cube is right, or nothing comes of it.
TEST(Subcube, OfADamagedCubeIsRightOrDoesNotExist) {
    const FilesInMemory memory;
    const BudgetCube source;
    const std::string sound = *platform::readFile(*source);
    std::size_t failed = 0;
    // There are two good outcomes: the damage is noticed on opening or extracting and no file
    // remains, or the subcube has the right sales. A wrong number fails the test.
    const auto attempt = [&](const std::string& bytes, const std::string& what) {
        const NewPath damaged, partPath;
        std::ofstream(*damaged, std::ios::binary) << bytes;
        Driver driver;
        // Failing to open is a proper result here, so the exported function is called directly; it
        // then gives 0.
        const auto cube =
            qmdsmvOpen(driver, nullptr, 1, ("Local;" + *damaged).c_str(), "", "", "", "", "", nullptr, nullptr, 0);
        if (cube != 0 && extract(*driver.context().find(cube), {110}, *partPath) == 0) {
            ReadCube part(*partPath);
            EXPECT_EQ(qmds::unpack(cellOf(*part, {BudgetCube::Sales})).toDouble(), 120) << what;
            return;
        }
        ++failed;
        EXPECT_NE(::access((*partPath).c_str(), F_OK), 0) << what;
    };
    // Turns over one bit at each of about forty places spread evenly over the file, after the
    // first hundred bytes.
    for (std::size_t place = 100; place < sound.size(); place += sound.size() / 40) {
        std::string bytes = sound;
        bytes[place] ^= 4;
        attempt(bytes, "byte " + std::to_string(place));
    }
    // Leaves 2/9, 4/9 and 8/9 of the file.
    for (const std::size_t part : {2, 4, 8}) attempt(sound.substr(0, sound.size() * part / 9), "cut");
    // The cuts can account for three failures, so at least one changed byte has to be noticed as
    // well.
    EXPECT_GT(failed, 3u);
}

}  // namespace
}  // namespace local::testing
