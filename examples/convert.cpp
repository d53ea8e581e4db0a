// Changes saved reports to Reporter reports, all over one open cube:
//
//     convert FOLDER REPORT...
//
// The new ones lie in FOLDER under their old names.
#include <cstdio>
#include <filesystem>

#include "converter/converter.h"

int main(int count, char** arguments) {
    if (count < 3) {
        std::fprintf(stderr, "usage: convert FOLDER REPORT...\n");
        return 2;
    }
    const std::filesystem::path folder = arguments[1];
    CReportConverter converter;
    converter.SetDestinationReportMode(Reporter);
    int failed = 0;
    for (int i = 2; i < count; ++i) {
        const std::string target = folder / std::filesystem::path(arguments[i]).filename();
        converter.SetSourceFileName(arguments[i]);
        converter.SetDestFileName(target.c_str());
        if (converter.ConvertReport() != 0) ++failed;
    }
    std::printf("%d of %d converted\n", count - 2 - failed, count - 2);
    return failed == 0 ? 0 : 1;
}
