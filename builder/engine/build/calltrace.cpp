/*
 * Writes the optional text traces of a cube's build. The switches are shared by all CallTrace
 * objects and come from the preferences or from direct calls; open() reads them, opens the files
 * beside the cube and works out a bit mask of the calls to show. shows() or showsData() must be
 * true before anything is written, because the writing methods use the file pointers untested. A
 * line of the call trace is gathered in text_ between begin() and end(), so one object works on
 * one line at a time.
 */
#include "builder/engine/build/calltrace.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "builder/engine/model/source.h"
#include "builder/engine/session/family.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/paths.h"
#include "builder/language/preferences.h"

namespace engine {
namespace {

// The index is the operation's number in CubeCall, so both lists must keep the same order.
// isRead() goes by the first letters, so a new spelling here can also change which calls are
// shown.
constexpr std::array<std::string_view, 70> Names{"Not Used",
                                                 "DELETETEXT",
                                                 "INSERTTEXT",
                                                 "UPDATETEXT",
                                                 "INSERTLEVEL",
                                                 "UPDATELEVEL",
                                                 "INSERTCLASS",
                                                 "GRANTACCESS",
                                                 "REVOKEACCESS",
                                                 "INSERTDRILL",
                                                 "DELETEDRILL",
                                                 "INSERTCATEGORY",
                                                 "UPDATECATEGORY",
                                                 "SETLEAF",
                                                 "INSERTDIMENSION",
                                                 "UPDATEDIMENSION",
                                                 "INSERTMEASURE",
                                                 "UPDATEMEASURE",
                                                 "SETMEASURECALCULATION",
                                                 "CREATE",
                                                 "ALTER",
                                                 "UPDATECHILDLIST",
                                                 "UPDATEDIMENSIONLIST",
                                                 "CLOSEMDC",
                                                 "INSERTDATA",
                                                 "DATASIZE",
                                                 "DELETECATEGORY",
                                                 "DELETEDIMENSION",
                                                 "DELETEMEASURE",
                                                 "DELETECLASS",
                                                 "GETCATEGORY",
                                                 "CATEGORYHASDATA",
                                                 "GETCHILDREN",
                                                 "GETCLASS",
                                                 "GETCLASSLIST",
                                                 "GETHEADER",
                                                 "GETLEVEL",
                                                 "GETERROR",
                                                 "GETINFO",
                                                 "GETMEASURE",
                                                 "GETSTATUS",
                                                 "GETDIMENSION",
                                                 "GETTEXT",
                                                 "SETSTATUS",
                                                 "SETPASSWORD",
                                                 "GETPARENTS",
                                                 "INSERTPARTITIONDATA",
                                                 "SETCATEGORYCALCULATION",
                                                 "INSERTCURRENCY",
                                                 "GETCURRENCY",
                                                 "UPDATECURRENCY",
                                                 "DELETECURRENCY",
                                                 "INSERTEXCHANGERATE",
                                                 "GETEXCHANGERATE",
                                                 "DELETEEXCHANGERATE",
                                                 "SETDEFAULTCURRENCY",
                                                 "GETDEFAULTCURRENCY",
                                                 "UPDATEEXCHANGERATE",
                                                 "INSERTDRILLATPOSITION",
                                                 "COMMIT",
                                                 "ROLLBACK",
                                                 "GETCURRENCYLIST",
                                                 "GETEXCHANGELIST",
                                                 "GETCOUNTRYLIST",
                                                 "COMMITRDBMSONLY",
                                                 "SETUSERCLASSFILTERS",
                                                 "UPDATECLASS",
                                                 "CREATEVCD",
                                                 "INSERTCUBERECORDTOVCD",
                                                 "CLOSEVCD"};
// Compares sizes only: CloseVcd is 69, and 69 + 1 gives 70. Two swapped names still compile, and
// so does a list that is one short, whose last entry is then an empty text.
static_assert(static_cast<std::size_t>(CubeCall::CloseVcd) + 1 == Names.size());

// Numbered on from 1960 to 1964. 1960 and 1962 leave the names out of the lines, 1961 and 1963 use
// the other extension, 1962 and 1963 include the reads.
enum TraceCode { Plain = 1960, OtherFile, WithReads, WithReadsInOtherFile, ShortPaths };

struct Switches {
    int code = 0;  // of the calls; 0: off
    bool data = false;
} switches;

bool isRead(CubeCall call) {
    const std::string_view name = Names[static_cast<std::size_t>(call)];
    return name.starts_with("GET") || call == CubeCall::SetPassword;
}

// Only ever switches on: a preference outside the range leaves the switches as they were, and
// turnCallTraceOff() has to clear them.
const FamilyRow preferences{{.preferencesChanged = [] {
    const language::PrefStruct& chosen = *language::GetPrefStructPtr();
    if (chosen.cubeWriterTrace >= Plain && chosen.cubeWriterTrace <= ShortPaths) TurnMdcDebugOn(chosen.cubeWriterTrace);
    if (chosen.dataTrace == Plain) TurnDatDebugOn();
}}};

// Replaces the last three characters, so "sales.mdc" with "sht" gives "sales.sht"; std::min keeps
// a shorter name from wrapping the length around. On failure the user gets a message and the
// caller null, which leaves that trace off while the work goes on.
std::FILE* openBeside(const std::string& cube, const char* extension, bool newCube) {
    constexpr std::size_t Extension = 3;
    const std::string path = cube.substr(0, cube.size() - std::min(cube.size(), Extension)) + extension;
    std::FILE* const file = std::fopen(path.c_str(), newCube ? "w" : "a");
    if (!file) {
        Message_PutMessage({MessageId::CannotCreate, path});
    }
    return file;
}

// Compares names without folders, so a source of the same name elsewhere counts too. That errs
// towards the spare extension, never towards writing over a source.
bool isSource(const std::string& name) {
    for (Ref<Query> query; (query = QueryNextQuery(query));)
        if (fileNameOf(QueryGetPath(query)) == name) return true;
    return false;
}

}  // namespace

// Takes the code untested. Any nonzero one outside the enumeration gives named lines without
// reads, in the "sht" file.
void TurnMdcDebugOn(int code) {
    switches.code = code;
}
void TurnDatDebugOn() {
    switches.data = true;
}
// Files that are open stay open until close(). begin() reads the code afresh for each line,
// whereas the mask keeps what open() found.
void turnCallTraceOff() {
    switches = {};
}

void CallTrace::open(const std::string& cube, bool newCube) {
    close();
    const int code = switches.code;
    if (code == 0 && !switches.data) return;
    // Opened even when only the data trace is on; the mask then lets through just the few calls
    // that are always shown.
    calls_ = openBeside(cube, code == OtherFile || code == WithReadsInOtherFile ? "sh1" : "sht", newCube);
    if (switches.data) {
        const std::string name = fileNameOf(cube);
        // For "sales.mdc" the rows go to "sales.dat", unless a query reads a file of that name:
        // mode "w" would empty the user's source, so "sales.da2" is taken.
        data_ = openBeside(cube, isSource(name.substr(0, name.size() - 3) + "dat") ? "da2" : "dat", newCube);
    }
    const bool reads = code == WithReads || code == WithReadsInOtherFile;
    shown_ = 0;
    for (std::size_t i = 1; i < Names.size(); ++i) {
        const auto call = static_cast<CubeCall>(i);
        const bool always = call == CubeCall::Commit || call == CubeCall::CommitStorageOnly ||
                            call == CubeCall::Rollback || call == CubeCall::Create || call == CubeCall::Alter ||
                            call == CubeCall::Close;
        // Bit i stands for operation i. The highest is 69, more than 64 bits can hold, hence the
        // 128-bit type; the 1 must be widened before the shift.
        if (always || (code != 0 && (reads || !isRead(call)))) shown_ |= static_cast<unsigned __int128>(1) << i;
    }
}

// Setting both to null makes a second call harmless and turns shows() and showsData() false. There
// is no destructor to do this, so whoever opens a trace must close it.
void CallTrace::close() {
    if (calls_) std::fclose(calls_);
    if (data_) std::fclose(data_);
    calls_ = data_ = nullptr;
}

bool CallTrace::hasShortPaths() const {
    return switches.code == ShortPaths;
}

void CallTrace::begin(CubeCall call) {
    // True for 1960 and 1962 only. InsertLevel then starts its line with " 4", otherwise with
    // "INSERTLEVEL 4".
    const bool nameless = switches.code >= Plain && switches.code <= WithReads && switches.code != OtherFile;
    text_ = nameless ? "" : Names[static_cast<std::size_t>(call)];
    add(static_cast<int>(call));
}

void CallTrace::end() {
    // A line feed within a text argument would split the record, and each call must stay on one
    // line.
    std::ranges::replace(text_, '\n', ' ');
    std::fprintf(calls_, "%s\n", text_.c_str());
    // Hands each line over at once, so the calls before a crash of the process can still be read.
    std::fflush(calls_);
}

void CallTrace::add(double number) {
    char text[64];
    std::snprintf(text, sizeof text, " %f", number);
    text_ += text;
}

void CallTrace::add(std::string_view text) {
    text_.append(" ").append(text);
}

// State, type and decimals come first for each value. Int32 and Float64 add the value itself;
// other types end with these three numbers.
void CallTrace::addValues(const QmdsValue* values, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) {
        const QmdsValue& value = values[i];
        add(static_cast<int>(value.state));
        add(static_cast<int>(value.type));
        add(static_cast<int>(value.decimals));
        if (value.type == qmds::ValueType::Int32) add(value.asInt32());
        if (value.type != qmds::ValueType::Float64) continue;
        char text[64];
        // The bits give the exact double, which six decimals can't: 1.5 becomes "H3ff8000000000000
        // (1.500000)".
        std::snprintf(text, sizeof text, "  H%016llx (%.6f)", static_cast<unsigned long long>(value.bits),
                      value.asFloat64());
        text_ += text;
    }
}

