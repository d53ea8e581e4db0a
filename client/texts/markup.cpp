/*
 * Turns formatted text into markup and back, as XML elements or as a string of tags. Both ways of
 * reading feed one Builder: readElements() walks XML nodes, fromMarkup() goes through the tokens
 * of a TagReader, and start(), text() and end() are called in document order, with take() last.
 * The Builder keeps the current look and a stack of outer ones, so the order of these calls
 * decides how a run looks. Writing goes through writeParagraph() in both cases. Pictures stand
 * beside the text and go through a PictureForm, which decides how an image is stored.
 */
#include "client/texts/markup.h"

#include <sstream>
#include <utility>

#include "client/support/texts/matching.h"
#include "client/support/texts/tagreader.h"
#include "client/texts/style.h"
#include "platform/text/text.h"

namespace texts {

namespace {

using formats::Align;
using formats::Font;
using formats::TextLines;
using platform::equalIgnoringCase;

constexpr std::string_view FixedBlank = "\u00A0";

// Every second blank of a row is fixed, and those at both ends.
std::string keepBlanks(const std::string& text) {
    std::string kept;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // "a  b" keeps its first blank plain and gets a fixed one behind it, so readers that fold
        // rows of blanks still show two. The test for 0 comes first, as back() needs a character
        // in `kept`.
        const bool isFixed = i == 0 || i + 1 == text.size() || kept.back() == ' ';
        if (text[i] == ' ' && isFixed)
            kept += FixedBlank;
        else
            kept += text[i];
    }
    return kept;
}

const char* nameOf(Align align) {
    return align == Align::Center ? "Center" : align == Align::Right ? "Right" : nullptr;
}

// Runs of one look share a `Span`.
void writeParagraph(pugi::xml_node element, const Paragraph& paragraph) {
    // Left is written as no attribute, which reads back as the alignment of the division round it,
    // or else as left.
    if (const char* align = nameOf(paragraph.align)) element.append_attribute("Align") = align;
    pugi::xml_node text;
    const Run* before = nullptr;
    for (const Run& run : paragraph.runs) {
        // Being a variable doesn't count here: such a run joins its neighbours in the Span as long
        // as font and direction are the same.
        if (before == nullptr || before->font != run.font || before->isRightToLeft != run.isRightToLeft) {
            text = element.append_child("Span");
            if (run.isRightToLeft) text.append_attribute("DIR") = "RTL";
            text.append_attribute("Style") = styleOf(run.font).c_str();
            if (run.font.isBold()) text = text.append_child("B");
        }
        before = &run;
        if (run.isVariable) {
            text.append_child("Var").text() = run.text.c_str();
            continue;
        }
        // Readers drop tabs that stand alone, unless these say that they are text.
        const std::string kept = keepBlanks(run.text);
        // keepBlanks() leaves tabs alone but fixes a blank at either end, so a run of one blank
        // isn't caught here.
        const bool mayBeDropped = kept.find_first_not_of(" \t") == std::string::npos;
        text.append_child(mayBeDropped ? pugi::node_cdata : pugi::node_pcdata).set_value(kept.c_str());
    }
}

// Takes tags and texts in their order, whoever reads them.
class Builder {
  public:
    template <class Attributes>
    void start(std::string_view name, Attributes&& attribute) {
        const auto is = [name](std::string_view other) { return equalIgnoringCase(name, other); };
        if (is("P") || is("Div")) {
            startParagraph(attribute("Align"), is("Div"));
        } else if (is("Br")) {
            // "a<Br>b" gives two paragraphs with one alignment. paragraph() opens one where none
            // is open, so a Br at the start has a paragraph to end.
            const Align align = paragraph().align;
            isOpen_ = false;
            open(align);
        } else if (is("Var")) {
            isVariable_ = true;
        } else if (is("Span") || is("Font")) {
            // Saved before the attributes change it, as end() puts back just this.
            formats_.push_back(now_);
            const auto style = attribute("Style"), color = attribute("Color"), face = attribute("Face"),
                       size = attribute("Size");
            // The style goes first, so that the attributes behind it win where both name the same
            // thing.
            if (style) applyStyle(*style, now_.font);
            if (color) now_.font.color = support::htmlColor(*color);
            if (face && !face->empty()) now_.font.face = *face;
            if (size) now_.font.setPoints(support::pointsOfHtmlSize(*size));
            if (attribute("Dir")) now_.isRightToLeft = true;
            if (paragraph().runs.empty()) add({});  // whose font an empty paragraph keeps
        } else if (!setStyle(name, true)) {
            // An unknown tag shows as text without its attributes. Its end tag leaves nothing, as
            // end() doesn't look at what setStyle() returns.
            text("<" + std::string(name) + ">");
        }
    }

