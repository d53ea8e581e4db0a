// A report's pool of names, as small as saved queries need it, with its table in a file.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "client/cube/cube.h"
#include "client/queries/references.h"

namespace queries {

// Gives numbers to the levels and categories that saved queries refer to. A number is a place in
// entries_ counted from 1, so entries are added at the end and not removed. write() saves codes
// instead of ids, and read() looks the ids up again in its own cube.
class TestNames : public References {
  public:
    // Keeps a reference, so the cube has to outlive the names.
    explicit TestNames(const cube::Cube& cube) : cube_(cube) {}

    Number number(QmdsId object) override {
        const auto levels = cube_.levels();
        // An id alone does not tell a level from a category, so the cube's levels are searched
        // first and anything else is taken for a category.
        const bool isLevel = std::ranges::find(levels, object, &cube::Level::id) != levels.end();
        const cube::Dimension of =
            isLevel ? cube::Level(cube_, object).dimension() : cube_.category(object).dimension();
        const std::string code = isLevel ? cube::Level(cube_, object).code() : cube_.category(object).code();
        return entry({dimension(of.code()), code, object, isLevel});
    }
    Number missing(int dimension, std::string_view code) override {
        // The id 0 marks the entry as missing: id() then gives 0, as for an unknown number, but
        // find() still gives the code.
        return entry({dimension, std::string(code), 0, false});
    }
    QmdsId id(Number number) const override { return isKnown(number) ? entries_[number - 1].id : 0; }
    Name find(Number number) const override {
        return isKnown(number) ? Name{entries_[number - 1].dimension, entries_[number - 1].code} : Name{};
    }
    int dimension(std::string_view name) override {
        if (name.empty()) return -1;
        auto found = std::ranges::find(dimensions_, name);
        // Adding to the vector makes the old iterator invalid, so the one returned replaces it.
        // Unlike the numbers of entries, these places count from 0, and -1 stands for no
        // dimension.
        if (found == dimensions_.end()) found = dimensions_.emplace(found, name);
        return static_cast<int>(found - dimensions_.begin());
    }
    std::string name(int dimension) const override {
        return dimension >= 0 && dimension < static_cast<int>(dimensions_.size()) ? dimensions_[dimension] : "";
    }

    void write(pugi::xml_node report) const {
        pugi::xml_node pool = report.append_child("DataPool");
        // Dimensions are written before the entries because read() needs their names as soon as it
        // meets an entry.
        for (const std::string& name : dimensions_)
            pool.append_child("Dimension").append_attribute("Code") = name.c_str();
        for (const Entry& entry : entries_) {
            pugi::xml_node node = pool.append_child(entry.isLevel ? "Level" : "Category");
            node.append_attribute("Dimension") = entry.dimension;
            node.append_attribute("Code") = entry.code.c_str();
        }
    }
    // Expects an empty pool: what it reads is added at the end, so earlier entries would shift the
    // numbers that the file refers to.
    void read(pugi::xml_node report) {
        for (const pugi::xml_node node : report.child("DataPool").children()) {
            const std::string code = node.attribute("Code").value();
            const bool isLevel = node.name() == std::string("Level");
            if (node.name() == std::string("Dimension")) {
                dimensions_.push_back(code);
                continue;
            }
            const int place = node.attribute("Dimension").as_int();
            const cube::Dimension in = cube_.dimension(name(place));
            const QmdsId id = isLevel ? cube_.level(in, code).id() : cube_.find(in, code).id();
            // Added without looking for an equal entry, so that the third level or category in the
            // file keeps the number 3.
            entries_.push_back({place, code, id, isLevel});
        }
    }

  private:
    struct Entry {
        int dimension;
        std::string code;
        QmdsId id;
        bool isLevel;
        // The id takes part, so a missing category and a present one with the same code have
        // different numbers.
        bool operator==(const Entry&) const = default;
    };
    bool isKnown(Number number) const { return number >= 1 && number <= entries_.size(); }
    Number entry(const Entry& entry) {
        auto found = std::ranges::find(entries_, entry);
        if (found == entries_.end()) found = entries_.insert(found, entry);
        return static_cast<Number>(found - entries_.begin()) + 1;
    }

    const cube::Cube& cube_;
    std::vector<std::string> dimensions_;
    std::vector<Entry> entries_;
};

}  // namespace queries
