#include "installer/model/undotable.h"

#include <algorithm>

#include "installer/model/recordstream.h"
#include "installer/services/machine.h"
#include "platform/paths/paths.h"

namespace installer {

bool UndoTable::add(const std::string& name, const std::vector<Step>& steps) {
    if (name.empty() || steps.empty()) return false;
    std::vector<Step>& list = lists[name];
    list.insert(list.end(), steps.begin(), steps.end());
    return true;
}

void UndoTable::merge(const UndoTable& other) {
    for (const auto& [name, steps] : other.lists) {
        const auto [own, isNew] = lists.try_emplace(name, steps);
        if (isNew) continue;
        for (const Step& step : steps)
            if (std::ranges::find(own->second, step) == own->second.end()) own->second.push_back(step);
    }
}

bool UndoTable::load(Machine& machine, const std::string& path) {
    const Result<std::string> full = machine.files.fullPath(path);
    if (!full || full->empty() || !machine.files.fileExists(*full)) return false;
    const Result<std::string> file = platform::readFile(*full);
    if (!file) return false;
    RecordReader reader(*file);
    UndoTable read;
    reader(read);
    if (reader.failed()) return false;
    *this = std::move(read);
    return true;
}

bool UndoTable::save(Machine& machine, const std::string& path) const {
    const Result<std::string> full = machine.files.fullPath(path);
    return full && !full->empty() && machine.files.makeFolder(machine.files.pathPart(*full)) &&
           machine.files.write(*full, RecordWriter::file(*this));
}

}  // namespace installer
