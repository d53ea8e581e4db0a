// The links between categories, and their order.
#include "dataserver/local/build/buildcommit.h"
#include "dataserver/local/build/treepass.h"
#include "dataserver/local/build/updates/objects.h"
#include "dataserver/local/operation.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

using namespace local;

namespace {

// A link stays within its dimension and leads to nothing that it hangs below.
Result<> checkLink(CubeConnection& cube, const CategoryRecord& parent, std::uint32_t childId) {
    // A child that isn't there is let through here, not refused, so the change that follows has to
    // deal with it.
    const auto child = TRY(ifPresent(cube.categories.get(childId)));
    if (!child) return {};
    // Dimension 0 on either side is compared with nothing: 10 below 20 is refused, while 10 below
    // 0 passes.
    bool refused = child->dimension != 0 && parent.dimension != 0 && child->dimension != parent.dimension;
    // Only a child that has children of either kind can have the parent somewhere below it, which
    // spares the search for the others. With A above B and B above C, linking A below C would
    // close a ring, and leadsTo finds C from A.
    if (!refused && child->children + child->alternateChildren > 0) {
        refused = TRY(cube.links.leadsTo(childId, parent.id));
    }
    return refused ? fail(Error::SpecialCategoryRefused, Location::Drill, childId) : Result<>();
}

// Runs a change of the link between the two, with what has to be done before and after it.
template <class Change>
Result<> changeLinks(CubeConnection& cube, std::uint32_t parent, std::uint32_t child, Link link, Change change) {
    // The parent's record is read before and after the change, since only the two together tell
    // whether it became a summary or stopped being one.
    const auto category = TRY(cube.categories.get(parent));
    // This has to run while the old links still stand; alternate links go without it.
    if (link == Link::Main) TRY(beforeChildrenChange(cube, parent, child));
    TRY(change());
    const auto after = TRY(cube.categories.get(parent));
    const bool isSummary = after.children + after.alternateChildren > 0;
    // Going from 0 children to 1, or from 1 to 0, drops the rates, while going from 1 to 2 leaves
    // them. The old record is passed because removeExchangeRate tells derived rates from own ones
    // by the number of children, and the new record would name the wrong kind.
    if (isSummary != (category.children + category.alternateChildren > 0)) TRY(dropRates(cube, category));
    treeChanged(cube, category.dimension);
    return {};
}

Result<> insert(CubeConnection& cube, QmdsId parent, QmdsId child, std::uint8_t linkKind, QmdsId next) {
    const auto category = TRY(cube.categories.get(parent));
    TRY(checkLink(cube, category, child));
    const Link link = qmds::linkOfInsertion(linkKind);
    return changeLinks(cube, parent, child, link, [&] { return cube.links.add(parent, child, link, next); });
}

}  // namespace

extern "C" {

QmdsStatus qmdsmvInsertDrill(void* driver, QmdsConnection connection, QmdsId parent, QmdsId child,
                             std::uint8_t linkKind) {
    return update(driver, connection, Location::Drill,
                  [&](CubeConnection& cube) { return insert(cube, parent, child, linkKind, 0); });
}

QmdsStatus qmdsmvInsertDrillAtPosition(void* driver, QmdsConnection connection, QmdsId parent, QmdsId child,
                                       QmdsId next, std::uint8_t linkKind) {
    return update(driver, connection, Location::Drill,
                  [&](CubeConnection& cube) { return insert(cube, parent, child, linkKind, next); });
}

QmdsStatus qmdsmvDeleteDrill(void* driver, QmdsConnection connection, QmdsId parent, QmdsId child,
                             std::uint8_t linkKind) {
    return update(driver, connection, Location::Drill, [&](CubeConnection& cube) {
        const Link link = qmds::linkOfInsertion(linkKind);
        // checkLink isn't needed here, as taking a link away can't close a ring.
        return changeLinks(cube, parent, child, link, [&] { return cube.links.remove(parent, child, link); });
    });
}

QmdsStatus qmdsmvUpdateChildList(void* driver, QmdsConnection connection, QmdsId parent, QmdsId child, QmdsId next,
                                 std::uint8_t linkKind) {
    return update(driver, connection, Location::Drill, [&](CubeConnection& cube) -> Result<> {
        // The parent keeps the same children, so no rates have to go and changeLinks isn't used.
        TRY(cube.links.moveChild(parent, child, qmds::linkOfInsertion(linkKind), next));
        // The first and last periods below the parent may be others now.
        if (const auto category = cube.categories.get(parent)) treeChanged(cube, category->dimension);
        return {};
    });
}

QmdsStatus qmdsmvUpdateParentList(void* driver, QmdsConnection connection, QmdsId parent, QmdsId child, QmdsId next,
                                  std::uint8_t linkKind) {
    return update(driver, connection, Location::Drill, [&](CubeConnection& cube) {
        // It is the child's list of parents that gets a new order, hence the child comes first.
        // The tree isn't reported as changed, unlike after a move in a child list.
        return cube.links.moveParent(child, parent, qmds::linkOfInsertion(linkKind), next);
    });
}

}  // extern "C"
