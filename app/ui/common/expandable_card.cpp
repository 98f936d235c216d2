/*
 * Builds a card from a pressable header and an optional content area below it. Pressing the header
 * toggles its checked state, which leads to setExpanded, where the arrow, the content and the
 * signal follow. Content can be set or replaced in either state and takes over the current one.
 */
#include "ui/common/expandable_card.h"

#include "ui/common/text_label.h"

#include <QHBoxLayout>

namespace vossik {

ExpandableCard::ExpandableCard(Icon icon, const UiText& title, const UiText& summary, QWidget* parent)
    : Panel(parent)
    , m_header(new TappableSurface(title))
    , m_row(new QHBoxLayout(m_header))
    , m_summary(new TextLabel({13, 400, 1.4, &AppPalette::textSecondary}))
    , m_arrow(new IconLabel(Icon::expand, 18, &AppPalette::textTertiary)) {
    auto* titleLabel = new TextLabel({15, 600, 1.4}, title);
    titleLabel->setMaximumLines(2);
    m_summary->setMaximumLines(2);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(2);
    texts->addWidget(titleLabel);
    texts->addWidget(m_summary);
    m_row->setContentsMargins(16, 12, 16, 12);
    m_row->setSpacing(14);
    if (icon != Icon::none)
        m_row->addWidget(new IconLabel(icon, 20));
    // The stretch gives spare width to the texts and so keeps the arrow at the far end.
    m_row->addLayout(texts, 1);
    m_row->addWidget(m_arrow);
    m_header->setRadius(17);
    m_header->setMinimumHeight(56);
    m_header->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Preferred);
    m_header->setCheckable(true); // screen readers tell whether it is open
    connect(m_header, &QAbstractButton::toggled, this, &ExpandableCard::setExpanded);

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(1, 1, 1, 1);
    column->setSpacing(0);
    column->addWidget(m_header);
    setSummary(summary);
}

void ExpandableCard::setSummary(const UiText& summary) {
    m_summary->setText(summary);
    m_summary->setVisible(!summary.isEmpty());
}

void ExpandableCard::setTrailing(QWidget* trailing) {
    // The arrow is the last item, so this index is just before it. A second trailing widget lands
    // between the first one and the arrow.
    m_row->insertWidget(m_row->count() - 1, trailing);
}

void ExpandableCard::setContent(QWidget* content) {
    if (m_content) {
        // Deletion waits for the event loop, so the old content is hidden now to leave no trace
        // beside the new.
        m_content->hide();
        m_content->deleteLater();
    }
    m_content = new QWidget;
    auto* padded = new QVBoxLayout(m_content);
    padded->setContentsMargins(16, 4, 16, 16);
    padded->addWidget(content);
    layout()->addWidget(m_content);
    placeInTabOrder(m_header, m_content);
    m_content->setVisible(m_isExpanded);
}

void ExpandableCard::setExpanded(bool isExpanded) {
    // Also ends the loop with the header: setChecked below emits toggled, which calls this method
    // again with the value already stored. Hence m_isExpanded has to be set before setChecked.
    if (isExpanded == m_isExpanded)
        return;
    m_isExpanded = isExpanded;
    m_header->setChecked(isExpanded);
    m_arrow->setIcon(isExpanded ? Icon::collapse : Icon::expand);
    if (m_content)
        m_content->setVisible(isExpanded);
    Q_EMIT expandedChanged(isExpanded);
}

} // namespace vossik
