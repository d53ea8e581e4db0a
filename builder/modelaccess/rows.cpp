// Rows of categories, read in blocks: a call for each category and text would cost more than the reading itself.
#include <algorithm>
#include <array>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/tree.h"
#include "builder/modelaccess/category.h"
#include "builder/modelaccess/dimension.h"
#include "builder/modelaccess/lists.h"
#include "builder/modelaccess/operation.h"
#include "builder/modelaccess/rows.h"

namespace modelaccess {

using engine::Category;
using engine::Ref;

CategoryRow rowOf(Ref<Category> category, std::uint32_t depth) {
    const Category& fields = *category;
    const bool calculated = fields.flags.calculated;
    return {.category = handleOf<LwCategory>(category),
            .code = fields.name.view(),
            .label = fields.label.view(),
            .kind = fields.kind,
            .calculated = calculated,
            .generated = calculated && engine::CategoryContainer(category),
            .suppressed = static_cast<Inclusion>(fields.flags.inclusion) == Inclusion::Suppress,
            .orphanage = bool(fields.flags.orphanage),
            .children = fields.part ? fields.part->childCount : 0,
            .depth = depth};
}

// A source of rows in blocks. restart() must come before the first read(), and each read() goes on
// where the last one ended.
struct CategoryRows::Reader {
    virtual ~Reader() = default;
    virtual void restart() = 0;
    // Fills the block from its start; the number of rows, 0 at the end.
    virtual std::size_t read() = 0;

    // Filled anew by each read, so a row has to be used or copied before the next block. With 300
    // categories the reads give 128, 128, 44 and then 0.
    std::array<CategoryRow, 128> block;
};

namespace {

// Reads the direct members of a category, drill-down or level, hence the fixed depth of 1.
class ListReader : public CategoryRows::Reader {
  public:
    ListReader(const LwObject& owner, std::size_t from) : list_(owner, ObjectType::Category), from_(from) {}

    void restart() override { position_ = from_; }
    std::size_t read() override {
        // Each block opens the list again and seeks its position, so the reader itself holds no
        // record between blocks.
        const auto [owner, row] = list_.open();
        if (!row) return 0;
        std::size_t count = 0;
        auto place = list_.state().seek(position_);
        for (; place != 0 && count < block.size(); place = row->next(owner, place)) {
            // Notes which place belongs to which position. It has to come before count grows: with
            // position_ at 128 and five rows in the block, this place is for 133.
            list_.state().passed(position_ + count, place);
            block[count++] = rowOf(engine::as<Category>(row->object(place)), 1);
        }
        position_ += count;
        return count;
    }

  private:
    // Gives the reader access to the state that MemberList keeps for its heirs.
    struct List : MemberList {
        using MemberList::MemberList;
        ListState& state() const { return *state_; }
        OpenList open() const { return openList(*state_); }
    };
    List list_;
    std::size_t from_, position_ = 0;
};

// Reads a whole tree from its top, each row with its depth.
class WalkReader : public CategoryRows::Reader {
  public:
    // The walk is empty until restart() gives it the top's record.
    explicit WalkReader(const LwObject& top) : top_(top), walk_({}) {}

    void restart() override { walk_ = engine::TreeWalk(recordOf<Category>(top_)); }
    std::size_t read() override {
        // Called for its exception alone: if the top has gone since the last block, the walk must
        // not go on from it.
        Record::of(top_);
        std::size_t count = 0;
        while (count < block.size()) {
            const Ref<Category> category = walk_.next();
            if (!category) break;
            // The depth belongs to the category that next() has just given, so it is asked for
            // afterwards.
            block[count++] = rowOf(category, static_cast<std::uint32_t>(walk_.depth()));
        }
        return count;
    }

  private:
    LwObject top_;
    engine::TreeWalk walk_;
};

}  // namespace

// Starts over each time, so the rows can be gone through repeatedly. But all iterators share one
// reader and its block: a second begin() upsets a loop that is still under way.
CategoryRows::Iterator CategoryRows::begin() const {
    reader_->restart();
    return Iterator(reader_.get());
}

void CategoryRows::Iterator::next() {
    // A short block isn't yet the end; only a read of 0 rows is, and it leaves row_ null.
    const std::size_t count = reader_->read();
    row_ = count == 0 ? nullptr : reader_->block.data();
    end_ = reader_->block.data() + count;
}

CategoryRows LwCategory::rows(std::size_t from) const {
    return CategoryRows(std::make_shared<ListReader>(*this, from));
}
CategoryRows LwCategory::walk() const {
    return CategoryRows(std::make_shared<WalkReader>(*this));
}
CategoryRows LwDrillDown::rows(std::size_t from) const {
    return CategoryRows(std::make_shared<ListReader>(*this, from));
}
CategoryRows LwLevel::rows(std::size_t from) const {
    return CategoryRows(std::make_shared<ListReader>(*this, from));
}
CategoryRows LwDimension::walk() const {
    const Ref<Category> root = engine::DimensionRoot(recordOf<engine::Dimension>(*this));
    return handleOf<LwCategory>(root).walk();
}

}  // namespace modelaccess
