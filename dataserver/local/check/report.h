// Where examinations of a cube write what they find: the file that `qmeLogFile` in [Quellmark DataServer] names.
#pragma once

#include <cstdint>
#include <fstream>
#include <string>

namespace local {

class DiagnosticLog {
  public:
    enum class Line : std::uint8_t { Heading, Detail };

    // Goes on at the end of the file.
    DiagnosticLog();
    bool isOpen() const { return file_.is_open(); }
    void write(const std::string& text, Line line);

  private:
    std::ofstream file_;
};

// What is wrong with one object. Its heading comes before the first violation; without one nothing is written.
class Report {
  public:
    Report(DiagnosticLog& log, std::string heading) : log_(log), heading_(std::move(heading)) {}

    void tell(const std::string& what, std::int64_t value);

  private:
    DiagnosticLog& log_;
    std::string heading_;  // empty once it is written
};

}  // namespace local
