// The sheet of a sign-on: who logs on to a database, and how it is reached.
#pragma once

#include "builder/windows/shell/objectkind.h"

class QLineEdit;

namespace windows {

class SignOnKind : public EditedKind<LwSignOn> {
  public:
    std::string name(const LwObject&) const override;
    const char* icon(const LwObject&) const override { return "object-locked"; }
    std::string nameLabel(const LwObject&) const override;
    std::vector<PageMaker> pages(const LwObject& signOn) const override;
    bool canInsert(const LwObject&) const override { return true; }
    std::unique_ptr<EditedObject> insert(const LwObject&, BuilderWindow& window) const override;
};

class SignOnPage : public ObjectPage<LwSignOn> {
  protected:
    // The security directory has one of this name, whose values count in place of these.
    bool isOwn() const;
};

class SignOnGeneralPage : public SignOnPage {
    void build() override;
    bool leave() override;
    void promptChanged();

    QLineEdit* password_ = nullptr;
    ClearText before_, confirmed_;
};

class SignOnAliasPage : public SignOnPage {
    void build() override;
    int alias_ = 0;
};

class SignOnConnectionPage : public SignOnPage {
    void build() override;
    void editConnection();
};

}  // namespace windows
