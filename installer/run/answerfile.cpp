#include "installer/run/answerfile.h"

#include <algorithm>

#include "installer/run/answerfields.h"
#include "installer/run/refusal.h"

namespace installer {

namespace {

constexpr char ComponentList[] = "Component List";

// Components below one that is left out aren't offered either.
void forEachOffered(Package& package, const std::function<void(Component&)>& visit) {
    package.walkDown([&](Component& component, int) {
        if (component.has(Component::Excluded)) return false;
        if (component.has(Component::Offered)) visit(component);
        return true;
    });
}

}  // namespace

std::string AnswerFile::keptPath(const Package& package) {
    const Files& files = package.machine.files;
    const std::string named = package.machine.macros.expandPath(package.definitionPath);
    const std::string path = named.empty() ? "" : files.fullPath(named, package.basePath()).value_or("");
    std::string name = files.fileNamePart(path);
    const std::size_t end = name.rfind('.');
    if (path.empty() || end == std::string::npos) return {};
    if (name.starts_with("tl-")) name.replace(0, 2, "ts");
    return files.pathPart(path) + name.substr(0, end) + ".ans";
}

template <class Visit>
Result<void> AnswerFile::forEachField(const Visit& visit) const {
    Machine& machine = package_.machine;
    for (std::size_t i = 0; i < package_.dialogs.size(); ++i) {
        const DialogEntry& entry = package_.dialogs[i];
        if (entry.flow != 0) continue;
        const AnswerPage page = answerPage(package_, entry);
        for (const AnswerField& field : page.fields) {
            if (field.key.empty() && !field.missingKey) continue;
            if (field.key.empty()) {
                if (!field.mayBeMissing) return refuse(machine, field.missingKey);
                machine.log.write(Unit::Others, Entry::Warning, machine.texts.text(field.missingKey));
                continue;
            }
            const bool isOwn = field.section.empty();
            TRY(visit(field, isOwn ? "Dialog" + std::to_string(i + 1) : field.section, isOwn ? page.title : ""));
        }
    }
    return {};
}

Result<void> AnswerFile::record() const {
    const IniFiles& ini = package_.machine.ini;
    TRY(forEachField(
        [&](const AnswerField& field, const std::string& section, const std::string& title) -> Result<void> {
            if (!title.empty()) TRY(ini.write(path_, section, "Title", title));
            TRY(ini.write(path_, section, field.key, field.value()));
            for (const std::string& comment : field.comments) TRY(ini.writeComment(path_, section, field.key, comment));
            return {};
        }));
    Result<void> written;
    forEachOffered(package_, [&](Component& component) {
        if (written)
            written = ini.write(path_, ComponentList, component.name, component.has(Component::Selected) ? "1" : "0");
    });
    TRY(written);
    return ini.write(path_, "Install Conditions", "RebootSystem", "0");
}

Result<void> AnswerFile::apply() const {
    const Machine& machine = package_.machine;
    return forEachField([&](const AnswerField& field, const std::string& section, const std::string&) -> Result<void> {
        Result<void> taken = field.take(machine.ini.read(path_, section, field.key));
        if (!taken) taken.error().text += machine.texts.format("IDS_ERR_ANSWER", {field.key, section, path_});
        return taken;
    });
}

Result<void> AnswerFile::selectComponents() const {
    Machine& machine = package_.machine;
    const std::vector<std::string> listed = machine.ini.readKeys(path_, ComponentList);
    bool isAnyWanted = listed.empty();
    forEachOffered(package_, [&](Component& component) {
        isAnyWanted |= machine.ini.read(path_, ComponentList, component.name).starts_with('1');
    });
    using Kind = DialogEntry::Kind;
    const bool asks = package_.hasPage(Kind::InstallType) || package_.hasPage(Kind::Components);
    if (asks && !isAnyWanted) return refuse(machine, "IDS_COMPSEL_NO_COMPS_SELECTED");
    for (const std::string& name : listed)
        if (!package_.components.find(name))
            machine.log.write(Unit::Others, Entry::Warning, machine.texts.format("IDS_WARN_NO_COMPONENT", {name}));
    package_.readUninstallSelection(false);
    return {};
}

}  // namespace installer
