// Gives the engine what it asks of a package service. Only this library includes it.
#pragma once

#include <map>

#include "builder/engine/model/source.h"
#include "builder/modelaccess/operation.h"
#include "builder/modelaccess/packageservice.h"

namespace modelaccess {

// The engine knows the service while this lives.
class PackageAdapter {
  public:
    explicit PackageAdapter(PackageService& service);
    ~PackageAdapter();
    PackageAdapter(const PackageAdapter&) = delete;
    PackageAdapter& operator=(const PackageAdapter&) = delete;

  private:
    void passLife();
    void passObjects();
    void passQueries();
    void passMadeQuery();
    void passSecurity();
    std::uintptr_t keep(std::vector<std::string> items);

    PackageService& service_;
    bool generatedBefore_;
    std::map<std::uintptr_t, std::vector<std::string>> collections_;  // that the engine has, by its handles
    std::uintptr_t lastCollection_ = 0;
    PackageQueryRequest request_;
    std::optional<PackageQuery> query_;
    std::vector<std::string> secured_;
};

// Opens the package of a source, after the user has logged on to the security directory.
Outcome openPackage(engine::Ref<engine::PackageSource> source);

// That of the application that lives; throws when it has none.
PackageService& packageService();

// While this lives, nothing makes package queries, or empties them because something that they serve has changed.
class StillQueries {
  public:
    StillQueries() : before_(engine::SetGenerateFlarelQuery(false)) {}
    ~StillQueries() { engine::SetGenerateFlarelQuery(before_); }
    StillQueries(const StillQueries&) = delete;
    StillQueries& operator=(const StillQueries&) = delete;

  private:
    bool before_;
};

}  // namespace modelaccess
