// Changes saved reports from Explorer to Reporter reports or back, without a window, hundreds over one open cube:
//
//     CReportConverter converter;                                  // the data server runs while one of these lives
//     converter.SetDestinationReportMode(Reporter);
//     for (const auto& [source, target] : reports) {
//         converter.SetSourceFileName(source.c_str());
//         converter.SetDestFileName(target.c_str());
//         if (converter.ConvertReport() != 0) ...                  // why not stands on standard error and in the log
//     }
//
// This is all that a program needs to know. One thread of a process uses converters.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>

namespace converter {
class Engine;
}

enum ReportModes { Reporter = 1, Explorer = 2 };

// How to sign on. Fields without a name are kept and mean nothing.
struct Credentials {
    enum Field {
        Namespace = 1,  // of the directory
        DatabaseUser = 2,
        DatabasePassword = 3,
        CubePassword = 4,
        DirectoryUser = 5,
        DirectoryPassword = 6,
        UserClass = 7,
        CertificateClass = 8,  // a number: the class that the certificate stands for
        Ticket = 10,
        Certificate = 14,
    };
    static constexpr std::size_t Count = 16;

    std::string& operator[](Field field) { return texts[field]; }
    const std::string& operator[](Field field) const { return texts[field]; }

    std::array<std::string, Count> texts;
};

class CReportConverter {
  public:
    CReportConverter();

    // The caller's texts, not copied.
    void SetSourceFileName(const char* path) { source_ = path; }
    const char* GetSourceFileName() const { return source_; }
    void SetDestFileName(const char* path) { target_ = path; }
    const char* GetDestFileName() const { return target_; }
    // The cube to open in place of the reports' own.
    void SetCubeName(const std::string& name) { cube_ = name; }
    const std::string& GetCubeName() const { return cube_; }
    // Of an open cube to go on with, which the program closes. The first conversion without one leaves its own here:
    // that one is closed by a conversion that needs another cube, or with the last converter.
    void SetConnection(const std::uint16_t& connection) { connection_ = connection; }
    std::uint16_t GetConnection() const { return connection_; }
    // The caller's, not copied.
    void SetCredentials(Credentials* credentials) { credentials_ = credentials; }
    Credentials* GetCredentials() const { return credentials_; }
    // Without a mode each report gets the other one.
    void SetDestinationReportMode(ReportModes mode) { mode_ = mode; }
    int GetDestinationReportMode() const { return mode_; }

    // 0: converted, or in the wanted mode already, and then no file is written; 2: no source; 3: no destination;
    // 6: failed; 7: the data server refused or failed.
    unsigned long ConvertReport();
    // `mode`: "reporter", "explorer", or anything else for the other one.
    unsigned long ConvertReport(const char* source, const char* target, const std::string& cube,
                                const std::string& mode, std::uint16_t& connection, const Credentials* credentials);

  private:
    Credentials* credentials_ = nullptr;
    const char *source_ = nullptr, *target_ = nullptr;
    std::string cube_;
    int mode_ = 0;
    std::uint16_t connection_ = 0;
    std::shared_ptr<converter::Engine> engine_;
};
