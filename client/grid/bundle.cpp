/*
 * Writes members or bare categories as XML text, reads such text back, and puts the result on an
 * axis. Writing goes through one Packer, whose references come from the shared name pool. Reading
 * adopts the text's names into the pool and rewrites the references in place, so that the Bundle's
 * document already speaks in this report's numbers. Editor::insert then chooses between adding
 * categories, moving the originals and inserting new members. A move works in three steps on the
 * axes: insert likenesses, take out the originals, give them the places of the likenesses.
 */
#include "client/grid/bundle.h"

#include <algorithm>
#include <map>
#include <set>
#include <sstream>
#include <unordered_set>

#include "client/grid/editor.h"
#include "client/grid/gridstate.h"
#include "client/grid/memberxml.h"
#include "client/grid/newmembers.h"
#include "client/grid/storedform.h"
#include "client/support/xml.h"

namespace grid {

namespace {

constexpr char RootName[] = "ReportCategories";

// Use one for a single text: construct it, add elements, then call text() once, since that appends
// the root's attributes and the pool's names anew at each call.
class Packer {
  public:
    explicit Packer(GridState& state) : state_(state) { state.pool.beginWriting(); }

    // The root is made at first use. As text() asks for it too, an empty choice still gives a
    // document that unpack() can read.
    pugi::xml_node root() {
        return document_.first_child() ? document_.first_child() : document_.append_child(RootName);
    }

    void addCategory(QmdsId category) { addReference(root(), state_.pool.number(category)); }

    // With all that the user put below it. Ranks and forecasts mean something only where they stand.
    void addMember(pugi::xml_node parent, const Axis& axis, const Axis::Home& home) {
        const Member& own = axis.own(home);
        const QmdsId category = axis.category(home);
        // A member that has no category and is no calculation isn't written, and the return comes
        // before the loop below, so what stands under it is left out with it.
        const bool isBound = category == 0 && axis.kind(axis.member(home)) != MemberKind::Calculated;
        if (isBound) return;
        pugi::xml_node element = addReference(parent, category != 0 ? state_.pool.number(category) : own.expression);
        // The copy drops its set and the two flags, so that it arrives as a plain, visible member
        // wherever it is put.
        Member free = own;
        free.set = 0;
        free.hidden = free.removed = false;
        writeMember(element, free, state_.pool);
        if (state_.mode == Mode::Explorer) return;
        const MemberTree& tree = *axis.group(home).tree;
        // Nodes lie in preorder: the first child follows its parent, and the end of one child's
        // subtree is the next child. With node 4 ending at 9 and child 5 ending at 7, the loop
        // visits 5 and 7; the recursion takes what is below them.
        for (MemberTree::Node node = home.node + 1; node < tree.end(home.node); node = tree.end(node))
            addMember(element, axis, {home.block, home.group, node});
    }

    std::string text() {
        pugi::xml_node root = this->root();
        root.append_attribute("Cube") = state_.cube.fingerprint().c_str();
        root.append_attribute("Report") = static_cast<unsigned long long>(state_.stamp);
        state_.pool.write(root, *state_.calculations, false);
        std::ostringstream out;
        document_.print(out, "", pugi::format_raw);
        return out.str();
    }

  private:
    pugi::xml_node addReference(pugi::xml_node parent, PoolNumber number) {
        pugi::xml_node element = parent.append_child("Category");
        element.append_attribute("RefId") = state_.pool.reference(number).c_str();
        return element;
    }

