// Reports as archives (`.qmr`): the same report as in a text, in this order.
//
//    1  schema 16                          16  header and footer *
//    3  page layout                        17  view *
//    4  Explorer report: 1                 18  titles *
//    5  current row, column, layer         19  16 colours
//    7  the text, see below                20  16 patterns, their choice (8 bits)
//    8  saved queries                      21  dimension line is shared
//    9  sets, in Reporter reports          22  default font
//   10  a window: shown, left, top         23  0
//   11  formats                            24  automatic exceptions
//   12  suppression                        25  their sensitivity
//   13  dimension line *                   26  choices for PDF files
//   14  value mode                         27  number of a news item
//   15  7                                  28  deployment *
//                                          30  program versions
//                                          31  a text, two numbers
//
// Numbers have 32 bits where nothing else is said. Items with a * stand behind their length. The text is schema 1, its
// length, and what a text report holds below `QuellmarkReport`, without queries, sets and formats. What it says goes
// before items 4, 5, 12, 14, 24 and 25, which only repeat it.
#include <algorithm>

#include "client/cube/cube.h"
#include "client/formats/formatlist.h"
#include "client/grid/grid.h"
#include "client/queries/queries.h"
#include "client/report/compoundfile.h"
#include "client/report/report.h"
#include "platform/compoundfile/compoundfile.h"

