// An open cube as the cube writer sees it: what it holds is compared with what it should hold, and inserted, updated or
// left alone. In a new cube nothing is compared. Every call can be traced.
//
// All functions answer false when the data server refuses; it knows why.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "builder/engine/build/calltrace.h"
#include "builder/engine/build/rowqueue.h"

namespace engine {

// Fixed ids in every cube; those of the model begin above.
enum CubeObjectId : QmdsId { CubeItself = 1, MeasureDimension = 2, AllMeasures = 4 };

class TargetCube {
  public:
    QmdsConnection connection() const { return cube_; }
    bool isOpen() const { return cube_ != 0; }
    bool isNew() const { return new_; }
    CallTrace& trace() { return trace_; }

    struct Place {
        std::string path;        // that is opened
        std::string tracedPath;  // beside which traces lie
        std::string workFolder;
        std::uint32_t flags = 0;
    };
    bool create(QmdsClient client, const Place& place, const std::string& source, const std::string& name,
                const std::string& security);
    bool alter(QmdsClient client, const Place& place, const char* password);
    bool commit();
    bool rollback();
    bool close();

    bool status(QmdsCubeStatus& status);
    bool setStatus(const QmdsCubeStatus& status);
    bool setPassword(QmdsClient client, const char* password);  // null removes it

    // ---- Objects

    bool put(const QmdsDimension& dimension);
    bool put(const QmdsLevel& level);
    bool put(const QmdsCategory& category, bool again = false);  // again: it was put by this writer
    bool put(const QmdsMeasure& measure);
    std::optional<std::string> textOf(QmdsId id, qmds::TextKind text);
    bool putText(qmds::ObjectKind kind, QmdsId id, qmds::TextKind text, const std::string& value);
    bool putCalculation(qmds::ObjectKind kind, QmdsId id, const std::string& text);
    bool putLeaf(QmdsId category, QmdsId dimension, std::uint32_t kind, QmdsId measure);
    bool hasCategory(QmdsId id);  // from an earlier build
    bool hasMeasure(QmdsId id);   // likewise
    bool findCategory(QmdsId dimension, const std::string& code, QmdsCategory& category);
    bool removeCategory(QmdsId id);
    bool moveDimensionToEnd(QmdsId id);

    // ---- Links

    struct Link {
        QmdsId id;
        bool alternate;
        friend bool operator==(const Link&, const Link&) = default;
    };
    // Puts a category below these parents, and below no others.
    bool putParents(QmdsId child, const std::vector<Link>& parents);
    // Puts the children of a category that are there in this order.
    bool orderChildren(QmdsId parent, const std::vector<QmdsId>& children);

    // ---- User classes

    std::vector<QmdsId> classes();
    bool putClass(QmdsId id);
    bool removeClass(QmdsId id);
    bool setAccess(QmdsId userClass, qmds::ObjectKind kind, QmdsId object, bool access);
    bool setFilters(QmdsId userClass, std::vector<QmdsId> categories);

    // ---- Currencies

    bool removeCurrencies();
    bool put(const QmdsCurrency& currency);
    bool put(const QmdsExchangeRate& rate);
    bool setDefaultCurrency(QmdsId id);

    bool writeDefinition(const std::string& path, const std::vector<std::pair<std::string, std::string>>& members);

    // The measures in the order in which rows have their values: that of their insertion. Readers get them in the order
    // of their tree, and without the hidden ones, so the cube keeps this one in a text of its own.
    const std::vector<QmdsId>& rowMeasures() const { return rowMeasures_; }
    bool readRowMeasures();
    bool writeRowMeasures();

    // ---- Rows: one category for each dimension, ended by 0, and one value for each measure. One that the data server
    // refuses may be told with a later one, or by whatever is done next.

    bool insertRow(const QmdsId* categories, const QmdsValue* values, std::size_t measures);
    bool insertRow(std::uint16_t height, QmdsId head, const QmdsId* categories, const QmdsValue* values,
                   std::size_t measures);
    // Room for many new rows without a head, to be filled before the next call. Not while showsRows().
    RowQueue::Room insertRows(std::uint16_t height, std::size_t rows, std::size_t categories, std::size_t values);
    bool showsRows() const;  // in the trace
    bool settleRows();       // waits until they have arrived

  private:
    template <class Call, class... Shown>
    bool run(CubeCall operation, Call&& call, const Shown&... shown) {
        if (!settleRows()) return false;
        if (trace_.shows(operation)) trace_.line(operation, shown...);
        return call() == qmds::StatusOk;
    }
    std::string shownPath(const Place& place) const;  // in the trace
    std::string shownFolder(const Place& place) const;
    std::vector<QmdsId> linked(CubeCall operation, QmdsId id, bool alternate);

    QmdsConnection cube_ = 0;
    bool new_ = false;
    std::vector<QmdsId> rowMeasures_;
    CallTrace trace_;
    std::unique_ptr<RowQueue> rows_;  // while they come
};

}  // namespace engine
