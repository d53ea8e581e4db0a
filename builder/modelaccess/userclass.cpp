// User classes: their fields, and what they see.
#include "builder/engine/model/userclass.h"

#include <algorithm>

#include "builder/engine/dimension/view.h"
#include "builder/modelaccess/editing.h"
#include "builder/modelaccess/model.h"
#include "builder/modelaccess/subsets.h"

namespace modelaccess {

// Connects the engine's user classes with the settings that an Edit shows and stores. The name
// passes through StoredUserClass and store(), while the subset has its own reader and writer:
// setSubset compares what a class sees now with what is wanted, changes only the dimensions that
// differ, and then has the effective views worked out again. The methods of LwUserClass look up
// the engine's records behind their handles and ask or change those directly.
struct StoredUserClass {
    std::string name{};
};

template <>
struct EditedKind<LwUserClass> {
    using Record = engine::UserClass;
    using Stored = StoredUserClass;
    static const std::vector<Field<UserClassSettings, Record, Stored>> fields;
    static Stored stored(engine::Ref<Record> user) { return {user->name.str()}; }
    static Outcome store(engine::Ref<Record> user, const Stored& settings);
    static constexpr Touches touches = Touches::Others;
};

namespace {

using engine::Ref;
using engine::UserClass;
using Kind = EditedKind<LwUserClass>;
using S = UserClassSettings;
using Maker = FieldMaker<S, UserClass, StoredUserClass>;

Outcome show(Ref<UserClass> user, const Subset::Part& part) {
    Ref<engine::View> view;
    // A custom part that names no view is the class's own; the engine then gets an empty view
    // instead of one to take over.
    const bool own = part.kind == ViewKind::Custom && !part.view;
    if (!own) TRY(viewOf(part, view));
    const auto dimension = recordOf<engine::Dimension>(part.dimension);
    const Outcome error = engine::UserSetEffectiveView(dimension, view, user, part.kind, true);
    if (error != MessageId::None || part.kind != ViewKind::Custom || own) return error;
    // It gets a view for itself, which begins as the one that was named.
    const Ref<engine::View> now = engine::SubsetView(user->scope, dimension);
    if (now == view) return MessageId::None;
    engine::ViewCopyAll(view, now);
    // The copy changed the view after it had been set, so what follows from it is worked out once
    // more.
    return engine::recomputeEffectiveViews(user);
}

// Never more than the class above sees: what is no longer limited here follows that one again.
Outcome setSubset(Ref<UserClass> user, const Subset& wanted) {
    // Read once, before anything changes; both loops compare with this state. If Products and
    // Stores were limited and only a changed Stores is wanted, Products is reverted and Stores is
    // shown anew. A part that is equal in both is left alone.
    const Subset before = readSubset(user->scope);
    for (const Subset::Part& old : before.dimensions)
        if (std::ranges::find(wanted.dimensions, old.dimension, &Subset::Part::dimension) == wanted.dimensions.end())
            TRY(engine::UserRevertToParentUser(user, recordOf<engine::Dimension>(old.dimension), true));
    for (const Subset::Part& part : wanted.dimensions)
        if (std::ranges::find(before.dimensions, part) == before.dimensions.end()) TRY(show(user, part));
    writeMeasures(user->scope, wanted.excludedMeasures);
    // Comes last, when both the dimensions and the measures are in place.
    return engine::recomputeEffectiveViews(user);
}

}  // namespace

Outcome Kind::store(Ref<UserClass> user, const StoredUserClass& settings) {
    return engine::renameUserClass(user, settings.name);
}

const std::vector<Maker::Row> Kind::fields{
    Maker::field("Name", &S::name, &StoredUserClass::name),
    Maker::description(&S::description),
    Maker::own(
        "", &S::subset, [](Ref<UserClass> user) { return readSubset(user->scope); }, setSubset),
};

// Has to stand below the EditedKind above, which must be declared before Edit is instantiated with
// it.
template class Edit<LwUserClass>;

std::string LwUserClass::directoryDescription() const {
    return engine::UserGetUserDescription(recordOf<UserClass>(*this));
}
std::uint32_t LwUserClass::directoryClass() const {
    return engine::UserDirectoryClass(recordOf<UserClass>(*this));
}
LwView LwUserClass::view(const LwDimension& dimension) const {
    const Ref<engine::View> view =
        engine::SubsetView(recordOf<UserClass>(*this)->scope, recordOf<engine::Dimension>(dimension));
    // A view of all categories limits nothing, so the caller gets an empty handle for it.
    return engine::ViewType(view) == ViewKind::AllCategories ? LwView() : handleOf<LwView>(view);
}
void LwUserClass::resetView(const LwDimension& dimension) const {
    const Ref<UserClass> user = recordOf<UserClass>(*this);
    const Ref<engine::Dimension> of = recordOf<engine::Dimension>(dimension);
    // The class follows the one above it again for this dimension, as when setSubset finds the
    // dimension no longer wanted.
    operate([&] { return engine::UserRevertToParentUser(user, of, true); });
}

LwUserClass LwModel::findUserClass(std::string_view name) const {
    // The search below takes a name but no model; this is the one place where the model comes in.
    Record::of(*this);
    return handleOf<LwUserClass>(engine::UserFindByUserName(name));
}

}  // namespace modelaccess
