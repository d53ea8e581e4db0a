// Categories that a client adds to an open cube: each groups some categories of one dimension. They have ids, texts and
// relatives like others and stand in queries like others, and go with the connection.
//
// In the tree a dynamic category hangs below its dimension's root by an alternate link and holds its members by main
// ones. Its cells are asked for under the ids that the driver gave for the group of its members.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "dataserver/api/process.h"
#include "dataserver/api/query/categorytree.h"
#include "dataserver/util/value.h"

namespace qmds::api {

class DynamicCategories : public ReadExtension {
  public:
    static constexpr QmdsId FirstId = 0xD0000000, LastId = 0xDFFFFFFF;
    static constexpr bool isDynamic(QmdsId id) { return FirstId <= id && id <= LastId; }
    // Those of the connection; null when it never had any.
    static DynamicCategories* of(const Connection& connection) {
        return static_cast<DynamicCategories*>(connection.extension.get());
    }

    explicit DynamicCategories(Connection& connection) : connection_(connection) {}

    // What a caller wants a category to be; what is null stays as it is.
    struct Definition {
        const std::uint32_t* flags;
        const QmdsKindText* texts;
        const QmdsMemberSet* members;
    };
    Result<QmdsId> create(QmdsId dimension, const Definition& definition);
    Result<> change(QmdsId id, const Definition& definition);
    Result<> remove(QmdsId id);
    // Enables these and disables all others.
    void enable(const QmdsId* ids);
    bool exists(QmdsId id) const { return find(id) != nullptr; }

    // What stands for a category in the driver's queries: its ids there, or the state that all its cells have.
    struct Coordinate {
        State state = State::Number;
        std::span<const QmdsId> ids;
    };
    Result<Coordinate> coordinate(QmdsId id) const;
    // The state of all cells when a category of the query context has none; else Number.
    State contextState() const { return contextState_; }

    Result<> relatives(QmdsId id, Direction direction, Link link, std::vector<QmdsId>& ids) const;
    // Appends the dynamic categories that hang above or below another category.
    void addRelatives(QmdsId id, Direction direction, Link link, std::vector<QmdsId>& ids) const;
    // Those that may stand in a group in the place of a category: its members.
    std::span<const QmdsId> members(QmdsId id) const;

    Answer getCategory(QmdsId id, QmdsCategory& record) override;
    Answer findCategory(QmdsId dimension, const char* code, QmdsCategory& record) override;
    Answer getCategoryClass(QmdsId id, std::uint32_t& classBits) override;
    Answer getText(QmdsId id, std::uint16_t kind, char* buffer, std::uint16_t size) override;
    Answer getTextLength(QmdsId id, std::uint16_t kind, std::uint16_t& length) override;
    Answer getChildren(QmdsId id, QmdsId* ids, std::uint16_t capacity, Link link, std::uint16_t& count) override;
    Answer getParents(QmdsId id, QmdsId* ids, std::uint16_t capacity, Link link, std::uint16_t& count) override;
    Answer setQueryContext(const QmdsId* categories) override;
    Answer query(const QmdsId* categories, QmdsValue& value) override;
    Answer getCellFormat(const QmdsId* context, const QmdsId* cell, QmdsId* format) override;
    bool changesCategories() const override { return !entries_.empty(); }

  private:
    static constexpr std::size_t TextCount = 5;  // code, tag, label, alias, description

    struct Entry {
        QmdsId id = 0, dimension = 0, root = 0;
        std::uint32_t flags = 0;
        std::array<std::string, TextCount> texts;
        std::vector<std::uint8_t> program;  // that gave the members; empty when they were listed
        std::vector<QmdsId> members;
        std::vector<QmdsId> driverIds;
        bool enabled = true;
    };

    const Entry* find(QmdsId id) const;  // an enabled one
    Entry* find(QmdsId id) { return const_cast<Entry*>(std::as_const(*this).find(id)); }
    Result<> fill(Entry& entry, const Definition& definition);
    Result<> evaluate(Entry& entry) const;
    Result<> checkProgram(const Entry& entry) const;
    Result<> checkMembers(const Entry& entry) const;
    Result<> registerMembers(Entry& entry);
    Answer textOf(QmdsId id, std::uint16_t kind, const std::string*& text) const;
    QmdsCategory recordOf(const Entry& entry) const;
    Answer listRelatives(QmdsId id, Direction direction, QmdsId* ids, std::uint16_t capacity, Link link,
                         std::uint16_t& count);
    QmdsStatus countDynamic(QmdsStatus status, QmdsCategory& record) const;
    Result<> translate(const QmdsId* categories, std::vector<QmdsId>& ids, State& state) const;
    void changed(const std::vector<QmdsId>& members);

    Connection& connection_;
    std::vector<Entry> entries_;
    std::uint32_t lastNumber_ = 0;
    State contextState_ = State::Number;
};

}  // namespace qmds::api
