// Headings that are cut off show whole as tips.
#pragma once

class QHeaderView;

namespace desktop {

void showCutHeadings(QHeaderView& headings);

}  // namespace desktop
