// A package service for tests: one package over a small SQLite file, whose columns are called like its items.
//
//     Line > Product, and Color > Product;  Year > Month;  Revenue and Pieces
#pragma once

#include "builder/modelaccess/packageservice.h"
#include "builder/modelaccess/sourcekinds.h"

namespace modelaccess {

// Packages in the list of all kinds of sources.
inline constexpr SourceKind PackageKindRow{.type = SourceType::Package,
                                           .name = MessageId::FramewellModelCaption,
                                           .fileFilter = MessageId::FilterFramewellModel,
                                           .newName = MessageId::NewNameFramewell,
                                           .separator = false,
                                           .onServer = false,
                                           .option = SourceOption::PackageModel,
                                           .authentication = true};

class ScriptedPackages : public PackageService {
  public:
    // Where the file is made, before the first query.
    void useDatabase(const std::string& path);
    bool online = true;
    std::string failure{};  // not empty: everything that can fail does, with this text
    std::vector<PackageQueryRequest> requests{};

    bool isOnline() override { return online; }
    bool isRunning() override { return running_; }
    void start() override { running_ = true; }
    void stop() override { running_ = false; }
    std::string error() override { return failure; }
    std::vector<std::string> models() override { return {"Shop"}; }
    bool openModel(const std::string& model, std::uint32_t, bool) override { return works() && model == "Shop"; }
    std::vector<std::string> packages() override { return {"Sales"}; }
    bool selectPackage(const std::string& package) override { return works() && package == "Sales"; }

    std::string rootFolder() override { return "Sales"; }
    std::vector<std::string> folders(const std::string& folder, PackageItems, PackageGrouping grouping) override;
    std::vector<std::string> items(const std::string& folder, PackageItems items, PackageGrouping grouping) override;
    bool isValid(const std::string& reference) override;
    std::string name(const std::string& reference) override;
    std::string qualifiedName(const std::string& reference) override { return "Sales." + reference; }

    std::optional<PackageContent> evaluate(const PackageFocus& focus) override;
    bool isInScope(const std::string&, const std::string&) override { return true; }
    bool hasSameScope(const std::string&, const std::string&) override { return true; }
    std::optional<PackageQuery> makeQuery(const PackageQueryRequest& request) override;
    bool hasAccess(std::uint32_t, const std::string& reference) override { return reference != denied; }

    // Conditions are items, texts, numbers, signs and "left ( text, count )".
    std::optional<Words> readText(PackageText, std::string_view text) override;
    std::vector<PackageComponent> components(PackageText, std::string_view before) override;
    std::vector<PackageAttribute> completions(PackageText, std::string_view before) override;
    PackageSignature signature(PackageText, std::string_view before) override;
    std::vector<std::string> entities() override { return {"Products", "Figures"}; }
    std::vector<PackageAttribute> attributes(const std::string& entity) override;
    std::string denied{};

  private:
    bool works() const { return failure.empty(); }
    bool running_ = false;
    std::string connection_;
};

}  // namespace modelaccess
