// Model files with right checksums whose records make no sense.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>

#include "builder/engine/build/modelcheck.h"
#include "builder/engine/model/recordtypes.h"
#include "builder/engine/testhost/modelcheck.h"
#include "builder/engine/testhost/testmodel.h"
#include "builder/engine/text/textmodel.h"
#include "testfiles/sourcefolder.h"

namespace engine {
namespace {

namespace fs = std::filesystem;
using recordstore::Field;
using recordstore::FieldKind;
using recordstore::Number;
using recordstore::TypeId;

// The model of the other tests, without a kind of source that can't be opened any more.
std::string everything() {
    std::ifstream file(MIRVANE_SOURCE_DIR "/builder/engine/text/tests/everything.mdl");
    std::string text;
    for (std::string line; std::getline(file, line);)
        if (!line.starts_with("KelvaneManager")) text += line + '\n';
    return text;
}

// The constructor makes one intact file from the text model. Each call of damage() copies it and
// spoils a single element of a field, so damage doesn't add up over the rounds and the returned
// text names all of it.
class DamagedModelTest : public testing::Test {
  protected:
    TestModel model{false};
    // Has to stand after model, whose file() is used to initialise both paths.
    const std::string sound = model.file("sound.lmi"), damaged = model.file("damaged.lmi");
    // Another one for each --gtest_repeat with --gtest_shuffle.
    std::mt19937 random{static_cast<unsigned>(testing::UnitTest::GetInstance()->random_seed())};

    DamagedModelTest() {
        std::ofstream(model.file("model.mdl")) << everything();
        EXPECT_EQ(ModelFileOpenIL(model.file("model.mdl")), MessageId::None) << session().importError.text();
        EXPECT_EQ(SaveDocument(sound), MessageId::None);
        // Closed, since damage() opens a store of its own and reaches its records through the
        // global pages.
        CloseModelIL();
    }

    // The limit mustn't be 0.
    std::size_t below(std::size_t limit) { return random() % limit; }

    // Sets a field of some record to what stands elsewhere in the file, or to anything.
    std::string damage() {
        fs::copy_file(sound, damaged, fs::copy_options::overwrite_existing);
        const auto store = recordstore::Store::open(damaged, platform::OpenMode::Write);
        if (!store) return store.error().text;
        const auto& pages = recordstore::detail::pages;
        std::vector<Number> numbers;
        // A number holds the page in its upper bits and the slot in the lowest SlotBits. Counting
        // up visits every slot of every page, and typeOf sorts out the unusable ones.
        for (Number number = 0; number >> recordstore::detail::SlotBits < pages.count; ++number)
            if (typeOf(number)) numbers.push_back(number);
        const Number number = numbers[below(numbers.size())];
        const recordstore::RecordType& type = *recordstore::recordType(typeOf(number));
        const Field& field = type.fields[below(type.fields.size())];
        // Half of the values are below 10, which can pass for a valid choice or count; the others
        // are any 32 bits.
        std::uint64_t value = below(2) == 0 ? below(10) : random();
        // Relies on the order of FieldKind: from Reference on, a field holds the number of a
        // record.
        if (field.kind >= FieldKind::Reference) {
            const auto like = [&](Number other) {
                // A field without a target refers to records of its own type.
                return typeOf(other) == (field.target ? *field.target : typeOf(number));
            };
            std::vector<Number> alike;
            std::ranges::copy_if(numbers, std::back_inserter(alike), like);
            const std::vector<Number>& from = alike.empty() || below(4) == 0 ? numbers : alike;
            // One in eight is null. Of the rest a quarter come from all records, so at least 21 of
            // 32 references are to a fitting type if there is one, and the damage lies deeper than
            // a wrong type.
            value = below(8) == 0 ? 0 : from[below(from.size())];
        }
        recordstore::detail::prepareEdit(number);
        const std::size_t element = below(field.count);
        // Copies only the first field.size bytes, which mustn't be more than the eight of value.
        // In a field of one byte 300 becomes 44 on a little-endian machine, but the trace shows
        // 300.
        std::memcpy(recordOf(number) + field.offset + element * field.size, &value, field.size);
        std::ostringstream given;
        given << type.name << ' ' << number << ' ' << field.name << '[' << element << "] = " << value;
        return (*store)->commit() ? given.str() : "can't be written";
    }

    static std::byte* recordOf(Number number) {
        return recordstore::detail::pages.first[number >> recordstore::detail::SlotBits].record(
            number & (recordstore::detail::SlotsPerPage - 1));
    }
    // 0 for texts, and where there is no record.
    static TypeId typeOf(Number number) {
        const auto& page = recordstore::detail::pages.first[number >> recordstore::detail::SlotBits];
        if (!page.isLive(number & (recordstore::detail::SlotsPerPage - 1))) return 0;
        TypeId type = 0;
        // Goes on to the end of the lineage, so the last id with a known record type wins.
        for (const TypeId id : page.lineage)
            if (recordstore::recordType(id)) type = id;
        return type;
    }
};

TEST_F(DamagedModelTest, IsRefusedByNameOrDoesNoHarm) {
    int refused = 0;
    constexpr int Rounds = 300;
    for (int round = 0; round < Rounds; ++round) {
        SCOPED_TRACE(damage());
        const Outcome error = ModelFileOpenIL(damaged);
        if (error != MessageId::None) {
            // Counts only refusals that name the file. Other errors pass without being counted.
            refused += session().storeError.find("damaged.lmi is damaged (") != std::string::npos;
        } else {
            // The outcome is dropped on purpose: a model that opens may still fail here, as long
            // as the program survives it.
            guarded([] {
                describeModel();
                return MessageId::None;
            });
            ActCheckModel();
            PromptForSavedQMDIL(model.file("again.mdl"));
        }
        // Also after a refusal, before the next round overwrites the file.
        CloseModelIL();
    }
    // At least 31 of the 300 rounds, so the test can't pass when hardly any damage is noticed.
    EXPECT_GT(refused, Rounds / 10);
}

}  // namespace
}  // namespace engine
