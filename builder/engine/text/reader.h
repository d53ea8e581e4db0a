// Reads text models: whole ones, lists of changes, and single expressions.
//
// One pass, one token ahead. Each statement is done whole or not at all. What it names may come later in the file: such
// references wait, and are bound when the input ends or a statement asks for it. What stops the import is thrown as
// EngineFailure with its message in the session; the statements before it stay.
#pragma once

#include <functional>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "builder/engine/session/changescope.h"
#include "builder/engine/text/context.h"
#include "builder/engine/text/scanner.h"

namespace engine {

// Which of its keywords an object's statement has.
enum class StatementForm : std::uint8_t { Plain, Make, Update, Add };

class Reader;

// The parts of a whole model, in their order. Statements that change a model come behind them, or alone.
enum class Section : std::uint8_t {
    Model,
    Package,
    Queries,  // with columns, filters and package managers
    Dimensions,
    Measures,
    Currencies,
    UserClasses,
    SignOns,
    Cubes,
    Deletions,
    Statements,
};
struct Statement {
    Keyword keyword;
    void (*read)(Reader& reader);
    Section section = Section::Statements;
    // It works on the model as a whole: what waits is bound before it, and it is no part of the import's own operation.
    bool isAction = false;
};

class Reader {
  public:
    explicit Reader(Scanner& scanner) : scanner_(scanner) {}

    // To the end of the input. Throws what stops it.
    void read();

    // ---- Tokens

    const TextToken& peek();
    Keyword peekKeyword() { return peek().kind == TokenKind::Word ? peek().keyword : Keyword::Unknown; }
    void take() {
        ahead_ = false;
        lastEnd_ = token_.end;
    }
    std::uint64_t lastEnd() const { return lastEnd_; }  // of the token taken last
    bool take(Keyword keyword);                         // only when it comes next
    void expect(Keyword keyword);
    bool atText() { return peek().kind == TokenKind::Text; }
    bool atNumber() { return peek().kind == TokenKind::Integer || peek().kind == TokenKind::Real; }
    bool atTruth() { return peek().kind == TokenKind::Boolean; }
    [[noreturn]] void syntaxError();

    std::string text();       // of one line
    std::string exactText();  // the same in one or more pieces
    std::string longText();   // all that follow, joined
    std::string verbatim();
    std::uint64_t number();
    std::int64_t signedNumber();
    double real();
    bool flag(bool otherwise = true);  // `otherwise`: when no truth value follows
    Reference reference();
    Reference singleReference();          // an id or a name, never both
    std::vector<Reference> references();  // up to EndList

    // ---- Objects

    // Stops the import with a message of the engine, for the present statement.
    [[noreturn]] void refuse(Outcome error = MessageId::None);
    // Because there is no such object.
    [[noreturn]] void refuseMissing(const Reference& reference);
    void check(Outcome error) {
        if (error != MessageId::None) refuse(error);
    }
    template <class T>
    Ref<T> made(Ref<T> object) {
        if (!object) refuse(session().error);
        return object;
    }

    // Null when there is none. An id of another kind of object stops the import.
    Ref<Object> find(const Reference& reference, Target target);
    template <class T>
    Ref<T> find(const Reference& reference, Target target) {
        return as<T>(find(reference, target));
    }
    // One that has to be there.
    template <class T>
    Ref<T> need(const Reference& reference, Target target) {
        const Ref<T> found = find<T>(reference, target);
        if (!found) refuseMissing(reference);
        return found;
    }
    // Reads a place: null where 0 or "" names nothing, else an object that has to be there.
    template <class T>
    Ref<T> place(Target target) {
        const Reference given = reference();
        return given ? need<T>(given, target) : Ref<T>();
    }
    // The id for a new object: as given, or 0 to draw one.
    ObjectId newId(const Reference& head);
    // Before a statement is applied: nothing may follow that belongs to no other one.
    void complete();
    // Calls `use` with the object as soon as it is there. A reference to nothing gives null at once.
    void bind(const Reference& reference, Target target, std::function<Outcome(Ref<Object>)> use);
    // The same for objects that have an order: `use` gets all of them together.
    void bindAll(const std::vector<Reference>& references, Target target,
                 std::function<Outcome(const std::vector<Ref<Object>>&)> use);
    // Calls `use` together with the references that wait.
    void later(std::function<Outcome()> use);
    void bindWaiting();
    // For a step that needs the links of the statements before it: calls `use` at once, or behind what still waits.
    void inTurn(std::function<Outcome()> use) { waiting_.empty() ? check(use()) : later(std::move(use)); }

    // Reads an object's place, when it is given, into the context.
    void readDimension();
    void readDrillPath();

    TextContext context;
    Scanner& scanner() { return scanner_; }
    Section section = Section::Statements;
    // What this import has made in the model, by the message that stands for its kind.
    std::set<std::pair<MessageId, std::string>> madeNames;

    // What the user hears once, at the end.
    void warnLater(MessageId message) { warnings_.push_back(message); }

  private:
    struct Waiting {
        Reference reference;
        Target target;
        TextContext context;
        std::uint32_t line;
        std::string statement;
        std::function<Outcome(Ref<Object>)> use;
    };

    const Statement* nextStatement();
    void readStatement(const Statement& statement);
    void runAction(const Statement& statement);
    void readStatements(std::optional<ChangeScope>& scope);
    void showWarnings();
    void reserveIds();
    void releaseIds();

    Scanner& scanner_;
    TextToken token_;
    bool ahead_ = false;
    std::uint64_t lastEnd_ = 0;
    std::uint32_t statementLine_ = 1;
    std::string statement_;  // its first word
    std::vector<Waiting> waiting_;
    std::vector<MessageId> warnings_;
    bool begun_ = false, idsGiven_ = false;
    ObjectId firstDrawn_ = 0, highestBefore_ = 0, highestTold_ = 0;
};

// The statements of each kind of object.
std::span<const Statement> modelStatements();
std::span<const Statement> sourceStatements();
std::span<const Statement> dimensionStatements();
std::span<const Statement> categoryStatements();
std::span<const Statement> viewStatements();
std::span<const Statement> measureStatements();
std::span<const Statement> cubeStatements();
std::span<const Statement> calculationStatements();
std::span<const Statement> accessStatements();
std::span<const Statement> changeStatements();
std::span<const Statement> actionStatements();
std::span<const Statement> currencyStatements();
std::span<const Statement> packageStatements();

}  // namespace engine
