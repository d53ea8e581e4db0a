// The numbers by which expressions and files name what a report refers to.
//
// In memory a cube object is its id, good while the cube is open. What must outlive it has a number here: operands of
// expressions and every `RefId` of a file. Expressions share the numbers; in files theirs begin with "T". A number is
// never given twice, so undo texts can use them as long as the report is open.
//
//     <DataPool>
//       <Dimension Index="0" Code="Products" LabelType="2" QMDSID="10"/>
//       <Category Id="1" Dimension="0" Code="Stationery" QMDSID="21"/>  <Level Id="4" Dimension="0" Code="Line"/>
//       <Filter Dimension="2" RefId="3"/>  <CatExp ExpId="T6"> ... </CatExp>
//     </DataPool>
//
// `Filter`s are the cube's dimension line. What the cube lacks keeps its number and name, and is written back.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include <pugixml.hpp>

#include "client/cube/cube.h"
#include "client/grid/sparsearray.h"
#include "client/grid/terms.h"
#include "client/queries/references.h"

namespace grid {

class Calculations;

class NamePool : public queries::References {
  public:
    explicit NamePool(cube::Cube& cube) : cube_(&cube) {}

    PoolNumber number(QmdsId object) override;
    PoolNumber missing(int dimension, std::string_view code) override;
    QmdsId id(PoolNumber number) const override;
    Name find(PoolNumber number) const override;
    int dimension(std::string_view name) override;
    std::string name(int dimension) const override;

    // Equal expressions have one number.
    PoolNumber expression(std::span<const std::uint8_t> bytes);
    std::span<const std::uint8_t> bytes(PoolNumber number) const;  // empty: it is no expression
    bool isExpression(PoolNumber number) const { return !bytes(number).empty(); }

    // For undo texts, which hold no names: the number alone, which isn't part of what is written next.
    PoolNumber numberAlone(QmdsId object) {
        const PoolNumber known = numbers_[object];
        return known != 0 || object == 0 ? known : number(object);
    }
    // "T6" or "2"; "" for 0. The number is then part of what is written next.
    std::string reference(PoolNumber number);
    // Back: 0 for a text that names nothing in this pool.
    PoolNumber parse(std::string_view reference) const;
    // The same for an attribute without which the report would lose something: throws support::ReadError when it isn't
    // there, or names what the pool doesn't have.
    PoolNumber needed(pugi::xml_node element, const char* attribute = "RefId") const;

    // Before a report is written: forgets what was referred to.
    void beginWriting();
    // Refers to all that has a number, for a text that shall hold them all.
    void useAll();
    // The element `DataPool` with everything that was referred to since then, and what that refers to in turn.
    void write(pugi::xml_node parent, Calculations& calculations, bool withLine = true);
    // The same for a text of which the names are written before, some at a time, so that nobody waits for a million of
    // them: writeSome() adds portions until it answers false, and write() leaves room for that.
    struct NameText {
        std::vector<std::string> portions;
        PoolNumber next = 1;
        std::uint64_t sum = 0;
    };
    bool writeSome(NameText& names);
    void write(pugi::xml_node parent, Calculations& calculations, const NameText& names);
    // The printed text with the names in their place. Any thread may do that.
    static std::string join(const NameText& names, const std::string& printed);
    // Into an empty pool, which takes over the numbers. Returns what the cube lacks, as "dimension/code"; throws
    // support::ReadError.
    std::vector<std::string> read(pugi::xml_node parent, Calculations& calculations);
    // What another report's pool names, in addition to all that is here: the number for each of its references.
    using Numbers = std::map<std::string, PoolNumber, std::less<>>;
    Numbers adopt(pugi::xml_node parent, Calculations& calculations);
    // The `Filter`s alone, which undo texts have, too.
    void writeLine(pugi::xml_node parent);
    void readLine(pugi::xml_node parent) const;

  private:
    enum class Kind : std::uint8_t { None, Object, Missing, Expression };
    struct Entry {
        std::uint32_t value = 0;  // an id, or a place in missing_ or expressions_
        Kind kind = Kind::None;
        bool isUsed = false;
    };

    PoolNumber use(PoolNumber number);
    PoolNumber add(Kind kind, std::size_t value);
    void put(PoolNumber number, Kind kind, std::size_t value);
    void writeRest(pugi::xml_node parent, Calculations& calculations, bool withLine,
                   const std::function<void(pugi::xml_node pool)>& writeNames);
    void writeDimensions(pugi::xml_node pool);
    enum class Which : bool { InUse, All };
    void writeNames(pugi::xml_node pool, PoolNumber first, PoolNumber end, Which which, std::uint64_t& sum);
    std::vector<QmdsId> readDimensions(pugi::xml_node pool);
    void readNames(pugi::xml_node pool, const std::vector<QmdsId>& dimensions);
    void readLabelTypes(pugi::xml_node pool) const;

    cube::Cube* cube_;
    SparseArray<Entry> entries_;       // by number
    SparseArray<PoolNumber> numbers_;  // by id
    PoolNumber next_ = 1;
    std::vector<Name> missing_;
    std::map<std::pair<int, std::string>, PoolNumber> missingNumbers_;
    std::vector<std::vector<std::uint8_t>> expressions_;
    std::unordered_map<std::string, PoolNumber> expressionNumbers_;
    std::vector<std::string> dimensions_;
};

}  // namespace grid
