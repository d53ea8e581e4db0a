// Server applications that are made of several libraries. Nothing on this system runs them, so a configuration that has
// one fails in this step. The rules stand here all the same, over whoever keeps such applications.
#pragma once

#include <string>
#include <vector>

namespace installer {

class ApplicationCatalogue {
  public:
    virtual ~ApplicationCatalogue() = default;
    virtual bool has(const std::string& application) = 0;
    virtual bool add(const std::string& application) = 0;  // one that runs for ever
    virtual bool install(const std::string& application, const std::string& library) = 0;
    virtual bool remove(const std::string& application) = 0;
};

// The one of this system.
class NoApplications : public ApplicationCatalogue {
  public:
    bool has(const std::string&) override { return false; }
    bool add(const std::string&) override { return false; }
    bool install(const std::string&, const std::string&) override { return false; }
    bool remove(const std::string&) override { return false; }
};

// An application that exists keeps what it has. All libraries are needed; the first that can't be installed ends it.
bool installApplication(ApplicationCatalogue& catalogue, const std::string& name,
                        const std::vector<std::string>& libraries);
bool removeApplication(ApplicationCatalogue& catalogue, const std::string& name);

}  // namespace installer
