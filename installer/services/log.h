// The install log, the error log beside it, and a second log for the run of a configuration file.
//
//     log.write(Unit::Files, Entry::Error, texts.format("IDS_ERR_FILE_DNE", {path}));
//
// Each unit writes under its own name, so a run can silence one of them. Entries are kept in the file at once, however
// the program ends. Until the final names are known they lie in temporary files, which open() moves. Every function can
// be called from any thread.
#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

namespace installer {

struct Machine;

enum class Unit : std::uint8_t { Arguments, Environment, Files, Globals, Ini, Core, Settings, Texts, Others };
enum class Entry : std::uint8_t { Message, Warning, Error, SystemError };
enum class Detail : bool { No, Yes };  // details are only logged when they are asked for

enum LogMask : std::uint32_t {
    ToConsole = 0x1,
    Messages = 0x2,
    Warnings = 0x4,
    WarningsAsErrors = 0x8,
    Errors = 0x10,
    SystemErrors = 0x20,
    Details = 0x40,
    StandardMask = Messages | Warnings | Errors | SystemErrors
};

class Log {
  public:
    explicit Log(Machine& machine) : machine_(machine) {}
    Log(const Log&) = delete;
    ~Log();

    // To the install log, or to the second one while that is in use.
    void write(Unit unit, Entry entry, std::string_view text, Detail detail = Detail::No);
    void error(Entry entry, std::string_view text);   // to the error log
    void toLogs(Entry entry, std::string_view text);  // to the one of both that the entry belongs in

    std::uint32_t mask() const;
    void setMask(std::uint32_t mask);

    // What becomes of a unit's entries.
    enum class Treatment : std::uint8_t { Logged, Downgraded, Silent, Printed };
    // Until it is destroyed. Downgraded: errors become warnings.
    class [[nodiscard]] Treated {
      public:
        Treated(Log& log, Unit unit, Treatment treatment);
        ~Treated();
        Treated(const Treated&) = delete;

      private:
        Log& log_;
        Unit unit_;
        Treatment before_;
    };
    Treated treat(Unit unit, Treatment treatment) { return {*this, unit, treatment}; }

    void openTemporary();  // in the run's own folder
    // Gives the logs their names, and moves what they hold. An empty name ends that log. The log of removals goes on
    // where the last one has ended, unless its file is somebody else's.
    void open(const std::string& install, const std::string& error, bool uninstalls);
    void discardTemporary();  // logs that never got their names
    void setSecondPath(const std::string& path);
    void useSecond(bool uses);

    std::string path() const { return pathOf(install_); }
    std::string errorPath() const { return pathOf(error_); }
    std::string secondPath() const { return pathOf(second_); }

  private:
    struct File {
        std::string path;
        std::string dueHeader;  // goes before the next entry
        bool isTemporary = true;
        int descriptor = -1;
    };
    const char* prefixKey(Entry entry) const;
    void append(File& file, std::string line);
    void move(File& file, const std::string& path, const std::string& header, bool goesOn);
    std::string header(bool uninstalls) const;
    std::string pathOf(const File& file) const;

    Machine& machine_;
    mutable std::mutex mutex_;
    std::uint32_t mask_ = StandardMask;
    std::array<Treatment, 9> treatments_{};
    File install_, error_, second_;
    bool usesSecond_ = false;
};

}  // namespace installer
