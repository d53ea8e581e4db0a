// What a client changes in a cube for as long as it is open: categories that it adds, and the currencies of measures.
#include "client/cube/state.h"
#include "platform/stream/stream.h"

namespace cube {

namespace {

// The members as the data server takes them. The query's program must outlive it.
struct Members {
    // A query that isn't empty goes to the server as its program, marked 1; otherwise a list of
    // ids goes, marked 0. `set` points into the vectors of this very object, so it has to be built
    // in place: the `set` of a copy would still point into the first one.
    explicit Members(const std::variant<std::vector<QmdsId>, support::SetQuery>& members) {
        if (const auto* query = std::get_if<support::SetQuery>(&members); query != nullptr && !query->empty()) {
            program = query->program();
            set = {program.data(), 1};
            return;
        }
        // An empty query gets here too and brings no ids, so the server sees a lone 0. Ids 5 and 9
        // become 5, 9, 0.
        if (const auto* list = std::get_if<std::vector<QmdsId>>(&members)) ids = *list;
        ids.push_back(0);
        set = {ids.data(), 0};
    }
    std::vector<std::uint8_t> program;
    std::vector<QmdsId> ids;
    QmdsMemberSet set;
};

}  // namespace

bool Cube::takesCategories() const {
    std::uint8_t answer = 0;
    return state_->connection.ask(qmdsIsCustomSubsetSupported, &answer) && answer != 0;
}

// `id` goes in and comes out: 0 asks for a new category, and add() then reads the id that the
// server has put there.
void Cube::setAdded(QmdsId& id, QmdsId dimension, const AddedCategory& category) {
    constexpr std::uint32_t noFlags = 0;
    constexpr std::uint16_t endOfTexts = 14;
    const QmdsKindText texts[] = {{category.name.c_str(), static_cast<std::uint16_t>(qmds::TextKind::Label)},
                                  {category.name.c_str(), static_cast<std::uint16_t>(qmds::TextKind::Tag)},
                                  {category.code.c_str(), static_cast<std::uint16_t>(qmds::TextKind::Code)},
                                  {nullptr, endOfTexts}};
    const bool isNew = id == 0;
    std::optional<Members> members;
    if (category.members) members.emplace(*category.members);
    // Null stands for what is left out: a change that brings members but no name passes neither
    // flags nor texts.
    state_->connection.query(qmdsSetDynamicAlternateHierarchy, &id, dimension, isNew ? &noFlags : nullptr,
                             isNew || !category.name.empty() ? texts : nullptr, members ? &members->set : nullptr);
    // remove() doesn't take this back, so idsMark() stays empty for this State once a category was
    // added.
    state_->hasAdded = true;
    forgetCategories();
}

Category Cube::add(const Dimension& dimension, const AddedCategory& category) {
    QmdsId id = 0;
    setAdded(id, dimension.id(), category);
    return this->category(id);
}

void Cube::change(QmdsId added, const AddedCategory& category) {
    setAdded(added, this->category(added).dimension().id(), category);
}

// The server call is the one that adds, here with dimension 0 and nulls for the rest.
void Cube::remove(QmdsId added) {
    state_->connection.call(qmdsSetDynamicAlternateHierarchy, &added, QmdsId{0}, nullptr, nullptr, nullptr);
    forgetCategories();
}

// ---- Currencies

DisplayCurrency Cube::displayCurrency(QmdsId measure) const {
    DisplayCurrency shown;
    state_->connection.call(qmdsGetDisplayCurrency2, measure, &shown.currency, &shown.decimals);
    return shown;
}

void Cube::setDisplayCurrency(QmdsId measure, DisplayCurrency shown) {
    constexpr std::uint8_t grammar = 19;
    constexpr unsigned measureFollows = 11, decimalsFollow = 12;
    platform::StreamWriter message(grammar, 1);
    message.putToken(measureFollows);
    message.putUnsigned(measure);
    message.putUnsigned(shown.currency);
    message.putToken(decimalsFollow);
    message.putUnsigned(shown.decimals);
    message.close();
    state_->connection.call(qmdsSetDisplayCurrencyEx, message.bytes().data(), nullptr);
}

}  // namespace cube
