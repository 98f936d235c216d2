/*
 * Lays out and paints the bar. The back button only emits backRequested(), so whoever is connected
 * decides where it leads. The side paddings are set again at each resize, and the button's name
 * with each change of the language.
 */
#include "ui/common/page_header_bar.h"

#include "ui/common/layout.h"
#include "ui/common/toolkit_texts.h"

#include <QHBoxLayout>
#include <QPainter>

namespace vossik {

PageHeaderBar::PageHeaderBar(const UiText& title, QWidget* parent)
    : Localized(parent)
    , m_row(new QHBoxLayout(this))
    , m_back(new AppButton([](const AppTheme& theme) {
        ButtonStyle style = appButtonStyle(theme, ButtonKind::icon);
        style.background = theme.palette.raisedSurface;
        style.border = theme.palette.border;
        style.foreground = theme.palette.textPrimary;
        return style;
    }))
    , m_title(new TextLabel(appTextTheme::titleLarge, title)) {
    m_back->setIcon(Icon::back, 20);
    m_back->setFixedSize(48, 48);
    connect(m_back, &QPushButton::clicked, this, &PageHeaderBar::backRequested);
    // The 13 at the bottom is 12 and the line of 1 that paintEvent() draws there; the sides are
    // set in resizeEvent().
    m_row->setContentsMargins(0, 12, 0, 13);
    m_row->setSpacing(12);
    m_row->addWidget(m_back);
    m_row->addWidget(m_title, 1);
}

void PageHeaderBar::setTrailing(QWidget* trailing) {
    // The title takes the spare width, so this stands at the far end.
    m_row->addWidget(trailing);
}

void PageHeaderBar::resizeEvent(QResizeEvent*) {
    const int padding = pagePadding(this);
    m_row->setContentsMargins(padding, 12, padding, 13);
}

void PageHeaderBar::retranslate(const AppLocalizations&) {
    m_back->setName(backLabel());
}

void PageHeaderBar::paintEvent(QPaintEvent*) {
    const AppPalette palette = appPaletteOf(this);
    QPainter painter(this);
    painter.fillRect(rect(), palette.canvas);
    paintSurface(painter, {0, height() - 1.0, double(width()), 1}, {.background = palette.border});
}

} // namespace vossik
