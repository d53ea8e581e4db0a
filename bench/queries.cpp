// The data-server API's own work on queries. Run it with bench/compare: the crosstabs are computed by the API, since a
// category that only it knows stands in their context. An argument names a cube file, as for bench/cells.
#include "bench/salescube.h"

namespace {

using namespace bench;
using qmds::Opcode;

class Program {
  public:
    template <class... Operands>
    Program& add(Opcode opcode, Operands... operands) {
        bytes_.push_back(static_cast<std::uint8_t>(opcode));
        (put(operands), ...);
        return *this;
    }
    const std::uint8_t* end() { return add(Opcode::End).bytes_.data(); }

  private:
    template <class T>
    void put(const T& operand) {
        const auto* first = reinterpret_cast<const std::uint8_t*>(&operand);
        bytes_.insert(bytes_.end(), first, first + sizeof operand);
    }
    std::vector<std::uint8_t> bytes_;
};

void runSet(QmdsConnection cube, const std::uint8_t* program, std::uint32_t count) {
    QmdsCategorySet set;
    must(qmdsGetCategorySet(cube, program, 0, nullptr, &set), "set");
    must(set.count != count, "members");
    qmdsDestroyAllocatedObject(cube, 1, &set);
}

// All channels as one category, for all cells.
void setGroupAsContext(QmdsConnection cube) {
    Ids members = idsFrom(FirstChannel, channels);
    members.push_back(0);
    const std::uint32_t flags = 0;
    const QmdsKindText texts[] = {{"All sold", 0}, {nullptr, 14}};
    const QmdsMemberSet set{members.data(), 0};
    QmdsId context[] = {0, 0};
    must(qmdsSetDynamicAlternateHierarchy(cube, context, Channels, &flags, texts, &set), "group");
    must(qmdsSetQueryContext(cube, context), "context");
}

// The ten best products, and the plain query of all their cells.
void compareRanking(SalesCube& cube) {
    // Each time another store, so that nothing of it is known already.
    auto nextStore = [store = QmdsId{FirstStore}]() mutable { return store++; };
    const auto best = [&] {
        constexpr std::uint8_t amount = 1;
        runSet(cube.connection,
               Program()
                   .add(Opcode::PushNumber, QmdsValue::int32(10))
                   .add(Opcode::StoreValue, amount)
                   .add(Opcode::Progeny, QmdsId{AllProducts}, std::uint8_t{1}, std::uint8_t{2})
                   .add(Opcode::Domain, nextStore())
                   .add(Opcode::Domain, QmdsId{Revenue})
                   .add(Opcode::Query)
                   .add(Opcode::TopCount, amount)
                   .end(),
               10);
    };
    const Ids all = idsFrom(FirstProduct, products);
    const auto cells = [&] { cube.crosstab(crosstabProgram(all, {nextStore()}), products); };
    const auto [ranking, query] = medianSecondsOfBoth(best, cells);
    printRatio("top 10 of 1,000 products", ranking, "their cells", query);
}

// What ten times the members cost.
template <class Make>
void compareSizes(QmdsConnection cube, const char* name, Make&& make) {
    constexpr std::uint32_t few = 10'000;
    auto small = make(few), large = make(10 * few);
    const auto* smallProgram = small.end();
    const auto* largeProgram = large.end();
    const auto [largeTime, smallTime] =
        medianSecondsOfBoth([&] { runSet(cube, largeProgram, 10 * few); }, [&] { runSet(cube, smallProgram, few); });
    printRatio((std::string(name) + " of 100,000").c_str(), largeTime, "of 10,000", smallTime);
}

Program chain(std::uint32_t count) {
    Program program;
    for (std::uint32_t i = 0; i < count; ++i) {
        program.add(Opcode::SetMember, QmdsId{1'000'000 + i});
        if (i > 0) program.add(Opcode::Union);
    }
    return program;
}

}  // namespace

int main(int count, char** arguments) {
    const CubePath file(count, arguments, "bench_queries.mdc");
    SalesCube cube(file.path);
    compareRanking(cube);
    compareSizes(cube.connection, "unions", chain);
    compareSizes(cube.connection, "algebra", [&](std::uint32_t members) {
        // The set is made once and stored, under a number for each size.
        const auto number = static_cast<std::uint8_t>(members / 10'000);
        auto making = chain(members);
        runSet(cube.connection, making.add(Opcode::StoreSet, number).add(Opcode::SetMember, QmdsId{1}).end(), 1);
        Program program;
        program.add(Opcode::LoadSet, number).add(Opcode::LoadSet, number).add(Opcode::Union).add(Opcode::Distinct);
        program.add(Opcode::LoadSet, number).add(Opcode::Intersection);
        return program.add(Opcode::SetMember, QmdsId{1}).add(Opcode::Difference);
    });
    setGroupAsContext(cube.connection);
    cube.tellCrosstabs();
}
