// What packages, components and file groups have in common.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "installer/model/conditional.h"
#include "installer/model/steps/step.h"

namespace installer {

struct Common : Conditional {
    std::string name;
    std::string title, description;  // with macros
    std::string collectFrom;         // where the build has the files; that of an outer record holds when it is empty
    std::string mediaFolder;         // where the media have them, below the setup folder; likewise
    std::string destination;         // with macros
    std::int64_t size = 0;
    std::int64_t peakSize = 0;  // the most that is needed on top of it while it is installed
    std::int64_t mediaSize = 0;
    bool isCollected = false;
    std::string removalTitle;
    bool checksVersion = true;
    std::string diskLabel;
    std::int32_t disk = 0;
    std::vector<Step> steps;  // of the install
    std::vector<Step> undo;   // takes back what was done

    bool isTransferred = false;  // in this run; not stored

    // One line that begins with `kind`, and with details the conditions and steps below it.
    std::string outline(Package& package, const std::string& indent, std::string_view kind, bool details) const;
};

template <class Stream>
void fields(Stream& stream, Common& common) {
    fields(stream, static_cast<Conditional&>(common));
    stream(common.name, common.title, common.description, common.collectFrom, common.mediaFolder, common.destination);
    stream(common.size, common.peakSize, common.isCollected);
    stream.since(3, common.removalTitle);
    stream.since(11, common.checksVersion);
    stream.since(25, common.mediaSize, common.diskLabel, common.disk);
    stream(common.steps, common.undo);
}

}  // namespace installer
