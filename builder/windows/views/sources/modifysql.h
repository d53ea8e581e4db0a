// Changes the SQL of a query with its first rows at hand. What was typed is applied when its page is left, so that the
// rows show it; Cancel takes all of it back.
#pragma once

#include "builder/modelaccess/model.h"

class QPlainTextEdit;
class QWidget;

namespace windows {

using namespace modelaccess;

class BuilderWindow;

// False: cancelled.
bool modifySql(BuilderWindow& window, const LwDataSource& query);

// A field for SQL, without a frame.
QPlainTextEdit* newSqlField(QWidget* parent);
// From now on the text is the user's: it isn't made anew from the package. Throws what is refused; the model is then as
// before.
void storeSql(const LwModel& model, const LwDataSource& query, const std::string& sql);

}  // namespace windows
