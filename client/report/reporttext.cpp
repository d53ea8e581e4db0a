/*
 * Builds and parses the XML frame around a report's contents, prints it, and turns the place of a
 * cube into attributes and back. On the way in, text in a code page that the parser doesn't know
 * becomes UTF-8, then it is parsed in place, its two outer elements are looked up and the whole
 * tree is checked. On the way out, the caller fills the element that the frame gives him and
 * prints the document.
 */
#include "client/report/reporttext.h"

#include <algorithm>
#include <string_view>

#include "client/report/reporterror.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace report {

namespace {

using support::TextId;

// Levels below the document node. A node at level 256 passes; a child of it would be at 257, and
// the file is refused.
constexpr int MostDepth = 256;
constexpr std::string_view RemoteType = "QMDSRemote";

class StringWriter : public pugi::xml_writer {
  public:
    void write(const void* data, std::size_t size) override { text.append(static_cast<const char*>(data), size); }
    std::string text;
};

// What the declaration says; empty when there is none.
std::string declaredEncoding(std::string_view text) {
    // Without "?>" the substring is the whole text, which the size test below takes for no
    // declaration. UTF-16 and UTF-32 don't begin with these bytes, so they give an empty name and
    // are left to the parser.
    const std::string_view declaration = text.substr(0, text.find("?>"));
    if (!declaration.starts_with("<?xml") || declaration.size() == text.size()) return {};
    const std::size_t name = declaration.find("encoding");
    const std::size_t begin = declaration.find_first_of("\"'", name);
    if (name == declaration.npos || begin == declaration.npos) return {};
    const std::size_t end = declaration.find(declaration[begin], begin + 1);
    return platform::toLower(declaration.substr(begin + 1, end - begin - 1));
}

// The parser knows Unicode and Latin-1 by itself.
void convert(std::string& text, const std::string& path) {
    const std::string encoding = declaredEncoding(text);
    constexpr std::string_view known[] = {"", "utf-8", "utf8", "us-ascii", "iso-8859-1", "latin1", "utf-16", "utf-32"};
    if (std::ranges::find(known, encoding) != std::end(known)) return;
    const auto page = platform::CodePage::open(encoding);
    if (!page) throw ReportError::notOpened(path, page.error());
    // The declaration still names the old code page afterwards. The parser takes a name it doesn't
    // know for UTF-8, which the text is by now.
    text = page->toUtf8(text);
}

// Walks the tree without recursion, so that deep nesting can't exhaust the stack here. `depth` is
// the level of `node` below `root`: one more for a step to a first child, one less for a step to a
// parent.
bool isTooDeep(pugi::xml_node root) {
    int depth = 0;
    for (pugi::xml_node node = root; node;) {
        if (node.first_child()) {
            if (++depth > MostDepth) return true;
            node = node.first_child();
            continue;
        }
        while (node && node != root && !node.next_sibling()) {
            node = node.parent();
            --depth;
        }
        node = node == root ? pugi::xml_node() : node.next_sibling();
    }
    return false;
}

pugi::xml_node require(pugi::xml_node parent, const char* section, const std::string& path) {
    const pugi::xml_node found = parent.child(section);
    if (!found)
        throw ReportError(TextId::SectionMissing, support::text(TextId::SectionMissing, {path, section}),
                          AutomationError::Damaged);
    return found;
}

}  // namespace

// ---- Versions

std::string Versions::current() {
    return "7.5.2500.0";
}

std::string Versions::text() const {
    std::string all;
    for (const std::string& version : versions_) all += (all.empty() ? "" : ";") + version;
    return all;
}

// Pieces are trimmed and blank ones dropped: "7.4; ;7.1" gives 7.4 and 7.1, then the current
// version goes in front. As `end` is at most the size, `end + 1` passes it after the last piece
// and ends the loop.
void Versions::read(const std::string& text) {
    versions_.clear();
    for (std::size_t begin = 0; begin <= text.size();) {
        const std::size_t end = std::min(text.find(';', begin), text.size());
        if (const auto version = platform::trim(std::string_view(text).substr(begin, end - begin)); !version.empty())
            versions_.emplace_back(version);
        begin = end + 1;
    }
    add(current());
}

