#include "builder/modelaccess/model.h"

#include "builder/engine/session/modelfiles.h"
#include "builder/modelaccess/operation.h"

namespace modelaccess {

LwObject LwModel::find(std::uint32_t id) const {
    Record::of(*this);
    return Record::handle(engine::UniqueObject(id));
}

std::string LwModel::path() const {
    Record::of(*this);
    return engine::session().modelFile;
}
bool LwModel::isChanged() const {
    Record::of(*this);
    return engine::session().modified;
}

void LwModel::save(const std::string& path) const {
    Record::of(*this);
    requireFree();
    const std::string target = path.empty() ? this->path() : path;
    if (target.empty()) raise(MessageId::SaveFailed);
    check(engine::PromptForSavedQMDIL(target));
    engine::session().modelFile = engine::MakeFullyQualifiedName(target);
    engine::session().modified = false;
}

void LwModel::checkpoint() const {
    Record::of(*this);
    requireFree();
    check(engine::Checkpoint());
}

void LwModel::backOut() const {
    Record::of(*this);
    requireFree();
    ++access().changes;
    const MessageId error = engine::DoBackout();
    ++access().changes;
    engine::session().backOut = false;
    check(error);
    tell({.everything = true});
    const HostCall call;
    access().host->restoreWindows();
}

}  // namespace modelaccess
