// What stands beside the caret while somebody types: a list of what completes the word, and the form of the function
// whose arguments are being written. Only some languages have them.
#pragma once

#include <vector>

#include <QPointer>

#include "builder/expression/language.h"

class QKeyEvent;
class QLabel;
class QListWidget;
class QWidget;

namespace expressions {

class ExpressionEdit;

class TypingHelp {
  public:
    TypingHelp(ExpressionEdit& edit, ExpressionLanguage& language) : edit_(edit), language_(language) {}
    ~TypingHelp();
    TypingHelp(const TypingHelp&) = delete;
    TypingHelp& operator=(const TypingHelp&) = delete;

    void typed();  // the text has changed
    void hide();
    // True: the list has taken the key.
    bool takes(const QKeyEvent& key);

  private:
    void showList();
    void showSignature();
    void place(QWidget& shown);
    void complete();
    std::string begunWord() const;

    ExpressionEdit& edit_;
    ExpressionLanguage& language_;
    // They lie in the window over all else, which deletes them when it goes first.
    QPointer<QListWidget> list_;
    QPointer<QLabel> signature_;
    std::vector<Offer> offers_;  // the rows of the list
};

}  // namespace expressions
