// The exported operations that make a cube's metadata tables and tell whether they still fit.
#include <algorithm>
#include <deque>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "dataserver/local/check/metadatatables.h"
#include "dataserver/local/operation.h"
#include "dataserver/local/session/cubes.h"
#include "dataserver/local/virtual/virtualcube.h"
#include "platform/text/text.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

constexpr std::uint32_t OpenWhileUpdated = 0x8;  // an option of the driver

// Cubes are named by their paths, with or without "Local;" before them.
std::string pathOf(const char* cube) {
    constexpr std::string_view Prefix = "local;";
    const std::string_view name = cube ? cube : "";
    const bool hasPrefix =
        name.size() >= Prefix.size() && platform::equalIgnoringCase(name.substr(0, Prefix.size()), Prefix);
    return std::string(hasPrefix ? name.substr(Prefix.size()) : name);
}

Login loginTo(const std::string& path) {
    return {0, "Local;" + path, "", ""};
}

// Opens a cube for as long as the object lives.
class OpenedCube {
  public:
    static Result<OpenedCube> open(DriverContext& context, const std::string& path, CubeMode mode) {
        auto cube = TRY(openCube(context, loginTo(path), {.mode = mode}));
        return OpenedCube(*cube);
    }
    OpenedCube(OpenedCube&& other) noexcept : cube_(std::exchange(other.cube_, nullptr)) {}
    OpenedCube& operator=(OpenedCube&&) = delete;
    ~OpenedCube() {
        if (cube_) (void)closeCube(*cube_);
    }
    CubeConnection& operator*() const { return *cube_; }
    Result<> close() { return closeCube(*std::exchange(cube_, nullptr)); }

  private:
    explicit OpenedCube(CubeConnection& cube) : cube_(&cube) {}
    CubeConnection* cube_;
};

// While it lives, the cube is marked as being updated; then it has its old mark again.
class CubeLock {
  public:
    CubeLock(DriverContext& context, const std::string& path) : context_(context), path_(path) {
        locked_ = set(1, &before_) == qmds::StatusOk;
    }
    CubeLock(const CubeLock&) = delete;
    CubeLock& operator=(const CubeLock&) = delete;
    ~CubeLock() {
        if (!locked_) return;
        const DriverFailure error = context_.error;
        (void)set(before_, nullptr);
        context_.error = error;
    }
    bool isLocked() const { return locked_; }

  private:
    QmdsStatus set(std::uint8_t lock, std::uint8_t* before) {
        return qmdsmvLockCube(&context_, 0, path_.c_str(), ("local;" + path_).c_str(), "", "", "", 0, lock, before);
    }
    DriverContext& context_;
    const std::string path_;
    std::uint8_t before_ = 0;
    bool locked_ = false;
};

class OptionsForNow {
  public:
    OptionsForNow(DriverContext& context, std::uint32_t options) : context_(context), before_(context.options) {
        context.options |= options;
    }
    OptionsForNow(const OptionsForNow&) = delete;
    OptionsForNow& operator=(const OptionsForNow&) = delete;
    ~OptionsForNow() { context_.options = before_; }

  private:
    DriverContext& context_;
    const std::uint32_t before_;
};

class Report {
  public:
    explicit Report(QmdsReport function) : function_(function) {}
    void line(const std::string& text) const {
        if (function_) function_((text + "\n").c_str());
    }
    void line(const char* text, std::size_t number) const { line(text + std::to_string(number)); }

  private:
    QmdsReport function_;
};

Result<std::string> labelOf(CubeConnection& cube, std::uint32_t dimension) {
    auto label = TRY(ifPresent(cube.texts.get(dimension, TextKind::Label)));
    return label.value_or("<Label not found>");
}