    void end(std::string_view name) {
        const auto is = [name](std::string_view other) { return equalIgnoringCase(name, other); };
        if (is("P") || is("Div")) {
            // While no paragraph is open, blank text is dropped and other text opens a new one.
            isOpen_ = false;
            if (is("Div") && !aligns_.empty()) aligns_.pop_back();
        } else if (is("Var")) {
            isVariable_ = false;
        } else if (is("Span") || is("Font")) {
            if (formats_.empty()) return;
            now_ = std::move(formats_.back());
            formats_.pop_back();
        } else {
            setStyle(name, false);
        }
    }

    void text(std::string text) {
        text = support::replaceAll(text, FixedBlank, " ");
        // Lines of the markup aren't those of the text.
        const bool isBlank = text.find_first_not_of(" \t\r\n") == std::string::npos;
        // The blank in "<B>a</B> <B>b</B>" is text and stays, as a paragraph is open and it holds
        // no line break.
        if (isBlank && (!isOpen_ || text.find('\n') != std::string::npos)) return;
        for (char& character : text)
            if (character == '\n' || character == '\r') character = ' ';
        if (isVariable_ || text.find(Mark) == std::string::npos) return add(std::move(text));
        for (Paragraph& marked : fromPlainText(text, now_.font).paragraphs)
            for (Run& run : marked.runs) {
                // fromPlainText() gets the font but not the direction, so that is set here. The
                // runs join the open paragraph, however many paragraphs come back.
                run.isRightToLeft = now_.isRightToLeft;
                paragraph().runs.push_back(std::move(run));
            }
    }

    RichText take() { return tidied(std::move(text_)); }

  private:
    struct Format {
        Font font = usualFont();
        bool isRightToLeft = false;
    };

    bool setStyle(std::string_view name, bool on) {
        Font& font = now_.font;
        if (equalIgnoringCase(name, "B"))
            font.weight = on ? Font::Bold : Font::Normal;
        else if (equalIgnoringCase(name, "I"))
            font.italic = on;
        else if (equalIgnoringCase(name, "U"))
            font.lines = on ? TextLines::Under : TextLines::None;
        else if (equalIgnoringCase(name, "S"))
            font.strikeOut = on;
        else
            return false;
        return true;
    }

    void startParagraph(std::optional<std::string_view> told, bool isDivision) {
        const Align outer = aligns_.empty() ? Align::Left : aligns_.back();
        // Without an Align the division round it decides; an Align other than center or right
        // means left, even in a centred division.
        const Align align = !told                                ? outer
                            : equalIgnoringCase(*told, "Center") ? Align::Center
                            : equalIgnoringCase(*told, "Right")  ? Align::Right
                                                                 : Align::Left;
        // Pushed even when it is inherited, so that the end of a Div takes off its own entry.
        if (isDivision) aligns_.push_back(align);
        // A paragraph in a division begins with that.
        if (isOpen_ && text_.paragraphs.back().runs.empty()) text_.paragraphs.pop_back();
        // "<Div><P>" thus gives one paragraph, not an empty one first. An empty paragraph that was
        // closed, as in "<P></P><P>", isn't taken off here.
        open(align);
    }

    void open(Align align) {
        text_.paragraphs.push_back({.runs = {}, .align = align});
        isOpen_ = true;
    }
    Paragraph& paragraph() {
        if (!isOpen_) open(aligns_.empty() ? Align::Left : aligns_.back());
        return text_.paragraphs.back();
    }
    void add(std::string text) {
        paragraph().runs.push_back({std::move(text), now_.font, isVariable_, now_.isRightToLeft});
    }

