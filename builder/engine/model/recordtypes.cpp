#include "builder/engine/model/recordtypes.h"

#include "builder/engine/dimension/categoryset.h"
#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/expr/expression.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/association.h"
#include "builder/engine/model/columnname.h"
#include "builder/engine/model/pendingprocess.h"

namespace engine {
namespace {

struct Row {
    std::string_view name;
    recordstore::TypeId (*add)();
};
using recordstore::registerType;

// A new type goes to the end of its part; types without a name of their own follow the table's names.
constexpr Row Types[] = {
    {"rgObject", registerType<Object>},
    {"rgAltQuery", registerType<AlternateSource>},
    {"rgQuery", registerType<Query>},
    {"rgDmsInfo", registerType<DatabaseDefinition>},
    {"rgAlloBlock", registerType<AllocationBlock>},
    {"rgAllocation", registerType<Allocation>},
    {"rgMeasure", registerType<Measure>},
    {"rgApp", registerType<Application>},
    {"rgSource", registerType<Source>},
    {"rgCuby", registerType<CubeDefinition>},
    {"rgCube", registerType<Cube>},
    {"rgCurrcyTable", registerType<CurrencyTable>},
    {"rgCurrRec", registerType<Currency>},
    {"rgSortCat", registerType<CategoryLink>},
    {"rgShare", registerType<Share>},
    {"rgDescription", registerType<Description>},
    {"rgPartition", registerType<Partition>},
    {"rgAssBlock", registerType<AssociationBlock>},
    {"rgOrphanRef", registerType<OrphanReference>},
    {"rgCalcBlk", registerType<CalculationBlock>},
    {"rgNewDouble", registerType<SideRecord>},
    {"rgNewInt", registerType<SideRecord>},
    {"rgNewLong", registerType<SideRecord>},
    {"rgNewRef", registerType<SideRecord>},
    {"rgTag", registerType<ObjectTag>},
    {"rgDim", registerType<Dimension>},
    {"rgUser", registerType<UserClass>},
    {"rgSubset", registerType<Subset>},
    {"rgLevel", registerType<Level>},
    {"rgFolder", registerType<Folder>},
    {"rgDb", registerType<SignOn>},
    {"rgUpdate", registerType<Update>},
    {"rgVisual", registerType<Visual>},
    {"rgDrillThruLimit", registerType<DrillThroughLimit>},
    {"rgImpRef", registerType<SideRecord>},
    {"rgObjTag", registerType<ObjectTag>},
    {"rgQryRep", registerType<Report>},
    {"rgAppPS", registerType<Visual>},
    {"rgAssociation", registerType<Association>},
    {"rgObjRef", registerType<ObjectReference>},
    {"rgAttribute", registerType<Column>},
    {"rgElement", registerType<Column>},
    {"rgBorg", registerType<CubeGroup>},
    {"rgBorgPS", registerType<Visual>},
    {"rgCalc", registerType<Calculation>},
    {"rgItem", registerType<Item>},
    {"rgExpr", registerType<Expression>},
    {"rgCatRef", registerType<CategoryReference>},
    {"rgItmObj", registerType<ItemObject>},
    {"rgObjCalc", registerType<ObjectCalculation>},
    {"rgCalcDef", registerType<CalculationDefinition>},
    {"rgCatSet", registerType<CategorySet>},
    {"rgCat", registerType<Category>},
    {"rgCatNode", registerType<CategoryNode>},
    {"rgMomRef", registerType<CategoryLink>},
    {"rgLeaf", registerType<Category>},
    {"rgSpecial", registerType<Category>},
    {"rgKidRef", registerType<CategoryLink>},
    {"rgParent", registerType<ParentPart>},
    {"rgKeyRef", registerType<CategoryLink>},
    {"rgDrill", registerType<DrillPart>},
    {"rgRoot", registerType<RootPart>},
    {"rgDiagram", registerType<Diagram>},
    {"rgLvlNode", registerType<LevelNode>},
    {"rgCatPS", registerType<Visual>},
    {"rgColumn", registerType<Column>},
    {"rgColRef", registerType<FolderItem>},
    {"rgColLW", registerType<Visual>},
    {"rgColPS", registerType<Visual>},
    {"rgFlarel", registerType<PackageSource>},
    {"rgCubePS", registerType<Visual>},
    {"rgUserRef", registerType<UserReference>},
    {"rgCubyLW", registerType<Visual>},
    {"rgCubyRef", registerType<FolderItem>},
    {"rgCurRatesRec", registerType<ConversionRate>},
    {"rgDbLW", registerType<Visual>},
    {"rgDbPS", registerType<Visual>},
    {"rgView", registerType<View>},
    {"rgDiagLWTree", registerType<Visual>},
    {"rgTime", registerType<RelativeTime>},
    {"rgDimRef", registerType<DimensionReference>},
    {"rgDimLW", registerType<Visual>},
    {"rgDimMap", registerType<Visual>},
    {"rgDimSize", registerType<Visual>},
    {"rgDrillSize", registerType<Visual>},
    {"rgDimPS", registerType<Visual>},
    {"rgTextBlock", registerType<Description>},
    {"rgDrillRef", registerType<DrillMembership>},
    {"rgExpTok", registerType<ExpressionToken>},
    {"rgFilter", registerType<Filter>},
    {"rgItmRef", registerType<ItemReference>},
    {"rgLvlPS", registerType<Visual>},
    {"rgMeaLeaf", registerType<LeafLevel>},
    {"rgMeaLW", registerType<Visual>},
    {"rgMeaPS", registerType<Visual>},
    {"rgQueryPS", registerType<Visual>},
    {"rgQueryLW", registerType<Visual>},
    {"rgQueryRef", registerType<FolderItem>},
    {"rgXDim", registerType<SubsetDimension>},
    {"rgXMea", registerType<SubsetMeasure>},
    {"rgUserLW", registerType<Visual>},
    {"rgUserPS", registerType<Visual>},
    {"rgViewLW", registerType<Visual>},
    {"rgViewRef", registerType<SubsetDimension>},
    {"rgVisLW", registerType<Visual>},
    {"rgXrefPS", registerType<Visual>},

    {"", registerType<SignOnReference>},
    {"", registerType<CategorySetMember>},
    {"", registerType<ColumnName>},
    {"", registerType<CategoryNodes>},
    {"", registerType<PendingProcess>},
    {"", registerType<PendingCube>},
};

}  // namespace

void registerRecordTypes() {
    for (const Row& row : Types) row.add();
}

}  // namespace engine