    GridState& state_;
    pugi::xml_document document_;
};

// Another report's numbers and formats mean nothing here.
void translate(pugi::xml_node parent, const NamePool::Numbers& numbers, NamePool& pool, bool keepsFormats) {
    for (pugi::xml_node element : parent) {
        // A reference that the pool didn't adopt is emptied, because left as it is it could mean
        // another name here.
        if (const pugi::xml_attribute reference = element.attribute("RefId")) {
            const auto number = numbers.find(std::string_view(reference.value()));
            element.attribute("RefId") = number == numbers.end() ? "" : pool.reference(number->second).c_str();
        }
        if (!keepsFormats) element.remove_attribute("Format");
        translate(element, numbers, pool, keepsFormats);
    }
}

}  // namespace

// ---- Both ways

std::string pack(GridState& state, std::span<const MemberRef> members) {
    Packer packer(state);
    std::unordered_set<MemberId> chosen;
    // Gathered before anything is written, since a member may come ahead of the one above it in
    // the list.
    for (const MemberRef& each : members)
        if (each.blank == 0) chosen.insert(each.member);
    for (const MemberRef& each : members) {
        const Axis& axis = state.axis(each.axis);
        const Axis::Home home = axis.home(each.member);
        if (!home || each.blank != 0) continue;
        // Written for each chosen member, also for one that comes with another, so that a move
        // knows the full choice.
        pugi::xml_node original = packer.root().append_child("Original");
        original.append_attribute("Axis") = static_cast<int>(each.axis);
        original.append_attribute("Member") = each.member;
        // What stands below another one comes with that.
        const MemberTree& tree = *axis.group(home).tree;
        MemberTree::Node above = tree.parent(home.node);
        while (above != MemberTree::NoNode && !chosen.contains(tree.member(above))) above = tree.parent(above);
        // With A above B above C, and A and C chosen, there are two Original elements but one
        // Category at the root: A, holding B and C. In Explorer mode addMember() doesn't descend,
        // so there C needs an element of its own.
        if (above == MemberTree::NoNode || state.mode == Mode::Explorer) packer.addMember(packer.root(), axis, home);
    }
    return packer.text();
}

std::string pack(GridState& state, std::span<const QmdsId> categories, AddOptions options) {
    Packer packer(state);
    // The presence of this attribute is what tells Editor::insert that the text holds bare
    // categories; the other pack() doesn't write it.
    packer.root().append_attribute("Which") = options.which;
    packer.root().append_attribute("How") = options.how.word();
    for (const QmdsId category : categories) packer.addCategory(category);
    return packer.text();
}

// Text that can't be parsed, has another root or comes from another cube gives an empty Bundle,
// which tests as false. These checks come before adopt(), so such text leaves the pool alone.
Bundle unpack(GridState& state, std::string_view text) {
    const auto document = std::make_shared<pugi::xml_document>();
    if (!document->load_buffer(text.data(), text.size())) return {};
    const pugi::xml_node root = document->child(RootName);
    if (!root || root.attribute("Cube").value() != state.cube.fingerprint()) return {};
    // The stamp decides two things: whether formats survive the translation, and whether the
    // originals can be moved.
    const bool isFromHere = root.attribute("Report").as_ullong() == state.stamp;
    translate(root, state.pool.adopt(root, *state.calculations), state.pool, isFromHere);

    Bundle bundle;
    bundle.text = document;
    bundle.options.which = AddOptions::Which(support::readNumber(root, "Which", 0, 0, AddOptions::LowestDescendants));
    bundle.options.how = Bits<AddOptions::How>::ofWord(root.attribute("How").as_uint());
    for (const pugi::xml_node& element : root.children("Original")) {
        const MemberRef member{AxisId(support::readNumber(element, "Axis", 0, 0, 2)),
                               element.attribute("Member").as_uint()};
        if (bundle.originals.empty()) bundle.source = member.axis;
        bundle.originals.push_back(member);
    }
    // Member numbers of another report mean nothing here. Without originals, a move in
    // Editor::insert falls through to inserting new members; the source axis, set above, stays
    // known.
    if (!isFromHere) bundle.originals.clear();
    // Looks at the root's own children and skips those without an id, such as calculations. Both
    // remain in the document, from which readMembers() takes them.
    for (const pugi::xml_node& element : root.children("Category"))
        if (const QmdsId id = state.pool.id(state.pool.parse(element.attribute("RefId").value())); id != 0)
            bundle.categories.push_back(id);
    return bundle;
}

// ---- Putting them somewhere

Outcome Editor::insert(Place place, const Bundle& bundle, Insert how, Take take) {
    if (!bundle) return Outcome::NoTarget;
    if (state_.mode == Mode::Explorer) return insert(place, bundle.categories, how, bundle.options);
    if (take == Take::Move && !bundle.originals.empty()) return move(bundle.originals, place, how);
    // Explorer has returned by now, so the document itself is needed just for Reporter's members,
    // with their nesting and settings.
    const pugi::xml_node root = bundle.text->child(RootName);
    if (root.attribute("Which")) return insert(place, bundle.categories, how, bundle.options);
    return insertMembers(place, readMembers(root, state_), how);
}

namespace {

using Going = std::unordered_set<MemberId>;

// Likenesses of members with all that stands below them.
struct Likenesses {
    Outline outline{};
    std::unordered_map<MemberId, MemberId> originals{};  // by their likenesses

