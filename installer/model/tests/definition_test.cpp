// Definition files: what is written comes back, older versions give what they hold, and damaged ones are refused.
#include <gtest/gtest.h>

#include <random>

#include "installer/model/recordstream.h"
#include "installer/testing/testpackage.h"
#include "platform/paths/paths.h"

namespace installer {
namespace {

// Counts what a file of some version holds of a record, as the forms of all values have known lengths.
class Measure {
  public:
    // fields() passes the values of a record to a visitor such as this one: those that every
    // version has through the call operator, later ones through since() with the version that
    // brought them.
    explicit Measure(std::uint32_t version) : version_(version) {}
    template <class... Values>
    void operator()(const Values&... values) {
        (add(values), ...);
    }
    template <class... Values>
    void since(std::uint32_t version, const Values&... values) {
        if (version_ >= version) (*this)(values...);
    }
    int length = 0;

  private:
    void add(bool) { length += 1; }
    // Five bytes besides the characters, so an empty text counts 5 and "ab" counts 7.
    void add(const std::string& text) { length += 5 + static_cast<int>(text.size()); }
    template <StoredNumber T>
    void add(T) {
        length += 4;
    }
    template <class T>
    void add(const std::vector<T>& list) {
        length += 4;
        for (const T& each : list) add(each);
    }
    // Entries are not counted, so a length is right only for records whose maps are empty, as
    // those measured below are.
    template <class T>
    void add(const std::map<std::string, T>&) {
        length += 4;
    }
    // Nested records go through the same visitor, so the version applies to them too. The cast is
    // needed because fields() takes a record that can be changed; nothing here writes to it.
    // Texts, lists and maps are classes as well, but their own overloads fit more closely and are
    // chosen.
    template <class Record>
    requires std::is_class_v<Record>
    void add(const Record& record) { fields(*this, const_cast<Record&>(record)); }
    std::uint32_t version_;
};

// Takes a copy, as fields() needs an object it could change.
template <class Record>
int lengthOf(Record record, std::uint32_t version) {
    Measure measure(version);
    fields(measure, record);
    return measure.length;
}

TEST(Definition, OlderVersionsLackWhatCameLater) {
    // Lengths of empty records, added up from the format's table of fields.
    for (const auto& [version, length] :
         {std::pair(1u, 191), {2u, 198}, {4u, 204}, {12u, 239}, {24u, 282}, {25u, 301}, {43u, 317}, {44u, 317}})
        EXPECT_EQ(lengthOf(PackageRecord(), version), length) << version;
    for (const auto& [version, length] : {std::pair(5u, 250), {6u, 251}, {24u, 265}, {30u, 295}, {44u, 326}})
        EXPECT_EQ(lengthOf(DialogEntry(), version), length) << version;
    for (const auto& [version, length] : {std::pair(4u, 114), {16u, 125}, {24u, 130}, {44u, 143}})
        EXPECT_EQ(lengthOf(Component(), version), length) << version;
    for (const auto& [version, length] : {std::pair(12u, 69), {13u, 74}, {44u, 87}})
        EXPECT_EQ(lengthOf(FileGroup(), version), length) << version;
    // The 4 bytes that version 25 adds are packedSize, which the next test cuts out of a file.
    EXPECT_EQ(lengthOf(FileEntry(), 24), 37);
    EXPECT_EQ(lengthOf(FileEntry(), 25), 41);
    // The first 22 bytes are the same in both versions; the rest grows from 11 to 24.
    EXPECT_EQ(lengthOf(Step::of(ProcessStep()), 34), 22 + 11);
    EXPECT_EQ(lengthOf(Step::of(ProcessStep()), 38), 22 + 24);
    EXPECT_EQ(lengthOf(Condition(), 7), 22);
    EXPECT_EQ(lengthOf(Condition(), 8), 23);
}

TEST(Definition, KeepsFirstValuesOfWhatAFileLacks) {
    FileEntry written("a.txt", "b.txt");
    std::string file = RecordWriter::file(written);
    // Must go together with the erasure below: the version tells the reader not to expect
    // packedSize, and bytes left in place would be taken for the list.
    file[2] = 24;                        // its version
    // The last 4 bytes are the empty list and the 4 before them packedSize. In a file of 60 bytes,
    // 52 to 55 would go.
    file.erase(file.size() - 4 - 4, 4);  // packedSize, before the list
    FileEntry read;
    // Any value but the initial one would do; it shows that the reader leaves a missing field
    // alone instead of clearing it.
    read.packedSize = 7;
    RecordReader reader(file);
    reader(read);
    EXPECT_TRUE(!reader.failed() && reader.isAtEnd());
    EXPECT_EQ(read.destName, "b.txt");
    EXPECT_EQ(read.packedSize, 7);
}

TEST(Definition, WritesTheLargestSizeThatFits) {
    FileEntry entry("large");
    // 5 << 30 is 5368709120, too much for the 4 bytes of a stored number. Cut to its low 32 bits
    // it would come back as 1073741824, a believable but wrong size, so the writer has to give the
    // largest value instead.
    entry.size = std::int64_t{5} << 30;
    const std::string file = RecordWriter::file(entry);
    FileEntry read;
    RecordReader reader(file);
    reader(read);
    EXPECT_EQ(read.size, 0x7fffffff);
}

// Fills records with anything that their fields can hold.
class Chance {
  public:
    explicit Chance(unsigned seed) : random_(seed) {}
    template <class... Values>
    void operator()(Values&... values) {
        (fill(values), ...);
    }
    // The version is ignored, so later fields are filled too and must survive writing and reading.
    template <class... Values>
    void since(std::uint32_t, Values&... values) {
        (*this)(values...);
    }

