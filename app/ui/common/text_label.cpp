/*
 * Measures, breaks, cuts and paints plain text with QTextLayout in place of QLabel's own drawing.
 * layOut() does the work for both sides: extent() keeps its results by width for the size hints
 * and isCut(), while painting and positionAt() lay out afresh because they need the lines
 * themselves. Whatever changes the text, font or number of lines must empty m_extents. The
 * selection is a pair of positions in the text, set by mouse, keys and focus, and read by
 * paintEvent() and copySelection().
 */
#include "ui/common/text_label.h"

#include "ui/common/panel.h"
#include "ui/common/toolkit_texts.h"

#include <QClipboard>
#include <QContextMenuEvent>
#include <QGuiApplication>
#include <QHelpEvent>
#include <QMenu>
#include <QPainter>
#include <QStyle>
#include <QTextLayout>
#include <QToolTip>
#include <cmath>

namespace vossik {

// A width in pixels that text hardly reaches, so that it breaks at its own line ends alone.
constexpr int unlimited = 1 << 20;

// Text of a right-to-left screen runs that way as soon as it holds a letter that does, whatever comes first.
static Qt::LayoutDirection directionOf(const QString& text, Qt::LayoutDirection screen) {
    // A Latin word followed by a Hebrew one runs right to left on a right-to-left screen. On
    // another screen isRightToLeft() decides by the first letter with a direction, so there it
    // runs left to right.
    const bool hasLetter = std::any_of(text.begin(), text.end(), [](QChar c) {
        return c.direction() == QChar::DirR || c.direction() == QChar::DirAL;
    });
    return hasLetter && (screen == Qt::RightToLeft || text.isRightToLeft()) ? Qt::RightToLeft
                                                                            : Qt::LeftToRight;
}

// Whether it has what can reach out of its line: letters with marks above and below, and emoji.
static bool needsRoom(const QString& text) {
    return std::any_of(text.begin(), text.end(), [](QChar c) {
        return c.isSurrogate() || c.direction() == QChar::DirAL || c.direction() == QChar::DirNSM;
    });
}

TextLabel::TextLabel(const TextStyle& style, const UiText& text, QWidget* parent)
    : QLabel(parent)
    , m_style(style)
    , m_color(style.color) {
    setTextFormat(Qt::PlainText);
    setFont(appFont(style));
    setText(text);
}

// Also replaces a colour given by setColor(), which therefore has to be called afterwards.
void TextLabel::setTextStyle(const TextStyle& style) {
    m_style = style;
    m_color = style.color;
    setFont(appFont(style));
    measureAnew();
}

void TextLabel::setColor(PaletteColor color) {
    m_color = std::move(color);
    update();
}

void TextLabel::setSelectable() {
    m_isSelectable = true;
    setMaximumLines(0);
    setFocusPolicy(Qt::StrongFocus);
    setCursor(Qt::IBeamCursor);
}

void TextLabel::setMaximumLines(int lines) {
    m_maximumLines = lines;
    // QLabel's drawing is not used, but with word wrap on it tells layouts to ask for
    // heightForWidth().
    setWordWrap(lines != 1);
    measureAnew();
}

void TextLabel::measureAnew() {
    // Emptied first, since layouts ask for the size again after updateGeometry().
    m_extents.clear();
    updateGeometry();
    update();
}

QSize TextLabel::sizeHint() const {
    constexpr int comfortable = 360;
    const QSize whole = extent(unlimited).size;
    // Text 900 wide asks for 360 and more lines; text 200 wide, or kept to one line, asks for its
    // whole width.
    const bool wraps = m_maximumLines != 1 && whole.width() > comfortable;
    return (wraps ? extent(comfortable).size : whole).grownBy(contentsMargins());
}

QSize TextLabel::minimumSizeHint() const {
    const QSize whole = extent(unlimited).size.grownBy(contentsMargins());
    // It may shrink to three times the letter size, 39 pixels at size 13, and is then cut or
    // wrapped. The height is that of the unwrapped text; heightForWidth() has the wrapped one.
    return {std::min(whole.width(), 3 * m_style.size), whole.height()};
}

int TextLabel::heightForWidth(int width) const {
    const QMargins margins = contentsMargins();
    // Margins come off before measuring and are added after: with 16 on both sides, a width of 300
    // leaves 268 for the text.
    return extent(width - margins.left() - margins.right()).size.grownBy(margins).height();
}

bool TextLabel::event(QEvent* event) {
    if (event->type() == QEvent::ToolTip && toolTip().isEmpty()) {
        if (!isCut()) {
            event->ignore(); // what it stands on may have a tooltip
            return false;
        }
        QToolTip::showText(static_cast<QHelpEvent*>(event)->globalPos(), text().left(2'000), this);
        return true;
    }
    return QLabel::event(event);
}

void TextLabel::changeEvent(QEvent* event) {
    m_extents.clear(); // the font or the direction may be another one
    QLabel::changeEvent(event);
}

void TextLabel::paintEvent(QPaintEvent* event) {
    QColor color = readableShade(m_color(appPaletteOf(this)), backgroundBehind(this));
    if (!isEnabled())
        color.setAlphaF(color.alphaF() * 0.5f);
    QTextLayout layout;
    const QSize size = layOut(layout, contentsRect().width()).size;
    QList<QTextLayout::FormatRange> selections;
    if (m_selectionStart != m_selectionEnd) {
        QTextLayout::FormatRange selected;
        // Whoever drags backwards has the start behind the end: from 7 to 3 gives start 3 and
        // length 4.
        selected.start = std::min(m_selectionStart, m_selectionEnd);
        selected.length = std::abs(m_selectionEnd - m_selectionStart);
        selected.format.setBackground(palette().highlight());
        selected.format.setForeground(palette().highlightedText());
        selections += selected;
    }
    QPainter painter(this);
    painter.setPen(color);
    // Letters may reach out of their line.
    const QRect seen = event->rect().adjusted(0, -m_style.size, 0, m_style.size);
    layout.draw(&painter, origin(size), selections, seen);
}

QPoint TextLabel::origin(const QSize& text) const {
    const QRect area = contentsRect();
    // Text of height 18 in an area of 40 begins 11 below its top. Text higher than the area begins
    // at the top, so that its first line stays in sight. The place from left to right comes from
    // the layout's own alignment.
    const int spare = alignment() & Qt::AlignTop ? 0 : (area.height() - text.height()) / 2;
    return area.topLeft() + QPoint(0, std::max(spare, 0));
}

TextLabel::Extent TextLabel::extent(int width) const {
    constexpr qsizetype mostKept = 8; // while the window is resized there is no end of them
    if (const auto known = m_extents.constFind(width); known != m_extents.cend())
        return *known;
    // Past eight widths all are dropped; those still in use are soon measured again.
    if (m_extents.size() == mostKept)
        m_extents.clear();
    QTextLayout layout;
    return *m_extents.insert(width, layOut(layout, width));
}

TextLabel::Extent TextLabel::layOut(QTextLayout& layout, int width) const {
    // Nobody reads more of it here, and a word without end would hold the window up for seconds.
    const int longest = m_maximumLines > 0 ? 1'000 * m_maximumLines : 10'000;
    // A label of two lines takes 2,000 characters at most. What is dropped here counts as cut even
    // if the rest fits.
    const bool isTooLong = text().size() > longest;
    QString content = isTooLong ? text().left(longest) + QChar(0x2026) : text();
    // QTextLayout breaks at a line separator, not at a line feed. One character replaces one, so
    // positions in the layout remain those of text(), on which the selection relies.
    content.replace(u'\n', m_maximumLines == 1 ? QChar(u' ') : QChar(QChar::LineSeparator));
    QTextOption option(QStyle::visualAlignment(layoutDirection(), alignment()));
    option.setTextDirection(directionOf(content, layoutDirection()));
    // A word wider than the label is broken within, as it would otherwise run past the edge.
    option.setWrapMode(m_maximumLines == 1 ? QTextOption::NoWrap : QTextOption::WrapAtWordBoundaryOrAnywhere);
    layout.setCacheEnabled(true); // else what is drawn is shaped once more
    layout.setText(content);
    layout.setFont(font());
    layout.setTextOption(option);

    const bool isTall = needsRoom(content);
    // A style of size 20 and height 1.2 has lines of 24 pixels, or 28 when the text needs room.
    const double lineHeight = m_style.size * std::max(m_style.height, isTall ? 1.4 : 0.0);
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
    const bool isCut = last > 0 && !fits();
    if (isCut) {
        // Lines before the last visible one stay as they are; from there on the rest is joined and
        // shortened. Of five lines with two allowed, the second takes up lines two to five and
        // ends with the ellipsis.
        const int start = layout.lineAt(last - 1).textStart();
        const QString rest = content.mid(start).replace(QChar::LineSeparator, u' ');
        // Arabic letters change their width where the text is cut, so that the first cut may not fit.
        for (int room = width; room > 0 && !fits(); room -= m_style.size / 2) {
            layout.setText(content.left(start) +
                           QFontMetrics(font(), this).elidedText(rest, Qt::ElideRight, room));
            breakLines();
        }
    }
    // Counts at least one line, so that an empty label keeps its height.
    double height = std::max(last, 1) * lineHeight;
    if (last > 0 && isTall) {
        const QFontMetricsF metrics(font(), this);
        const auto letters = [&](const QTextLine& line) {
            // Of a line without end, some letters tell enough.
            const int length = std::min(line.textLength(), 1'000);
            const QRectF ink = metrics.tightBoundingRect(layout.text().mid(line.textStart(), length));
            return ink.isEmpty() ? QRectF() : ink.translated(0, line.y() + line.ascent());
        };
        // Letters that reach 3 above the first line and down to 30, where the lines take 28, make
        // a height of 3 + 30 = 33. The layout is moved down by those 3, which positionAt() has to
        // take off again.
        const double above = std::max(-letters(layout.lineAt(0)).top(), 0.0);
        // What is cut may take fewer lines than the whole.
        const QTextLine lowest = layout.lineAt(std::min(last, layout.lineCount()) - 1);
        height = above + std::max(letters(lowest).bottom(), height);
        layout.setPosition({0, above});
    }
    return {{int(std::ceil(widest)), int(std::ceil(height))}, isCut || isTooLong};
}

int TextLabel::positionAt(const QPoint& point) const {
    QTextLayout layout;
    const QSize size = layOut(layout, contentsRect().width()).size;
    // Undoes both shifts of the painting. A point above the text then falls to the first line, one
    // below it to the last.
    const QPointF inText = point - origin(size) - layout.position();
    for (int i = 0; i < layout.lineCount(); ++i) {
        const QTextLine line = layout.lineAt(i);
        if (inText.y() < line.y() + line.height() || i == layout.lineCount() - 1)
            return line.xToCursor(inText.x());
    }
    return 0;
}

// `from` stays where a drag began, and `to` may lie before it. Equal positions mean that nothing
// is selected.
void TextLabel::select(int from, int to) {
    m_selectionStart = from;
    m_selectionEnd = to;
    update();
}

void TextLabel::copySelection() const {
    const int from = std::min(m_selectionStart, m_selectionEnd);
    const int length = std::abs(m_selectionEnd - m_selectionStart);
    // Taken from text() and not from the layout, so line feeds are copied as they are. Without a
    // selection the whole text is copied.
    QGuiApplication::clipboard()->setText(length > 0 ? text().mid(from, length) : text());
}

void TextLabel::mousePressEvent(QMouseEvent* event) {
    // Passed on to QLabel, which ignores it, so that a button below the text still gets the press.
    if (!m_isSelectable || event->button() != Qt::LeftButton)
        return QLabel::mousePressEvent(event);
    const int position = positionAt(event->position().toPoint());
    select(position, position);
}

void TextLabel::mouseMoveEvent(QMouseEvent* event) {
    if (!m_isSelectable || !(event->buttons() & Qt::LeftButton))
        return QLabel::mouseMoveEvent(event);
    select(m_selectionStart, positionAt(event->position().toPoint()));
}

void TextLabel::mouseDoubleClickEvent(QMouseEvent* event) {
    if (!m_isSelectable)
        return QLabel::mouseDoubleClickEvent(event);
    select(0, int(text().size()));
}

void TextLabel::keyPressEvent(QKeyEvent* event) {
    if (m_isSelectable && event->matches(QKeySequence::Copy))
        copySelection();
    else if (m_isSelectable && event->matches(QKeySequence::SelectAll))
        select(0, int(text().size()));
    else
        QLabel::keyPressEvent(event);
}

void TextLabel::contextMenuEvent(QContextMenuEvent* event) {
    if (!m_isSelectable)
        return QLabel::contextMenuEvent(event);
    auto* menu = new QMenu(this);
    // popup() returns at once, so the menu has to delete itself when it closes.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->addAction(copyLabel(), this, &TextLabel::copySelection);
    menu->popup(event->globalPos());
}

void TextLabel::focusInEvent(QFocusEvent* event) {
    // Shows the keyboard's place, as in a field.
    if (event->reason() == Qt::TabFocusReason || event->reason() == Qt::BacktabFocusReason)
        select(0, int(text().size()));
    QLabel::focusInEvent(event);
}

void TextLabel::focusOutEvent(QFocusEvent* event) {
    // The context menu takes the focus too, and its copy action still needs the selection.
    if (event->reason() != Qt::PopupFocusReason)
        select(0, 0);
    QLabel::focusOutEvent(event);
}

TextLabel* centredText(const TextStyle& style, const UiText& text) {
    auto* label = new TextLabel(style, text);
    label->setMaximumLines(0);
    // AlignTop matters to origin(), which would otherwise centre the text in the height as well.
    label->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
    return label;
}

} // namespace vossik
