#include "desktop/texts.h"

#include <algorithm>
#include <array>

namespace desktop {
namespace {

struct Row {
    Text text;
    const char* english;
};

constexpr std::array Rows{
    Row{Text::Ok, "OK"},
    Row{Text::Cancel, "Cancel"},
    Row{Text::Back, "&Back"},
    Row{Text::Next, "&Next"},
    Row{Text::Finish, "&Finish"},
    Row{Text::Stop, "&Stop"},
    Row{Text::Details, "&Details"},
    Row{Text::Unexpected, "Something went wrong that wasn’t expected."},
    Row{Text::UnexpectedHelp, "What you did last may not have been carried out. You can go on working."},
    Row{Text::Required, "%1 is missing."},
    Row{Text::RequiredHelp, "Please enter it."},
    Row{Text::TooLong, "%1 takes at most %2 characters."},
    Row{Text::TooLongHelp, "What you entered has %1."},
    Row{Text::WholeNumber, "%1 takes a whole number, such as 30."},
    Row{Text::Number, "%1 takes a number, such as %2."},
    Row{Text::Between, "%1 takes a number from %2 to %3."},
    Row{Text::DateRefused, "%1 doesn’t take “%2”."},
    Row{Text::DateRefusedHelp, "There is no such date, or it isn’t allowed here."},
    Row{Text::NotOne, "“%1” isn’t one."},
    Row{Text::PasteNotice, "Paste Notice"},
    Row{Text::PasteRefused, "Format of the following value is not compatible with this control"},
    Row{Text::PasteIgnored, "\"%1\"\nPaste Command Ignored"},
    Row{Text::Customize, "Customize Menus and Toolbars"},
    Row{Text::CustomizeEntry, "&Customize..."},
    Row{Text::MenuNamed, "%1 menu"},
    Row{Text::AllCommands, "&Commands:"},
    Row{Text::SeparatorEntry, "Separator"},
    Row{Text::Add, "&Add"},
    Row{Text::Remove, "&Remove"},
    Row{Text::Up, "&Up"},
    Row{Text::Down, "Do&wn"},
    Row{Text::AddSeparator, "Add &Separator"},
    Row{Text::Reset, "R&eset"},
    Row{Text::NewItem, "&New Launch Item..."},
    Row{Text::ChangeItem, "C&hange..."},
    Row{Text::DeleteItem, "&Delete"},
    Row{Text::LaunchItem, "Launch Item"},
    Row{Text::ItemCaption, "&Caption:"},
    Row{Text::ItemProgram, "&Program:"},
    Row{Text::ItemArguments, "&Arguments:"},
    Row{Text::ItemCopy, "Copy &first:"},
    Row{Text::ItemMinimise, "&Minimize the main window first"},
    Row{Text::NotStarted, "Could not start application “%1”."},
    Row{Text::NotStartedHelp, "Please check the program of this launch item in “Customize”."},
    Row{Text::NotPrinted, "“%1” could not be printed."},
    Row{Text::NotPrintedHelp, "Please check the printer, or the file’s folder and the room on its disk."},
    Row{Text::NoRoom, "“%1” has no room on this paper."},
    Row{Text::NoRoomHelp, "Please choose larger paper or wider columns."},
    Row{Text::Printing, "Printing “%1”."},
};

}  // namespace

QString shown(Text text, std::initializer_list<QString> values) {
    const auto row = std::ranges::find(Rows, text, &Row::text);
    const QString english = QString::fromUtf8(row->english);
    QString result;
    for (qsizetype i = 0; i < english.size(); ++i) {
        const bool place = english[i] == u'%' && i + 1 < english.size() && english[i + 1].isDigit();
        if (place)
            result += values.begin()[english[++i].digitValue() - 1];
        else
            result += english[i];
    }
    return result;
}

}  // namespace desktop
