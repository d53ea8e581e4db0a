// A picture in a text, and the form in which reports keep it: a bitmap file without its first 14 bytes.
#pragma once

#include <memory>
#include <string>

#include <QByteArray>
#include <QImage>

#include "client/formats/alignment.h"
#include "client/page/geometry.h"

namespace texts {

// Copies share the image, which never changes.
struct Picture {
    std::shared_ptr<const QImage> image;
    page::Rect place{};                              // as stored: at 96 dots an inch, from the text's corner
    formats::Align align = formats::Align::Default;  // within the text's width; Default: where its place says
    std::string file = {};                           // from which it was read; only preferences keep that

    bool operator==(const Picture& other) const {
        return place == other.place && align == other.align && (image == other.image || *image == *other.image);
    }
    // In a text of this width.
    page::Rect placeIn(int width) const;
};

// Null for a file that is no picture. Of a photo only as many pixels as paper can show.
std::shared_ptr<const QImage> readPicture(const std::string& path);
// As it stands in a text at first: no larger than 300 dots, where it is larger both ways.
Picture placed(std::shared_ptr<const QImage> image);

QByteArray pack(const QImage& image);
// Null for what is damaged.
std::shared_ptr<const QImage> unpack(QByteArray bytes);

}  // namespace texts
