// The shop cube, opened by one of three drivers: a plain one, for which the API does all work itself, one that does
// most of it, and the suite's own.
#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <cmath>

#include "dataserver/api/query/tests/assembler.h"
#include "dataserver/api/query/tests/shopcube.h"
#include "dataserver/api/tests/apifixture.h"
#include "platform/threads/tests/quietfork.h"

using namespace qmds;

enum class DriverKind { Plain, Able, Local };

class QueryTest : public ApiTest {
  protected:
    explicit QueryTest(DriverKind kind = DriverKind::Plain) : kind(kind) {}

    void SetUp() override {
        const char* const libraries[] = {"mv", "able", ""};
        const std::string library = libraries[static_cast<std::size_t>(kind)];
        setting("Quellmark Server - Dimvault", "Library", library.empty() ? "" : driverPath(library));
        const auto path = settings.file("shop.mdc");
        if (kind == DriverKind::Local) buildElsewhere(path);
        start();
        if (kind != DriverKind::Local) shopcube::build(client, path);
        cube = open(path);
        ASSERT_EQ(cube, 1) << explain(0);
    }

    // In a process of its own, as builders do.
    static void buildElsewhere(const std::string& path) {
        const pid_t builder = ::testing::quietFork();
        if (builder == 0) {
            qmdsProcessInitialize("builder");
            shopcube::build(qmdsInitial(), path);
            qmdsProcessTerminate("builder");
            _exit(HasFailure() ? 1 : 0);
        }
        int status = -1;
        ASSERT_EQ(waitpid(builder, &status, 0), builder);
        ASSERT_EQ(status, 0);
    }

    static std::string nameOf(QmdsId id) {
        for (const auto& [name, each] : shopcube::names())
            if (each == id) return name;
        return std::to_string(id);
    }
    static std::string describe(const QmdsValue& value) {
        if (value.state == State::Missing) return "-";
        if (!isPresent(value.state)) return "state" + std::to_string(static_cast<int>(value.state));
        const double number = unpack(value).toDouble();
        std::string text = std::to_string(std::round(number * 100) / 100);
        text.erase(text.find_last_not_of('0') + 1);
        if (text.back() == '.') text.pop_back();
        return text;
    }
    std::string failure() const { return "error " + std::to_string(qmdsGetError(cube)); }

    std::vector<std::uint8_t> assemble(const std::string& program) const {
        return Assembler(shopcube::names()).assemble(program);
    }

    // "Tea=9#1<Drinks": member, value, rank position, parent; the last three as the options ask for them.
    std::string runSet(const std::string& program, std::uint32_t options = 0) const {
        QmdsCategorySet set;
        if (qmdsGetCategorySet(cube, assemble(program).data(), options, nullptr, &set) != StatusOk) return failure();
        std::string answer;
        for (std::uint32_t i = 0; i < set.count; ++i) {
            if (i > 0) answer += ' ';
            for (std::uint32_t j = 0; j < set.arity; ++j)
                answer += (j > 0 ? "/" : "") + nameOf(set.members[i * set.arity + j]);
            if (set.values != nullptr) answer += "=" + describe(set.values[i]);
            if (set.rankPositions != nullptr) answer += "#" + std::to_string(set.rankPositions[i]);
            if (set.parents != nullptr) answer += "<" + nameOf(set.parents[i * set.arity]);
        }
        EXPECT_EQ(qmdsDestroyAllocatedObject(cube, 1, &set), StatusOk);
        return answer;
    }

    DriverKind kind;
    QmdsConnection cube = 0;
};

class QueryOnDriver : public QueryTest, public testing::WithParamInterface<DriverKind> {
  protected:
    QueryOnDriver() : QueryTest(GetParam()) {}
};

inline std::string driverName(const testing::TestParamInfo<DriverKind>& info) {
    const char* const names[] = {"Plain", "Able", "Local"};
    return names[static_cast<std::size_t>(info.param)];
}

#define ON_ALL_DRIVERS(fixture)                                                                                        \
    INSTANTIATE_TEST_SUITE_P(Driver, fixture, testing::Values(DriverKind::Plain, DriverKind::Able, DriverKind::Local), \
                             driverName)
