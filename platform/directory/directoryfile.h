// The file of the security directory, for those who administer it.
//
// directory.json lies in the settings folders. The machine's goes before the user's: nobody gives himself rights. All
// entries have the names of entries.h; what is left out is empty:
//
//   {"defaultNamespace": "Sales",
//    "servers": [{"name": "...", "location": "..."}],
//    "namespaces": [{
//      "name": "Sales",
//      "classes": [{"id": 1, "name": "Everybody"}, {"id": 2, "name": "Managers", "parent": 1}],
//      "users": [{"id": 1, "name": "ann", "password": "$argon2id$...", "classes": [2]}],
//      "cubes": [{"id": 1, "name": "Orders", "classes": [1]}],
//      "databases": [{"id": 1, "name": "Warehouse", "connection": "...", "signOnKind": "basic", "classes": [1]}],
//      "signOns": [{"id": 1, "name": "reader", "database": 1, "userId": "...", "password": "...", "users": [1]}],
//      "objects": [{"id": 1, "name": "...", "type": "...", "classes": [1]}]}]}
//
// Users' passwords are hashed (hashPassword), those of cubes and sign-ons enciphered (directoryCipher).
#pragma once

#include <functional>

#include "platform/cipher/cipher.h"
#include "platform/directory/directory.h"

namespace platform {

TextCipher directoryCipher();

DirectoryResult<DirectoryContent> readDirectory();

// Changes the newest content; several administrators may work at once. A content that no reader would take is refused.
// A new file goes to the user's settings folder and is readable by its owner only.
DirectoryResult<void> changeDirectory(const std::function<void(DirectoryContent&)>& change);

// Gives the user a new certificate and returns it; the directory keeps only its hash.
Result<std::string> drawCertificate(DirectoryUser& user);

}  // namespace platform
