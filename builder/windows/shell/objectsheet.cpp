#include "builder/windows/shell/objectsheet.h"

#include "builder/windows/shell/builderwindow.h"
#include "desktop/application.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

class DescriptionPage : public desktop::Page {
  public:
    explicit DescriptionPage(std::string& description) : description_(description) {}
    void build() override {
        desktop::Form form(*this);
        bind(form.text("&Description:"), description_);
    }

  private:
    std::string& description_;
};

}  // namespace

ObjectSheet::ObjectSheet(BuilderWindow& window, const ObjectKind& kind, std::unique_ptr<EditedObject> edited)
    : Sheet("", *this, &window),
      window_(window),
      kind_(kind),
      edited_(std::move(edited)),
      savepoint_(std::make_unique<Savepoint>(window.document().model())) {
    const std::string type = kind.name(edited_->object());
    showName(type + " &name:", edited_->name(), [this] { showTitle(); });
    for (const PageMaker& maker : kind.pages(edited_->object())) {
        desktop::Page* page = maker.make(*edited_);
        if (maker.help) desktop::setHelp(*page, maker.help);
        if (maker.usable)
            add(page, maker.title, [this, usable = maker.usable] { return usable(*edited_); });
        else
            add(page, maker.title);
    }
    if (edited_->description()) add(new DescriptionPage(*edited_->description()), "Description");
    showTitle();
}

ObjectSheet::~ObjectSheet() = default;

void ObjectSheet::showTitle() {
    setWindowTitle(desktop::qt(kind_.name(edited_->object()) + " - " + edited_->name()));
}

bool ObjectSheet::commit() {
    edited_->verify();
    window_.document().model().checkpoint();
    edited_->update();
    savepoint_->keep();
    return true;
}

void ObjectSheet::revert() {
    savepoint_.reset();
}

}  // namespace windows
