// The open model: its objects, and the steps of its life as a file.
#pragma once

#include "builder/modelaccess/category.h"
#include "builder/modelaccess/cube.h"
#include "builder/modelaccess/dimension.h"
#include "builder/modelaccess/measure.h"
#include "builder/modelaccess/source.h"

namespace modelaccess {

struct ModelSettings;

// The file of a model as it was saved last.
struct ModelFile {
    std::string path{}, modified{};  // when, as the user's region writes it
    std::uint64_t size = 0;
    std::string format{};  // by its extension: "lmi"
};

class LwModel : public HandleOf<ObjectType::Model> {
  public:
    using Settings = ModelSettings;
    using HandleOf::HandleOf;

    ObjectList<LwDimension> dimensions() const { return {*this, ObjectType::Dimension}; }
    ObjectList<LwMeasure> measures() const { return {*this, ObjectType::Measure}; }  // with those in folders
    ObjectList<LwDataSource> sources() const {
        return {*this, ObjectType::Source};
    }  // packages stand for the queries that are made from them
    ObjectList<LwCube> cubes() const { return {*this, ObjectType::Cube}; }  // groups stand for their members
    ObjectList<LwSignOn> signOns() const { return {*this, ObjectType::SignOn}; }
    ObjectList<LwCurrencyTable> currencyTables() const { return {*this, ObjectType::CurrencyTable}; }
    ObjectList<LwCurrencyRecord> currencies() const { return {*this, ObjectType::Currency}; }
    ObjectList<LwUserClass> userClasses() const { return {*this, ObjectType::UserClass}; }
    LwObject find(std::uint32_t id) const;   // empty when no object has this id
    LwUserClass rootUserClass() const;       // empty when there is none
    bool hasPartitionedCube() const;         // by time
    Outcome canHavePartitionedCube() const;  // None, or why not

    // An object that enters the model, as the last of its kind, at its first update().
    Edit<LwDimension> newDimension() const;
    Edit<LwMeasure> newMeasure() const;
    Edit<LwDataSource> newSource(SourceType type = SourceType::DelimitedWithNames) const;
    Edit<LwSignOn> newSignOn() const;
    Edit<LwCube> newCube() const;
    Edit<LwCurrencyTable> newCurrencyTable() const;  // with its default currency
    Edit<LwCurrencyRecord> newCurrency() const;
    std::string freeSourceName(const std::string& wanted) const;  // with "~1" when a source has it

    // ---- User classes and currencies

    LwUserClass findUserClass(std::string_view name) const;       // anywhere in the tree; empty when none has the name
    LwCurrencyTable currencyTable(CurrencyTableKind kind) const;  // empty when there is none
    Outcome canHaveCurrencies() const;                            // None, or what the time dimension lacks
    void resetCurrencyRates(bool onlyMonetaryUnion) const;        // makes the rates of all currencies anew
    void synchronizeCurrencyRates() const;  // each rate finds its date again after the dates were made anew
    void removeCurrencies() const;          // with all tables and rates

    // ---- The model as a file

    std::string path() const;  // empty until it is saved
    ModelFile file() const;    // nothing in it until it is saved
    bool isChanged() const;    // since it was opened or saved
    // As a model file or as text, by the extension; without a path where it came from.
    void save(const std::string& path = {}) const;
    // Marks the state to which backOut() returns, and which is found again after a crash.
    void checkpoint() const;
    void backOut() const;
};

}  // namespace modelaccess
