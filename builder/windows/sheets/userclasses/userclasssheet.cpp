// The sheet of a user class. The directory says what it is called and describes it; the model what it sees.
#include "builder/windows/kinds.h"
#include "builder/windows/sheets/shared/measurespage.h"
#include "builder/windows/sheets/shared/texts.h"

namespace windows {
namespace {

class UserClassPage : public ObjectPage<LwUserClass> {
    void build() override {
        desktop::Form(*this).value("User class description:", edit.object().directoryDescription());
    }
};

class UserClassKind : public EditedKind<LwUserClass> {
  public:
    std::string name(const LwObject&) const override { return textOf(MessageId::KindUserClass); }
    const char* icon(const LwObject&) const override { return "system-users"; }
    std::vector<PageMaker> pages(const LwObject&) const override {
        return {includedMeasuresPage<LwUserClass>(), page<UserClassPage>("Directory", 344)};
    }
};

}  // namespace

void addUserClassSheets(Registry& registry) {
    static const UserClassKind userClass;
    registry.add(ObjectType::UserClass, userClass);
}

}  // namespace windows
