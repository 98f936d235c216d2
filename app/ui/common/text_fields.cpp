/*
 * Draws two kinds of text input around a frameless, see-through QLineEdit: a form line whose label
 * floats up, and a search box. The outer widget paints the outline itself, so it must repaint when
 * the editor gains or loses the focus; an event filter on the editor sees to that. In the form
 * line, changes of text and focus meet in moveLabel(), which runs m_float, and paintEvent() places
 * the label by its value. In the search box, typing restarts m_pause, and searchNow() sends the
 * text.
 */
#include "ui/common/text_fields.h"

#include "ui/common/system_look.h"

#include <QEvent>
#include <QHBoxLayout>
#include <QIntValidator>
#include <QPainter>
#include <QVBoxLayout>

namespace vossik {

constexpr int iconSize = 22;
constexpr int beforeText = 16, afterIcon = 12;
constexpr int lineHeight = 62;
constexpr TextStyle fieldText{16};

// Past the buttons in between.
static void focusNextField(QWidget* field) {
    // Goes round the focus chain once. Back at `field` without having met another usable line
    // editor, it leaves the focus where it is.
    for (QWidget* next = field->nextInFocusChain(); next != field; next = next->nextInFocusChain())
        if (qobject_cast<QLineEdit*>(next) && next->isVisible() && next->isEnabled())
            return next->setFocus(Qt::TabFocusReason);
}

// What lies below the editor shows through.
static void makeTransparent(QWidget* editor) {
    QPalette palette = editor->palette();
    palette.setColor(QPalette::Base, Qt::transparent);
    editor->setPalette(palette);
}

// What lies within the outline that the field draws.
class FieldInside : public QWidget, public Backdrop {
public:
    // The colour that inputFieldTheme() fills the outline with, so that what asks for its backdrop
    // in here learns what is really painted.
    QColor backdrop(const AppPalette& palette) const override { return palette.raisedSurface; }
};

// The callbacks of m_label and m_hint write to m_editor, m_labelText and m_hintText. These are
// declared before the FollowingText that uses them, and so exist by the time it can call back.
FormTextField::FormTextField(Icon icon, const UiText& label, QWidget* parent)
    : QWidget(parent)
    , m_editor(new MaskedTextField)
    , m_icon(icon)
    , m_message(new TextLabel({13, 400, 1.4, &AppPalette::textSecondary}))
    , m_label(this,
              [this](const QString& text) {
                  m_labelText = text;
                  m_editor->setAccessibleName(text);
                  update();
              })
    , m_hint(this, [this](const QString& hint) {
        m_hintText = hint;
        // The focus is enough to go by: a placeholder does not show while there is text, and once
        // that is gone moveLabel() decides anew.
        showHint(m_editor->hasFocus());
    }) {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    setCursor(Qt::IBeamCursor);
    setFocusProxy(m_editor);
    m_editor->setFrame(false);
    m_editor->setFont(appFont(fieldText));
    m_editor->installEventFilter(this);
    makeTransparent(m_editor);

    auto* box = new FieldInside;
    // paintEvent() draws the outline at this same height; the message stands below it.
    box->setFixedHeight(lineHeight);
    m_row = new QHBoxLayout(box);
    m_row->setContentsMargins({});
    m_row->setSpacing(0);
    m_row->addSpacing(textStart());
    auto* belowLabel = new QVBoxLayout;
    // Of the 62 pixels the editor gets 34: the 22 above it are for the raised label.
    belowLabel->setContentsMargins(0, 22, 0, 6);
    belowLabel->addWidget(m_editor);
    m_row->addLayout(belowLabel, 1);
    m_row->addSpacing(beforeText - 2); // the editor has a margin of its own

    m_message->setMaximumLines(0);
    m_message->setContentsMargins(beforeText, 6, beforeText, 0);
    m_message->hide();
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(box);
    column->addWidget(m_message);

    m_float.setStartValue(0.0);
    m_float.setEndValue(1.0);
    m_float.setEasingCurve(QEasingCurve::OutCubic);
    connect(&m_float, &QVariantAnimation::valueChanged, this, qOverload<>(&QWidget::update));
    setLabel(label);
    connect(m_editor, &QLineEdit::textChanged, this, &FormTextField::textChanged);
    connect(m_editor, &QLineEdit::returnPressed, this, [this] {
        if (m_action == InputAction::done)
            Q_EMIT submitted();
        else
            focusNextField(m_editor);
    });
}

// Where the editor begins: at 14 without an icon, at 16 - 2 + 22 + 12 = 48 with one. The 2 are the
// editor's own margin, which paintEvent() adds again for the label.
int FormTextField::textStart() const {
    return beforeText - 2 + (m_icon == Icon::none ? 0 : iconSize + afterIcon);
}

// Works on a copy, so the editor keeps what was pasted. Two lines with an empty one between them
// are joined by a single space, and line ends at the start or the end vanish.
QString FormTextField::text() const {
    return m_editor->text().replace(u'\r', u'\n').split(u'\n', Qt::SkipEmptyParts).join(u' ');
}

void FormTextField::setMessage(const UiText& message, bool isWrong) {
    m_message->setText(message);
    m_message->setColor(isWrong ? &AppPalette::danger : &AppPalette::textSecondary);
    m_message->setVisible(!message.isEmpty());
    m_editor->setAccessibleDescription(message.in(this));
    m_isWrong = isWrong;
    update();
}

void FormTextField::setTrailing(QWidget* trailing) {
    // The last item is the space at the row's end. takeAt() hands it over, hence the delete. After
    // a second call both widgets would stand side by side, 6 pixels apart.
    delete m_row->takeAt(m_row->count() - 1);
    m_row->addSpacing(6);
    m_row->addWidget(trailing);
    m_row->addSpacing(6);
}

void FormTextField::setNumber(int largest) {
    // While the validator finds the text unfinished, as when it is empty, QLineEdit sends no
    // returnPressed, so Enter neither moves on nor submits.
    m_editor->setValidator(new QIntValidator(0, largest, m_editor));
    m_editor->setInputMethodHints(Qt::ImhDigitsOnly);
}

void FormTextField::textChanged() {
    // This resets m_isWrong too, so that the following changes skip it. A message that is mere
    // help stays.
    if (m_isWrong)
        setMessage({});
    moveLabel();
}

void FormTextField::moveLabel() {
    const bool isUp = m_editor->hasFocus() || !m_editor->text().isEmpty();
    showHint(isUp);
    const auto direction = isUp ? QVariantAnimation::Forward : QVariantAnimation::Backward;
    // The value alone does not tell: a run upwards that has just begun is still at 0, and would go
    // on if the focus left at that moment.
    if (m_float.currentValue().toDouble() == (isUp ? 1.0 : 0.0) &&
        m_float.state() == QVariantAnimation::Stopped)
        return;
    // Before the field is shown the label jumps, as a run of length 0 ends at once at its goal.
    m_float.setDuration(isVisible() ? reducedMotionDuration(150) : 0);
    // During a run this turns the label round where it is.
    m_float.setDirection(direction);
    m_float.start();
}

void FormTextField::showHint(bool isLabelUp) {
    m_editor->setPlaceholderText(isLabelUp ? m_hintText : QString()); // it stands where the label does
}

bool FormTextField::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::FocusIn || event->type() == QEvent::FocusOut) {
        // The field has not got the focus yet.
        QMetaObject::invokeMethod(this, &FormTextField::moveLabel, Qt::QueuedConnection);
        // The outline shows the focus as well, and moveLabel() repaints nothing when the label
        // stays, as when the focus leaves a field with text.
        update();
    }
    return false;
}