void reportTables(const Report& report, std::size_t number, const std::string& label, const MetadataTables& tables) {
    report.line("Dimension #" + std::to_string(number) + " - " + label);
    report.line("Extracted " + std::to_string(tables.categories()) + " Categories");
    report.line("Category lookup table size is ", tables.table(2).size());
    report.line("Category extract table size is ", tables.table(3).size());
    if (tables.hasSecurity()) {
        report.line("Security Header table size is ", tables.table(4).size() + tables.table(5).size());
        report.line("Security bit maps size is ", tables.table(6).size());
    } else {
        report.line("No Security");
    }
    report.line("");
}

// A cube, and the members of a virtual one: each once, though two periods may share it.
Result<std::vector<std::string>> pathsOf(DriverContext& context, const std::string& path) {
    auto cube = TRY(OpenedCube::open(context, path, CubeMode::Query));
    std::vector<std::string> paths{path};
    if (const auto& whole = (*cube).virtualCube)
        for (std::size_t i = 0; i < whole->members.size(); ++i) {
            std::string its = Source::of(whole->members[i].source).path;
            if (std::ranges::find(paths, its) == paths.end()) paths.push_back(std::move(its));
        }
    TRY(cube.close());
    return paths;
}

Result<> fetch(DriverContext& context, const std::string& path, const Report& report) {
    report.line("Processing Cube " + path);
    std::vector<MetadataTables> all;
    std::vector<std::string> labels;
    {
        auto cube = TRY(OpenedCube::open(context, path, CubeMode::Query));
        for (const DimensionEntry& dimension : (*cube).dimensions) {
            auto tables = TRY(MetadataTables::make(*cube, dimension));
            auto label = TRY(labelOf(*cube, dimension.id));
            all.push_back(std::move(tables));
            labels.push_back(std::move(label));
        }
        TRY(cube.close());
    }
    auto cube = TRY(OpenedCube::open(context, path, CubeMode::Update));
    for (const MetadataTables& tables : all) TRY(tables.store(*cube));
    TRY(commitStorage(*cube));
    TRY(cube.close());
    for (std::size_t i = 0; i < all.size(); ++i) reportTables(report, i + 1, labels[i], all[i]);
    return {};
}

}  // namespace
}  // namespace local

using namespace local;

extern "C" {

// 2: some tables are missing or stale.
QmdsStatus qmdsmvCheckCubeMetaData(void* driver, const char* name) {
    bool fits = true;
    const QmdsStatus status = driverOperation(driver, Location::General, [&](DriverContext& context) -> Result<> {
        auto cube = TRY(OpenedCube::open(context, pathOf(name), CubeMode::Query));
        for (const DimensionEntry& dimension : (*cube).dimensions) {
            if (!fits || (dimension.flags & qmds::FlagMeasure)) continue;
            auto tables = TRY(MetadataTables::make(*cube, dimension));
            fits = TRY(tables.areStored(*cube));
        }
        return cube.close();
    });
    if (status != qmds::StatusOk) return failedIfNotFound(status);
    return fits ? qmds::StatusOk : qmds::StatusNotFound;
}

// 2: the cube can't be opened.
QmdsStatus qmdsmvFetchCubeMetaData(void* driver, const char* name, QmdsReport function) {
    const std::string path = pathOf(name);
    return driverOperation(driver, Location::General, [&](DriverContext& context) -> Result<qmds::Status> {
        const OptionsForNow options(context, OpenWhileUpdated);
        const auto paths = pathsOf(context, path);
        if (!paths) {
            context.error = paths.error();
            return qmds::StatusNotFound;
        }
        std::deque<CubeLock> locks;
        for (const std::string& one : *paths)
            if (!locks.emplace_back(context, one).isLocked()) return tl::unexpected(context.error);
        for (const std::string& one : *paths) {
            auto fetched = fetch(context, one, Report(function));
            if (fetched) continue;
            if (fetched.error().notFound()) fetched.error().number = Error::WrongRecord;
            return failed(fetched);
        }
        return qmds::StatusOk;
    });
}

}  // extern "C"
