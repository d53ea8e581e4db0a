// The model itself: the statement with which a whole model begins.
#include "builder/engine/model/change.h"
#include "builder/engine/model/currency.h"
#include "builder/engine/session/engine.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/engine/text/objects.h"

namespace engine {
namespace {

constexpr std::string_view OwnCharacterSet = "nlsCSUnicode";

// Carries one model statement between text and engine. The defaults matter: readModel starts from
// them and not from the open model, so a property that the statement leaves out is applied with
// its default, such as an empty description or an update cycle of 1.
struct ModelText : ApplicationSettings {
    std::string characterSet, version, workPath, registerName, description;
    std::uint32_t synchronizedCycle = 0, synchroStamp = 0, updateCycle = 1;
    std::uint32_t modelStamp = 0, clientStamp = 0, serverStamp = 0;
    std::uint32_t securityGeneration = 0, rootUser = 0;
    bool useAuthenticator = false, includeUsers = false, userClassBuilder = false, defaultOrdered = false;
    OrderDefault orderDefault = OrderDefault::AsPreferred;
};

using Row = Rows<ModelText>;

// Only files tell it: a build server counts for itself.
const PropertyTable<ModelText>& fileProperties() {
    static const PropertyTable<ModelText> table{
        {Keyword::CharacterSet,
         [](Reader& reader, ModelText& model) {
             // As a source property it is a word.
             if (!reader.atText()) {
                 // This table is tried before passOverForeign, so the word has to be taken here.
                 // It leaves the character set as it was.
                 reader.take();
                 return;
             }
             model.characterSet = reader.text();
             // The scanner is told at once and not in apply, because the rest of this statement is
             // read through it.
             reader.scanner().setCharacterSet(model.characterSet);
         },
         [](Writer& writer, Keyword word, const ModelText& model) {
             writer.word(word);
             writer.text(model.characterSet);
         }},
        Row::exactText(Keyword::ServerModelPath, &ModelText::serverPath),
    };
    return table;
}
const PropertyTable<ModelText>& cycleProperties() {
    static const PropertyTable<ModelText> table{
        Row::number(Keyword::SynchroCycle, &ModelText::synchronizedCycle),
        Row::number(Keyword::SynchroStamp, &ModelText::synchroStamp),
        Row::number(Keyword::UpdateCycle, &ModelText::updateCycle),
    };
    return table;
}
const PropertyTable<ModelText>& connectionProperties() {
    static const PropertyTable<ModelText> table{
        Row::exactText(Keyword::ServerConnection, &ModelText::serverConnection),
        Row::flag(Keyword::AutoAccess, &ModelText::autoUpdate),
        Row::flag(Keyword::Synchronize, &ModelText::synchronizeOnConnect),
    };
    return table;
}
// A number whatever the form: without ids there is none to tell.
Property<ModelText> rootUser() {
    auto row = Row::number(Keyword::RootUser, &ModelText::rootUser);
    // The capture copies the row's own writer before the assignment replaces it; calling row.write
    // from inside would only lead back to this function. Reading stays as Row::number made it.
    row.write = [write = row.write](Writer& writer, Keyword word, const ModelText& model) {
        if (writer.withIds) write(writer, word, model);
    };
    return row;
}

const PropertyTable<ModelText>& properties() {
    static const PropertyTable<ModelText> table{
        Row::number(Keyword::ModelStamp, &ModelText::modelStamp),
        Row::number(Keyword::ClientStamp, &ModelText::clientStamp),
        Row::number(Keyword::ServerStamp, &ModelText::serverStamp),
        Row::number(Keyword::Generation, &ModelText::securityGeneration),
        rootUser(),
        {Keyword::Version,
         [](Reader& reader, ModelText& model) {
             // Accepts both forms and keeps a text: the number 12 becomes "12". It is written back
             // as a text whichever form was read.
             model.version = reader.atText() ? reader.text() : std::to_string(reader.number());
         },
         [](Writer& writer, Keyword word, const ModelText& model) {
             writer.word(word);
             writer.text(model.version);
         }},
        Row::flag(Keyword::Wardhold, &ModelText::useAuthenticator),
        Row::flag(Keyword::WardholdUserClasses, &ModelText::includeUsers),
        Row::text(Keyword::ExtractList, &ModelText::workPath),
        Row::text(Keyword::WardholdNameSpace, &ModelText::registerName),
        Row::flag(Keyword::UserClassBrowser, &ModelText::userClassBuilder),
        Row::longText(Keyword::AppInfo, &ModelText::description),
        Row::choice(Keyword::ModelCategoryOrderDefault, &ModelText::orderDefault, MessageId::KeywordsOrderDefaults),
        Row::flag(Keyword::ModelOrderedByDefault, &ModelText::defaultOrdered),
    };
    return table;
}

// Takes a snapshot of the open model for writeModel. The stamps, cycles and flags come from the
// model, while the character set and version are those of the running program.
ModelText load() {
    const Ref<Application> model = session().application;
    ModelText text;
    static_cast<ApplicationSettings&>(text) = applicationSettings();
    // What an earlier file named as its character set isn't kept in the model, so it has no
    // bearing on what is written.
    text.characterSet = OwnCharacterSet;
    text.version = GetServicesVersionText();
    text.workPath = ApplicationGetRegisterPath();
    text.registerName = ApplicationGetRegisterName();
    text.description = descriptionOf(model);
    text.synchronizedCycle = model->synchronizedCycle;
    text.synchroStamp = model->synchroStamp;
    text.updateCycle = model->updateCycle;
    text.modelStamp = model->modelStamp;
    text.clientStamp = model->clientStamp;
    text.serverStamp = model->serverStamp;
    text.securityGeneration = model->securityGeneration;
    // Only the id goes into the text; apply turns it back into a user class.
    text.rootUser = ObjectUniqueId(model->securityRoot);
    text.useAuthenticator = model->useAuthenticator;
    text.includeUsers = model->includeUsers;
    text.userClassBuilder = model->useUserClassBuilder;
    text.defaultOrdered = model->defaultOrdered;
    text.orderDefault = model->orderDefault;
    return text;
}

// Carries a statement that has been read in full into the open model. It overwrites with what the
// text holds, defaults included; the model stamp is the one value that falls back on the model.
void apply(Reader& reader, ModelText& text) {
    const Ref<Application> model = session().application;
    // A stamp of 0 counts as not given, so the model keeps its own. This must come before the
    // stamp is assigned below.
    if (text.modelStamp == 0) text.modelStamp = model->modelStamp;
    // With an empty name the inherited settings aren't handed over, yet everything below is still
    // applied.
    if (!text.name.empty()) reader.check(ApplicationOk(text));
    Application& fields = edit(model);
    fields.synchronizedCycle = text.synchronizedCycle;
    fields.synchroStamp = text.synchroStamp;
    // The cycle is kept at 1 or more: a given 0 becomes 1, a given 7 stays 7.
    fields.updateCycle = std::max(text.updateCycle, 1u);
    fields.modelStamp = text.modelStamp;
    fields.clientStamp = text.clientStamp;
    fields.serverStamp = text.serverStamp;
    ApplicationSetUseAuthenticator(text.useAuthenticator);
    ApplicationSetIncludeUsers(text.includeUsers);
    ApplicationSetUCB(text.userClassBuilder);
    ApplicationSetWdGeneration(text.securityGeneration);
    ApplicationSetRegisterPath(text.workPath);
    ApplicationSetRegisterName(text.registerName);
    ApplicationSetOrderDefault(text.orderDefault);
    ApplicationSetDefaultOrdered(text.defaultOrdered);
    setDescription(model, text.description);
    Reference rootUser;
    rootUser.id = text.rootUser;
    // After readNewModel has emptied the model there is no user class left to find at this point,
    // so the id goes to bind with a function that sets the root user when it is given the object.
    reader.bind(rootUser, Target::UserClass, [](Ref<Object> user) {
        ApplicationSetWDRootUser(as<UserClass>(user));
        return MessageId::None;
    });
    // Left in the context for the statements that follow. It has to be set after emptyModel, which
    // clears the whole context.
    reader.context.version = text.version;
}

void readModel(Reader& reader) {
    ModelText text;
    text.name = reader.text();
    // Properties may come in any order, so the tables are tried anew after each success until none
    // takes the next word. passOverForeign must stay last: it also knows words such as ModelStamp
    // and Version, and would throw away values that belong to the model.
    while (fileProperties().read(reader, text) || connectionProperties().read(reader, text) ||
           cycleProperties().read(reader, text) || properties().read(reader, text) || passOverForeign(reader)) {
    }
    reader.complete();
    apply(reader, text);
}

// Takes everything out of the model that is open.
void emptyModel(Reader& reader) {
    // The loops below ask for the first object again each time instead of stepping on, since a
    // delete takes away the one they stand on. They end only because each delete also takes the
    // object off its list.
    const Ref<Application> model = session().application;
    while (const Ref<CubeDefinition> cube = modelCubes.first(model)) reader.check(CubyDelete(cube));
    while (const Ref<UserClass> user = modelUserClasses.first(model)) reader.check(UserDelete(user));
    reader.check(CurrencyDeleteAll());
    while (const Ref<Dimension> dimension = modelDimensions.first(model)) reader.check(DimensionDelete(dimension));
    // Those that others are worked out from go last.
    for (bool any = true; any && !modelMeasures.empty(model);) {
        // Each pass runs from last to first and may leave some measures behind. If A is needed by
        // B and comes after it, the first pass fails on A and deletes B, and the second deletes A.
        // A pass that deletes nothing can't be bettered by another, so the error is reported.
        any = false;
        for (Ref<Measure> measure = modelMeasures.last(model); measure;) {
            // Fetched before the delete, after which the measure can't be asked for its neighbour.
            const Ref<Measure> before = modelMeasures.previous(model, measure);
            // MeasureDelete stands left of the "or" so that it is called for each measure; the
            // other way round, the first success would skip the rest of the pass.
            any = MeasureDelete(measure, false) == MessageId::None || any;
            measure = before;
        }
        if (!any) reader.refuse(session().error);
    }
    while (const Ref<Source> source = modelSources.first(model)) {
        if (const Ref<Query> query = as<Query>(source)) {
            reader.check(QueryDelete(query));
            continue;
        }
        // A package's queries go before the package itself, while it can still be asked for them.
        while (const Ref<Query> query = as<Query>(packageQueries.first(as<PackageSource>(source))))
            reader.check(QueryDelete(query));
        modelSources.remove(model, source);
        deleteObject(source);
    }
    // Aliases are cleared in a round of their own, so that no sign-on still has one when the first
    // is deleted.
    for (Ref<SignOn> signOn : modelSignOns.of(model)) reader.check(DatabaseSetAliasId(signOn, {}));
    while (const Ref<SignOn> signOn = modelSignOns.first(model)) reader.check(DatabaseDelete(signOn));
    while (const Ref<Update> update = modelUpdates.first(model)) {
        modelUpdates.remove(model, update);
        drop(update);
    }
    // The context may still refer to a dimension, query or package that has just been deleted.
    reader.context = {};
}

void readNewModel(Reader& reader) {
    // The old model goes first, since readModel applies its settings to the model that is open.
    // Forgetting the made names lets the new model use names that statements before it have made;
    // readSubject would otherwise refuse them.
    emptyModel(reader);
    reader.madeNames.clear();
    readModel(reader);
}

}  // namespace

std::span<const Statement> modelStatements() {
    static constexpr Statement Statements[] = {
        {Keyword::Name, readModel, Section::Model},
        {Keyword::NewModel, readNewModel},
    };
    return Statements;
}

void writeModel(Writer& writer, StatementForm form) {
    // These are the same defaults that readModel starts from, so a property left out for being
    // equal to them reads back the same, a model stamp of 0 aside.
    static const ModelText Fresh;
    const ModelText text = load();
    // Any form but the plain one writes NewModel, which empties the open model when it is read.
    writer.word(form == StatementForm::Plain ? Keyword::Name : Keyword::NewModel);
    writer.text(text.name);
    if (writer.toFile()) fileProperties().write(writer, form, text, Fresh);
    connectionProperties().write(writer, form, text, Fresh);
    if (writer.toFile()) cycleProperties().write(writer, form, text, Fresh);
    properties().write(writer, form, text, Fresh);
    writer.endStatement();
}

}  // namespace engine
