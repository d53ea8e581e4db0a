#include "builder/language/messages.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <iterator>
#include <vector>

#include "platform/recordstore/enginefailure.h"

namespace language {
namespace {

struct Row {
    std::uint16_t id;
    std::string_view text;
};
constexpr Row Texts[] = {
#include "builder/language/texttable.inc"
};

MessageParameterSet current;
std::vector<MessageParameterSet> saved;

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

std::string textOf(const MessageParameter& parameter) {
    if (const auto* id = std::get_if<MessageId>(&parameter))
        return *id == MessageId::None ? std::string() : Message_GetMessage(*id).text;
    if (const auto* text = std::get_if<std::string>(&parameter)) return *text;
    if (const auto* number = std::get_if<std::int64_t>(&parameter)) return std::to_string(*number);
    return {};
}

// Stops at the first marker that has no parameter: the rest stays as it is.
std::string substitute(std::string text, MessageParameterSet& set) {
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (!isMarker(text, at)) continue;
        const std::size_t slot = at + 1 < text.size() ? static_cast<std::size_t>(text[at + 1] - '0') : set.size();
        if (slot >= set.size() || set[slot].empty()) break;
        const std::string_view insert = withoutTrailingBlanks(set[slot]);
        text.replace(at, 2, insert);
        at += insert.size() - 1;
    }
    set = {};
    return text;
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
    for (; index > 0; --index) {
        const auto tab = rest.find('\t');
        if (tab == std::string_view::npos) return {};
        rest.remove_prefix(tab + 1);
    }
    return std::string(rest.substr(0, rest.find('\t')));
}

Message Message_GetMessage(MessageId id) {
    const Row* row = find(id);
    if (!row) return {};
    Message message{std::string(row->text)};
    replaceAll(message.text, "^F", LoadStringT(MessageId::ClientProduct));
    replaceAll(message.text, "^P", LoadStringT(MessageId::BuilderProduct));
    readFlags(message);
    return message;
}

void Message_SetSubParms(MessageParameterSet& set, const std::array<MessageParameter, 5>& parameters) {
    std::transform(parameters.begin(), parameters.end(), set.begin(), textOf);
}

void Message_SetSubstitutionParameters(MessageParameter p0, MessageParameter p1, MessageParameter p2,
                                       MessageParameter p3) {
    Message_SetSubParms(current, {std::move(p0), std::move(p1), std::move(p2), std::move(p3), {}});
}

void Message_ClearSubParms() {
    current = {};
}

void Message_PushSubstitutionParameters() {
    saved.push_back(std::exchange(current, {}));
}

void Message_PopSubstitutionParameters() {
    current = {};
    if (saved.empty()) return;
    current = std::move(saved.back());
    saved.pop_back();
}

Message Message_DoSubParms(MessageId id, MessageParameterSet& set) {
    Message message = Message_GetMessage(id);
    message.text = substitute(std::move(message.text), set);
    return message;
}

Message Message_SubstituteParameters(MessageId id) {
    return Message_DoSubParms(id, current);
}

std::string MessageText_SubstituteParameters(std::string text) {
    return substitute(std::move(text), current);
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

void raiseLibSysAllocError() {
    throw recordstore::EngineFailure{recordstore::FailureKind::OutOfMemory, 0, {}};
}

void LwMessage::setParm(std::size_t index, MessageParameter parameter) {
    if (index < parameters_.size()) parameters_[index] = std::move(parameter);
}

Message LwMessage::getMessage() {
    MessageParameterSet set;
    Message_SetSubParms(set, parameters_);
    Message message = Message_DoSubParms(id_, set);
    if (!appended_.empty()) message.text += " " + appended_;
    return message;
}

}  // namespace language
