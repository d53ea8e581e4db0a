// The exported operations that ask for cells one by one, and those that say what all cells have in common.
#include "dataserver/local/engine/cells.h"
#include "dataserver/local/engine/idlist.h"
#include "dataserver/local/operation.h"

// Runs each call as a lambda within operation(), which hands it the cube of the connection. Lists
// of ids come in as pointers and end with a 0. The query context and the order of calculations are
// kept with the cube, so a later call works with what an earlier one has set.
#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

using namespace local;

extern "C" {

QmdsStatus qmdsmvSetQueryContext(void* driver, QmdsConnection connection, const QmdsId* categories) {
    return failedIfNotFound(operation(driver, connection, Location::Query, [&](CubeConnection& cube) {
        return cellsOf(cube).setContext(idList(categories));
    }));
}

QmdsStatus qmdsmvQuery(void* driver, QmdsConnection connection, const QmdsId* categories, QmdsValue* value) {
    return failedIfNotFound(operation(driver, connection, Location::Query, [&](CubeConnection& cube) -> Result<> {
        if (!value) return fail(Error::InvalidArgument, Location::Query);
        Cells& cells = cellsOf(cube);
        // Must succeed before a value is asked for. The caller's value is written only after both
        // steps, so a failure leaves it as it was.
        TRY(cells.begin());
        auto result = TRY(cells.value(idList(categories)));
        *value = result;
        return {};
    }));
}

QmdsStatus qmdsmvUsePrecedenceOverrideList(void* driver, QmdsConnection connection, const QmdsId* measures) {
    return operation(driver, connection, Location::Query, [&](CubeConnection& cube) -> Result<> {
        const auto ids = idList(measures);
        cube.state<CalculationOrder>().categories.assign(ids.begin(), ids.end());
        // Values computed under the old order may no longer hold, so they go whenever the list is
        // replaced, even by an equal one.
        forgetCells(cube);
        return {};
    });
}

// Whose display format a cell has: that of the calculated category which governs it, else its measure's.
QmdsStatus qmdsmvGetCellFormatID(void* driver, QmdsConnection connection, const QmdsId* context, const QmdsId* cell,
                                 QmdsId* format) {
    return failedIfNotFound(operation(driver, connection, Location::Query, [&](CubeConnection& cube) -> Result<> {
        if (!format) return fail(Error::InvalidArgument, Location::Query);
        *format = 0;
        QmdsId measure = 0;
        CellRequest request;
        // Of a virtual cube the query context counts when nothing is named.
        std::vector<QmdsId> categories;
        // Declared out here, like the vector, since context and cell may point into them until the
        // loop is done. The second 0 ends the list.
        QmdsId itsMeasure[] = {0, 0};
        if (cube.virtualCube && !context && !cell) {
            categories = cellsOf(cube).context().categories;
            categories.push_back(0);
            itsMeasure[0] = cellsOf(cube).context().measure;
            context = categories.data();
            cell = itsMeasure;
        }
        for (const QmdsId* list : {context, cell})
            for (const QmdsId id : idList(list)) {
                if (cube.measures.find(id)) {
                    // A measure never becomes a coordinate. It gives the format only if it stands
                    // in the cell list and a context is there too; of several the last one counts.
                    if (list == cell && context) measure = id;
                    continue;
                }
                auto coordinate = coordinateOf(cube, id);
                // A virtual cube passes over ids it doesn't find, while other cubes fail on them.
                if (!coordinate && cube.virtualCube && coordinate.error().notFound()) continue;
                if (!coordinate) return failed(coordinate);
                request.coordinates.push_back(std::move(*coordinate));
            }
        const Coordinate* governing = cellsOf(cube).dispatcher().governing(request);
        *format = governing ? governing->id() : measure;
        return {};
    }));
}

}  // extern "C"
