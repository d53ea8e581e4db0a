/*
 * Writes a text in one of the forms that scripts can ask for and reads such a form back. The modes
 * with values first replace each variable by what it shows now and then go the same way as the
 * modes without. Reading brings both signs of variables to one sign before it parses anything.
 */
#include "client/texts/scripttext.h"

#include "client/support/texts/matching.h"
#include "client/texts/markup.h"

namespace texts {

namespace {

constexpr const char* HtmlParagraph = "Div";

RichText filled(RichText text, const Situation& situation) {
    for (Paragraph& paragraph : text.paragraphs)
        for (Run& run : paragraph.runs)
            if (run.isVariable) {
                run.text = valueOf(run.text, situation);
                run.isVariable = false;
            }
    // A filled variable may now look just like the run beside it, so the two have to be joined
    // again.
    return tidied(std::move(text));
}

std::string plain(const RichText& text, std::string_view sign) {
    return plainText(text, [&](const std::string& name) { return std::string(sign).append(name).append(sign); });
}

}  // namespace

std::string write(const RichText& text, TextMode mode, const Situation& situation) {
    switch (mode) {
        case TextMode::Plain:
            return plain(text, support::text(support::TextId::VariableMark));
        case TextMode::Marked:
            return plain(text, std::string_view(&Mark, 1));
        case TextMode::Markup:
            return toMarkup(text, HtmlParagraph);
        case TextMode::FilledPlain:
        case TextMode::FilledMarked:
            // No variable is left after filling, so the empty sign never shows.
            return plain(filled(text, situation), {});
        case TextMode::FilledMarkup:
            return toMarkup(filled(text, situation), HtmlParagraph);
    }
    // A script may pass a number outside the enum, such as 3.
    return {};
}

RichText read(std::string_view text, TextMode mode) {
    const std::string marked =
        support::replaceAll(text, support::text(support::TextId::VariableMark), std::string_view(&Mark, 1));
    const bool isMarkup = mode == TextMode::Markup || mode == TextMode::FilledMarkup;
    return isMarkup ? fromMarkup(marked) : fromPlainText(marked);
}

}  // namespace texts
