// Fonts need an application, though no window is ever opened.
#include <gtest/gtest.h>

#include <QGuiApplication>

int main(int count, char** arguments) {
    testing::InitGoogleTest(&count, arguments);
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication program(count, arguments);
    return RUN_ALL_TESTS();
}