namespace report {

namespace {

using grid::AxisId;
using support::ArchiveReader;
using support::ArchiveWriter;
using support::TextId;
using Item = ReportPart::Item;

constexpr std::int32_t Schema = 16, TextSchema = 1;
constexpr std::uint16_t ClassSchema = 1;
constexpr const char *QueriesClass = "CQueryMap", *SetsClass = "CStandardReporting";
constexpr std::size_t SuppressionSize = 2 * sizeof(std::int32_t) + sizeof(std::int16_t) + 2 * sizeof(std::int32_t);

void putNumber(ArchiveWriter& archive, std::int64_t number) {
    archive.put<std::int32_t>(static_cast<std::int32_t>(number));
}

template <class Numbers>
void putNumbers(ArchiveWriter& archive, const Numbers& numbers) {
    for (const auto number : numbers) putNumber(archive, number);
}
template <class Numbers>
void getNumbers(ArchiveReader& archive, Numbers& numbers) {
    for (auto& number : numbers) number = archive.get<std::int32_t>();
}

}  // namespace

std::string Report::archive() const {
    use_ = Use::Archive;
    grid().pool().beginWriting();
    // Written twice: the text, which has all names, must know what is named behind it.
    ArchiveWriter unused;
    writeBehindText(unused);
    ArchiveWriter archive;
    archive.putSchema(Schema);
    pageLayout_.write(archive);
    putNumber(archive, grid().mode() == grid::Mode::Explorer);
    for (const AxisId axis : grid::allAxes) putNumber(archive, grid().current(axis).position);
    const std::string text = archivedText();
    archive.putSchema(TextSchema);
    archive.put<std::uint32_t>(static_cast<std::uint32_t>(text.size()));
    archive.putBytes({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
    writeBehindText(archive);
    return makeCompoundFile(archive.bytes(), {cube().source().format(), grid().mode() == grid::Mode::Explorer});
}

std::string Report::archivedText() const {
    use_ = Use::Archive;
    pugi::xml_document document;
    pugi::xml_node report = document.append_child("QuellmarkReport");
    pugi::xml_node connection = report.append_child("QMDSConnection");
    writeSource(connection, cube().source());
    grid().writeArchived(report.append_child("ReportSpecification"));
    grid().writeNames(connection);
    return printDensely(document);
}

void Report::writeBehindText(ArchiveWriter& archive) const {
    const grid::Settings& settings = grid().settings();
    grid::NamePool& pool = grid().pool();
    archive.putObject(&queries(), QueriesClass, ClassSchema, [&] { queries().write(archive, pool); });
    if (grid().mode() == grid::Mode::Reporter)
        archive.putObject(&grid(), SetsClass, ClassSchema, [&] { grid().write(archive, grid::Grid::Record::Sets); });
    putNumbers(archive, others_.window);
    formats().write(archive, grid());
    grid().write(archive, grid::Grid::Record::Suppression);
    parts_.write(archive, Item::DimensionLine);
    putNumber(archive, static_cast<std::int32_t>(settings.valueMode));
    putNumber(archive, others_.options);
    for (const Item item : {Item::Texts, Item::View, Item::Titles}) parts_.write(archive, item);
    putNumbers(archive, others_.colors);
    putNumbers(archive, others_.patterns);
    archive.put<std::uint8_t>(others_.patternChoice);
    putNumber(archive, sharesLine_);
    formats::write(archive, formats().defaults().font);
    putNumber(archive, 0);
    putNumber(archive, settings.automaticExceptions);
    putNumber(archive, settings.sensitivity);
    pdf_.write(archive);
    archive.putText(newsItem_);
    parts_.write(archive, Item::Deployment);
    const std::vector<std::string>& versions = versions_.all();
    archive.putCount(static_cast<std::uint32_t>(versions.size()));
    for (const std::string& version : versions) archive.putText(version);
    archive.putText(others_.text);
    putNumbers(archive, others_.words);
}

// Gives what the cube lacks.
std::vector<std::string> Report::readArchive(const std::string& file) {
    std::vector<std::uint8_t> contents;
    if (platform::isCompoundFile(file)) {
        auto stream = readContents(file);
        if (!stream) throw ReportError::notOpened(file_.path(), std::string(support::text(TextId::FileDamaged)));
        contents = std::move(*stream);
    } else {
        contents.assign(file.begin(), file.end());
    }
    ArchiveReader archive(contents);
    if (archive.getSchema() != Schema) throw foreign();
    pageLayout_.read(archive);
    archive.getBytes((1 + std::size(grid::allAxes)) * sizeof(std::int32_t));
    if (archive.getSchema() != TextSchema) throw foreign();
    const auto text = archive.getBytes(archive.get<std::uint32_t>());
    pugi::xml_document document;
    if (!document.load_buffer(text.data(), text.size())) throw foreign();
    const pugi::xml_node report = document.child("QuellmarkReport");
    if (!report) throw foreign();
    checkReport(report, file_.path());
    connect(readSource(report.child("QMDSConnection")), true);
    std::vector<std::string> missing = read(report, Use::Archive);
    readBehindText(archive, missing);
    return missing;
}

void Report::readBehindText(ArchiveReader& archive, std::vector<std::string>& missing) {
    const auto expect = [&](std::string_view name, const char* expected) {
        if (name != expected) archive.fail("The report holds something that doesn't belong there");
    };
    archive.getObject([&](std::string_view name, std::uint16_t) {
        expect(name, QueriesClass);
        std::ranges::copy(queries().read(archive, grid().pool()), std::back_inserter(missing));
    });
    if (grid().mode() == grid::Mode::Reporter)
        archive.getObject([&](std::string_view name, std::uint16_t) {
            expect(name, SetsClass);
            grid().read(archive, grid::Grid::Record::Sets);
        });
    getNumbers(archive, others_.window);
    formats().read(archive, grid().pool());
    archive.getBytes(SuppressionSize);
    parts_.read(archive, Item::DimensionLine);
    archive.get<std::int32_t>();
    others_.options = archive.get<std::int32_t>();
    for (const Item item : {Item::Texts, Item::View, Item::Titles}) parts_.read(archive, item);
    getNumbers(archive, others_.colors);
    getNumbers(archive, others_.patterns);
    others_.patternChoice = archive.get<std::uint8_t>();
    sharesLine_ = archive.get<std::int32_t>() != 0;
    formats::readFont(archive);  // the formats have it, too
    archive.getBytes(3 * sizeof(std::int32_t));
    pdf_.read(archive);
    newsItem_ = archive.getText();
    parts_.read(archive, Item::Deployment);
    std::string versions;
    for (auto count = archive.getCount(); count > 0; --count) versions += archive.getText() + ";";
    versions_.read(versions);
    others_.text = archive.getText();
    getNumbers(archive, others_.words);
    // Exceptions of the formats may hide rows and columns.
    grid::Change change(grid());
    grid().touch(grid::Grid::Touched::Formats);
    change.done();
}

ReportError Report::foreign() const {
    return ReportError::notOpened(file_.path(), std::string(support::text(TextId::MadeByAnotherProgram)));
}

}  // namespace report
