// Each kind of object with its name and icon alone. Its sheet has the name and the description.
#include "builder/windows/kinds.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/views/map/levelcommands.h"
#include "builder/windows/views/sources/sourcepages.h"

namespace windows {
namespace {

using Maker = std::unique_ptr<EditedObject> (*)(const LwModel&);

// The method is a template argument, so each instance is an ordinary function that fits Maker. For
// cubes, fresh<LwCube, &LwModel::newCube> calls model.newCube() and wraps the result in an
// EditCopy<LwCube>; T has to suit what the method returns.
template <class T, auto make>
std::unique_ptr<EditedObject> fresh(const LwModel& model) {
    return std::make_unique<EditCopy<T>>((model.*make)());
}
// Calls newSource directly instead of passing it to fresh, with the same signature so that it fits
// the table too.
std::unique_ptr<EditedObject> freshSource(const LwModel& model) {
    return std::make_unique<EditCopy<LwDataSource>>(model.newSource());
}

// One class serves the whole table below, and null pointers switch abilities off: without a maker
// nothing can be inserted, without a commands function the list of commands is empty.
class PlainKind : public ObjectKind {
  public:
    using Commands = std::span<const ObjectHandler> (*)();
    // Name and icon are kept as bare pointers, so they must outlive the object, as the literals in
    // the table do.
    constexpr PlainKind(ObjectType type, const char* name, const char* icon, Maker make = nullptr,
                        Commands commands = nullptr)
        : type(type), name_(name), icon_(icon), make_(make), commands_(commands) {}
    std::string name(const LwObject&) const override { return name_; }
    const char* icon(const LwObject&) const override { return icon_; }
    // The function is called when commands are wanted. The table holds just its address and so
    // doesn't depend on handler arrays elsewhere being initialized first.
    std::span<const ObjectHandler> commands() const override {
        return commands_ ? commands_() : std::span<const ObjectHandler>();
    }
    bool canInsert(const LwObject&) const override { return make_ != nullptr; }
    // Only for kinds whose canInsert is true, as make_ is called without a test. The object passed
    // in plays no part: the new one is made from the window's model alone.
    std::unique_ptr<EditedObject> insert(const LwObject&, BuilderWindow& window) const override {
        return make_(window.document().model());
    }
    std::vector<ViewerPageMaker> viewerPages(const LwObject& object) const override {
        // Decided by the object itself and not by the table: a source or a column gets the source
        // pages, a level or a measure gets none.
        return object.as<LwDataSource>() || object.as<LwColumn>() ? sourcePages(object)
                                                                  : std::vector<ViewerPageMaker>();
    }

    // Public because addPlainKinds uses it as the key for the registry.
    const ObjectType type;

  private:
    const char* const name_;
    const char* const icon_;
    const Maker make_;
    const Commands commands_;
};

// Those that belong to user classes, and the two that every dimension has, are known by their dimension.
class ViewObject : public ObjectKind {
  public:
    std::string name(const LwObject&) const override { return "View"; }
    const char* icon(const LwObject& view) const override {
        // There may be no view to ask, and then it counts as custom and gets the subdimension
        // icon.
        const modelaccess::ViewKind kind = view ? Edit<LwView>(view.as<LwView>())->kind : modelaccess::ViewKind::Custom;
        return kind == modelaccess::ViewKind::OmitDimension ? "view-excluded"
               : kind == modelaccess::ViewKind::Custom      ? "subdimension"
                                                            : "dimension";
    }
    bool showProperties(const LwObject& object, BuilderWindow& window) const override {
        const LwView view(object);
        const Edit<LwView> settings(view);
        // Only a custom view without a user class has a sheet of its own. A custom view of a user
        // class, or one that omits the dimension, leads to the sheet of its dimension instead.
        const bool isNamed = settings->kind == modelaccess::ViewKind::Custom && !settings->userClass;
        return isNamed ? ObjectKind::showProperties(object, window) : window.showProperties(view.dimension());
    }
};

// One row for each type, with the maker and commands left out where there are none. Types may
// share a name: a crosstab query and a file query are both a Data Source, but only the Source row
// has a maker. Views are missing here because their icon and sheet depend on the single object.
const PlainKind kinds[] = {
    {ObjectType::Model, "Model", "cube"},
    {ObjectType::Dimension, "Dimension", "dimension", fresh<LwDimension, &LwModel::newDimension>, dimensionCommands},
    {ObjectType::DateDimension, "Dimension", "current-period", fresh<LwDimension, &LwModel::newDimension>,
     dimensionCommands},
    {ObjectType::DrillDown, "Drill-Down", "drill-path", nullptr, drillDownCommands},
    {ObjectType::DateDrillDown, "Drill-Down", "drill-path", nullptr, drillDownCommands},
    {ObjectType::Level, "Level", "level", nullptr, levelCommands},
    {ObjectType::DateLevel, "Level", "level", nullptr, levelCommands},
    {ObjectType::Category, "Category", "category"},
    {ObjectType::SpecialCategory, "Special Category", "category"},
    {ObjectType::RelativeTimeCategory, "Special Category", "category"},
    {ObjectType::CalculationDefinition, "Calculation", "calculation-definition"},
    {ObjectType::CategorySet, "Category Set", "category"},
    {ObjectType::Measure, "Measure", "measure", fresh<LwMeasure, &LwModel::newMeasure>, scopeCommands},
    {ObjectType::CalculatedMeasure, "Measure", "calculated", nullptr, scopeCommands},
    {ObjectType::Source, "Data Source", "data-source", freshSource, scopeCommands},
    {ObjectType::CrosstabQuery, "Data Source", "data-source", nullptr, scopeCommands},
    {ObjectType::DatabaseQuery, "Data Source", "data-source", nullptr, scopeCommands},
    {ObjectType::FileQuery, "Data Source", "data-source", nullptr, scopeCommands},
    {ObjectType::DefinitionQuery, "Data Source", "data-source", nullptr, scopeCommands},
    {ObjectType::KelvaneModel, "Data Source", "data-source", nullptr, scopeCommands},
    {ObjectType::KelvaneQuery, "Data Source", "data-source", nullptr, scopeCommands},
    {ObjectType::PackageQuery, "Data Source", "data-source", nullptr, scopeCommands},
    {ObjectType::PackageSource, "Data Source", "data-source", nullptr, scopeCommands},
    {ObjectType::Element, "Column", "source-column"},
    {ObjectType::Column, "Column", "source-column"},
    {ObjectType::CalculatedColumn, "Column", "calculated"},
    {ObjectType::Attribute, "Attribute", "source-column"},
    {ObjectType::Filter, "Filter", "view-filter"},
    {ObjectType::SignOn, "Signon", "object-locked", fresh<LwSignOn, &LwModel::newSignOn>},
    {ObjectType::Cube, "Dimvault", "cube", fresh<LwCube, &LwModel::newCube>},
    {ObjectType::UserClass, "User Class", "system-users"},
    {ObjectType::CurrencyTable, "Currency Table", "format-measure"},
    {ObjectType::Currency, "Currency", "format-measure"},
};

}  // namespace

// Table and view kind have static storage, so they stay valid after the call. PackageSource,
// PackageQuery and Attribute also get kinds from addPackageSheets, so the order in which the two
// functions run can matter.
void addPlainKinds(Registry& registry) {
    for (const PlainKind& kind : kinds) registry.add(kind.type, kind);
    static const ViewObject view;
    registry.add(ObjectType::View, view);
}

}  // namespace windows
