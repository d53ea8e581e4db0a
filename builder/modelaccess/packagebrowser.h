// Chooses from a package what becomes dimensions and measures of the model.
//
//     PackageBrowser browser(package);
//     browser.setFocus(browser.items(browser.rootFolder(), PackageItems::Measures));
//     choose(browser.dimensions()[0], Choice::Included);
//     browser.apply();
//
// The items in focus are asked for candidates. A candidate stays, with the user's choice, as long as the focus yields
// it.
#pragma once

#include <set>

#include "builder/modelaccess/candidates.h"
#include "builder/modelaccess/model.h"
#include "builder/modelaccess/packageservice.h"

namespace modelaccess {

// A folder of the package, or one of its items: a value, found anew by its reference.
struct PackageEntry {
    std::string reference{}, name{}, qualifiedName{};
};

class PackageBrowser {
  public:
    // Opens the package when it isn't open; throws when it can't be.
    explicit PackageBrowser(const LwDataSource& package);

    // ---- What the package has

    PackageEntry rootFolder() const;
    std::vector<PackageEntry> folders(const PackageEntry& folder, PackageItems items = PackageItems::All,
                                      PackageGrouping grouping = PackageGrouping::BySubject) const;
    std::vector<PackageEntry> items(const PackageEntry& folder, PackageItems items = PackageItems::All,
                                    PackageGrouping grouping = PackageGrouping::BySubject) const;
    // All of the first folder that has this one; none when none does.
    std::vector<PackageEntry> itemsBeside(const std::string& reference) const;

    // ---- Candidates

    const std::vector<std::string>& focus() const { return focus_.items; }
    void setFocus(std::vector<std::string> items);
    void setFocus(const std::vector<PackageEntry>& items);
    // The focus on all measures of the package. False: it has none.
    bool design();
    void endDesign();
    bool isDesigning() const { return designing_; }
    void refresh();  // after an option has changed, or the model
    void clear();    // without focus and candidates

    std::vector<DimensionCandidate>& dimensions() { return dimensions_; }
    std::vector<MeasureCandidate>& measures() { return measures_; }

    // ---- Options

    SelectionRule rule = SelectionRule::AllDimensions;
    bool suppressAlternates = true;
    bool showsModel = true;    // also what the model has, all of it fixed
    bool showsPackage = true;  // what the focus yields
    bool showsScope = true;    // for windows

    // ---- Into the model: all of it, with the queries that it needs, or nothing

    void apply();                                     // everything included
    void apply(const DimensionCandidate& dimension);  // with its included levels
    void apply(const MeasureCandidate& measure);

  private:
    std::set<std::string> addPackage(std::vector<DimensionCandidate>& dimensions,
                                     std::vector<MeasureCandidate>& measures);
    void apply(const std::vector<DimensionCandidate>& dimensions, const std::vector<MeasureCandidate>& measures);

    LwDataSource package_;
    LwModel model_;
    PackageFocus focus_;
    bool designing_ = false;
    std::vector<DimensionCandidate> dimensions_;
    std::vector<MeasureCandidate> measures_;
};

}  // namespace modelaccess
