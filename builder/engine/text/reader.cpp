/*
 * Turns the tokens of a text model into changes of the session's model. read() opens a
 * ChangeScope, and readStatements() finds each statement by its first word and calls that
 * statement's function, which comes back here for tokens, references and ids. A reference whose
 * object isn't there yet goes into waiting_ with the context, line and statement it came from;
 * bindWaiting() settles these before each action and at the end of the input. Errors leave as
 * EngineFailure, and read() then finishes what it can before passing them on.
 */
#include "builder/engine/text/reader.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "builder/engine/session/message.h"
#include "platform/recordstore/enginefailure.h"

namespace engine {
namespace {

// Bounds for the place where drawn ids start. read() takes a start from the file's own ids only
// when it lies strictly between them, and else uses the first.
constexpr ObjectId FirstDrawnId = 1'000'000'001, LastDrawnId = 4'000'000'001;

using StatementTable = std::array<const Statement*, static_cast<std::size_t>(Keyword::KeywordCount)>;

// Indexed by keyword, and null where a keyword begins no statement. The rows point into the lists
// themselves, so these must live as long as the program. If two statements share a meaning, the
// later list wins.
const StatementTable& statements() {
    static const StatementTable table = [] {
        StatementTable rows{};
        for (const auto& list :
             {modelStatements(), sourceStatements(), dimensionStatements(), categoryStatements(), viewStatements(),
              measureStatements(), cubeStatements(), calculationStatements(), accessStatements(), changeStatements(),
              actionStatements(), currencyStatements(), packageStatements()})
            for (const Statement& statement : list)
                rows[static_cast<std::size_t>(meaning(statement.keyword))] = &statement;
        return rows;
    }();
    return table;
}

}  // namespace

// ---- Tokens

const TextToken& Reader::peek() {
    // take() only clears ahead_, so token_ keeps the token just taken until the next peek() reads
    // over it. The methods below rely on this when they take first and then return a part of
    // token_.
    if (!ahead_) scanner_.read(token_);
    ahead_ = true;
    return token_;
}

bool Reader::take(Keyword keyword) {
    if (peekKeyword() != meaning(keyword)) return false;
    take();
    return true;
}
void Reader::expect(Keyword keyword) {
    if (!take(keyword)) syntaxError();
}
// Blames the statement when it ended too early, and else the token that doesn't fit. Before the
// first statement there is none to blame, so it is always the token.
void Reader::syntaxError() {
    // Where the next statement begins already, the one before it lacks something.
    const bool ended = begun_ && (peek().kind == TokenKind::End || nextStatement());
    if (ended)
        scanner_.stop(MessageId::ImportSyntaxError, statementLine_,
                      Message(MessageId::ImportIncomplete, statement_).text);
    const std::string word = peek().kind == TokenKind::Word ? std::string(spelling(token_.keyword)) : token_.text;
    scanner_.stop(MessageId::ImportSyntaxError, token_.line, Message(MessageId::ImportUnexpected, word).text);
}

std::string Reader::text() {
    if (!atText()) syntaxError();
    // A text such as "ab", line end, "cd" is refused here, and the message shows only "ab".
    // longText() has no such check and takes texts of several lines.
    if (token_.hasLineEnd)
        scanner_.stop(MessageId::ImportStringHasLineEnd, token_.line, token_.text.substr(0, token_.text.find('\n')));
    take();
    return std::move(token_.text);
}
std::string Reader::exactText() {
    std::string all = text();
    while (atText()) all += text();
    return all;
}
// Needs no text at all: with none ahead the result is empty, where exactText() stops with a syntax
// error.
std::string Reader::longText() {
    std::string all;
    while (atText()) {
        all += token_.text;
        take();
    }
    return all;
}
std::string Reader::verbatim() {
    if (peek().kind != TokenKind::Verbatim) syntaxError();
    take();
    return std::move(token_.text);
}

std::uint64_t Reader::number() {
    if (!atNumber()) syntaxError();
    take();
    return token_.integer;
}
std::int64_t Reader::signedNumber() {
    // The limits lie just inside the range of 64 bits, since llround has no defined result beyond
    // it. Halves round away from zero: 2.5 gives 3 and -2.5 gives -3.
    return std::llround(std::clamp(real(), -9e18, 9e18));
}
double Reader::real() {
    // A sign is a token of its own. One at most is taken, so a second one is a syntax error.
    const bool negative = peek().function == calc::TokenCode::Minus;
    if (negative || peek().function == calc::TokenCode::Plus) take();
    if (!atNumber()) syntaxError();
    take();
    return negative ? -token_.number : token_.number;
}
bool Reader::flag(bool otherwise) {
    if (!atTruth()) return otherwise;
    take();
    return token_.integer != 0;
}

// An id, a name, or an id followed by its name: 7 "Sales" fills both. In the other order only the
// name is taken and the 7 stays for the caller. An id too large for ObjectId is refused rather
// than cut off.
Reference Reader::reference() {
    Reference reference;
    if (!atText() && !atNumber()) syntaxError();
    if (atNumber()) {
        if (token_.integer > ~ObjectId{0}) refuse();
        reference.id = static_cast<ObjectId>(number());
    }
    if (atText()) reference.name = text();
    return reference;
}

// Takes exactly one token, so that in a list 7 "Sales" means two objects, which reference() would
// join into one.
Reference Reader::singleReference() {
    Reference reference;
    if (atText())
        reference.name = text();
    else
        reference.id = static_cast<ObjectId>(number());
    return reference;
}

std::vector<Reference> Reader::references() {
    std::vector<Reference> all;
    // The opening keyword may be missing, the closing one may not: at the end of the input
    // singleReference() finds neither text nor number and stops the import.
    take(Keyword::StartList);
    while (!take(Keyword::EndList)) all.push_back(singleReference());
    return all;
}

// ---- Objects

void Reader::refuse(Outcome error) {
    session().lineNumber = statementLine_;
    // An error without words of its own would tell the user nothing, so the message names the
    // statement instead.
    const bool silent = error == MessageId::None || error == MessageId::SilentCancel;
    const std::string reason = silent ? Message(MessageId::ImportUnfitStatement, statement_).text : error.text();
    stopImport({MessageId::ImportModelError, scanner_.name(), statementLine_, reason});
}
void Reader::refuseMissing(const Reference& reference) {
    refuse({MessageId::ImportNotInModel, reference.name.empty() ? std::to_string(reference.id) : reference.name});
}

Ref<Object> Reader::find(const Reference& reference, Target target) {
    bool wrongType = false;
    const Ref<Object> found = findReference(reference, target, context, wrongType);
    if (wrongType) scanner_.stop(MessageId::ImportWrongObjectType, statementLine_, std::to_string(reference.id));
    return found;
}

// By the time a waiting reference is bound, the reader has moved on. It therefore keeps copies of
// the context for the search, and of line and statement for the message.
void Reader::bind(const Reference& reference, Target target, std::function<Outcome(Ref<Object>)> use) {
    const Ref<Object> found = find(reference, target);
    if (found || !reference)
        check(use(found));
    else
        waiting_.push_back({reference, target, context, statementLine_, statement_, std::move(use)});
}

// One missing object makes the whole list wait. With A, B, C and no B yet, the A already found is
// dropped and all three are looked up again later, so that `use` gets them in order. References to
// nothing keep their places as null.
void Reader::bindAll(const std::vector<Reference>& references, Target target,
                     std::function<Outcome(const std::vector<Ref<Object>>&)> use) {
    std::vector<Ref<Object>> found;
    for (const Reference& reference : references) {
        found.push_back(find(reference, target));
        if (found.back() || !reference) continue;
        return later([this, references, target, use = std::move(use)] {
            std::vector<Ref<Object>> all;
            for (const Reference& one : references) all.push_back(one ? need<Object>(one, target) : Ref<Object>());
            return use(all);
        });
    }
    check(use(found));
}

ObjectId Reader::newId(const Reference& head) {
    if (head.id == 0) return 0;
    reserveIds();
    // Only odd ids count towards the highest one told; even ones are returned just the same.
    if (head.id % 2 == 1) highestTold_ = std::max(highestTold_, head.id);
    return head.id;
}
// Ids that are drawn meanwhile must not be those of objects that come later.
void Reader::reserveIds() {
    const Ref<Application> model = session().application;
    // A highestBefore_ other than 0 means that ids are reserved already, so further calls change
    // nothing until releaseIds().
    if (highestBefore_ != 0 || !model) return;
    highestBefore_ = model->highestId;
    if (model->highestId < firstDrawn_) edit(model).highestId = firstDrawn_;
}
void Reader::releaseIds() {
    const Ref<Application> model = session().application;
    // If highestId still stands at firstDrawn_, no id was drawn and the jump can be undone: with
    // 57 before and 91 as the highest told, it becomes 91. Once ids have been drawn it must stay,
    // or they could be given out again.
    if (highestBefore_ != 0 && model->highestId == firstDrawn_)
        edit(model).highestId = std::max(highestBefore_, highestTold_);
    highestBefore_ = 0;
}

void Reader::later(std::function<Outcome()> use) {
    waiting_.push_back(
        {{}, Target::Dimension, context, statementLine_, statement_, [use = std::move(use)](Ref<Object>) {
             return use();
         }});
}

void Reader::bindWaiting() {
    const TextContext before = context;
    const std::uint32_t line = statementLine_;
    const std::string statement = statement_;
    // What is bound can have more to do once all the others are.
    while (!waiting_.empty()) {
        // Works on a list of its own, because the callbacks may add to waiting_ while it is
        // walked. What they add gets its turn in the next round.
        const std::vector<Waiting> now = std::exchange(waiting_, {});
        for (std::size_t i = 0; i < now.size(); ++i) {
            const Waiting& one = now[i];
            try {
                context = one.context;
                statementLine_ = one.line;
                statement_ = one.statement;
                const Ref<Object> found = find(one.reference, one.target);
                if (!found && one.reference) refuseMissing(one.reference);
                check(one.use(found));
            } catch (const recordstore::EngineFailure&) {
                // The others don't suffer from it.
                waiting_.insert(waiting_.begin(), now.begin() + static_cast<std::ptrdiff_t>(i) + 1, now.end());
                throw;
            }
        }
    }
    context = before;
    statementLine_ = line;
    statement_ = statement;
}

void Reader::readDimension() {
    if (!take(Keyword::Dimension)) return;
    // A place of 0 or "" leaves the context as it was; it doesn't clear it.
    if (const Ref<Dimension> given = place<Dimension>(Target::Dimension)) context.dimension = given;
}
void Reader::readDrillPath() {
    if (!take(Keyword::Drill)) return;
    if (const Ref<Category> given = place<Category>(Target::DrillPath)) context.drillPath = given;
}

// ---- Statements

const Statement* Reader::nextStatement() {
    const Statement* statement = statements()[static_cast<std::size_t>(peekKeyword())];
    if (!statement) return nullptr;
    // Sections may be skipped but not gone back to: after Dimensions, a statement of Measures fits
    // and one of Queries doesn't. A model statement can only be the first. A keyword that doesn't
    // fit here counts as no statement, so complete() reports it as a syntax error.
    const bool fits = begun_ ? statement->section >= section && statement->section != Section::Model
                             : statement->section == Section::Model || statement->section == Section::Statements;
    return fits ? statement : nullptr;
}

void Reader::complete() {
    if (peek().kind != TokenKind::End && !nextStatement()) syntaxError();
}

void Reader::readStatement(const Statement& statement) {
    statementLine_ = peek().line;
    statement_ = spelling(statement.keyword);
    take();
    // References that a failed statement left waiting must go with it, or their callbacks would
    // later work on changes that were taken back. Those of earlier statements stay.
    const std::size_t waiting = waiting_.size();
    const Outcome error = allOrNothing([&] {
        statement.read(*this);
        // Inside the lambda, so that stray tokens behind the statement undo it as well.
        complete();
        return MessageId::None;
    });
    if (error == MessageId::None) return;
    waiting_.resize(waiting);
    stopImport(error);
}

void Reader::runAction(const Statement& statement) {
    statementLine_ = peek().line;
    statement_ = spelling(statement.keyword);
    take();
    const Switched dates(session().datesFollow, true);
    const Outcome error = guarded([&] {
        statement.read(*this);
        return MessageId::None;
    });
    if (error != MessageId::None) stopImport(error);
}

void Reader::readStatements(std::optional<ChangeScope>& scope) {
    while (peek().kind != TokenKind::End) {
        const Statement* const statement = nextStatement();
        if (!statement) syntaxError();
        section = statement->section;
        begun_ = true;
        if (!statement->isAction) {
            readStatement(*statement);
            continue;
        }
        // The order matters. The action must see a model with its links bound and its id counter
        // set back, and the import's own operation must be closed before the action runs. While it
        // runs, scope is empty, which is why the handler in read() tests it.
        bindWaiting();
        releaseIds();
        check(scope->finish());
        scope.reset();
        runAction(*statement);
        scope.emplace();
        if (idsGiven_) reserveIds();
    }
    bindWaiting();
}

void Reader::read() {
    // Models that were read before have ids that were drawn then.
    const GivenIds given = scanner_.givenIds();
    // Makes the start odd: 1'500'000'000 becomes 1'500'000'001, which lies within the bounds and
    // is used. A highest id of 4200 gives 4201, which is too low, so FirstDrawnId is taken.
    const ObjectId highest = given.highest | 1;
    firstDrawn_ = highest > FirstDrawnId && highest < LastDrawnId ? highest : FirstDrawnId;
    std::optional<ChangeScope> scope(std::in_place);
    try {
        idsGiven_ = given.any;
        if (idsGiven_) reserveIds();
        readStatements(scope);
    } catch (const recordstore::EngineFailure&) {
        // What came before the error stays, and is finished as far as it can be.
        const Outcome error = session().importError;
        for (const Waiting& one : std::exchange(waiting_, {})) {
            bool wrongType = false;
            // Not through find(), which would throw for a wrong type. Here a reference that can't
            // be bound is passed over.
            const Ref<Object> found = findReference(one.reference, one.target, one.context, wrongType);
            if (found || !one.reference) allOrNothing([&] { return one.use(found); });
        }
        if (session().application) releaseIds();
        if (scope) scope->finish();
        session().importError = error;
        throw;
    }
    // Before the scope is finished, since setting the counter back edits the model too.
    releaseIds();
    check(scope->finish());
    showWarnings();
}

void Reader::showWarnings() {
    // unique() removes only neighbours that are equal, so the list is sorted first. Warnings
    // therefore appear in the order of their ids, not of the statements.
    std::ranges::sort(warnings_);
    const auto repeated = std::ranges::unique(warnings_);
    warnings_.erase(repeated.begin(), repeated.end());
    for (const MessageId warning : warnings_) Message_PutMessage(warning);
    warnings_.clear();
}

}  // namespace engine
