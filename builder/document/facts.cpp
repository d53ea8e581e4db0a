/*
 * Works out yes-or-no facts about a model by walking through its sources, cubes, dimensions and
 * settings. factsOf() starts with all of them false and lets four readers add to the same Facts
 * one after the other. The readers only switch facts on while they loop, so one fitting object is
 * enough and the order of objects doesn't matter.
 */
#include "builder/document/facts.h"

#include "builder/modelaccess/edit.h"

namespace document {
namespace {

void readSources(const LwModel& model, Facts& facts) {
    LwDataSource package;
    bool others = false;
    for (const LwDataSource& source : model.sources()) {
        facts.source = true;
        const Edit<LwDataSource> settings(source);
        // A package doesn't count among the others. Its queries say whether columns can be
        // checked, and it never makes the model designable.
        if (source.kind() == ObjectType::PackageSource) {
            package = source;
            for (const LwDataSource& query : source.queries())
                facts.checkableColumns |= Edit<LwDataSource>(query)->sqlEditable;
            continue;
        }
        others = facts.checkableColumns = true;
        facts.designable |= source.kind() != ObjectType::KelvaneModel;
        (settings->onServer ? facts.serverSource : facts.localSource) = true;
    }
    // A package decides between local and server only when it has no other sources beside it. With
    // a package on the server and one local file, just localSource is set.
    if (package && !others) (Edit<LwDataSource>(package)->onServer ? facts.serverSource : facts.localSource) = true;
}

void readCubes(const LwModel& model, Facts& facts) {
    for (const LwCube& cube : model.cubes()) {
        facts.cube = true;
        const Edit<LwCube> settings(cube);
        const CubeStatus status = cube.status();
        // Updating needs both: a cube that isn't switched off and one that has been built before.
        const bool made = settings->makeCube != MakeCube::Off, built = status != CubeStatus::New;
        if (settings->onServer) {
            facts.serverCube = true;
            facts.updatableServerCube |= made && built;
            // Cubes on the server have their own facts and never count as local or checkable.
            continue;
        }
        facts.localCube |= made;
        facts.updatableCube |= made && built;
        // Doesn't ask whether the cube is switched off: one that is off with the status Ok is
        // checkable but not updatable.
        facts.checkableCube |=
            status == CubeStatus::Undefined || status == CubeStatus::Ok || status == CubeStatus::Warnings;
    }
    facts.partitionedByTime = model.hasPartitionedCube();
}

void readDimensions(const LwModel& model, Facts& facts) {
    for (const LwDimension& dimension : model.dimensions()) {
        facts.dateDimension |= dimension.kind() == ObjectType::DateDimension;
        facts.category |= dimension.categoryCount() != 0;
    }
}

void readModel(const LwModel& model, Facts& facts) {
    const Edit<LwModel> settings(model);
    facts.server = !settings->serverConnection.empty() && !settings->serverPath.empty();
    facts.directory = settings->useDirectory || settings->includeUserClasses;
    // Needs both settings, so classBrowser never holds without directory.
    facts.classBrowser = settings->useUserClassBrowser && settings->includeUserClasses;
    for (const LwCurrencyTable& table : model.currencyTables())
        facts.currencyTable |= Edit<LwCurrencyTable>(table)->kind == CurrencyTableKind::Base;
}

}  // namespace

Facts factsOf(const LwModel& model, const std::function<void(const LwError&)>& failed) {
    Facts facts;
    // Each reader has its own try, so an LwError in one is reported and the next still runs. What
    // the failed one had set before stays set. Other exceptions go through to the caller.
    for (const auto read : {readSources, readCubes, readDimensions, readModel}) try {
            read(model, facts);
        } catch (const LwError& error) {
            failed(error);
        }
    return facts;
}

}  // namespace document
