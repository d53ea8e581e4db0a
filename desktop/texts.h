// The few texts that the desktop layer shows by itself. "%1" and so on stand for what is filled in.
#pragma once

#include <initializer_list>

#include <QString>

namespace desktop {

enum class Text {
    Ok,
    Cancel,
    Back,
    Next,
    Finish,
    Stop,
    Details,
    Unexpected,
    UnexpectedHelp,
    Required,
    RequiredHelp,
    TooLong,
    TooLongHelp,
    WholeNumber,
    Number,
    Between,
    DateRefused,
    DateRefusedHelp,
    NotOne,
    PasteNotice,
    PasteRefused,
    PasteIgnored,
    Customize,
    CustomizeEntry,
    MenuNamed,
    AllCommands,
    SeparatorEntry,
    Add,
    Remove,
    Up,
    Down,
    AddSeparator,
    Reset,
    NewItem,
    ChangeItem,
    DeleteItem,
    LaunchItem,
    ItemCaption,
    ItemProgram,
    ItemArguments,
    ItemCopy,
    ItemMinimise,
    NotStarted,
    NotStartedHelp,
    NotPrinted,
    NotPrintedHelp,
    NoRoom,
    NoRoomHelp,
    Printing,
};

QString shown(Text text, std::initializer_list<QString> values = {});

}  // namespace desktop
