/*
 * Builds settings pages from pressable rows and from titled cards that stack them. A row lays out
 * an icon, its texts and an end widget, which starts as an arrow and gives way to a switch or
 * another widget. With a switch, the row itself holds the checked state and the switch mirrors it.
 * The card's panel reads the geometry of its layout when it paints, so the parting lines follow
 * rows that move or hide.
 */
#include "ui/common/section_card.h"

#include "ui/common/text_label.h"
#include "ui/common/toggle_switch.h"

#include <QPainter>
#include <QVBoxLayout>

namespace vossik {

constexpr int rowPadding = 16;

// Draws a line above each row but the first.
class RowsPanel : public Panel {
public:
    using Panel::Panel;

protected:
    void paintEvent(QPaintEvent* event) override {
        Panel::paintEvent(event);
        QPainter painter(this);
        const QColor line = appThemeOf(this).palette.border;
        bool isFirst = true;
        for (int i = 0; i < layout()->count(); ++i) {
            const QLayoutItem* item = layout()->itemAt(i);
            // A hidden row counts as empty: it gets no line, and if the first row is hidden, the
            // next visible one goes without.
            if (item->isEmpty())
                continue;
            // In a panel 400 wide the line runs from 16 to 384; paintSurface keeps it at least one
            // screen pixel thick.
            if (!isFirst)
                paintSurface(
                    painter,
                    {double(rowPadding), double(item->geometry().top()), width() - 2.0 * rowPadding, 1},
                    {.background = line});
            isFirst = false;
        }
    }
};

SettingRow::SettingRow(Icon icon, const UiText& title, const UiText& subtitle, QWidget* parent)
    : TappableSurface({}, parent)
    , m_titleText(title)
    , m_row(new QHBoxLayout(this))
    , m_subtitle(new TextLabel({13, 400, 1.4, &AppPalette::textSecondary}))
    , m_end(new IconLabel(Icon::next, 18, &AppPalette::textTertiary)) {
    setRadius(17);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Preferred);
    auto* titleLabel = new TextLabel({15, 500, 1.4}, title);
    titleLabel->setMaximumLines(2);
    m_subtitle->setMaximumLines(0);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(2);
    texts->addWidget(titleLabel);
    texts->addWidget(m_subtitle);
    m_row->setContentsMargins(rowPadding, 12, rowPadding, 12);
    m_row->setSpacing(14);
    if (icon != Icon::none)
        m_row->addWidget(new IconLabel(icon, 20));
    m_row->addLayout(texts, 1);
    m_row->addWidget(m_end);
    setMinimumHeight(56);
    // Has to follow addLayout(), which gives the label its parent: showing it without one would
    // open it as a separate window.
    setSubtitle(subtitle);
}

// The function holds copies of both texts, so it must be set anew when the subtitle changes.
// "Title" and "About" give "Title. About"; an empty subtitle adds no full stop.
void SettingRow::showName() {
    setText([title = m_titleText, subtitle = m_subtitleText](const AppLocalizations& strings) {
        const QString about = subtitle.in(strings);
        return title.in(strings) + (about.isEmpty() ? about : QStringLiteral(". ") + about);
    });
}

void SettingRow::setSubtitle(const UiText& subtitle) {
    m_subtitleText = subtitle;
    m_subtitle->setText(subtitle);
    m_subtitle->setVisible(!subtitle.isEmpty());
    showName();
}

void SettingRow::setSwitch(bool isOn) {
    if (!m_switch) {
        m_switch = new ToggleSwitch;
        m_switch->setFocusPolicy(Qt::NoFocus); // the row is what is pressed
        m_switch->setAttribute(Qt::WA_TransparentForMouseEvents);
        setTrailing(m_switch);
        setCheckable(true);
        connect(this, &QAbstractButton::toggled, m_switch, &QAbstractButton::setChecked);
    }
    // Works only once the row is checkable and connected: a change then reaches the switch through
    // toggled. It emits no clicked, so listeners hear of the user's presses alone.
    setChecked(isOn);
}

void SettingRow::setValue(const UiText& value) {
    if (!m_value) {
        m_value = new TextLabel({14, 500, 1.4, &AppPalette::textSecondary});
        m_row->insertWidget(m_row->indexOf(m_end), m_value);
    }
    m_value->setText(value);
}

void SettingRow::setTrailing(QWidget* trailing) {
    // Deleting the widget also takes it out of the layout, so its successor comes last, after a
    // value if there is one.
    delete m_end;
    m_end = trailing;
    m_row->addWidget(trailing);
}

SectionCard::SectionCard(const UiText& title, const UiText& subtitle, QWidget* parent)
    : QWidget(parent)
    , m_header(new QHBoxLayout) {
    auto* panel = new RowsPanel;
    m_rows = new QVBoxLayout(panel);
    m_rows->setContentsMargins(1, 1, 1, 1);
    m_rows->setSpacing(0);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(2);
    for (const auto& [text, style] :
         {std::pair(title, appTextTheme::titleMedium),
          std::pair(subtitle, TextStyle{13, 400, 1.4, &AppPalette::textSecondary})})
        if (!text.isEmpty()) {
            auto* label = new TextLabel(style, text);
            label->setMaximumLines(0);
            texts->addWidget(label);
        }
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(12);
    m_header->setSpacing(12);
    m_header->addLayout(texts, 1);
    // With neither title nor subtitle the header is deleted together with texts, its child, and
    // m_header is null from then on.
    if (texts->count() > 0)
        column->addLayout(m_header);
    else
        delete std::exchange(m_header, nullptr);
    column->addWidget(panel);
}

void SectionCard::setTrailing(QWidget* trailing) {
    m_header->addWidget(trailing);
}

void SectionCard::addRow(QWidget* row) {
    m_rows->addWidget(row);
}

// The padded wrapper is one item among the rows, so it is parted by a line like them.
void SectionCard::add(QWidget* content) {
    auto* padded = new QWidget;
    auto* layout = new QVBoxLayout(padded);
    layout->setContentsMargins(rowPadding, rowPadding, rowPadding, rowPadding);
    layout->addWidget(content);
    m_rows->addWidget(padded);
}

} // namespace vossik