void FormTextField::mousePressEvent(QMouseEvent*) {
    m_editor->setFocus(Qt::MouseFocusReason);
}

void FormTextField::paintEvent(QPaintEvent*) {
    const AppPalette palette = appPaletteOf(this);
    QPainter painter(this);
    paintSurface(painter, QRect(0, 0, width(), lineHeight),
                 inputFieldTheme(palette, {isEnabled(), m_editor->hasFocus(), m_isWrong}));
    // Set after the surface is painted, because inputFieldTheme() has already made the outline of
    // a disabled field fainter.
    painter.setOpacity(isEnabled() ? 1 : 0.5);
    // Mirrors an area for right-to-left screens: in a field 300 wide, the icon at 16 to 38 moves
    // to 262 to 284.
    const auto place = [this](const QRectF& area) {
        return isRightToLeft() ? QRectF(width() - area.right(), area.y(), area.width(), area.height()) : area;
    };
    if (m_icon != Icon::none)
        paintIcon(painter, place({double(beforeText), (lineHeight - iconSize) / 2.0, iconSize, iconSize}),
                  m_icon, palette.textSecondary);

    // One value drives size, colour and place together. From 0 to 1 the letters shrink from 16 to
    // 14 pixels, and the area from 62 to 32, which lifts its middle from 31 to 16.
    const double up = m_float.currentValue().toDouble();
    QFont font = appFont(fieldText);
    font.setPixelSize(int(std::lround(16 - 2 * up)));
    painter.setFont(font);
    const QColor raised = m_isWrong ? palette.danger : palette.accent;
    painter.setPen(blendColors(readableShade(palette.textSecondary, palette.raisedSurface),
                               readableShade(raised, palette.raisedSurface), up));
    const QRectF area = place({textStart() + 2.0, 0, m_editor->width() - 4.0, lineHeight - 30.0 * up});
    painter.drawText(area,
                     int(QStyle::visualAlignment(layoutDirection(), Qt::AlignLeft) | Qt::AlignVCenter) |
                         Qt::TextSingleLine,
                     QFontMetricsF(font, this).elidedText(m_labelText, Qt::ElideRight, area.width()));
}

