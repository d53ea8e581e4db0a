#include "builder/modelaccess/search.h"

#include "builder/engine/dimension/categorysearch.h"
#include "builder/engine/session/host.h"
#include "builder/modelaccess/operation.h"
#include "platform/pattern/pattern.h"

namespace modelaccess {
namespace {

std::uint32_t optionsOf(CategorySearch::Match match) {
    using Match = CategorySearch::Match;
    using namespace platform;
    switch (match) {
        case Match::AtStart:
            return PatternPlainText | PatternAtStart;
        case Match::AtEnd:
            return PatternPlainText | PatternAtEnd;
        case Match::Whole:
            return PatternPlainText | PatternAtStart | PatternAtEnd;
        case Match::Wildcards:
            return PatternWildcards;
        default:
            return PatternPlainText;
    }
}

}  // namespace

LwCategory CategorySearch::next() {
    engine::Ref<engine::Category> found;
    Outcome error{};
    access().proceed = Proceed::GoOn;
    *searched_ = 0;
    if (begun_) {
        error = engine::LoomCatGenericFind(found, settings_.text, settings_.matchCase);
    } else {
        const LwDimension& dimension = settings_.dimension;
        const LwLevel& level = settings_.level;
        error = engine::LoomCatFindFirst(
            {.pattern = settings_.text,
             .matchCase = settings_.matchCase,
             .options = optionsOf(settings_.match),
             .field = settings_.field,
             .dimension = dimension ? dimension.name() : language::LoadStringT(MessageId::SearchAllDimensions),
             .level = level ? level.qualifiedName() : language::LoadStringT(MessageId::SearchAllLevels),
             .abort =
                 [count = searched_] {
                     ++*count;
                     return engine::host().animation(engine::AnimationEvent::AbortQuery);
                 }},
            found);
        begun_ = error == MessageId::None;
    }
    check(error);
    return handleOf<LwCategory>(found);
}

LwCategory CategorySearch::previous() {
    if (!begun_) raise(MessageId::NoPreviousMatch);
    engine::Ref<engine::Category> found;
    check(engine::LoomCatGenericFindPrev(found, settings_.text, settings_.matchCase));
    return handleOf<LwCategory>(found);
}

void CategorySearch::look(std::string_view text, bool matchCase) {
    settings_.text = text;
    settings_.matchCase = matchCase;
}

}  // namespace modelaccess
