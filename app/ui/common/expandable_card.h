// A card that shows a summary, and all of it once it is opened.
#pragma once

#include "ui/common/icons.h"
#include "ui/common/panel.h"
#include "ui/common/tappable_surface.h"

class QHBoxLayout;

namespace vossik {

class TextLabel;

class ExpandableCard : public Panel {
    Q_OBJECT

public:
    // Closed at first.
    ExpandableCard(Icon icon, const UiText& title, const UiText& summary = {}, QWidget* parent = nullptr);

    // What is pressed; keys of tests and the like belong to it.
    TappableSurface& header() const { return *m_header; }
    TextLabel& summary() const { return *m_summary; }
    void setSummary(const UiText& summary);
    // Before the arrow: a StatusChip with a count, for example.
    void setTrailing(QWidget* trailing);
    // Replaces what was there.
    void setContent(QWidget* content);

    void setExpanded(bool isExpanded);

private:
    TappableSurface* m_header;
    QHBoxLayout* m_row;
    TextLabel* m_summary;
    IconLabel* m_arrow;
    QWidget* m_content = nullptr;
    bool m_isExpanded = false;
};

} // namespace vossik
