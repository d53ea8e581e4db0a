#include "installer/model/configuration/applicationcatalogue.h"

#include <algorithm>

namespace installer {

bool installApplication(ApplicationCatalogue& catalogue, const std::string& name,
                        const std::vector<std::string>& libraries) {
    if (libraries.empty() || (!catalogue.has(name) && !catalogue.add(name))) return false;
    return std::ranges::all_of(libraries, [&](const std::string& library) { return catalogue.install(name, library); });
}

bool removeApplication(ApplicationCatalogue& catalogue, const std::string& name) {
    return catalogue.has(name) && catalogue.remove(name);
}

}  // namespace installer
