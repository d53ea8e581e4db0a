/*
 * Shares out the contents of a report's file or archive among its parts, and keeps what no part
 * has claimed so that it can be written again. Unclaimed elements wait in one document, unclaimed
 * archive records in a map by item. A part that is added later takes its share out of them, and
 * one that leaves puts its elements back. Reading a report gives the document of kept elements a
 * new root, below which the other methods look.
 */
#include "client/report/reportparts.h"

#include <algorithm>
#include <string_view>

#include "client/report/reporttext.h"
#include "dataserver/util/hex.h"

namespace report {

namespace {

constexpr const char* Settings = "ReportSpecification/ReportSettings";

// Carries a kept archive record through the XML form: its item number as an attribute, its bytes
// as hex digits.
constexpr const char* KeptItem = "KeptItem";

// What the report writes itself, in both places where parts have elements.
constexpr std::string_view ownElements[] = {
    "QMDSConnection",    "ReportSpecification", "Plazeum",    "custom_subsets", "Filter",
    "StandardReporting", "QueryList",           "FormatList", "Currency",       KeptItem};

bool isOwn(std::string_view name) {
    return std::ranges::find(ownElements, name) != std::end(ownElements);
}

std::string join(const std::string& folder, const char* name) {
    return folder.empty() ? name : folder + "/" + name;
}

// "ReportSpecification/ReportSettings" for its elements.
std::string folderOf(const std::string& path) {
    // "ChartLayout" has no slash and gives the empty folder, which stands for the report element
    // itself.
    const std::size_t slash = path.rfind('/');
    return slash == path.npos ? "" : path.substr(0, slash);
}

// The element itself for an empty folder.
pugi::xml_node at(pugi::xml_node report, const std::string& folder) {
    // A missing folder gives pugixml's null node. It has no children, so loops over it simply do
    // nothing.
    return folder.empty() ? report : report.first_element_by_path(folder.c_str());
}

// Makes missing parents first and uses those that exist: for "A/B" it finds or makes A, then B
// below it. Calling it again adds nothing.
pugi::xml_node make(pugi::xml_node report, const std::string& folder) {
    if (folder.empty()) return report;
    const pugi::xml_node parent = make(report, folderOf(folder));
    // Without a slash rfind() gives npos, and adding 1 wraps to 0, so the name is the whole path.
    const char* name = folder.c_str() + (folder.rfind('/') + 1);
    const pugi::xml_node found = parent.child(name);
    return found ? found : pugi::xml_node(parent).append_child(name);
}

void copyElements(pugi::xml_node from, pugi::xml_node to, const std::string& path) {
    const std::string folder = folderOf(path);
    const char* name = path.c_str() + (folder.empty() ? 0 : folder.size() + 1);
    // The target folder is made only when there is an element to copy. Copies are appended to what
    // the target already holds, they replace nothing.
    for (const pugi::xml_node& element : at(from, folder).children(name)) make(to, folder).append_copy(element);
}

void removeElements(pugi::xml_node report, const std::string& path) {
    const std::string folder = folderOf(path);
    const char* name = path.c_str() + (folder.empty() ? 0 : folder.size() + 1);
    pugi::xml_node parent = at(report, folder);
    // Each call removes one element of that name, so the loop goes on until none is left.
    while (parent && parent.remove_child(name)) {
    }
}

}  // namespace

// ---- Parts without a record of their own in archives

void ReportPart::writeItem(support::ArchiveWriter& archive) const {
    pugi::xml_document document;
    write(document.append_child("QuellmarkReport"));
    archive.putText(printDensely(document));
}

void ReportPart::readItem(support::ArchiveReader& archive) {
    pugi::xml_document document;
    if (!document.load_string(archive.getText().c_str())) archive.fail("A part of the report can't be read");
    read(document.first_child());
}

// ---- The list

void ReportParts::add(ReportPart& part) {
    const std::vector<std::string> elements = part.elements();
    // A record from an archive goes before elements: the part reads one or the other. The record
    // is erased only after it was read, so it survives when the part throws.
    if (const auto item = keptItems_.find(part.item()); item != keptItems_.end()) {
        support::ArchiveReader archive(item->second);
        part.readItem(archive);
        keptItems_.erase(item);
    } else if (!elements.empty()) {
        pugi::xml_document own;
        pugi::xml_node report = own.append_child("QuellmarkReport");
        // The part gets a copy with nothing but its own elements. They leave the kept document
        // only after reading succeeded.
        for (const std::string& path : elements) copyElements(kept_.first_child(), report, path);
        part.read(report);
        for (const std::string& path : elements) removeElements(kept_.first_child(), path);
    }
    // Comes last, so a part whose reading throws doesn't get into the list.
    parts_.push_back(&part);
}

void ReportParts::remove(ReportPart& part) {
    // A part that isn't in the list, or one that only listens, leaves nothing behind.
    if (std::erase(parts_, &part) == 0 || part.elements().empty()) return;
    pugi::xml_document own;
    pugi::xml_node report = own.append_child("QuellmarkReport");
    // Gives the part the settings folder to write into, as a whole report would have it.
    make(report, Settings);
    part.write(report);
    for (const std::string& path : part.elements()) copyElements(report, kept_.first_child(), path);
}

// An archive has room only for numbered items. A foreign element that is kept, or a part with
// elements but no item, therefore rules it out. Own names don't count, because ReportSpecification
// may be in the kept document merely as the folder around kept settings.
bool ReportParts::fitsArchive() const {
    const auto has = [this](const char* folder) {
        return std::ranges::any_of(at(kept_.first_child(), folder).children(),
                                   [](const pugi::xml_node& element) { return !isOwn(element.name()); });
    };
    return !has("") && !has(Settings) && std::ranges::none_of(parts_, [](const ReportPart* part) {
        return part->item() == ReportPart::Item::None && !part->elements().empty();
    });
}

void ReportParts::write(support::ArchiveWriter& archive, ReportPart::Item item) const {
    std::vector<std::uint8_t> record;
    // A present part goes before a kept record. With neither, the record stays empty and only its
    // length, 0, is written.
    if (const auto part = std::ranges::find(parts_, item, &ReportPart::item); part != parts_.end()) {
        support::ArchiveWriter own;
        (*part)->writeItem(own);
        record = std::move(own).bytes();
    } else if (const auto kept = keptItems_.find(item); kept != keptItems_.end()) {
        record = kept->second;
    }
    archive.put<std::uint32_t>(static_cast<std::uint32_t>(record.size()));
    archive.putBytes(record);
}

void ReportParts::read(support::ArchiveReader& archive, ReportPart::Item item) {
    const auto record = archive.getBytes(archive.get<std::uint32_t>());
    // What an earlier reading kept for this item goes even if the new record is empty.
    keptItems_.erase(item);
    if (record.empty()) return;
    const auto part = std::ranges::find(parts_, item, &ReportPart::item);
    if (part == parts_.end()) {
        keptItems_[item].assign(record.begin(), record.end());
        return;
    }
    // The part reads from the record alone. The outer archive already stands behind it, so a part
    // that reads too little doesn't shift the items that follow.
    support::ArchiveReader own(record);
    (*part)->readItem(own);
}

bool ReportParts::isClaimed(const std::string& path) const {
    return std::ranges::any_of(parts_, [&](const ReportPart* part) {
        const std::vector<std::string> elements = part->elements();
        return std::ranges::find(elements, path) != elements.end();
    });
}

// Looks at the direct children of one folder, and passes over comments, loose text, the report's
// own elements and those that a present part claims by their full path.
void ReportParts::keep(pugi::xml_node from, const std::string& folder) {
    for (const pugi::xml_node& element : from.children())
        if (element.type() == pugi::node_element && !isOwn(element.name()) && !isClaimed(join(folder, element.name())))
            make(kept_.first_child(), folder).append_copy(element);
}

void ReportParts::readKeptItems(pugi::xml_node report) {
    for (const pugi::xml_node& element : report.children(KeptItem))
        if (auto bytes = qmds::fromHex(element.text().get()); bytes && element.attribute("Item").as_int() > 0)
            keptItems_[static_cast<ReportPart::Item>(element.attribute("Item").as_int())] = std::move(*bytes);
}

void ReportParts::read(pugi::xml_node report) {
    readKeptItems(report);
    kept_.reset();
    kept_.append_child("QuellmarkReport");
    // ReportSpecification is one of the report's own names and isn't kept as a whole, so the
    // settings inside it need a second pass.
    keep(report, "");
    keep(at(report, Settings), Settings);
    // The paper is the report's own, even where its page isn't.
    pugi::xml_node layout = kept_.first_child().child("ChartLayout");
    layout.remove_child("PageLayout");
    // A ChartLayout that held only the page would remain as an empty shell, and fitsArchive()
    // would count it as foreign.
    if (layout && !layout.first_child() && !layout.first_attribute()) kept_.first_child().remove_child(layout);
    for (ReportPart* part : parts_)
        if (!part->elements().empty()) part->read(report);
}

void ReportParts::write(pugi::xml_node report) const {
    // Parts write first; the kept elements then join the folders that are already there.
    for (const ReportPart* part : parts_) part->write(report);
    for (const auto& [item, bytes] : keptItems_) {
        pugi::xml_node element = report.append_child(KeptItem);
        element.append_attribute("Item") = static_cast<int>(item);
        element.text() = qmds::toHex(bytes).c_str();
    }
    for (const char* folder : {"", Settings})
        for (const pugi::xml_node& element : at(kept_.first_child(), folder).children())
            if (!isOwn(element.name())) make(report, folder).append_copy(element);
}

// Only parts take part in steps. Kept elements and records are not written here, and going back
// leaves them as they are.
void ReportParts::writeStep(pugi::xml_node report, StepValues& values) const {
    for (const ReportPart* part : parts_) part->writeStep(report, values);
}

void ReportParts::readStep(pugi::xml_node report, const StepValues& values) {
    for (ReportPart* part : parts_)
        if (!part->elements().empty()) part->readStep(report, values);
}

// Walks over a copy of the list and checks each part against the real one, so a part that has left
// meanwhile isn't called. One that is added meanwhile doesn't hear this hint.
void ReportParts::hear(grid::Hint hint, const grid::HintInfo& info) const {
    // A part may leave while it hears that something happened.
    for (ReportPart* part : std::vector(parts_))
        if (std::ranges::find(parts_, part) != parts_.end()) part->hear(hint, info);
}

}  // namespace report
