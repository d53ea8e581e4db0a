// The service that keeps metadata packages: descriptions of databases from which dimensions, levels and measures are
// chosen. Whoever has one gives it to LwApplication; without it packages are off-line, and all else works.
//
// The service has one package open at a time. Its objects are known by reference texts.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/cipher/cleartext.h"

namespace modelaccess {

using platform::ClearText;

// ---- The content of a package

enum class PackageItems : std::uint8_t { All, Measures, Levels, Filters };  // which of them a folder shows
enum class PackageGrouping : std::uint8_t { BySubject, AllInOne };

enum class PackagePeriod : std::uint8_t { None, Year, Quarter, Month, Week, Day };

struct PackageLevel {
    std::string reference{};
    PackagePeriod period = PackagePeriod::None;
    // References of the items that give it its values; empty for those that it doesn't have.
    std::string source{}, label{}, shortName{}, order{}, description{};
};
struct PackageHierarchy {
    std::vector<PackageLevel> levels{};  // from the top down
    std::string joiningLevel{};          // where it meets the others; empty for the first
};
struct PackageDimension {
    std::vector<PackageHierarchy> hierarchies{};
};
struct PackageMeasure {
    std::string reference{};
    std::vector<std::string> scope{};  // the levels for which it has values
};
struct PackageContent {
    std::vector<PackageDimension> dimensions{};
    std::vector<PackageMeasure> measures{};
};

// Which part of it is of interest.
enum class SelectionRule : std::uint8_t { AllDimensions, CommonDimensions };  // of the measures in focus
struct PackageFocus {
    std::vector<std::string> items{};
    SelectionRule rule = SelectionRule::AllDimensions;
    bool suppressAlternates = true;  // one hierarchy for each dimension
};

// ---- Queries of the databases behind it

struct PackageQueryItem {
    enum class Kind : std::uint8_t { Level, Measure, Property, Calculation };
    Kind kind = Kind::Level;
    std::string reference{};   // of a calculation: what its column is to have
    std::string owner{};       // the level that a property belongs to
    std::string expression{};  // of a calculation
};
struct PackageQueryRequest {
    std::vector<PackageQueryItem> items{};
    std::vector<std::string> filters{};     // by reference
    std::vector<std::string> conditions{};  // as text
};
struct PackageConnection {
    std::string name{}, databaseType{}, userId{};
    ClearText password{}, connection{};
};
struct PackageQueryColumn {
    std::string name{}, reference{};
};
struct PackageQuery {
    std::string sql{};
    std::vector<PackageConnection> connections{};
    std::vector<PackageQueryColumn> columns{};
};

// ---- The texts of filters and attributes, in the package's own language

enum class PackageText : std::uint8_t { Filter, Attribute };
struct PackageWord {
    std::size_t begin = 0, length = 0;  // bytes
    std::string tip{};                  // a title and a description, in two lines
    std::string fault{};                // why it is wrong; empty: it isn't
};
// Something that may stand at a place, or a folder of such.
struct PackageComponent {
    enum class Kind : std::uint8_t { Plain, Function, Summary, DatabaseFunction };
    Kind kind = Kind::Plain;
    std::string label{}, text{}, tip{};
    std::vector<PackageComponent> members{};
};
// The function whose arguments are being written, in all of its forms.
struct PackageSignature {
    std::string name{};
    std::vector<std::vector<std::string>> forms{};
    std::size_t argument = 0;
};
struct PackageAttribute {
    std::string name{}, text{};  // the text stands for it in expressions
};

// ---- The service. What answers false or nothing has failed; error() says why.

class PackageService {
  public:
    virtual ~PackageService() = default;

    virtual bool isOnline() = 0;
    virtual bool isRunning() = 0;
    virtual void start() = 0;
    virtual void stop() = 0;
    virtual std::string error() = 0;
    // Where it gets the user's sign-ons to databases. False: the user gives none.
    using SignOnSource = std::function<bool(const std::string& database, std::string& user, ClearText& password)>;
    virtual void useSignOns(SignOnSource) {}

    virtual std::vector<std::string> models() = 0;
    virtual bool openModel(const std::string& model, std::uint32_t directoryObject, bool secured) = 0;
    virtual std::vector<std::string> packages() = 0;  // of the open model
    virtual bool selectPackage(const std::string& package) = 0;

    virtual std::string rootFolder() = 0;
    virtual std::vector<std::string> folders(const std::string& folder, PackageItems items, PackageGrouping) = 0;
    virtual std::vector<std::string> items(const std::string& folder, PackageItems items, PackageGrouping) = 0;
    virtual bool isValid(const std::string& reference) = 0;
    virtual std::string name(const std::string& reference) = 0;           // as objects of a model are called
    virtual std::string qualifiedName(const std::string& reference) = 0;  // with the folders above it
    virtual int type(const std::string&) { return 0; }                    // the service's own code

    virtual std::optional<PackageContent> evaluate(const PackageFocus& focus) = 0;
    virtual bool isInScope(const std::string& measure, const std::string& level) = 0;
    virtual bool hasSameScope(const std::string& measure, const std::string& other) = 0;
    virtual std::optional<PackageQuery> makeQuery(const PackageQueryRequest& request) = 0;

    // What a text consists of; none: the service has no language, and any text will do. All others get the text up to
    // the place in question.
    using Words = std::vector<PackageWord>;
    virtual std::optional<Words> readText(PackageText, std::string_view) { return {}; }
    virtual std::vector<PackageComponent> components(PackageText, std::string_view) { return {}; }
    virtual std::vector<PackageAttribute> completions(PackageText, std::string_view) { return {}; }
    virtual PackageSignature signature(PackageText, std::string_view) { return {}; }
    virtual std::vector<std::string> entities() { return {}; }
    virtual std::vector<PackageAttribute> attributes(const std::string&) { return {}; }

    virtual void endTransaction() {}  // what it kept for the last steps isn't needed any more

    // Who may see what. The items are told first, then it is asked for each class.
    virtual void prepareSecurity(const std::vector<std::string>&) {}
    virtual bool hasAccess(std::uint32_t, const std::string&) { return true; }
};

}  // namespace modelaccess
