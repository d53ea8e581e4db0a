/*
 * Shows the SQL of a query in a field and stores what is typed there; it also chooses the viewer's
 * pages for a source. showObject() fills the field, typing marks the page as modified, and
 * applyChanges() writes the text to the model in one step. The Modify button hands the same query
 * to modifySql() and, unless that was cancelled, shows it afresh.
 */
#include "builder/windows/views/sources/sqlpage.h"

#include <QHBoxLayout>
#include <QPlainTextEdit>
#include <QPushButton>

#include "builder/modelaccess/savepoint.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/views/sources/modifysql.h"
#include "builder/windows/views/sources/sourcepages.h"
#include "builder/windows/views/sources/sourcepreview.h"
#include "desktop/dialogs/edits.h"
#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/text.h"

namespace windows {

void SqlPage::build() {
    text_ = newSqlField(this);
    auto* modify = new QPushButton("&Modify...", this);
    modify->setObjectName("Modify");
    auto* below = new QHBoxLayout;
    below->setContentsMargins(desktop::space::Near, desktop::space::Near, desktop::space::Near, desktop::space::Near);
    below->addWidget(modify);
    below->addStretch();
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(text_);
    layout->addLayout(below);
    setFocusProxy(text_);
    connect(text_, &QPlainTextEdit::modificationChanged, this, [this](bool modified) { setModified(modified); });
    connect(modify, &QPushButton::clicked, this, desktop::guard([this] {
                if (modifySql(BuilderWindow::of(*this), query_)) showObject(query_);
            }));
}

bool SqlPage::showObject(const LwObject& object) {
    const auto column = object.as<LwColumn>();
    query_ = column ? column.source() : object.as<LwDataSource>();
    if (!query_) return false;
    text_->setPlainText(desktop::qt(Edit<LwDataSource>(query_)->sql));
    // Text that was just loaded is no change by the user.
    text_->document()->setModified(false);
    return true;
}

// If storeSql() throws, guarded() gives false. The text and its modified mark then stay, so
// nothing typed is lost.
bool SqlPage::applyChanges() {
    const bool stored = desktop::guarded([this] {
        const LwModel model = BuilderWindow::of(*this).document().model();
        changeInOneStep(model, [&] { storeSql(model, query_, desktop::utf8(desktop::typedText(*text_))); });
    });
    if (stored) text_->document()->setModified(false);
    return stored;
}

std::vector<ViewerPageMaker> sourcePages(const LwObject& object) {
    const auto column = object.as<LwColumn>();
    // A column gets the pages of its source.
    const LwObject source = column ? LwObject(column.source()) : object;
    std::vector<ViewerPageMaker> pages{{"Preview", [] { return new SourcePreview; }}};
    const ObjectType kind = source.kind();
    // Queries of these kinds have the SQL page in front of the preview; other sources have the
    // preview alone.
    if (kind == ObjectType::DefinitionQuery || kind == ObjectType::KelvaneQuery || kind == ObjectType::PackageQuery)
        pages.insert(pages.begin(), {"SQL", [] { return new SqlPage; }});
    return pages;
}

}  // namespace windows
