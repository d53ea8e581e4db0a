// Each kind of object with its name and icon alone. Its sheet has the name and the description.
#include "builder/windows/kinds.h"

namespace windows {
namespace {

class PlainKind : public ObjectKind {
  public:
    constexpr PlainKind(ObjectType type, const char* name, const char* icon) : type(type), name_(name), icon_(icon) {}
    std::string name(const LwObject&) const override { return name_; }
    const char* icon(const LwObject&) const override { return icon_; }

    const ObjectType type;

  private:
    const char* const name_;
    const char* const icon_;
};

const PlainKind kinds[] = {
    {ObjectType::Model, "Model", "cube"},
    {ObjectType::Dimension, "Dimension", "dimension"},
    {ObjectType::DateDimension, "Dimension", "current-period"},
    {ObjectType::DrillDown, "Drill-Down", "drill-path"},
    {ObjectType::DateDrillDown, "Drill-Down", "drill-path"},
    {ObjectType::Level, "Level", "level"},
    {ObjectType::DateLevel, "Level", "level"},
    {ObjectType::Category, "Category", "category"},
    {ObjectType::SpecialCategory, "Special Category", "category"},
    {ObjectType::RelativeTimeCategory, "Special Category", "category"},
    {ObjectType::CalculationDefinition, "Calculation", "calculation-definition"},
    {ObjectType::CategorySet, "Category Set", "category"},
    {ObjectType::View, "View", "subdimension"},
    {ObjectType::Measure, "Measure", "measure"},
    {ObjectType::CalculatedMeasure, "Measure", "calculated"},
    {ObjectType::Source, "Data Source", "data-source"},
    {ObjectType::CrosstabQuery, "Data Source", "data-source"},
    {ObjectType::DatabaseQuery, "Data Source", "data-source"},
    {ObjectType::FileQuery, "Data Source", "data-source"},
    {ObjectType::DefinitionQuery, "Data Source", "data-source"},
    {ObjectType::KelvaneModel, "Data Source", "data-source"},
    {ObjectType::KelvaneQuery, "Data Source", "data-source"},
    {ObjectType::PackageQuery, "Data Source", "data-source"},
    {ObjectType::PackageSource, "Data Source", "data-source"},
    {ObjectType::Element, "Column", "source-column"},
    {ObjectType::Column, "Column", "source-column"},
    {ObjectType::CalculatedColumn, "Column", "calculated"},
    {ObjectType::Attribute, "Attribute", "source-column"},
    {ObjectType::Filter, "Filter", "view-filter"},
    {ObjectType::SignOn, "Signon", "dialog-password"},
    {ObjectType::Cube, "Dimvault", "cube"},
    {ObjectType::UserClass, "User Class", "system-users"},
    {ObjectType::CurrencyTable, "Currency Table", "format-measure"},
    {ObjectType::Currency, "Currency", "format-measure"},
};

}  // namespace

void addPlainKinds(Registry& registry) {
    for (const PlainKind& kind : kinds) registry.add(kind.type, kind);
}

}  // namespace windows
