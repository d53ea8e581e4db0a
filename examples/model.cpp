// Makes a small model, saves it, and lists what a model file holds.
//
//   model make sales.lmi
//   model list sales.lmi
#include <cstdio>
#include <cstring>

#include "builder/engine/model/application.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/language/preferences.h"

using namespace engine;

namespace {

// Makes a small model or opens one from a file, then lists its objects. The engine keeps the open
// model itself, so make and list pass no model to each other, and main closes it at the end in
// either case. Steps hand back an Outcome, where MessageId::None means success; report turns that
// into an exit code and prints the text of a failure.
int report(Outcome error) {
    if (error == MessageId::None) return 0;
    std::fprintf(stderr, "%s\n", error.text().c_str());
    return 1;
}

// The model must exist before its settings and objects. A failure in the first two steps returns
// at once, so nothing is saved then.
Outcome make(const char* path) {
    if (const Outcome error = CreateQMDIL(""); error != MessageId::None) return error;
    ApplicationSettings settings = applicationSettings();
    settings.name = "Sales";
    if (const Outcome error = ApplicationOk(settings); error != MessageId::None) return error;
    for (const char* name : {"Revenue", "Quantity"}) {
        const Ref<Measure> measure = createObject<Measure>(ObjectType::Measure, 0, name);
        modelMeasures.addLast(ApplicationId(), measure);
        UniqueSetDescription(measure->id, "What we sold");
    }
    const Ref<Dimension> time = createObject<Dimension>(ObjectType::Dimension, 0, "Time");
    edit(time).time = true;
    modelDimensions.addLast(ApplicationId(), time);
    return SaveDocument(MakeFullyQualifiedName(path));
}

void list() {
    std::printf("%s\n", ApplicationGetName().c_str());
    // An empty reference asks for the first object, and an empty one coming back ends the walk.
    for (Ref<Object> object = ObjectNextObject({}); object; object = ObjectNextObject(object))
        if (object != Ref<Object>(ApplicationId()))
            std::printf("%6u  %-12s %s\n", object->id, ObjectGetNameEx(object).c_str(),
                        UniqueDescription(object->id).c_str());
}

}  // namespace

int main(int count, char** arguments) {
    const bool makes = count == 3 && std::strcmp(arguments[1], "make") == 0;
    // The count is tested first, so arguments[1] is compared only when it exists.
    if (count != 3 || (!makes && std::strcmp(arguments[1], "list") != 0)) {
        std::fprintf(stderr, "model make|list file.lmi\n");
        return 2;
    }
    language::GetMainPreferences().LoadPreferences();
    const Outcome error = makes ? make(arguments[2]) : ModelFileOpenIL(arguments[2]);
    if (error == MessageId::None) list();
    // Keeps the result until after closing, which has to happen after a failure too.
    const int result = report(error);
    CloseModelIL();
    return ShutDownApp() == MessageId::None ? result : 1;
}