SearchField::SearchField(const UiText& hint, QWidget* parent)
    : QWidget(parent)
    , m_editor(new QLineEdit)
    , m_clear(new AppButton(Icon::close, {u"清除", u"Clear"}))
    , m_hint(this, [this](const QString& text) {
        m_editor->setPlaceholderText(text);
        m_editor->setAccessibleName(text);
    }) {
    using namespace std::chrono_literals;
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    setFocusProxy(m_editor);
    m_editor->setFrame(false);
    m_editor->setFont(appFont({15}));
    m_editor->installEventFilter(this);
    makeTransparent(m_editor);
    m_clear->setIcon(Icon::close, 16);
    m_clear->setFixedSize(40, 40);
    m_clear->hide();
    m_hint.set(hint);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(4, 0, 4, 0);
    row->setSpacing(8);
    row->addSpacing(12); // unlike a margin it changes sides with the language
    row->addWidget(new IconLabel(Icon::search, 20));
    row->addWidget(m_editor, 1);
    row->addWidget(m_clear);

    // A start while it runs begins the 300 ms again, so a search follows the last change and not
    // each letter.
    m_pause.setSingleShot(true);
    m_pause.setInterval(300ms);
    connect(&m_pause, &QTimer::timeout, this, &SearchField::searchNow);
    connect(m_editor, &QLineEdit::textChanged, this, [this](const QString& text) {
        m_clear->setVisible(!text.isEmpty());
        m_pause.start();
    });
    connect(m_editor, &QLineEdit::returnPressed, this, &SearchField::searchNow);
    connect(m_clear, &QPushButton::clicked, this, [this] {
        // Clearing starts m_pause through textChanged; searchNow() stops it again, so that one
        // search goes out and not two.
        m_editor->clear();
        m_editor->setFocus();
        searchNow();
    });
}

void SearchField::setText(const QString& text) {
    m_editor->setText(text);
    // Must come after the editor's setText(), whose textChanged starts the pause. It also drops a
    // search still waiting from earlier typing.
    m_pause.stop();
}

void SearchField::searchNow() {
    m_pause.stop();
    Q_EMIT searched(m_editor->text());
}

bool SearchField::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::FocusIn || event->type() == QEvent::FocusOut)
        update();
    return false;
}

void SearchField::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    paintSurface(painter, rect(),
                 inputFieldTheme(appPaletteOf(this), {isEnabled(), m_editor->hasFocus(), false}));
}

} // namespace vossik
