// Package sources: data sources whose queries are made from a metadata package, as far as the model uses its items.
// Their settings are those of other sources (packageModel, package, remotePackage).
#pragma once

#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/model.h"

namespace modelaccess {

class PackageService;

// What the user may choose from.
std::vector<std::string> packageModels(const LwModel& model);
std::vector<std::string> packagesOf(const LwModel& model, const std::string& packageModel);

bool isOpen(const LwDataSource& package);
// The service with the package of this source or query open in it; null while packages are off-line.
PackageService* openService(const LwDataSource& source);
bool canHaveQueries(const LwDataSource& package);  // something in the model takes its values from a package

// Makes the queries that the model needs: all anew, or only what is missing. Also those of a remote package, which are
// never made by themselves.
enum class Queries : bool { Missing, All };
void generateQueries(const LwDataSource& package, Queries queries = Queries::All);

// Takes from user classes what the package denies them.
void importSecurity(const LwDataSource& package);

// Stores SQL that the user has edited, when it still gives the same columns. Else the model is as before.
void applyEditedSql(Edit<LwDataSource>& query);

// The filter of another query to be had in this one, too: a new one of the same name, or the filter itself when the
// query has it. Its name is still to be checked.
Filter importedFilter(const LwDataSource& query, const LwFilter& filter);

}  // namespace modelaccess