void CallTrace::row(CubeCall call, const QmdsId* categories, const QmdsValue* values, std::size_t measures,
                    unsigned height, QmdsId head) {
    begin(call);
    // Height and head belong to partition rows only and stand before the categories.
    if (call == CubeCall::InsertPartitionData) {
        add(height);
        add(head);
    }
    // The list of categories ends with a 0, which must be there: no count is passed.
    for (; *categories != 0; ++categories) add(*categories);
    addValues(values, measures);
    end();
}

void CallTrace::dataRow(QmdsConnection cube, const QmdsId* categories, const QmdsValue* values, std::size_t measures) {
    for (; *categories != 0; ++categories) {
        // Emptied for each category, as the result of the call isn't tested. The length passed
        // leaves a byte for the end of the text.
        char name[256] = "";
        qmdsGetText(cube, *categories, static_cast<std::uint16_t>(qmds::TextKind::Code), name, sizeof name - 1);
        std::fprintf(data_, "\"%s\"  ", name);
    }
    for (std::size_t i = 0; i < measures; ++i) {
        // Presence is tested before the type, so a missing value is never printed as a number.
        // Doubles get 16 digits, which shows 0.1 as 0.1 where 17 would give 0.10000000000000001.
        if (!qmds::isPresent(values[i].state))
            std::fprintf(data_, "NA ");
        else if (values[i].type == qmds::ValueType::Float64)
            std::fprintf(data_, "%.16g ", values[i].asFloat64());
        else
            std::fprintf(data_, "%d ", values[i].asInt32());
    }
    // Not flushed, unlike the calls: the last rows may reach the file only with close().
    std::fprintf(data_, "\n");
}

}  // namespace engine