// Only the front is compared; an equal version further back stays. The cut comes last and also
// shortens a longer list that was read: of six, the oldest goes.
void Versions::add(const std::string& version) {
    constexpr std::size_t most = 5;
    if (versions_.empty() || versions_.front() != version) versions_.insert(versions_.begin(), version);
    if (versions_.size() > most) versions_.resize(most);
}

// ---- The frame

pugi::xml_node beginReport(pugi::xml_document& document, const std::string& title, const Versions& versions) {
    pugi::xml_node declaration = document.append_child(pugi::node_declaration);
    declaration.append_attribute("version") = "1.0";
    declaration.append_attribute("encoding") = "UTF-8";
    pugi::xml_node root = document.append_child("Document");
    root.append_attribute("xmlns") = "urn:mirvane:document";
    pugi::xml_node head = root.append_child("HEAD");
    head.append_attribute("xmlns") = "http://www.w3.org/TR/REC-html40";
    head.append_child("TITLE").text() = title.c_str();
    pugi::xml_node report = root.append_child("QuellmarkReport");
    report.append_attribute("Product_version") = versions.text().c_str();
    report.append_attribute("xmlns") = "urn:mirvane:report";
    report.append_attribute("Version") = "1.3";
    report.append_attribute("Author") = "QMWIN";
    return report;
}

// The conversion has to come first: it may assign `text` anew, and once parsed, the tree points
// into its characters.
pugi::xml_node parseReport(pugi::xml_document& document, std::string& text, const std::string& path) {
    convert(text, path);
    const auto parsed = document.load_buffer_inplace(text.data(), text.size());
    if (!parsed)
        throw ReportError(TextId::NotAReport, support::text(TextId::NotAReport, {path}), AutomationError::Damaged);
    const pugi::xml_node report = require(require(document, "Document", path), "QuellmarkReport", path);
    checkReport(report, path);
    return report;
}

// The depth is taken from the document node, not from `report`, so that nesting outside it counts
// as well. A missing connection gives null nodes and an empty loop, and passes.
void checkReport(pugi::xml_node report, const std::string& path) {
    if (isTooDeep(report.root())) throw ReportError::notOpened(path, std::string(text(TextId::NestedTooDeeply)));
    // Others name what a report refers to in a way of their own.
    for (const pugi::xml_node& name : report.child("QMDSConnection").child("DataPool").children("Category"))
        if (!name.attribute("Code"))
            throw ReportError::notOpened(path, std::string(text(TextId::MadeByAnotherProgram)));
}

std::string print(const pugi::xml_document& document) {
    StringWriter writer;
    document.save(writer, "\t", pugi::format_default, pugi::encoding_utf8);
    return std::move(writer.text);
}

// The flag only keeps pugixml from adding a declaration; one that is a node of the document would
// still be written.
std::string printDensely(const pugi::xml_document& document) {
    StringWriter writer;
    document.save(writer, "", pugi::format_raw | pugi::format_no_declaration, pugi::encoding_utf8);
    return std::move(writer.text);
}

// ---- Where the cube is

void writeSource(pugi::xml_node connection, const cube::Source& source) {
    const auto put = [&](const char* name, const std::string& value) {
        connection.append_attribute(name) = value.c_str();
    };
    // Only this branch writes `Server`, and readSource() tells the two forms apart by it.
    if (platform::equalIgnoringCase(source.type(), RemoteType)) {
        put("Server", source.server());
        put("Cube", source.cubeName());
        if (const std::string timeOut = source.timeOut(); !timeOut.empty()) put("TimeOut", timeOut);
        return;
    }
    const auto parts = platform::splitPath(source.isRemote() ? source.format() : source.path());
    put("Path", platform::joinPath(parts.folder, ""));
    put("Cube", parts.name + parts.extension);
}

// Missing attributes read as empty text. Server "s", Cube "c" and TimeOut "30" give
// "QMDSRemote;s;c;30"; without TimeOut the last part goes together with its semicolon.
std::string readSource(pugi::xml_node connection) {
    const std::string cube = connection.attribute("Cube").value(), server = connection.attribute("Server").value();
    if (server.empty()) return platform::joinPath(connection.attribute("Path").value(), cube);
    const std::string timeOut = connection.attribute("TimeOut").value();
    return std::string(RemoteType) + ";" + server + ";" + cube + (timeOut.empty() ? "" : ";" + timeOut);
}

}  // namespace report
