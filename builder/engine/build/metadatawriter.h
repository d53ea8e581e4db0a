// Writes what a cube holds besides rows: dimensions, levels, categories, measures, their texts and calculations, and
// who may see them. One walk serves new cubes and those that are updated.
#pragma once

#include <map>
#include <unordered_map>
#include <unordered_set>

#include "builder/engine/build/cubeplan.h"
#include "builder/engine/build/targetcube.h"

namespace engine {

struct Currency;
struct UserClass;

// What a cube calls a measure.
std::string measureCode(Ref<Measure> measure);

// The parts that an update of a built cube writes anew.
struct MetadataParts {
    bool texts = true;  // of what the cube has; what is new gets them in any case
    // Categories, links and measures together with what user classes may see of them: without its limits, what is new
    // would be open to everybody.
    bool structure = true;
    bool drillThrough = true;
    bool currencies = true;
};

class MetadataWriter {
  public:
    MetadataWriter(TargetCube& file, CubePlan& plan, const MetadataParts& parts = {});

    // False when the data server refuses something, which it knows, or with an error of the model's own.
    bool write();
    Outcome error() const { return error_; }

  private:
    struct Member {
        Ref<Category> category;
        std::vector<TargetCube::Link> parents;
        bool unseen = false;  // only holds rows for the drill paths that meet in it
    };
    struct Class {  // of users
        Ref<UserClass> user;
        QmdsId id;                      // in the cube
        std::optional<ClassView> view;  // of the dimension in hand
        std::vector<QmdsId> excluded;
        std::unordered_set<Number> mixed;  // categories whose rows can't be told from some that the class may not see
    };

    bool writeClasses();
    bool writeDimension(const CubePlan::DimensionPlan& dimension);
    bool writeLevel(Ref<Level> level);
    void collect(const CubePlan::DimensionPlan& dimension, Ref<Category> above, Ref<Category> parent, bool alternate);
    bool add(Ref<Category> category, Ref<Category> parent, bool alternate);
    void leaveOutUncomputable();
    void findMixed(const CubePlan::DimensionPlan& dimension);
    Outcome checkChildren() const;
    bool writeCategory(const Member& member);
    void findPeriods();
    bool writeLinks();
    bool writeAllocations();
    bool writeCategoryAccess(const Member& member);
    bool writeMeasureDimension();
    bool writeMeasure(const CubePlan::MeasurePlan& plan);
    bool writeMeasureCalculation(const CubePlan::MeasurePlan& plan);
    bool writeFolders();
    bool writeMeasureTexts(Ref<Measure> measure);
    bool writeCurrencies();
    bool writeCurrency(Ref<Currency> currency);
    bool writeReports(qmds::ObjectKind kind, Ref<Object> object, QmdsId id);
    bool text(qmds::ObjectKind kind, QmdsId id, qmds::TextKind text, const std::string& value);
    std::string calculationText(Ref<Calculation> calculation, ObjectType context) const;
    QmdsId folderOf(Ref<Measure> measure) const;

    TargetCube& file_;
    CubePlan& plan_;
    MetadataParts parts_;
    bool allowsEmpty_;
    bool addsNew_;  // else only what the cube has is brought up to date
    std::vector<Member> members_;
    std::unordered_map<Number, std::size_t> places_;  // in members_, by category
    std::vector<QmdsCategory> hidden_;                // whose values nobody shall see
    std::vector<Ref<Category>> allocated_;            // categories that pass measures on
    std::vector<Ref<Category>> periods_;              // of the time dimension, without others below them
    std::vector<Class> classes_;
    Outcome error_ = MessageId::None;
};

}  // namespace engine
