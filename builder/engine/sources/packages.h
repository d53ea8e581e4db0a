// Package sources: a metadata package, from which the engine makes ordinary queries of databases, one for the levels of
// each dimension, one for each group of measures and one for each currency table. What the package denies a user class
// goes into the class's views.
#pragma once

#include "builder/engine/model/source.h"
#include "builder/engine/sources/packagehost.h"

namespace engine {

// ---- The record

Ref<PackageSource> FlarelCreate(std::string_view name, ObjectId id = 0);  // in no list yet; 0: the next free id
void FlarelListLink(Ref<PackageSource> source, unsigned position = LastPosition);
Outcome FlarelDelete(Ref<PackageSource> source);  // with its queries

struct PackageSettings {
    std::string name, repository, package, description;
    SourceStatus status = SourceStatus::PopulateCreateDefault;
    bool deepDrillDown = false;
    bool setsCurrentPeriod = true;
    bool onServer = false;
    bool multiProcess = false;
    bool remote = false;
};
PackageSettings packageSettings(Ref<PackageSource> source);
Outcome FlarelVerify(Ref<PackageSource> source, SourceType type, const PackageSettings& settings);
Outcome FlarelUpdate(Ref<PackageSource> source, const PackageSettings& settings);

bool FlarelOpen(Ref<PackageSource> source);
void FlarelSetOpen(Ref<PackageSource> source, bool open);
bool FlarelRemote(Ref<PackageSource> source);
void FlarelSetRemote(Ref<PackageSource> source, bool remote);
bool FlarelServer(Ref<PackageSource> source);
void FlarelSetServer(Ref<PackageSource> source, bool onServer);  // and its queries
bool FlarelMultiProcess(Ref<PackageSource> source);
void FlarelSetMultiProcess(Ref<PackageSource> source, bool multiProcess);
bool FlarelSetsCurrentPeriod(Ref<PackageSource> source);
void FlarelSetCurrentPeriod(Ref<PackageSource> source, bool setsCurrentPeriod);
bool FlarelUseDeepDrilldown(Ref<PackageSource> source);
std::string FlarelGetRepository(Ref<PackageSource> source);
void FlarelSetRepository(Ref<PackageSource> source, std::string_view repository);
std::string FlarelGetPackage(Ref<PackageSource> source);
void FlarelLinkQuery(Ref<PackageSource> source, Ref<Query> query);
Ref<Query> FlarelNextQuery(Ref<PackageSource> source, Ref<Query> previous);

// ---- The service

Outcome FlarelOpenRepository(Ref<PackageSource> source);
int GetFlarelRepositoryCount();
std::string GetFlarelRepositoryName(int index);
Outcome GetFlarelPackageCount(std::string_view repository, std::uint32_t id, int& count);
Outcome GetFlarelPackageName(std::string_view repository, std::uint32_t id, int index, std::string& name);
void RefreshFlarel();  // stops the service
// The folder that shows the package's content. It fills itself when it is opened.
Ref<Folder> FlarelGetEffectiveRootFolder(Ref<PackageSource> source);

// ---- Its queries

// Whether something in the model takes its values from a package.
bool FlarelCanHaveQueries(Ref<PackageSource> source);
bool FlarelIsAttributeInMeasureQuery(Ref<Column> column);
enum class RemotePackages : bool { Stay, Too };
// `ask`: the user may go without.
Outcome FlarelGenerateQueries(Ref<PackageSource> source, bool ask = false,
                              RemotePackages remote = RemotePackages::Stay);
Outcome FlarelResetQueries(Ref<PackageSource> source);  // all anew, or all as they were
// Before a build: all anew when the service is there, else what is missing.
Outcome refreshPackageQueries();
// Whether all package sources have the queries that the model needs.
bool ApplicationCheckFlarelDataSourceValid();
// Makes what is missing there before a model is written. Without the service the model is written as it is.
Outcome completePackageQueries();

Outcome FlarelGenerateSecurityViews(Ref<PackageSource> source);

}  // namespace engine
