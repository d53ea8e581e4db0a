/*
 * Fills the engine's host with functions that lead to the program's host for as long as a
 * Callbacks object lives. Questions go out one by one, and their answers may be remembered by
 * message number. Progress reports and counters arrive in pieces and are gathered in one record,
 * which is sent whole, at once for a beginning or an end and otherwise at intervals. What the host
 * answers to progress is kept in access().proceed until the engine asks whether to stop. Each call
 * to the host is made under a HostCall.
 */
#include "builder/modelaccess/callbacks.h"

#include "builder/engine/session/batchlog.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/modelaccess/cube.h"
#include "builder/modelaccess/operation.h"
#include "platform/cipher/cipher.h"

namespace modelaccess {
namespace {

constexpr int Given = 0, Refused = 1;  // what the engine takes from questions for a sign-on

// A remembered answer is returned at once, with nothing shown and nothing logged. Otherwise the
// host is asked, the answer is logged, and it is remembered if answers are to be kept. Answers go
// by number, so a later message with the same number but other details gets the same one.
Answer ask(const language::Message& asked, engine::Ref<engine::Object> about, Answer standard) {
    const Message message = messageOf(asked, standard);
    Access& here = access();
    const bool question = message.buttons != Buttons::Ok;
    if (here.answers)
        if (const auto known = here.answers->given.find(message.number); known != here.answers->given.end())
            return known->second;
    Answer answer = standard;
    {
        // The inner block ends the HostCall before the log is written.
        const HostCall call;
        answer = here.host->show(message);
    }
    // A host that makes no choice gets the standard one. This comes before logging and
    // remembering, so both see the answer that really counts.
    if (answer == Answer::None) answer = standard;
    // A message with only an OK button is logged without an answer.
    engine::BatchLogFile_LogMessage(message.text, message.severity, about, question ? answer : Answer::None);
    if (here.answers && here.answers->keep) here.answers->given[message.number] = answer;
    return answer;
}

// Passwords are wiped once the engine has them.
int askSignOn(std::string_view database, std::string& user, std::string& password) {
    SignOn signOn{std::string(database), user, std::string_view(password)};
    const HostCall call;
    // On refusal user and password keep what they held, since the host worked on a copy.
    if (!access().host->askSignOn(signOn)) return Refused;
    user = signOn.user;
    password = signOn.password.view();
    return Given;
}

// The results are the reverse of those for a sign-on: 1 when the host has answered, 0 when it
// refused.
int askLogOn(std::string& login, std::string& password, std::string& userClass) {
    LogOn logOn{login, userClass, std::string_view(password)};
    const HostCall call;
    if (!access().host->askLogOn(logOn)) return 0;
    login = logOn.login;
    userClass = logOn.userClass;
    password = logOn.password.view();
    return 1;
}

// The argument types come from the member function alone; type_identity_t keeps the values out of
// the deduction, so they simply convert to what the function takes.
template <class... Arguments>
auto toHost(void (LwHost::*function)(Arguments...), std::type_identity_t<Arguments>... arguments) {
    // Accepts whatever the engine passes and ignores it. The capture is by value because the
    // engine calls this long after toHost() has returned.
    return [=](auto&&...) {
        const HostCall call;
        (access().host->*function)(arguments...);
    };
}

}  // namespace

std::string LwHost::otherCubeFile(const LwObject&) {
    return {};
}

// The engine's host is replaced by an empty one, so whatever is not set below stays unset instead
// of reaching the earlier host.
Callbacks::Callbacks() : before_(std::exchange(engine::host(), {})) {
    hearQuestions();
    hearProgress();
    hearCounters();
}
// Functions set here hold a pointer to this object, so they must be gone when it is. With several
// objects alive, the last one made has to end first for the right host to come back.
Callbacks::~Callbacks() {
    engine::host() = before_;
}

void Callbacks::hearQuestions() {
    engine::Host& host = engine::host();
    host.putMessage = ask;
    host.askSignOn = askSignOn;
    host.logOn = askLogOn;
    host.cubeAlternateName = [](engine::Ref<engine::CubeDefinition> cube) {
        const LwObject handle = Record::handle(cube);
        const HostCall call;
        return access().host->otherCubeFile(handle);
    };
    // While a list is there, lines of a model check are collected in it instead of being shown.
    // Without one they are asked like other messages, and the answer is dropped.
    host.addModelCheckLine = [](const language::Message& line, Answer standard) {
        if (access().checkLines)
            access().checkLines->push_back(messageOf(line, standard));
        else
            ask(line, {}, standard);
    };
    host.hourglassOn = toHost(&LwHost::busy, true);
    host.hourglassOff = toHost(&LwHost::busy, false);
    host.objectsChanged = [](const engine::ObjectChanges& changes) { access().noted.add(changes); };
    host.closeDialogs = [] {
        // Set before the call, so it already holds while the host closes its windows.
        access().windowsClosed = true;
        const HostCall call;
        access().host->closeWindows();
    };
}

// ---- Progress: the engine tells one thing at a time, the host always gets all that is known

void Callbacks::hearProgress() {
    engine::Host& host = engine::host();
    host.errorBar = [this](engine::ErrorBarEvent event) {
        const engine::EBarDetails& details = engine::GetEBarDetails();
        progress_.task = language::Message(details.text).text;
        progress_.position = static_cast<std::uint64_t>(details.position);
        progress_.total = static_cast<std::uint64_t>(details.range);
        // Beginning and end are told at once, as the host must not miss them; steps may be left
        // out when they follow too quickly.
        if (event == engine::ErrorBarEvent::Open) tell(Progress::Stage::Opened);
        if (event == engine::ErrorBarEvent::Step) tellSoon();
        if (event == engine::ErrorBarEvent::Close) tell(Progress::Stage::Closed);
    };
    host.progress = [this](engine::ProgressEvent event) {
        const engine::PrGrssDetails& details = engine::GetPrGrssDetails();
        const engine::Ref<engine::Cube> cube = engine::as<engine::Cube>(details.cube);
        // A total of 0 tells the host that there is no gauge to fill.
        progress_.total = details.gaugeVisible ? details.gaugeTotal : 0;
        progress_.canKeep = !details.cube;
        progress_.incrementalCube = cube && engine::CubeGetIncrUpdate(cube);
        if (event == engine::ProgressEvent::Open) {
            // A stop from an earlier run must not end this one. It is cleared before telling,
            // because the host's answer to the opening may be a stop already.
            access().proceed = Proceed::GoOn;
            tell(Progress::Stage::Opened);
        } else {
            tell(event == engine::ProgressEvent::Close ? Progress::Stage::Closed : Progress::Stage::Goes);
        }
        return true;
    };
    host.animation = [this](engine::AnimationEvent event) {
        // The only animation event whose result can ask for a stop; the others just update the
        // record.
        if (event == engine::AnimationEvent::AbortQuery) return stopped();
        const engine::AnimationDetails& details = engine::GetAnimationDetails();
        progress_.task = details.label1;
        progress_.position = details.gaugeVisible ? details.gauge : details.counterValue;
        tellSoon();
        return false;
    };
    host.abortRequested = [this](int&, int&) { return stopped(); };
}

void Callbacks::hearCounters() {
    engine::Host& host = engine::host();
    // Makes a setter for one text field. The inner function copies the member pointer, since it
    // outlives this call.
    const auto text = [this](std::string Progress::*field) {
        return [this, field](std::string_view text) {
            progress_.*field = text;
            tellSoon();
        };
    };
    host.categoryCounter = text(&Progress::categories);
    host.recordCounter = text(&Progress::records);
    host.sourceFileCounter = text(&Progress::sourceFiles);
    host.queryCounter = text(&Progress::sources);
    host.stepCounter = text(&Progress::stepNumber);
    host.stepName = text(&Progress::step);
    host.sourceFileName = text(&Progress::sourceFile);
    host.queryName = text(&Progress::source);
    host.cubeName = text(&Progress::cube);
    host.gauge = [this](std::uint32_t position) {
        progress_.position = position;
        tellSoon();
    };
}

void Callbacks::tell(Progress::Stage stage) {
    progress_.stage = stage;
    // Taken before the host is called, so the interval runs from the start of the report.
    told_ = Clock::now();
    const HostCall call;
    const Proceed answer = access().host->progress(progress_);
    // Only a wish to stop is stored. If the host says GoOn in a later report, the earlier stop
    // still stands.
    if (answer != Proceed::GoOn) access().proceed = answer;
    // The next task starts with a blank record, cleared only after the host has seen the last one.
    if (stage == Progress::Stage::Closed) progress_ = {};
}

// Reports first, so that a host gets the chance to stop even where the engine does nothing but
// ask. On a stop the session is told whether to undo the work or keep it.
bool Callbacks::stopped() {
    tellSoon();
    if (access().proceed == Proceed::GoOn) return false;
    engine::session().backOut = access().proceed == Proceed::StopAndUndo;
    return true;
}

}  // namespace modelaccess