    RichText text_;
    Format now_;
    std::vector<Format> formats_;  // of the elements round this one
    std::vector<Align> aligns_;    // likewise
    // While isOpen_ holds, text_.paragraphs has a last element, which takes the new runs; back()
    // relies on that.
    bool isOpen_ = false, isVariable_ = false;
};

// Goes through all below an element without regard to how deep that is.
void readElements(pugi::xml_node root, Builder& builder) {
    const auto attributeOf = [](pugi::xml_node element) {
        return [element](std::string_view name) -> std::optional<std::string_view> {
            for (const pugi::xml_attribute& each : element.attributes())
                if (equalIgnoringCase(each.name(), name)) return each.value();
            return std::nullopt;
        };
    };
    // For "<P><B>a</B>c</P>" the calls are start P, start B, text a, end B, text c, end P. The
    // root itself gets none.
    for (pugi::xml_node node = root.first_child(); node;) {
        const bool isPicture = node.name() == std::string_view("Picture");
        if (node.type() == pugi::node_element && !isPicture) builder.start(node.name(), attributeOf(node));
        if (node.type() == pugi::node_pcdata || node.type() == pugi::node_cdata) builder.text(node.value());
        if (node.first_child() && !isPicture) {
            node = node.first_child();
            continue;
        }
        while (node != root) {
            if (node.type() == pugi::node_element && !isPicture) builder.end(node.name());
            if (node.next_sibling()) break;
            node = node.parent();
        }
        // Back at the root the walk is over; its next sibling would lead out of the element.
        node = node == root ? pugi::xml_node() : node.next_sibling();
    }
}

constexpr std::pair<Align, const char*> pictureAligns[] = {
    {Align::Left, "left"}, {Align::Center, "center"}, {Align::Right, "right"}};

void writePicture(pugi::xml_node element, const Picture& picture, const PictureForm& form) {
    const page::Rect& place = picture.place;
    for (const auto& [name, value] :
         {std::pair("T", place.top), {"L", place.left}, {"R", place.right}, {"B", place.bottom}})
        element.append_attribute(name) = value;
    for (const auto& [align, name] : pictureAligns)
        if (align == picture.align) element.append_attribute("Align") = name;
    form.write(element, picture);
}

}  // namespace

const PictureForm& PictureForm::bytes() {
    static const PictureForm form = {
        .write =
            [](pugi::xml_node element, const Picture& picture) {
                // The encoded bytes are a temporary, which lives until this statement has copied
                // them into the document.
                element.append_child("ImageSpec").append_attribute("Specification") =
                    pack(*picture.image).toBase64().constData();
            },
        .read =
            [](pugi::xml_node element) {
                return unpack(QByteArray::fromBase64(element.child("ImageSpec").attribute("Specification").value()));
            },
    };
    return form;
}

void write(pugi::xml_node frame, const RichText& text, const PictureForm& form) {
    if (!text.paragraphs.empty()) {
        pugi::xml_node element = frame.append_child("Text");
        for (const Paragraph& paragraph : text.paragraphs) writeParagraph(element.append_child("P"), paragraph);
    }
    for (const Picture& picture : text.pictures) writePicture(frame.append_child("Picture"), picture, form);
}

RichText read(pugi::xml_node frame, const PictureForm& form) {
    const pugi::xml_node own = frame.child("Text"), element = own ? own : frame;
    // Pictures don't count, as they may stand right in the frame. Without other elements the
    // content is one string of tags, written as characters.
    const bool hasElements = element.find_child([](const pugi::xml_node& each) {
        return each.type() == pugi::node_element && each.name() != std::string_view("Picture");
    });
    RichText text;
    if (hasElements) {
        Builder builder;
        readElements(element, builder);
        text = builder.take();
    } else {
        text = fromMarkup(element.text().get());
    }
    for (const pugi::xml_node& each : frame.children("Picture")) {
        Picture picture{.image = form.read(each)};
        // A picture whose form gives no image is left out and doesn't stop the rest.
        if (picture.image == nullptr) continue;
        picture.place = {each.attribute("L").as_int(), each.attribute("T").as_int(), each.attribute("R").as_int(),
                         each.attribute("B").as_int()};
        for (const auto& [align, name] : pictureAligns)
            if (equalIgnoringCase(each.attribute("Align").value(), name)) picture.align = align;
        text.pictures.push_back(std::move(picture));
    }
    return text;
}

std::string toMarkup(const RichText& text, const char* paragraph) {
    pugi::xml_document document;
    for (const Paragraph& each : text.paragraphs) writeParagraph(document.append_child(paragraph), each);
    std::ostringstream out;
    // Raw output adds no line breaks or indents, which could end up in the text.
    document.save(out, "", pugi::format_raw | pugi::format_no_declaration, pugi::encoding_utf8);
    // Here tabs may stand alone. All other "<" and ">" of texts are written as references.
    return support::replaceAll(support::replaceAll(out.str(), "<![CDATA[", ""), "]]>", "");
}

RichText fromMarkup(std::string_view markup) {
    support::TagReader reader(markup);
    // Stays at the start where there is no body tag, so fragments can be read as well as whole
    // pages.
    reader.skipToBody();
    Builder builder;
    while (reader.next()) {
        if (reader.kind() == support::TagReader::Kind::Text) builder.text(reader.text());
        if (reader.kind() == support::TagReader::Kind::Start)
            builder.start(reader.name(), [&](std::string_view name) { return reader.attribute(name); });
        if (reader.kind() == support::TagReader::Kind::End) builder.end(reader.name());
    }
    return builder.take();
}

}  // namespace texts
