/*
 * Holds the expectations that the walk over the automation members is checked against. Two tables,
 * keyed by class and member or for some methods by the name alone, tell which properties depart
 * from the rule for written values and which methods need chosen arguments or end in an error; a
 * member without an entry is held to the rule. Two further questions excuse single members when
 * wrong arguments are tried and when a model was reopened. The tables know no opened model:
 * objects in them are ids that the walk completes just before use.
 */
#include "builder/automation/tests/told.h"

namespace loomauto {

using automation::Value;

// The model's path is put before.
static Value object(const char* id) {
    // The id brings its own slash, because the walk joins the two without adding one, as in model_
    // + "/405". Without it the id would run into the last part of the model's path.
    return Object{.path = id};
}

// Walk::change() builds the words of `how` in a fixed order, and changeAll() compares them as one
// text: ignored, at once, the changed neighbours as "with ..." sorted by name, and then one of
// dropped, not in text or refused. So CategoryCountLevel of lwMeasure must list ExpressionText
// before MeasureType before RegularRollup. What follows the first colon, such as the value read
// back or the error's text, is cut off there and doesn't belong here.
const std::map<std::string, Differs>& differences() {
    // A value is needed where the walk can't make one up: it has candidates for the types b, d, s
    // and i, while a property of another type, such as an object, ends as "no value" without one,
    // even if it keeps the rule and `how` is empty. A told value is the only one tried. "refused"
    // without a value means that every candidate was refused, as for ViewType of lwView.
    static const std::map<std::string, Differs> told{
        {"lwAssociation.Name", {"ignored, dropped"}},  // it is the column's
        {"lwAssociation.Context", {"", object("/405")}},
        {"lwBIFramewellSource.SourceType", {"refused", 1}},
        {"lwBIFramewellSource.FramewellModel", {"refused", "other"}},
        {"lwBIFramewellQuery.LocalPath", {"refused"}},
        {"lwBIFramewellQuery.ColumnsLoaded", {"not in text"}},
        {"lwBIFramewellQuery.SourceType", {"refused", 1}},
        {"lwBIFramewellQuery.CanPreAggregate", {"refused"}},  // its database says so
        {"lwBIFramewellQuery.DecimalPoint", {"", ";"}},
        {"lwBIFramewellQuery.ThousandPoint", {"", ";"}},
        {"lwCalculationDefinition.ExpressionText", {"", R"(max ( Catset ( "Some" ) ))"}},
        {"lwCategory.Code", {"with Name"}},
        {"lwCategory.Label", {"with Name"}},
        {"lwCategory.Name", {"with Label"}},
        {"lwCategory.Format", {"dropped"}},  // only calculated ones have it
        {"lwCategory.FormatDecimals", {"dropped"}},
        {"lwCategory.ExpressionText", {"", R"("Works" * 2)"}},
        {"lwCategory.Partition", {"refused"}},  // nothing lies below it
        {"lwCategorySet.Label", {"with Name"}},
        {"lwCategorySet.Name", {"with Label"}},
        {"lwChildCube.Name", {"with ResultFileName"}},
        {"lwChildCube.MDCFile", {"with ResultFileName", "a.mdc"}},
        {"lwChildCube.AltMDCFile", {"", "b.mdc"}},
        {"lwChildCube.ResultFileName", {"with MDCFile", "/a/c.mdc"}},
        {"lwChildCube.UseAltMDCFile", {"refused"}},  // its group's holds
        {"lwColumn.DateDegreeofDetailLevelName", {"", "Year"}},
        {"lwColumn.TimeArrayType", {"", 1}},
        {"lwColumn.TimeArrayColumn", {"dropped", "Second"}},
        {"lwColumn.ExpressionText", {"", R"("Second" * 2)"}},
        {"lwCrossTabDataSource.SourceType", {"refused", 1}},
        {"lwCrossTabDataSource.LocalPath", {"refused"}},  // there is no such file; so with others below
        {"lwCrossTabDataSource.DecimalPoint", {"", ";"}},
        {"lwCrossTabDataSource.ThousandPoint", {"", ";"}},
        {"lwCube.Container", {"refused"}},  // its file lies in a folder
        {"lwCube.MDCFile", {"with ResultFileName", "a.mdc"}},
        {"lwCube.AltMDCFile", {"", "b.mdc"}},
        {"lwCube.ResultFileName", {"with MDCFile", "/a/c.mdc"}},
        {"lwCube.Signon", {"dropped", object("/803")}},
        {"lwCubeGroup.Name", {"with ResultFileName"}},
        {"lwCubeGroup.MDCFile", {"with ResultFileName", "a.mdc"}},
        {"lwCubeGroup.ResultFileName", {"with MDCFile", "/a/c.mdc"}},
        {"lwCubeGroup.Signon", {"", object("/803")}},
        {"lwCubeGroup.GroupDimension", {"refused", object("/351")}},  // it has dimensions within it
        {"lwCubeGroup.GroupLevel", {"", object("/409")}},
        {"lwCubeGroup.SummaryLevel", {"", object("/409")}},
        {"lwCubeGroup.DetailLevel", {"", object("/407")}},
        {"lwCubeGroup.IsTimeBasedPartitionedCube", {"refused"}},
        {"lwCurrencyRate.CurrencyRecord", {"refused", object("/527")}},  // it belongs to its currency
        {"lwCurrencyRate.CurrencyTable", {"", object("/522")}},
        {"lwCurrencyRecord.CountryCode", {"", "FRA"}},
        {"lwCurrencyRecord.CurrencyIsEuro", {"refused"}},
        {"lwCurrencyRecord.DateLevel", {"refused", object("/307")}},  // its values aren't unique
        {"lwCurrencyTable.CurrencyTableType", {"refused"}},
        {"lwDateDimension.LatestDate", {"", 20251231}},
        {"lwDateDimension.CurrentPeriod", {"refused", object("/313")}},  // the data set it
        {"lwDateDrillDown.IsPrimary", {"refused"}},                      // one always is
        {"lwDateDrillDown.ConvergenceLevel", {"refused", object("/309")}},
        {"lwDateDrillDown.WeekAdd", {"dropped"}},  // its levels aren't lunar
        {"lwDateDrillDown.Lunar", {"dropped"}},
        {"lwDateDrillDown.WeekStart", {"", 4}},
        {"lwDateDrillDown.YearStartDay", {"", 20240201}},
        {"lwDateLevel.DateFormat", {"", "MM"}},
        {"lwDateLevel.HasSubdimension", {"refused"}},  // it follows from its categories
        {"lwDateLevel.Unique", {"refused"}},           // currencies have their rates here
        {"lwDbDataSource.SourceType", {"refused", 1}},
        {"lwDbDataSource.DecimalPoint", {"", ";"}},
        {"lwDbDataSource.ThousandPoint", {"", ";"}},
        {"lwDrillDown.ConvergenceLevel", {"refused", object("/407")}},  // only below both paths
        {"lwFlatFileDataSource.SourceType", {"", 16}},
        {"lwFlatFileDataSource.LocalPath", {"", "other.csv"}},
        {"lwFlatFileDataSource.DecimalPoint", {"", ";"}},
        {"lwFlatFileDataSource.ThousandPoint", {"", ";"}},
        {"lwFlatFileDataSource.FieldSeparator", {"", ";"}},
        {"lwLevel.HasSubdimension", {"refused"}},
        {"lwMeasure.IsFolder", {"at once"}},
        {"lwMeasure.ExpressionText", {"at once, with MeasureType", R"("Cost" * 2)"}},
        {"lwMeasure.RegularWeight", {"with ActivityMeasure, refused", "Cost"}},  // it has other weights
        {"lwMeasure.ActivityMeasure", {"with RegularWeight, refused", object("/505")}},
        {"lwMeasure.CategoryCountLevel", {"with ExpressionText, with MeasureType, with RegularRollup", object("/409")}},
        {"lwMeasure.RollupTiming", {"dropped"}},  // it isn't calculated
        {"lwMeasure.TimeStateWeight", {"", "Revenue"}},
        {"lwMeasure.DuplicateWeight", {"", "Revenue"}},
        {"lwReport.Name", {"at once"}},
        {"lwReport.Description", {"at once"}},
        {"lwRqdDataSource.SourceType", {"refused", 1}},
        {"lwRqdDataSource.LocalPath", {"refused"}},
        {"lwRqdDataSource.DecimalPoint", {"", ";"}},
        {"lwRqdDataSource.ThousandPoint", {"", ";"}},
        {"lwSignon.Alias", {"refused", object("/803")}},  // itself
        {"lwSignon.DatabaseType", {"", 3}},
        {"lwSpecialCategory.Code", {"with Name"}},
        {"lwSpecialCategory.Label", {"with Name"}},
        {"lwSpecialCategory.Name", {"with Label"}},
        {"lwSpecialCategory.Format", {"dropped"}},
        {"lwSpecialCategory.ExpressionText", {"refused", R"("Jan" * 2)"}},  // it has members
        {"lwSpecialCategory.ToDateLevel", {"", "Year"}},
        {"lwSpecialCategory.TargetLevel", {"", "Year"}},
        {"lwSpecialCategory.ContextLevel", {"refused", "Year"}},
        {"lwView.ViewType", {"refused"}},
        {"lwView.Apex", {"", object("/411")}},
        {"lwView.UserClass", {"", object("/703")}},
    };
    // The map is static, so an iterator from find() in one call can be compared with end() from
    // another. Returned by value, the two would belong to different maps.
    return told;
}

// Walk::callOne() looks for class and method first and for the bare method second: Move is called
// with 1, but lwLevel.Move with 2, and lwDateLevel.Move with 1 has to end in error 299. The entry
// found counts as a whole; arguments and error of the two aren't merged.
const std::map<std::string, Called>& calledMethods() {
    // Empty arguments, as in {{}, 299}, don't mean a call without any: the walk then fills in
    // samples by the method's signature and searches for fitting objects. Told arguments are
    // passed as they stand, apart from the model's path before objects, and are tried once. A
    // plain Object() gets no path put before it.
    static const std::map<std::string, Called> told{
        {"Move", {{1}}},
        {"CleanHouse", {{20200101}}},
        {"CreateMDCFile", {{}, 299}},  // the model's sources aren't there; so with others below
        {"CompressMDCFile", {{}, 299}},
        {"SetDimensionView", {{object("/401"), object("/445")}}},
        {"SetDimensionViewType", {{object("/401"), Value(), 2}}},
        {"Application.OpenModel", {{"nowhere.mdl"}, 299}},
        {"Application.OpenSuspendedModel", {{Object()}}},
        {"Application.RemoveSuspendedModel", {{Object()}}},
        {"lwBIFramewellSource.Packages", {{"Shop"}}},
        {"lwCategory.MoveToCategory", {{object("/361")}}},
        {"lwCategory.ConnectWithCategory", {{object("/361")}}},
        {"lwChildCategories.Add", {{14}}},  // of a dimension
        {"lwCubeGroup.SetDimensionViewType", {{object("/351"), Value(), 2}}},
        {"lwDateDimension.GenerateDateCategories", {{20240101, 20240301}}},
        {"lwDateDimension.SetDefaultCategory", {{object("/313")}}},
        {"lwDateDrillDown.Delete", {{}, 315}},  // the only one of its dimension
        {"lwDateLevel.Move", {{1}, 299}},       // years come before months
        {"lwDateLevel.SetAllocation", {{object("/505"), 3}, 299}},
        {"lwDateLevel.OrderByStorageType", {{object("/305")}}},
        {"lwDateLevel.SetOrderByStorageType", {{object("/305"), 2}}},
        {"lwDateLevel.OrderByDescending", {{object("/305")}}},
        {"lwDateLevel.SetOrderByDescending", {{object("/305"), false}}},
        {"lwDateWizard.CreateDateDimension", {{}, 299}},  // without a name
        {"lwDrillDowns.Remove", {{1}, 315}},
        {"lwLevel.SetAllocation", {{object("/505"), 3}, 299}},
        {"lwLevel.CreateAlternateDrillDown", {{}, 299}},  // a dimension of its own begins above
        {"lwLevel.Move", {{2}}},
        {"lwLevel.OrderByStorageType", {{"By team"}}},
        {"lwLevel.SetOrderByStorageType", {{"By team", 2}}},
        {"lwLevel.OrderByDescending", {{"By team"}}},
        {"lwLevel.SetOrderByDescending", {{"By team", true}}},
        {"lwMeasure.AddToFolder", {{object("/505")}, 299}},  // it is no folder
        {"lwMeasure.RemoveFromFolder", {{object("/505")}, 299}},
        {"lwModel.CreateMDCFiles", {{}, 299}},
        {"lwModel.DoAutoDesign", {{}, 299}},
        {"lwModel.GenerateCategories", {{}, 299}},
        {"lwModel.LoadCurrencyTable", {{}, 299}},
        {"lwModel.TestBuild", {{10, true}, 299}},
        {"lwNames.Item", {{1}, 303}},  // there is none; so with suspended models
        {"lwSetCategories.Add", {{object("/419")}}},
        {"lwSignons.Remove", {{2}}},
        {"lwSpecialCategory.ConnectWithCategory", {{object("/313")}}},
        {"lwSuspendedModels.Item", {{1}, 305}},
        {"lwView.SetViewStatus", {{object("/417"), 5}}},
        {"lwViews.Add", {{}, 310}},  // of a user class
    };
    return told;
}

// Walk::refuseAll() asks this only when a wrong argument came through without an error, so a
// member named here may still refuse. The excuse holds for the whole member, whichever argument
// was the wrong one.
bool takesAnyObject(const std::string& member) {
    // These are full names of class and member. Unlike in calledMethods(), a bare method name
    // matches nothing here, so Add of another list would need its own entry.
    static const std::set<std::string> told{
        "Application.OpenSuspendedModel", "Application.RemoveSuspendedModel", "lwCubeUsers.Add",
        "lwCubeGroup.GroupDimension",     "lwCubeGroup.GroupLevel",           "lwCubeGroup.SummaryLevel",
        "lwCubeGroup.DetailLevel"};
    return told.contains(member);
}

bool notInText(const std::string& member) {
    // These two have no entry in differences(), since "not in text" there would make changeAll()
    // expect the same after an Update. Here they are excused only from the comparison in
    // Walk::reopen().
    if (member == "lwView.Name" || member == "lwModel.Time") return true;  // views of user classes are named anew
    const auto told = differences().find(member);
    // The words may stand anywhere in `how`, so an entry like "ignored, not in text" would count
    // too. The check against end() comes first, as without an entry there is nothing to read.
    return told != differences().end() && std::string_view(told->second.how).find("not in text") != std::string::npos;
}

}  // namespace loomauto
