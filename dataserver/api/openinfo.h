// What a client wants to know of a cube as soon as it is open: its dimensions, levels and measures, the tops of the
// trees, their texts. Put together from the API's own reads where a driver doesn't do it.
#pragma once

#include "dataserver/api/process.h"

namespace qmds::api {

class OpenInfoBuilder {
  public:
    explicit OpenInfoBuilder(Connection& connection) : connection_(connection), number_(connection.number) {}

    // On failure the connection has the error, and `info` owns nothing.
    QmdsStatus build(QmdsCubeInfo& cube, QmdsOpenInfo& info);

  private:
    QmdsStatus fill(QmdsCubeInfo& cube, QmdsOpenInfo& info);
    void addText(QmdsTextEntry*& entry, QmdsId object, unsigned kind) const;
    std::uint8_t* headerBlock(const QmdsCubeInfo& cube) const;
    QmdsStatus readCurrencies(QmdsOpenInfo& info) const;

    Connection& connection_;
    QmdsConnection number_;
};

// Puts the records and texts into the object cache, so that the first reads of a client don't reach the driver.
void keepOpenInfo(Connection& connection, const QmdsCubeInfo& cube, const QmdsOpenInfo& info);

}  // namespace qmds::api
