// The builder's window on a copy of the shop, for tests of all that plugs into it.
//
//     Builder builder;
//     builder.openShop();
//     builder.select(MeasuresView, builder.model().measures().find("Revenue"));
//     test::onDialog([](QWidget& sheet) { ... });
//     test::choose(Properties);
#pragma once

#include <filesystem>

#include <gtest/gtest.h>

#include "builder/windows/kinds.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"
#include "builder/windows/shell/modelview.h"
#include "desktop/application.h"
#include "desktop/testing/testing.h"
#include "platform/paths/paths.h"
#include "platform/tests/settingsfolder.h"
#include "testfiles/sourcefolder.h"

namespace windows {

struct Builder {
    explicit Builder(Registry kinds = allKinds(), PackageService* packages = nullptr)
        : document(host, packages), registry(std::move(kinds)) {
        desktop::Application::running()->onFailure(showFailure);
        std::filesystem::copy(MIRVANE_SOURCE_DIR "/examples/shop", folder.file("shop"));
        desktop::test::open(window, 1200, 800);
    }
    std::string file(const std::string& name) const { return folder.file(("shop/" + name).c_str()); }
    bool openShop() {
        const bool opened = window.open(file("shop.mdl"));
        desktop::test::settle();
        return opened;
    }
    LwModel model() const { return document.model(); }
    // The whole model as text, to be compared with that of another moment.
    std::string text() const {
        const std::string path = file("compared.mdl");
        model().save(path);
        return platform::readFile(path).value();
    }
    ModelView& select(int view, const LwObject& object) {
        ModelView* shown = window.showView(view);
        EXPECT_TRUE(shown->reveal(object)) << object.name();
        desktop::test::settle();
        return *shown;
    }

    platform::SettingsFolder folder;
    WindowHost host;
    Document document;
    Registry registry;
    BuilderWindow window{document, host, registry};
};

}  // namespace windows
