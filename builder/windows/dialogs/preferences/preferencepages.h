// The pages of the preferences. Most are rows of a table; directories, colours and logging have code of their own.
#pragma once

#include <span>

#include "builder/diagram/painting.h"
#include "builder/windows/dialogs/preferences/preferencecopy.h"
#include "desktop/sheets/page.h"

namespace desktop {
class Form;
}

namespace windows {

struct PreferenceRow {
    enum Control { Check, Number, List } control;
    const char* caption;
    MessageId key;
    double least = 0, most = 2'147'483'647;  // of a number
    MessageId entries = MessageId::None;     // of a list
    int first = 0;                           // the value of its first entry
};
struct PreferencePageRows {
    const char* title;
    int help;
    std::span<const PreferenceRow> rows;
};
std::span<const PreferencePageRows> preferencePages();

class PreferencePage : public desktop::Page {
  public:
    explicit PreferencePage(PreferenceCopy& copy, std::span<const PreferenceRow> rows = {})
        : copy_(copy), rows_(rows) {}
    void build() override;

  protected:
    void addRow(desktop::Form& form, const PreferenceRow& row);
    PreferenceCopy& copy_;

  private:
    const std::span<const PreferenceRow> rows_;
};

// Directories that don't exist are made, when the user says so.
class DirectoryPage : public PreferencePage {
  public:
    using PreferencePage::PreferencePage;
    void build() override;
    bool leave() override;
};

// What the title of a sheet tells of its object.
class TitlePage : public PreferencePage {
  public:
    using PreferencePage::PreferencePage;
    void build() override;

  private:
    std::map<int, bool> parts_;
};

class LoggingPage : public PreferencePage {
  public:
    using PreferencePage::PreferencePage;
    void build() override;

  private:
    bool isOn_ = false, isPeriodic_ = false;
};

class ViewerPreferencePage : public PreferencePage {
  public:
    using PreferencePage::PreferencePage;
    void build() override;
};

// Colours of a view, each with a button that shows it.
struct ColourRow {
    const char* caption;
    MessageId key;
    int standard;
    QColor diagram::Look::*desktop = nullptr;  // what counts in place of the standard colour
};
class ColourPage : public PreferencePage {
  public:
    ColourPage(PreferenceCopy& copy, std::span<const ColourRow> colours) : PreferencePage(copy), colours_(colours) {}
    void build() override;

  private:
    virtual void addMore(desktop::Form&) {}
    const std::span<const ColourRow> colours_;
};

// With the font of its texts; without a choice that of the desktop.
class DiagramPage : public ColourPage {
  public:
    explicit DiagramPage(PreferenceCopy& copy);

  private:
    void addMore(desktop::Form& form) override;
    void chooseFont();
};
std::span<const ColourRow> mapColours();

}  // namespace windows
