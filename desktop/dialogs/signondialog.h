// Asks for a user and a password.
//
//     SignOnDialog dialog({.title = "Database Logon (Sales)",
//                          .heading = "Database Logon",
//                          .text = "Enter a user ID and password that is valid for the database."}, user, this);
//     if (dialog.run()) connect(dialog.user(), dialog.password());
//
// The password lives in the dialog alone and is never shown, logged or stored.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "desktop/dialogs/dialog.h"

namespace desktop {

struct SignOnTexts {
    std::string title, heading, text;
    std::string user = "&User ID:";  // empty: only a password is asked for
    std::string password = "&Password:", ok = "&Log On", cancel = "Cancel";
    std::string missing = "Please enter a user ID. It is required.";
    std::string notice = "Only those who were given these may use them.";
    std::vector<std::pair<std::string, std::string>> facts = {};  // label and value: "Server:", "finance"
};

class SignOnDialog : public Dialog {
  public:
    SignOnDialog(const SignOnTexts& texts, std::string user, QWidget* parent = nullptr, std::string password = {});
    ~SignOnDialog() override;

    const std::string& user() const { return user_; }
    const std::string& password() const { return password_; }

  private:
    std::string user_, password_;
};

}  // namespace desktop
