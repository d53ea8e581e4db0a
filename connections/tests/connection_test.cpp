/*
 * Checks reading and writing of data-source strings against each other. The first test takes fixed
 * strings and compares the fields read and the string written again; the second fills connections
 * of each listed type with random words and expects them back unchanged from their own text. The
 * random numbers start from a fixed seed, so a failure comes again in the next run.
 */
#include "connections/connection.h"

#include <gmock/gmock.h>

#include <cstring>
#include <random>

#include "client/cube/source.h"
#include "platform/tests/settingsfolder.h"

namespace connections {
namespace {

using enum Field;

TEST(Connections, AreReadFromTheirStrings) {
    const platform::SettingsFolder settings;
    const struct {
        std::string text;
        std::vector<std::pair<Field, std::string>> fields;
        // Differs from the input where an older or shorter form is read: "9000;host" comes out as
        // "host:9000", and a bare path gets its type in front. The provider string moves to the
        // end, because all that follows it would belong to it.
        std::string written;  // empty: as it was
    } cases[] = {
        {"QMDSRemote;host;Sales", {{Server, "host"}, {Port, "8010"}, {Cube, "Sales"}, {TimeOut, "60"}}, ""},
        {"QMDSRemote;[fe80::1]:9000;Sales;5", {{Server, "fe80::1"}, {Port, "9000"}, {TimeOut, "5"}}, ""},
        {"QMDSRemote;9000;host;Sales", {{Server, "host"}, {Port, "9000"}}, "QMDSRemote;host:9000;Sales"},
        {"/cubes/a;b.mdc", {{Cube, "/cubes/a;b.mdc"}}, "Local;/cubes/a;b.mdc"},
        {"/cubes/sales.CUB",
         {{Server, ""}, {Cube, "/cubes/sales.CUB"}},
         "MS SSOS ODBO;/cubes/sales.CUB;MSOLAP;LOCATION=/cubes/sales.CUB"},
        {"MS SSOS ODBO;host;MSOLAP;CATALOG=Shop;CUBE=Sales;PROVIDER_STRING=A=1;B=[x;y];TIMEOUT=9",
         {{Catalog, "Shop"}, {Cube, "Sales"}, {ProviderString, "A=1;B=[x;y]"}, {TimeOut, "9"}},
         "MS SSOS ODBO;host;MSOLAP;CATALOG=Shop;CUBE=Sales;TIMEOUT=9;PROVIDER_STRING=A=1;B=[x;y]"},
        {"CubeName=Our sales;Essbase;host;Sample;Basic",
         {{Database, "Sample"}, {Cube, "Basic"}},
         "Essbase;host;Sample;Basic"},
        {"SAP BW BAPI;host;db;cube;100;D", {{Database, "db"}, {Cube, "cube"}, {Client, "100"}, {Language, "D"}}, ""},
        {"Tributary;host;cube", {{Cube, "cube"}, {Database, ""}}, ""},
    };
    for (const auto& [text, fields, written] : cases) {
        const Connection read = parse(text);
        for (const auto& [field, value] : fields) EXPECT_EQ(read[field], value) << text;
        // The first case reads port 8010 and time-out 60 from a string that has neither, and must
        // still write it without them.
        EXPECT_EQ(read.text(), written.empty() ? text : written);
        EXPECT_TRUE(read.isComplete()) << text;
    }
    // The name is checked apart, since text() leaves it out.
    EXPECT_EQ(parse("CubeName=Our sales;Essbase;host;Sample;Basic").name, "Our sales");
}

TEST(Connections, ComeBackWithWhateverTheyHold) {
    const platform::SettingsFolder settings;
    std::mt19937 random(1);
    // Gives three to eight letters: one to six random signs between "a" and "z". So no word is
    // empty, and none begins or ends with a blank or a separator, which reading might take for
    // something else.
    const auto word = [&](const char* signs) {
        std::string text(1 + random() % 6, ' ');
        for (char& letter : text) letter = signs[random() % std::strlen(signs)];
        return "a" + text + "z";
    };
    for (const char* type : {"Local", "QMDSRemote", "MS SSOS ODBO", "MS CUB ODBO", "ODBO", "SAP BW ODBO", "SAP BW BAPI",
                             "Essbase", "Tarnbase OLAP", "Tributary", "Assayer"})
        for (int i = 0; i < 200; ++i) {
            Connection made(type);
            for (const FieldRow& each : made.row().fields) {
                const bool isRest = each.place == FieldRow::Place::Rest;
                const bool isServer = each.field == Server && !made[Provider].empty();
                // Only a field of the kind Rest gets ";" and "=", since nothing stands behind it
                // that they could cut off.
                made[each.field] = word(isRest                                          ? "b;=: "
                                        : isServer || std::string(type) == "QMDSRemote" ? "b: "
                                                                                        : "b .");
                // Port and time-out take a number from 0 to 8999 in place of the word.
                if (each.field == Port || each.field == TimeOut) made[each.field] = std::to_string(random() % 9000);
                if (std::string(type) == "QMDSRemote" && each.field == Cube) made[each.field] = word("b .");
            }
            // The comparison covers type, name and all fields, including those that the type
            // doesn't have, which must stay empty.
            EXPECT_EQ(parse(made.text()), made) << made.text();
            if (std::string(type) == "QMDSRemote") {
                // The client's own reader of such strings has to find the same cube name.
                EXPECT_EQ(cube::Source(made.text()).cubeName(), made[Cube]) << made.text();
            }
        }
}

}  // namespace
}  // namespace connections
