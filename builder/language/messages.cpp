/*
 * Turns message ids into finished texts. Every lookup is a binary search in one table that is
 * compiled in and sorted by id. Building a Message takes fixed steps: the product names go in, the
 * leading digits are cut off into level and style, and the parameters come last. The scans for
 * markers pass over a "^" after a backslash and don't look again at what they have just put in.
 * Texts from elsewhere can use the same parameter step or have one marker filled per call.
 */
#include "builder/language/messages.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <iterator>

#include "builder/language/outcome.h"

namespace language {
namespace {

struct Row {
    std::uint16_t id;
    std::string_view text;
};
constexpr Row Texts[] = {
#include "builder/language/texttable.inc"
};

// The search needs ascending ids, which maketexts enforces by refusing a line whose id isn't above
// the one before. An id between two rows lands on the next higher row, so it is compared once
// more; nullptr means there is no text.
const Row* find(MessageId id) {
    const auto number = static_cast<std::uint16_t>(id);
    const Row* row = std::lower_bound(std::begin(Texts), std::end(Texts), number,
                                      [](const Row& row, std::uint16_t number) { return row.id < number; });
    return row != std::end(Texts) && row->id == number ? row : nullptr;
}

bool isMarker(std::string_view text, std::size_t place) {
    return text[place] == '^' && (place == 0 || text[place - 1] != '\\');
}

std::string_view withoutTrailingBlanks(std::string_view text) {
    while (!text.empty() && std::isspace(static_cast<unsigned char>(text.back()))) text.remove_suffix(1);
    return text;
}

void replaceAll(std::string& text, std::string_view marker, std::string_view by) {
    // The search goes on behind what was put in, so a replacement that contains the marker itself
    // can't loop. The marker must begin with "^", or isMarker turns down each place.
    for (auto at = text.find(marker); at != std::string::npos; at = text.find(marker, at)) {
        if (!isMarker(text, at)) {
            ++at;
            continue;
        }
        text.replace(at, marker.size(), by);
        at += by.size();
    }
}

// Reads the digits at the start and cuts them off.
void readFlags(Message& message) {
    constexpr std::uint32_t Icons[] = {0, IconQuestion, IconStop, IconExclamation, IconInformation};
    constexpr std::uint32_t Defaults[] = {0, 0, DefaultSecondButton, DefaultThirdButton};
    std::size_t place = 0;
    // Takes one digit if it lies in the range, else returns 0 and stays put, so the same character
    // is offered to the next field. "2251Save?" gives level 2, icon 2 (0x10), buttons 5 (less 1 is
    // 4, yes and no) and default button 1 (0): style 0x14 and the text "Save?".
    const auto next = [&](char first, char last) {
        const char c = place < message.text.size() ? message.text[place] : '\0';
        if (c < first || c > last) return 0;
        ++place;
        return c - '0';
    };
    const bool hasLevel = !message.text.empty() && message.text[0] >= '0' && message.text[0] <= '6';
    message.level = hasLevel ? next('0', '6') : 2;
    message.style = 0;
    const bool skipsButtons = place < message.text.size() && message.text[place] < '1';
    const std::uint32_t icon = Icons[next('1', '4')];
    const int buttons = skipsButtons ? 0 : next('1', '6');
    const int defaultButton = next('1', '3');
    const bool help = next('1', '1') != 0;
    // Without buttons or a default button the icon doesn't count either.
    if (buttons != 0 && defaultButton != 0)
        message.style = icon | static_cast<std::uint32_t>(buttons - 1) | Defaults[defaultButton];
    if (help) message.style |= ButtonHelp;
    message.text.erase(0, place);
}

}  // namespace

std::string LoadStringT(MessageId id) {
    const Row* row = find(id);
    return row ? std::string(row->text) : std::string();
}

std::string LoadResourceString(MessageId id) {
    if (const Row* row = find(id); row && !row->text.empty()) return std::string(row->text);
    char text[48];
    std::snprintf(text, sizeof text, "Failed to load string (ID = %X)", static_cast<unsigned>(id));
    return text;
}

std::string listEntry(MessageId list, std::size_t index) {
    const Row* row = find(list);
    std::string_view rest = row ? row->text : std::string_view();
    // Each step cuts off one entry. An index past the last gives an empty text, just as an empty
    // entry does.
    for (; index > 0; --index) {
        const auto tab = rest.find('\t');
        if (tab == std::string_view::npos) return {};
        rest.remove_prefix(tab + 1);
    }
    return std::string(rest.substr(0, rest.find('\t')));
}

std::string withParameters(std::string text, std::span<const MessageParameter> parameters) {
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (!isMarker(text, at)) continue;
        // A character below '0' turns into a huge slot in the unsigned cast, and a "^" at the end
        // gets the slot behind the last parameter, so both end the loop below.
        const std::size_t slot =
            at + 1 < text.size() ? static_cast<std::size_t>(text[at + 1] - '0') : parameters.size();
        if (slot >= parameters.size()) break;
        const std::string_view insert = withoutTrailingBlanks(parameters[slot].text());
        text.replace(at, 2, insert);
        // Together with ++at this lands just behind the insert, so a "^" inside a parameter stays.
        // "^1 of ^0" with "5" and "9" becomes "9 of 5".
        at += insert.size() - 1;
    }
    return text;
}

MessageParameter::MessageParameter(MessageId message) : text_(Message(message).text) {}
MessageParameter::MessageParameter(const Outcome& outcome) : text_(outcome.text()) {}

Message::Message(MessageId id, std::span<const MessageParameter> parameters) : id(id) {
    const Row* row = find(id);
    if (!row) return;
    text = row->text;
    // Must come before withParameters, which would read "^F" as slot 22 and stop there.
    replaceAll(text, "^F", LoadStringT(MessageId::ClientProduct));
    replaceAll(text, "^P", LoadStringT(MessageId::BuilderProduct));
    readFlags(*this);
    // Only now that the digits are off, or a parameter at the start, such as "3", could be read as
    // the level.
    text = withParameters(std::move(text), parameters);
}

Message Outcome::message() const {
    Message message(id_);
    // The stored text already holds its parameters; the row in the table still supplies level and
    // style.
    if (text_) message.text = *text_;
    return message;
}

std::string Message_InsertTextParm(std::string text, std::string_view insert, char letter) {
    constexpr auto None = std::string::npos;
    insert = withoutTrailingBlanks(insert);
    std::size_t numbered = None, bare = None;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (!isMarker(text, at)) continue;
        const char next = at + 1 < text.size() ? text[at + 1] : '\0';
        if (letter != 0) {
            if (next == letter) return text.replace(at, 2, insert);
        } else if (next >= '0' && next <= '9') {
            // With <= the later of two equal digits wins: in "^1 ^0 ^0" the last marker is filled.
            if (numbered == None || next <= text[numbered + 1]) numbered = at;
        } else if (bare == None && (next == '\0' || next == '\\' || next == ' ' || next == '\t' || next == '\n')) {
            bare = at;
        }
    }
    if (letter != 0) return text;
    if (numbered != None) return text.replace(numbered, 2, insert);
    if (bare != None) return text.replace(bare, 1, insert);
    return text.append(" ").append(insert);
}

}  // namespace language
