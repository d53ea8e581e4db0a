/*
 * Checks the comma-separated files that are written while a source is read. The extract has to be
 * attached before the source is opened, either by StartSourceExtract or directly with watchNext.
 * After that, readAll only steps over the rows, and the files are compared once the source is
 * closed.
 */
#include "builder/engine/sources/extract.h"

#include <gmock/gmock.h>

#include "builder/engine/sources/tests/sales.h"
#include "platform/paths/paths.h"

namespace engine {
namespace {

void readAll(Ref<Query> query) {
    ASSERT_EQ(OpenDataSource("", query), MessageId::None);
    bool newRecord;
    Outcome error;
    // Nothing is done with the rows here, as the attached extract writes each one when it is
    // reached.
    while (GetSourceRow(query, newRecord, error)) {
    }
    CloseDataSource(query);
}

TEST(SourceExtract, WritesWhatIsRead) {
    const Sales sales("Product;Note\nNuts, big;say \"it's\", he said\n\n'Bolts' x;1\n", {"Product", "Note"});
    QuerySettings settings = querySettings(sales.query);
    settings.fieldSeparator = ';';
    ASSERT_EQ(QueryOk(sales.query, settings), MessageId::None);
    const std::string folder = sales.model.file("extracts");
    SetExtractDirectory(folder);
    // The folder counts at the start of the extract: it is reset before the reading, and the file
    // still ends up there.
    StartSourceExtract(sales.query);
    SetExtractDirectory("");
    readAll(sales.query);
    // A text with a comma is put in double quotes. One that has double quotes itself gets single
    // quotes around it, and its own single quote becomes a double one, so it's turns into it"s.
    // The empty line gives no row.
    EXPECT_EQ(platform::readFile(folder + "/Sales.csv").value(),
              "Product,Note\n\"Nuts, big\",'say \"it\"s\", he said'\n\"'Bolts' x\",1\n");
}

TEST(SourceExtract, ContinuesInFurtherFiles) {
    const Sales sales("Product\nNuts\nBolts\n", {"Product"});
    const std::string base = sales.model.file("part");
    // The lambda shares ownership, so the extract lives as long as the watcher. With a limit of
    // 10, each row gets a file of its own, and each file repeats the heading.
    openSource().watchNext([extract = std::make_shared<SourceExtract>(base, sales.query, 10)](
                               const SourceSession& source) { extract->write(source); });
    readAll(sales.query);
    EXPECT_EQ(platform::readFile(base + ".csv").value(), "Product\nNuts\n");
    EXPECT_EQ(platform::readFile(base + ".1.csv").value(), "Product\nBolts\n");
}

}  // namespace
}  // namespace engine