    void add(GridState& state, const Axis& axis, const Axis::Home& top) {
        const MemberTree& tree = *axis.group(top).tree;
        for (MemberTree::Node node = top.node; node < tree.end(top.node); ++node) {
            const MemberId member = axis.member({top.block, top.group, node});
            // Depths are counted from the top member, which gets 1: if it stands at depth 3, its
            // child at depth 4 gets 4 - 3 + 1 = 2.
            const auto depth = static_cast<std::uint32_t>(tree.depthOf(node) - tree.depthOf(top.node) + 1);
            outline.push_back({tree.category(node), state.members.addLike(member), depth});
            originals[outline.back().member] = member;
        }
    }

    // Puts the originals where the likenesses stand.
    void giveWay(AxisContent& content) const {
        for (Block& block : content.blocks)
            for (Group& group : block) {
                Outline now = group.tree->outline();
                bool isOther = false;
                for (MemberTree::Entry& entry : now)
                    if (const auto original = originals.find(entry.member); original != originals.end())
                        entry.member = original->second, isOther = true;
                // Groups without a likeness keep their tree as it is.
                if (isOther) setOutline(group, std::move(now));
            }
    }
};

// Whether one of these members stands at a node or above it.
bool isWithin(const Going& going, const MemberTree& tree, MemberTree::Node node) {
    while (node != MemberTree::NoNode && !going.contains(tree.member(node))) node = tree.parent(node);
    return node != MemberTree::NoNode;
}

}  // namespace

// They keep their numbers, and so their looks, ranks and selection: first likenesses of them are put there, then the
// members leave their old places, and at last take those of the likenesses.
Outcome Editor::move(Members members, Place place, Insert how) {
    if (state_.mode != Mode::Reporter) return Outcome::Refused;
    Going going;
    // Blank lines and members that no longer stand on their axis are passed over here and in the
    // loop below.
    for (const MemberRef& each : members)
        if (each.blank == 0 && state_.axis(each.axis).home(each.member)) going.insert(each.member);
    Likenesses likenesses;
    std::set<AxisId> left;
    for (const MemberRef& each : members) {
        const Axis& axis = state_.axis(each.axis);
        const Axis::Home home = axis.home(each.member);
        if (!home || each.blank != 0) continue;
        const MemberTree& tree = *axis.group(home).tree;
        if (isWithin(going, tree, tree.parent(home.node))) continue;  // comes with that
        likenesses.add(state_, axis, home);
        left.insert(each.axis);
    }
    if (left.empty()) return Outcome::NoMember;
    const Axis& target = state_.axis(place.axis);
    const Axis::Home home = target.home(place.position, place.level);
    // A place inside a moved subtree is refused, because the likenesses put there would stand
    // within what is to be taken out.
    if (home && isWithin(going, *target.group(home).tree, home.node)) return Outcome::Refused;
    std::vector<MemberId> loners;
    // Asked before the report changes, so a refusal leaves the members where they are.
    if (!mayLeaveSets(going, how, loners)) return Outcome::Refused;
    // Inserting comes first while `place` is still right: taking members out ahead of it on the
    // same axis would shift the positions.
    if (const Outcome outcome = insertMembers(place, likenesses.outline, how); outcome != Outcome::Done) return outcome;
    leaveSets(loners);
    for (const AxisId axis : left)
        if (const Outcome outcome = takeOut(axis, going); outcome != Outcome::Done) return outcome;
    // Read only now, so that it has the likenesses and no longer the originals; otherwise a member
    // could stand twice.
    AxisContent content = target.content();
    likenesses.giveWay(content);
    return put(place.axis, std::move(content));
}

// A set moves whole with its calculations, and not over other members. `loners`: calculations over a set that stays.
bool Editor::mayLeaveSets(const Going& going, Insert how, std::vector<MemberId>& loners) {
    return std::ranges::all_of(state_.axes, [&](const Axis& axis) {
        // An entry turns true when a member of that set stays behind, or when the move goes
        // outside other members. If a, b and c form a set and only a goes, b and c turn its entry
        // true. mayBreakSets() then judges the entries, and the first axis that it refuses ends
        // the check.
        std::map<int, bool> left = setsLeft(axis, going);
        axis.forEachMember([&](const Axis::Home& home) {
            const auto set = left.find(axis.own(home).set);
            const MemberId member = axis.group(home).tree->member(home.node);
            const bool stays = !going.contains(member);
            if (set == left.end() && !stays && axis.own(home).set != 0) loners.push_back(member);
            if (set != left.end() && (stays || how == Insert::OutsideHere)) set->second = true;
        });
        return mayBreakSets(left);
    });
}

}  // namespace grid
