// A text in the form in which reports, preferences and scripts have it:
//
//   <TextFrame Type="title">
//     <Text>
//       <P Align="Center"><Span Style="font-family:'Arial';font-size:12pt">Sales, <B><Var>Date</Var></B></Span></P>
//     </Text>
//     <Picture T="0" L="0" R="64" B="64" Align="right"><ImageSpec Specification="KAAAAEAAAABAAAAAAQAY..."/></Picture>
//
// XML readers drop blanks that stand alone, so some are written as blanks at which no line breaks. Read, they are usual
// ones again.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include <pugixml.hpp>

#include "client/texts/richtext.h"

namespace texts {

// Who keeps pictures in another way than as their bytes says how.
struct PictureForm {
    std::function<void(pugi::xml_node picture, const Picture&)> write;
    std::function<std::shared_ptr<const QImage>(pugi::xml_node picture)> read;
    static const PictureForm& bytes();
};

void write(pugi::xml_node frame, const RichText& text, const PictureForm& form = PictureForm::bytes());
// What is damaged is left out.
RichText read(pugi::xml_node frame, const PictureForm& form = PictureForm::bytes());

// Only the text, in one line. HTML has "Div" for "P".
std::string toMarkup(const RichText& text, const char* paragraph = "P");
// Takes simple HTML of others, too.
RichText fromMarkup(std::string_view markup);

}  // namespace texts
