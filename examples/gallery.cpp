// Shows the windows of gallery.h.
#include "examples/gallery.h"

#include "desktop/application.h"

int main(int argc, char** argv) {
    desktop::Application program(argc, argv, "Gallery");
    gallery::Gallery window;
    window.show();
    return program.exec();
}