  private:
    int below(int end) { return static_cast<int>(random_() % end); }
    void fill(bool& value) { value = below(2); }
    // About a quarter of the texts are empty at once; others have up to 17 characters of 1 to 255,
    // so bytes above 127 occur but never a zero.
    void fill(std::string& text) {
        text.assign(below(4) ? below(18) : 0, ' ');
        for (char& character : text) character = static_cast<char>(1 + below(255));
    }
    template <StoredNumber T>
    void fill(T& value) {
        value = static_cast<T>(below(50));
    }
    // Records can contain their own kind, as conditions do through others. From depth 5 on lists
    // and maps stay empty, which ends the recursion.
    template <class T>
    void fill(std::vector<T>& list) {
        list.clear();
        if (depth_ < 5) list.resize(below(3));
        for (T& each : list) fill(each);
    }
    template <class T>
    void fill(std::map<std::string, T>& map) {
        for (int i = depth_ < 5 ? below(3) : 0; i > 0; --i) {
            // The same key can come up twice and then fills its entry again, so the map may end
            // with fewer entries than rounds.
            std::string key;
            fill(key);
            fill(map[key]);
        }
    }
    template <class Record>
    requires std::is_class_v<Record>
    void fill(Record& record) {
        ++depth_;
        fields(*this, record);
        --depth_;
    }

    std::mt19937 random_;
    int depth_ = 0;
};

// Definitions are compared by their stored form, which covers each written field without a
// comparison for every record type. The cast limits the package to the part that is stored.
std::string bytesOf(const Definition& definition) {
    return RecordWriter::file(static_cast<const PackageRecord&>(definition.package), definition.components,
                              definition.undo);
}

TEST(Definition, ComesBackAsItWasWritten) {
    ScratchMachine scratch;
    const std::string path = scratch.path("random.msp");
    for (unsigned seed = 0; seed < 40; ++seed) {
        Definition written(scratch.machine);
        Chance chance(seed);
        chance(static_cast<PackageRecord&>(written.package), written.undo);
        for (int i = 0; i < 5; ++i) {
            Component component;
            chance(component);
            written.package.add(std::move(component));
        }
        scratch.machine.macros.setSymbol("ticked", Symbol::of(seed % 2));
        ASSERT_TRUE(written.write(scratch.machine, path));
        // Without this the symbol would still be there from before, and the check below would pass
        // even if the file had not kept it.
        scratch.machine.macros.setSymbols({});
        const Result<Definition> read = Definition::read(scratch.machine, path);
        ASSERT_TRUE(read) << seed << ": " << read.error().text;
        EXPECT_EQ(bytesOf(*read), bytesOf(written)) << seed;
        EXPECT_EQ(scratch.machine.macros.symbol("TICKED"), Symbol::of(seed % 2));
    }
}

TEST(Definition, RefusesDamagedFiles) {
    ScratchMachine scratch;
    const Definition definition = TestPackage().definition(scratch.machine);
    const std::string path = scratch.path("damaged.msp");
    ASSERT_TRUE(definition.write(scratch.machine, path));
    const std::string whole = platform::readFile(path).value();
    // Set after the file was written, so KEPT is not in it.
    scratch.machine.macros.setSymbol("KEPT", Symbol::of(true));

    const auto read = [&](const std::string& bytes) {
        scratch.write("damaged.msp", bytes);
        return Definition::read(scratch.machine, path).has_value();
    };
    EXPECT_TRUE(read(whole));
    // Set anew after the one read that succeeds. If it is gone at the end, a refused file has
    // touched the machine's symbols.
    scratch.machine.macros.setSymbol("KEPT", Symbol::of(true));
    // Tries each length below 50, where the beginning of the file lies, and then grows in steps of
    // about 2 percent to keep the number of reads small.
    for (std::size_t length = 0; length < whole.size(); length += 1 + length / 50)
        EXPECT_FALSE(read(whole.substr(0, length)));
    EXPECT_FALSE(read("MZ" + whole.substr(2)));
    // Bytes left over after the last record count as damage too.
    EXPECT_FALSE(read(whole + "more"));
    EXPECT_TRUE(scratch.machine.macros.symbol("KEPT"));

    // Whatever the bytes are, it ends soon with one answer or the other.
    std::mt19937 random(1);
    for (int i = 0; i < 500; ++i) {
        std::string changed = whole;
        // One to four bytes change, about a third of them to 0xff, which can turn a length into a
        // huge or negative one. The result is ignored because either answer is right.
        for (int changes = 1 + random() % 4; changes > 0; --changes)
            changed[random() % changed.size()] = static_cast<char>(random() % 3 ? random() : 0xff);
        read(changed);
    }
    // Conditions within conditions, deeper than any stack.
    std::string deep = RecordWriter::file();
    // Each round adds 12 + 11 = 23 bytes, the length measured above for an empty condition in
    // version 8. The second length is given explicitly because the literal contains zero bytes,
    // which would otherwise end it.
    for (int i = 0; i < 200000; ++i) deep += std::string(12, '\0') + std::string("\1\0\0\0\0\0\0\1\0\0\0", 11);
    RecordReader reader(deep);
    Condition condition;
    reader(condition);
    // The reader has to give up by itself; following 200000 levels by recursion would overflow the
    // stack.
    EXPECT_TRUE(reader.failed());
}

}  // namespace
}  // namespace installer
