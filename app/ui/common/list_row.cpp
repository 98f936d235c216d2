/*
 * Paints the rows of a list and arranges the usual one. ListRow keeps the selection and the
 * parting line and draws both; TextRow lays child widgets over that and extends setSelected() with
 * a mark. The children show the texts, while the row's own text is set only for screen readers.
 */
#include "ui/common/list_row.h"

#include "ui/common/text_label.h"

#include <QHBoxLayout>
#include <QPainter>

namespace vossik {

constexpr int rowPadding = 16;

ListRow::ListRow(QWidget* parent)
    : TappableSurface({}, parent) {
    setRadius(10);
}

void ListRow::setSelected(bool isSelected) {
    m_isSelected = isSelected;
    // Screen readers tell whether it is selected.
    setCheckable(isSelected);
    // A click does not change this, as nextCheckState() does nothing; the selection comes from the
    // caller.
    setChecked(isSelected);
    update();
}

void ListRow::setLined(bool isLined) {
    if (isLined == m_isLined)
        return;
    m_isLined = isLined;
    update();
}

QColor ListRow::backdrop(const AppPalette& palette) const {
    return m_isSelected ? colorWithAlpha(visibleOn(this, palette.accent), 0.07) : QColor(Qt::transparent);
}

void ListRow::paintEvent(QPaintEvent*) {
    const AppPalette& palette = appThemeOf(this).palette;
    QPainter painter(this);
    // The line is one pixel high at the lower edge and inset by the padding: in a row 300 wide it
    // runs from 16 to 284.
    if (m_isLined && !m_isSelected)
        paintSurface(painter, {double(rowPadding), height() - 1.0, width() - 2.0 * rowPadding, 1},
                     {.background = colorWithAlpha(palette.border, palette.border.alphaF() * 0.6)});
    paintBox(painter, {.background = backdrop(palette), .radius = 10}, palette.accent);
}

TextRow::TextRow(QWidget* parent)
    : ListRow(parent)
    , m_icon(new IconLabel(Icon::none, 20))
    , m_title(new TextLabel({15, 600, 1.4}))
    , m_subtitle(new TextLabel({13, 400, 1.4, &AppPalette::textSecondary}))
    , m_value(new TextLabel({13, 500, 1.4, &AppPalette::textSecondary}))
    , m_mark(new IconLabel(Icon::check, 18, &AppPalette::accent)) {
    auto* texts = new QVBoxLayout;
    texts->setSpacing(2);
    // The stretches above and below keep the title in the middle when the subtitle is hidden.
    texts->addStretch();
    texts->addWidget(m_title);
    texts->addWidget(m_subtitle);
    texts->addStretch();
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(rowPadding, 6, rowPadding, 6);
    row->setSpacing(14);
    row->addWidget(m_icon);
    row->addLayout(texts, 1);
    row->addWidget(m_value);
    row->addWidget(m_mark);
    m_icon->hide();
    m_mark->hide();
}

void TextRow::setTexts(const QString& title, const QString& subtitle, const QString& value) {
    m_title->setText(title);
    m_subtitle->setText(subtitle);
    m_value->setText(value);
    m_subtitle->setVisible(!subtitle.isEmpty());
    m_value->setVisible(!value.isEmpty());
    QStringList name{title, subtitle, value};
    // Empty parts would leave stray full stops: a title "A" and a value "B" without a subtitle are
    // joined to "A. B".
    name.removeAll({});
    setText(name.join(QStringLiteral(". ")));
}

void TextRow::setIcon(Icon icon, PaletteColor color) {
    m_icon->setIcon(icon);
    m_icon->setColor(std::move(color));
    m_icon->setVisible(icon != Icon::none);
}

void TextRow::setSelected(bool isSelected) {
    ListRow::setSelected(isSelected);
    // Where rows can be selected, all keep the place for the mark.
    QSizePolicy policy = m_mark->sizePolicy();
    // This takes effect with the first call, whichever value it brings; until then the hidden mark
    // takes up no room.
    policy.setRetainSizeWhenHidden(true);
    m_mark->setSizePolicy(policy);
    m_mark->setVisible(isSelected);
}

} // namespace vossik
