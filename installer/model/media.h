// Where the media have the files of a component:
//
//     setup.msp
//     bin/loomwright                    mediaFolder and the names of the entries; or, of a packed component,
//     zipfiles/LOOMWRIGHT.tar.gz        with a folder for each file group, named like it
#pragma once

#include <string>

#include "installer/model/package.h"

namespace installer {

// The setup folder, or the one in which the present disk was found. Ends in "/".
std::string mediaRoot(const Package& package);
// Ends in "/". "" when nobody names a folder.
std::string mediaFolderOf(const Package& package, const Component& component, const FileGroup& group);
std::string archivePath(const Package& package, const Component& component);
// The name of an entry in its component's archive. It is the installed one, so all is in place once it is unpacked.
std::string archivedName(const Machine& machine, const FileGroup& group, const FileEntry& entry);

}  // namespace installer
