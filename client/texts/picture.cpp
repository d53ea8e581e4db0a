/*
 * Reads picture files into images for texts, and turns images into the bytes that reports keep and
 * back. readPicture limits the pixels of a file, placed gives an image its first size, and placeIn
 * later shifts that place by the alignment. pack and unpack are a pair: the stored bytes begin
 * with the header that tells size and depth, and unpack has layoutOf check it before it puts the
 * file header in front again and lets Qt decode the whole.
 */
#include "client/texts/picture.h"

#include <algorithm>
#include <optional>

#include <QBuffer>
#include <QImageReader>
#include <QtEndian>

namespace texts {

namespace {

constexpr int MostDots = 300;     // of a picture that is put into a text, unless it is narrow
constexpr int MostPixels = 2400;  // of a photo: so many make a good print over the whole width of a page

constexpr qsizetype FileHeaderSize = 14;  // which reports leave away
constexpr std::uint32_t CoreHeader = 12, InfoHeader = 40, HeaderWithAlpha = 108;
constexpr std::uint32_t Plain = 0, Masks = 3;  // ways to store pixels; all others are packed ones
constexpr std::size_t MaskBytes = 12;          // behind a header that has no room for them

// What a header tells, all of it checked against the bytes that are there.
struct Layout {
    std::size_t pixels = 0;  // where they begin
};

// Gives 0 for a number that would pass the end, so short input needs no check at each field. It
// only refers to the bytes, which have to outlive it.
class Reader {
  public:
    explicit Reader(const QByteArray& bytes) : bytes_(bytes) {}
    template <class Number>
    Number at(std::size_t offset) const {
        return offset + sizeof(Number) <= size() ? qFromLittleEndian<Number>(bytes_.constData() + offset) : Number{};
    }
    std::size_t size() const { return static_cast<std::size_t>(bytes_.size()); }

