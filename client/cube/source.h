// A connection string, taken apart and written again:
//
//     /cubes/sales.mdc                             a cube file
//     Local;/cubes/sales.mdc                       the same
//     QMDSRemote;host:8010;Sales;60                a cube on a server, with a time-out in seconds
//     QMDSRemote;8010;host;Sales                   the port as a part of its own
//     Tributary;server;database                    a data source of another product
//     Head office                                  a server that the user's settings name
//
// What stands in square brackets is one part, whatever it holds.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace cube {

class Source {
  public:
    Source() = default;
    explicit Source(std::string_view text);

    const std::string& text() const { return text_; }  // as it was given
    bool empty() const { return text_.empty(); }
    bool isRemote() const { return isRemote_; }

    // All of these are empty for a local cube.
    std::string type() const { return part(0); }
    std::string server() const;  // with ":" and its port, where one is given
    std::string cubeName() const;
    std::string timeOut() const;
    void setCubeName(std::string_view name);

    // The file of a local cube; empty for a remote one.
    std::string path() const;
    // By which sign-ons are kept and moved cubes are told apart: the file's name without its extension, or the cube's
    // name on its server.
    std::string key() const;

    // What the data server opens. A port stands behind its server, or as a part of its own.
    std::string format() const;
    std::string formatWithPort() const;
    // For messages: without passwords.
    std::string shown() const;

  private:
    std::string part(std::size_t index) const { return index < parts_.size() ? parts_[index] : std::string(); }
    std::string joined(const std::string& server) const;

    std::string text_;
    std::vector<std::string> parts_;  // of a remote one: type, server, cube name, time-out
    bool isRemote_ = false;
};

}  // namespace cube
