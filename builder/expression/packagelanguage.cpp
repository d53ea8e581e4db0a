/*
 * Passes the text of a package expression to the service and turns its answers into words, offers
 * and tips. read() must come first: it keeps the text and the service's words, from which the
 * other methods take what stands before the caret or what is said of a word. The `words` that
 * callers pass in are therefore not used. Without a service there is only the end word, nothing is
 * offered and each text is accepted.
 */
#include "builder/expression/packagelanguage.h"

#include <algorithm>
#include <array>

#include "builder/language/messages.h"
#include "builder/modelaccess/error.h"
#include "platform/text/text.h"

namespace expressions {

using namespace modelaccess;

namespace {

constexpr char NoIcon[] = " ";

// What filters and attributes can't use, by its labels.
constexpr std::array Hidden{"Databases", "SQLQueries", "Filters", "Prompts", "Summaries", " Access Security"};
constexpr std::string_view Entities = "Entities";

// Labels in the list must match exactly, with case and leading blank. The search for parts of a
// label is for summaries only, so another component with such a word in its name stays visible.
bool isHidden(const PackageComponent& component) {
    if (component.kind == PackageComponent::Kind::DatabaseFunction) return true;
    if (std::ranges::find(Hidden, component.label) != Hidden.end()) return true;
    if (component.kind != PackageComponent::Kind::Summary) return false;
    // Those that run over rows need an order, which filters don't have.
    const std::string label = platform::toLower(component.label);
    // The label has been put in lower case, so the two loaded words only match if they are in
    // lower case too.
    return label.find(language::LoadStringT(language::MessageId::WordMoving)) != std::string::npos ||
           label.find(language::LoadStringT(language::MessageId::WordRunning)) != std::string::npos;
}

Offer attributeOffer(const PackageAttribute& attribute) {
    return {.label = attribute.name, .text = attribute.text, .icon = "source-column"};
}

std::vector<Offer> attributesOf(PackageService& service, const std::string& entity) {
    std::vector<Offer> offers;
    for (const PackageAttribute& attribute : service.attributes(entity)) offers.push_back(attributeOffer(attribute));
    return offers;
}

std::vector<Offer> entitiesOf(PackageService& service) {
    std::vector<Offer> offers;
    // Attributes are fetched when the entity opens. The entity's name is copied, but the service
    // is held by reference and must outlive the offers.
    for (const std::string& entity : service.entities())
        offers.push_back({.label = entity, .icon = "data-source", .members = [&service, entity] {
                              return attributesOf(service, entity);
                          }});
    return offers;
}

std::vector<Offer> offersOf(PackageService& service, const std::vector<PackageComponent>& components) {
    std::vector<Offer> offers;
    for (const PackageComponent& component : components) {
        // The component labelled Entities is replaced by a folder with the entities of the
        // service, each of which opens to its attributes.
        if (component.label == Entities) {
            offers.push_back(
                {.label = "Package", .icon = "cube", .members = [&service] { return entitiesOf(service); }});
        } else if (!isHidden(component)) {
            Offer offer{.label = component.label, .text = component.text, .tip = component.tip, .icon = NoIcon};
            if (component.kind != PackageComponent::Kind::Plain || component.text.empty()) offer.icon = "calculated";
            // A component without text is a folder. Its members go through this same function when
            // it opens, so hidden ones are left out at every depth.
            if (component.text.empty())
                offer.members = [&service, members = component.members] { return offersOf(service, members); };
            offers.push_back(std::move(offer));
        }
    }
    return offers;
}

}  // namespace

std::vector<ExpressionWord> PackageLanguage::read(std::string_view text) {
    // Kept as a copy, because the caller's view may be gone when the caret is asked about later.
    text_ = text;
    read_ = service_ ? service_->readText(kind_, text).value_or(PackageService::Words()) : PackageService::Words();
    std::vector<ExpressionWord> words;
    // The service alone knows what a word is, so each gets the code Constant. A faulty one becomes
    // UnknownWord, which the free wordAt() treats as unfinished: a caret right behind it still
    // belongs to it.
    for (const PackageWord& word : read_)
        words.push_back({.begin = word.begin,
                         .length = word.length,
                         .code = TokenCode::Constant,
                         .fault = word.fault.empty() ? Fault::None : Fault::UnknownWord});
    // The end word is added even to an empty text, so the result has at least one entry, as the
    // free wordAt() needs.
    words.push_back({.begin = text.size(), .code = TokenCode::End});
    return words;
}

std::vector<Offer> PackageLanguage::offers(Words, std::size_t caret) {
    if (!service_) return {};
    // The components depend on the text before the caret. The caret must not lie behind the end of
    // the text read last, or substr() throws.
    std::vector<Offer> offers = offersOf(*service_, service_->components(kind_, before(caret)));
    std::ranges::stable_sort(offers, [](const Offer& one, const Offer& other) {
        return one.isFolder() != other.isFolder() ? one.isFolder()
                                                  : platform::compareIgnoringCase(one.label, other.label) < 0;
    });
    return offers;
}

// Finds the service's word by its exact start, which it shares with the word made from it in
// read(). The end word has none, hence the null. The pointer is valid until the next read().
const PackageWord* PackageLanguage::wordAt(std::size_t begin) const {
    const auto found = std::ranges::find(read_, begin, &PackageWord::begin);
    return found == read_.end() ? nullptr : &*found;
}

std::string PackageLanguage::tip(const ExpressionWord& word) {
    const PackageWord* const found = wordAt(word.begin);
    return found ? found->tip : std::string();
}
std::string PackageLanguage::faultTip(const ExpressionWord& word) {
    const PackageWord* const found = wordAt(word.begin);
    // Gives the service's own reason instead of the general one for unknown words.
    return expressions::faultTip(found ? found->fault : std::string());
}

void PackageLanguage::verify(std::string_view text) {
    // Replaces the text and words kept so far, so tips and offers refer to this text from now on.
    // The first faulty word ends the check, and its reason becomes the message.
    read(text);
    for (const PackageWord& word : read_)
        if (!word.fault.empty()) {
            Message message;
            message.text = word.fault;
            throw LwError(message);
        }
}

std::vector<Offer> PackageLanguage::completions(Words, std::size_t caret) {
    std::vector<Offer> offers;
    if (!service_) return offers;
    // The entries stay in the order of the service, unlike those of offers().
    for (const PackageAttribute& entry : service_->completions(kind_, before(caret)))
        offers.push_back(attributeOffer(entry));
    return offers;
}

Signature PackageLanguage::signature(Words, std::size_t caret) {
    if (!service_) return {};
    PackageSignature found = service_->signature(kind_, before(caret));
    return {std::move(found.name), std::move(found.forms), found.argument};
}

}  // namespace expressions
