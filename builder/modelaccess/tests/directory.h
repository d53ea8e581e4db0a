// A security directory for tests: Everybody above Managers and Clerks. ann is a manager.
#pragma once

#include <functional>

#include "platform/directory/directoryfile.h"

namespace modelaccess {

// Kept in the clear so that tests can type them. In the directory the user's password stands as a
// hash and the other two enciphered.
constexpr const char *UserPassword = "anns secret", *CubePassword = "cubes secret", *DatabasePassword = "w1 secret";

// Needs makeDirectory() first, because it hands the edit the first namespace without checking that
// there is one. A change that can't be made is thrown.
inline void changeDirectory(const std::function<void(platform::DirectoryNamespace&)>& edit) {
    if (!platform::changeDirectory([&](platform::DirectoryContent& content) { edit(content.namespaces[0]); }))
        throw std::runtime_error("no directory");
}

inline void makeDirectory() {
    const auto secret = [](const char* text) { return platform::directoryCipher().encipher(text).value(); };
    platform::DirectoryNamespace sales;
    sales.name = "Sales";
    // The last number is the id of the class above, 0 for the top one. The ids in braces further
    // down refer to these classes.
    sales.classes = {{1, "Everybody", "", 0}, {2, "Managers", "They see all", 1}, {3, "Clerks", "", 1}};
    sales.users = {{1, "ann", platform::hashPassword(UserPassword).value(), "", false, {2}}};
    sales.cubes = {{7, "Sales", "All orders", "", "", secret(CubePassword), 0, {1}}};
    sales.databases = {{4, "Warehouse", "Goods", "server=w", platform::SignOnKind::Named, {1}}};
    // The 4 is the id of Warehouse above, and the two must stay the same.
    sales.signOns = {{5, "reader", "", 4, "reader_w", secret(DatabasePassword), false, {1}, {}}};
    sales.objects = {{8, "Shop", "Framewell Model", {2}}};
    // Replaces the whole content, so nothing that an earlier test put there remains.
    if (!platform::changeDirectory([&](platform::DirectoryContent& content) { content = {"Sales", {}, {sales}}; }))
        throw std::runtime_error("no directory");
}

}  // namespace modelaccess
