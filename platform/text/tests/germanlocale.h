// The German locale, in which programs write 12,5, for tests; made on the spot, as few machines have it.
//
//     const GermanLocale german(folder);
//     if (!german.isSet()) GTEST_SKIP() << GermanLocale::WhyNot;
#pragma once

#include <clocale>
#include <cstdlib>
#include <string>

namespace platform {

class GermanLocale {
  public:
    static constexpr const char* WhyNot = "localedef isn't installed";

    // `folder` must be there as long as this lives.
    explicit GermanLocale(const std::string& folder) {
        const std::string command = "localedef -i de_DE -f UTF-8 '" + folder + "/de_DE.UTF-8' >/dev/null 2>&1";
        setenv("LOCPATH", folder.c_str(), 1);
        isSet_ = std::system(command.c_str()) == 0 && std::setlocale(LC_ALL, "de_DE.UTF-8");
    }
    ~GermanLocale() {
        std::setlocale(LC_ALL, "C");
        unsetenv("LOCPATH");
    }
    GermanLocale(const GermanLocale&) = delete;

    bool isSet() const { return isSet_; }

  private:
    bool isSet_ = false;
};

}  // namespace platform
