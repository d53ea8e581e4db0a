// What an open cube consists of. Only the files of this folder see it.
#pragma once

#include <map>
#include <optional>

#include "client/cube/categorycache.h"
#include "client/cube/connection.h"
#include "client/cube/cube.h"
#include "client/cube/opening.h"

namespace cube {

struct Cube::State {
    explicit State(Opened opened);

    std::string_view text(QmdsId id, Text kind, CategoryCache::Keep keep = CategoryCache::Keep::Yes);
    // Puts what is wanted of many categories into the cache by one query.
    void fetch(std::span<const QmdsId> ids, const Wanted& wanted);
    const QmdsDimension& record(const Dimension& dimension) const;
    const QmdsLevel& record(const Level& level) const;
    const QmdsMeasure& record(const Measure& measure) const;
    bool showsShortNames(QmdsId dimension) const;
    // The context of all cells, as the data server takes it.
    const std::vector<QmdsId>& context();

    const Opened opened;
    const Connection& connection;
    CategoryCache cache;

    std::vector<Dimension> dimensions;
    std::vector<Level> levels;
    std::vector<Measure> measures;
    std::vector<Currency> currencies;
    std::string title, fingerprint;
    std::int64_t written = 0;  // when its file was, at the open; 0: unknown
    bool hasClasses = false;   // then another user may not see the categories of ids that this one got
    bool hasAdded = false;
    std::vector<QmdsId> shortNames;  // dimensions whose categories show these
    std::optional<DimensionLine> line;
    // Of categories that were asked for: finding them takes a walk through all that lies below one.
    std::map<QmdsId, std::vector<Level>> levelsBelow;

  private:
    // The data server's kinds of a text, the first of which an object has.
    static std::span<const qmds::TextKind> kindsOf(Text kind, bool showsShortNames);

    std::vector<QmdsId> context_;
};

}  // namespace cube