  private:
    const QByteArray& bytes_;
};

// Takes only positive sizes, the listed depths, and pixels that are stored plainly or, from 16
// bits on, with masks; all else gives nullopt. With a header of 40 bytes, 8 bits and no number of
// colours, the pixels begin at 40 + 256 * 4 = 1064.
std::optional<Layout> layoutOf(const Reader& header) {
    const auto size = header.at<std::uint32_t>(0);
    constexpr std::uint32_t sizes[] = {CoreHeader, InfoHeader, 52, 56, 64, HeaderWithAlpha, 124};
    if (std::ranges::find(sizes, size) == std::end(sizes) || size > header.size()) return std::nullopt;
    const bool isCore = size == CoreHeader;
    const std::int64_t width = isCore ? header.at<std::uint16_t>(4) : header.at<std::int32_t>(4);
    const std::int64_t height = isCore ? header.at<std::uint16_t>(6) : header.at<std::int32_t>(8);
    const std::uint16_t depth = header.at<std::uint16_t>(isCore ? 10 : 14);
    const std::uint32_t way = isCore ? Plain : header.at<std::uint32_t>(16);
    constexpr std::uint16_t depths[] = {1, 4, 8, 16, 24, 32};
    if (width <= 0 || height <= 0 || std::ranges::find(depths, depth) == std::end(depths)) return std::nullopt;
    if (way != Plain && !(way == Masks && depth >= 16)) return std::nullopt;

    const std::uint32_t most = depth <= 8 ? 1U << depth : 256;
    const std::uint32_t told = isCore ? 0 : header.at<std::uint32_t>(32);
    if (told > most) return std::nullopt;
    // A told number of 0 means the full palette up to 8 bits and none above.
    const std::size_t colors = told != 0 ? told : depth <= 8 ? most : 0;
    const std::size_t pixels = size + (way == Masks && size == InfoHeader ? MaskBytes : 0) + colors * (isCore ? 3 : 4);
    // Rows are filled up to whole groups of 4 bytes: 10 pixels of 24 bits are 240 bits and take 32
    // bytes. In 64 bits the product can't overflow.
    const std::int64_t row = (width * depth + 31) / 32 * 4;
    const std::int64_t left = static_cast<std::int64_t>(header.size()) - static_cast<std::int64_t>(pixels);
    // Dividing what is left, rather than multiplying height by row, keeps huge heights from
    // overflowing. A row has at least 4 bytes, so the divisor isn't 0.
    if (left <= 0 || height > left / row) return std::nullopt;
    return Layout{pixels};
}

// Qt writes no transparent ones.
QByteArray packWithAlpha(const QImage& given) {
    // Here each pixel is one number of 32 bits with alpha on top, just as the masks below tell,
    // and rows need no filling up.
    const QImage image = given.convertToFormat(QImage::Format_ARGB32);
    const std::size_t row = static_cast<std::size_t>(image.width()) * 4;
    // Filled with zeros, so header fields that aren't put below are 0.
    QByteArray bytes(static_cast<qsizetype>(HeaderWithAlpha + row * image.height()), '\0');
    const auto put = [&](std::size_t offset, std::uint32_t number) {
        qToLittleEndian<std::uint32_t>(number, bytes.data() + offset);
    };
    put(0, HeaderWithAlpha);
    put(4, image.width());
    put(8, image.height());
    put(12, 1 | 32 << 16);  // one plane, 32 bits
    put(16, Masks);
    put(20, static_cast<std::uint32_t>(row * image.height()));
    constexpr std::uint32_t masks[] = {0x00FF0000, 0x0000FF00, 0x000000FF, 0xFF000000};
    for (std::size_t i = 0; i < std::size(masks); ++i) put(40 + 4 * i, masks[i]);
    for (int y = 0; y < image.height(); ++y) {
        // With a positive height the bottom row comes first: of 3 rows, row 0 goes to position 2.
        char* to = bytes.data() + HeaderWithAlpha + row * (image.height() - 1 - y);
        qToLittleEndian<std::uint32_t>(image.constScanLine(y), image.width(), to);
    }
    return bytes;
}

}  // namespace

// Shifts only sideways. In a width of 600, a place from 20 to 84 begins at (600 - 64) / 2 = 268
// when centred, and ends at 600 when aligned right.
page::Rect Picture::placeIn(int width) const {
    switch (align) {
        case formats::Align::Left:
            return place.moved(-place.left, 0);
        case formats::Align::Center:
            return place.moved((width - place.width()) / 2 - place.left, 0);
        case formats::Align::Right:
            return place.moved(width - place.right, 0);
        case formats::Align::Default:
            break;
    }
    return place;
}

std::shared_ptr<const QImage> readPicture(const std::string& path) {
    QImageReader reader(QString::fromStdString(path));
    // Has to come before format is asked, so that the bytes decide and not the ending of the
    // file's name.
    reader.setDecideFormatFromContent(true);
    reader.setAutoTransform(true);  // photos say how the camera was held
    const QByteArray kind = reader.format();
    if (kind != "bmp" && kind != "gif" && kind != "jpeg" && kind != "jpg" && kind != "png") return nullptr;
    // Shrinks only if the short side is over 300 and the long one over 2400: 6000 x 4000 is read
    // as 2400 x 1600, but 6000 x 200 stays whole. A size that can't be told beforehand is negative
    // and changes nothing.
    if (const QSize size = reader.size(); std::min(size.width(), size.height()) > MostDots)
        if (std::max(size.width(), size.height()) > MostPixels)
            reader.setScaledSize(size.scaled(MostPixels, MostPixels, Qt::KeepAspectRatio));
    QImage image = reader.read();
    return image.isNull() ? nullptr : std::make_shared<const QImage>(std::move(image));
}

// Needs a pointer that isn't null. An image of 1200 x 800 gets a place of 300 x 200, one of 1200 x
// 200 keeps its size.
Picture placed(std::shared_ptr<const QImage> image) {
    QSize size = image->size();
    if (size.width() > MostDots && size.height() > MostDots) size.scale(MostDots, MostDots, Qt::KeepAspectRatio);
    // Scaling a very long picture can round its short side down to 0, so one dot is the least.
    const page::Rect place{0, 0, std::max(size.width(), 1), std::max(size.height(), 1)};
    return {.image = std::move(image), .place = place};
}

QByteArray pack(const QImage& image) {
    // The format decides, not the pixels: an image with an alpha channel goes this way even if
    // nothing in it is transparent.
    if (image.hasAlphaChannel()) return packWithAlpha(image);
    QByteArray bytes;
    QBuffer file(&bytes);
    file.open(QIODevice::WriteOnly);
    image.save(&file, "BMP");
    return bytes.remove(0, FileHeaderSize);
}

std::shared_ptr<const QImage> unpack(QByteArray bytes) {
    const auto layout = layoutOf(Reader(bytes));
    if (!layout) return nullptr;
    QByteArray header("BM");
    header.resize(FileHeaderSize, '\0');
    // Both numbers count the file header as well, and the size is taken before it is put in front.
    // For bytes from packWithAlpha the pixels begin at 14 + 108 = 122.
    qToLittleEndian(static_cast<std::uint32_t>(FileHeaderSize + bytes.size()), header.data() + 2);
    qToLittleEndian(static_cast<std::uint32_t>(FileHeaderSize + layout->pixels), header.data() + 10);
    QImage image;
    return image.loadFromData(bytes.prepend(header), "BMP") ? std::make_shared<const QImage>(std::move(image))
                                                            : nullptr;
}

}  // namespace texts
