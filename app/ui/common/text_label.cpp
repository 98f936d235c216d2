#include "ui/common/text_label.h"

#include <QPainter>
#include <QStyle>
#include <QTextLayout>
#include <cmath>

namespace vossik {

constexpr int unlimited = 1 << 20;

// Text of a right-to-left screen runs that way as soon as it holds a letter that does, whatever comes first.
static Qt::LayoutDirection directionOf(const QString& text, Qt::LayoutDirection screen) {
    const bool hasLetter = std::any_of(text.begin(), text.end(), [](QChar c) {
        return c.direction() == QChar::DirR || c.direction() == QChar::DirAL;
    });
    return hasLetter && (screen == Qt::RightToLeft || text.isRightToLeft()) ? Qt::RightToLeft
                                                                            : Qt::LeftToRight;
}

TextLabel::TextLabel(const TextStyle& style, const QString& text, QWidget* parent)
    : QLabel(text, parent)
    , m_style(style)
    , m_color(style.color) {
    setTextFormat(Qt::PlainText);
    setFont(appFont(style));
}

void TextLabel::setTextStyle(const TextStyle& style) {
    m_style = style;
    m_color = style.color;
    setFont(appFont(style));
    updateGeometry();
    update();
}

void TextLabel::setColor(PaletteColor color) {
    m_color = std::move(color);
    update();
}

void TextLabel::setSelectable() {
    setMaximumLines(0);
    setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
}

void TextLabel::setMaximumLines(int lines) {
    m_maximumLines = lines;
    setWordWrap(lines != 1);
    updateGeometry();
    update();
}

QSize TextLabel::sizeHint() const {
    constexpr int comfortable = 360;
    const QSize whole = layOut(unlimited);
    const bool wraps = m_maximumLines != 1 && whole.width() > comfortable;
    return (wraps ? layOut(comfortable) : whole).grownBy(contentsMargins());
}

QSize TextLabel::minimumSizeHint() const {
    return {std::min(sizeHint().width(), 3 * m_style.size),
            layOut(unlimited).grownBy(contentsMargins()).height()};
}

int TextLabel::heightForWidth(int width) const {
    if (isSelectable())
        return QLabel::heightForWidth(width);
    const QMargins margins = contentsMargins();
    return layOut(width - margins.left() - margins.right()).grownBy(margins).height();
}

void TextLabel::paintEvent(QPaintEvent* event) {
    QColor color = m_color(appPaletteOf(this));
    if (!isEnabled())
        color.setAlphaF(color.alphaF() * 0.5f);
    if (isSelectable()) {
        if (QPalette own = palette(); own.color(QPalette::WindowText) != color) {
            own.setColor(QPalette::WindowText, color);
            setPalette(own);
        }
        return QLabel::paintEvent(event);
    }
    QPainter painter(this);
    painter.setPen(color);
    layOut(contentsRect().width(), &painter);
}

QSize TextLabel::layOut(int width, QPainter* painter) const {
    QString content = text();
    content.replace(u'\n', m_maximumLines == 1 ? QChar(u' ') : QChar(QChar::LineSeparator));
    QTextOption option(QStyle::visualAlignment(layoutDirection(), alignment()));
    option.setTextDirection(directionOf(content, layoutDirection()));
    option.setWrapMode(m_maximumLines == 1 ? QTextOption::NoWrap : QTextOption::WrapAtWordBoundaryOrAnywhere);
    QTextLayout layout(content, font(), this);
    layout.setTextOption(option);

    const double lineHeight = m_style.size * m_style.height;
    double widest = 0;
    const auto breakLines = [&] {
        widest = 0;
        layout.beginLayout();
        for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
            line.setLineWidth(width);
            line.setPosition({0, line.lineNumber() * lineHeight + (lineHeight - line.height()) / 2});
            widest = std::max(widest, line.naturalTextWidth());
        }
        layout.endLayout();
    };
    breakLines();
    const int last = m_maximumLines > 0 ? std::min(m_maximumLines, layout.lineCount()) : layout.lineCount();
    const auto fits = [&] { return layout.lineCount() <= last && widest <= width; };
    if (last > 0 && !fits()) {
        const int start = layout.lineAt(last - 1).textStart();
        const QString rest = content.mid(start).replace(QChar::LineSeparator, u' ');
        // Arabic letters change their width where the text is cut, so that the first cut may not fit.
        for (int room = width; room > 0 && !fits(); room -= m_style.size / 2) {
            layout.setText(content.left(start) +
                           QFontMetrics(font(), this).elidedText(rest, Qt::ElideRight, room));
            breakLines();
        }
    }

    const QSize size(int(std::ceil(widest)), int(std::ceil(std::max(last, 1) * lineHeight)));
    if (painter) {
        const QRect area = contentsRect();
        const int spare = alignment() & Qt::AlignTop ? 0 : (area.height() - size.height()) / 2;
        layout.draw(painter, area.topLeft() + QPoint(0, std::max(spare, 0)));
    }
    return size;
}

TextLabel* centredText(const TextStyle& style, const QString& text) {
    auto* label = new TextLabel(style, text);
    label->setMaximumLines(0);
    label->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
    return label;
}

} // namespace vossik
