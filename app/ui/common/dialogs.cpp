/*
 * Lays dialogs over a window as child widgets of it. DialogBarrier dims the window, keeps keys,
 * presses and focus from the page and places its dialog by the margins of its layout; it is opened
 * once, and close hides it, gives the focus back and has it deleted. DialogSurface is the card
 * inside, with a scrolling column and a row of buttons that stays in place. The bodies fill such a
 * card: showConfirmDialog waits for an answer, while BusyDialog keeps its barrier until it is
 * destroyed itself.
 */
#include "ui/common/dialogs.h"

#include "ui/common/app_button.h"
#include "ui/common/notices.h"
#include "ui/common/progress_ring.h"
#include "ui/common/system_look.h"
#include "ui/common/text_fields.h"
#include "ui/common/title_bar.h"
#include "ui/common/toolkit_texts.h"

#include <QApplication>
#include <QGraphicsOpacityEffect>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPainter>
#include <QPlainTextEdit>
#include <QScrollBar>
#include <QTimer>
#include <QVBoxLayout>

namespace vossik {

constexpr int dialogPadding = 24;
constexpr int widestSheet = 640;

// Notes who has the keyboard now, before open moves it, as close is to hand it back there. The
// dialog also ends with `context`, the widget that it was opened from.
DialogBarrier::DialogBarrier(const QWidget* context, bool isDismissible, std::function<void()> dismissed)
    : QWidget(context->window())
    , m_title(makeTitleBar(*window()))
    , m_isDismissible(isDismissible)
    , m_dismissed(std::move(dismissed))
    , m_focusBefore(window()->focusWidget()) {
    setFocusPolicy(Qt::NoFocus);
    if (m_title)
        m_title->setParent(this);
    window()->installEventFilter(this);
    // Not at once: what had the keyboard may hold `context`, and is going with it.
    connect(context, &QObject::destroyed, this, &DialogBarrier::close, Qt::QueuedConnection);
    connect(context, &QObject::destroyed, this, &QObject::deleteLater); // also when the client ends there
    connect(qApp, &QApplication::focusChanged, this, &DialogBarrier::keepFocus);
}

DialogBarrier::~DialogBarrier() {
    qApp->disconnect(this); // the keyboard moves on while it goes
    // Called here and not in close, so that it also runs when the barrier is destroyed without
    // having been closed. The function must not be empty; BusyDialog passes a lambda that does
    // nothing.
    m_dismissed();
}

void DialogBarrier::open(QWidget* dialog, DialogPlacement placement) {
    m_dialog = dialog;
    m_placement = placement;
    auto* layout = new QVBoxLayout(this);
    // An alignment in one direction leaves the other to be filled: dialogs at the side take the
    // full height between the margins, those at the bottom the full width, and centred ones
    // neither. A bottom dialog that can expand in height gets no alignment and fills both.
    const bool fillsHeight = dialog->sizePolicy().expandingDirections() & Qt::Vertical;
    layout->addWidget(dialog, 0,
                      placement == DialogPlacement::centred ? Qt::AlignCenter
                      : placement == DialogPlacement::side  ? Qt::AlignRight
                      : fillsHeight                         ? Qt::Alignment()
                                                            : Qt::AlignBottom);
    fitWindow();
    raise();
    show();
    focusFirst();
    appear();
}

void DialogBarrier::focusFirst() {
    // Also a dialog without buttons takes the keyboard from the page below.
    setFocus();
    for (QWidget* field : m_dialog->findChildren<QWidget*>())
        if ((qobject_cast<QLineEdit*>(field) || qobject_cast<QPlainTextEdit*>(field)) &&
            field->isVisibleTo(this) && field->isEnabled() && !field->property("readOnly").toBool())
            return field->setFocus(Qt::OtherFocusReason); // what the dialog asks for
    // Without a field the first stop of the Tab key is taken; if there is none, the barrier keeps
    // the focus that it got above.
    focusNextPrevChild(true);
}

// A page comes into sight below, another dialog closes there, or what had the keyboard above is gone:
// whatever the user types next is still for this dialog.
void DialogBarrier::keepFocus(QWidget*, QWidget* focused) {
    if (isHidden() || (!focused && window()->focusWidget())) // the window itself may have lost it
        return;
    // Climbs to the direct child of the window that holds the focus. Later children lie above
    // earlier ones, so with pages at index 0, this barrier at 2 and something else at 3, the last
    // may keep the keyboard and the pages may not. The window itself yields -1 and counts as
    // below.
    const QWidget* other = focused;
    while (other && other->parentWidget() != window())
        other = other->parentWidget();
    const QObjectList& order = window()->children();
    if (focused && (focused->window() != window() || order.indexOf(other) >= order.indexOf(this)))
        return;
    // What asks for the focus below becomes the place to return to when the earlier one is gone or
    // out of sight.
    if (focused && (!m_focusBefore || !m_focusBefore->isVisible()))
        m_focusBefore = focused;
    QWidget* last = focusWidget(); // where the user was in this dialog
    (last && last->isEnabled() && last->isVisibleTo(this) ? last : this)->setFocus();
}

void DialogBarrier::appear() {
    const int duration = reducedMotionDuration(m_placement == DialogPlacement::centred ? 100 : 200);
    // Nothing more is needed then, because fitWindow moves the dialog only while the entrance
    // runs.
    if (duration == 0)
        return;
    auto* opacity = new QGraphicsOpacityEffect(this);
    setGraphicsEffect(opacity);
    m_entrance.setStartValue(0.0);
    m_entrance.setEndValue(1.0);
    m_entrance.setDuration(duration);
    m_entrance.setEasingCurve(QEasingCurve::OutCubic);
    connect(&m_entrance, &QVariantAnimation::valueChanged, this, [this, opacity](const QVariant& share) {
        opacity->setOpacity(share.toDouble());
        fitWindow();
    });
    // The last step has a share of 1 and so an offset of 0, which leaves the dialog in its final
    // place. Taking the effect off lets it be painted directly again.
    connect(&m_entrance, &QVariantAnimation::finished, this, [this] { setGraphicsEffect(nullptr); });
    m_entrance.start();
}

void DialogBarrier::fitWindow() {
    const QSize size = window()->size();
    // The barrier is in no layout of the window and has to take over its size by hand.
    resize(size);
    const int titleBottom = titleBarBottom(*window());
    if (m_title) {
        QRect place = window()->contentsRect();
        // The bottom of a QRect is its last row inside: a bar that ends at 40 has its bottom at
        // 39.
        place.setBottom(titleBottom - 1);
        m_title->setGeometry(place);
    }
    const int top = std::max(titleBottom, bannersBottom(*window()));
    const bool isMoving = m_entrance.state() == QVariantAnimation::Running;
    // The dialog comes in from up to 8 hundredths of the window away: at a share of 0.5 in a
    // window 1000 wide, `across` is 40. It is added to one margin and taken from the opposite one,
    // so the dialog moves without changing its size, and a margin may fall below 0 meanwhile.
    const double away = isMoving ? 0.08 * (1 - m_entrance.currentValue().toDouble()) : 0;
    const int across = int(away * size.width()) * (isRightToLeft() ? -1 : 1),
              down = int(away * size.height());
    switch (m_placement) {
    case DialogPlacement::centred:
        return layout()->setContentsMargins(40, std::max(24, top + 8), 40, 24);
    case DialogPlacement::side:
        return layout()->setContentsMargins(16 + across, std::max(16, top + 8), 16 - across, 16);
    case DialogPlacement::bottom:
        // A part of the page stays in sight, and with it the way back.
        const int side = std::max((size.width() - widestSheet) / 2, 8);
        // widestSheet limits the width: a window 1000 wide leaves (1000 - 640) / 2 = 180 at each
        // side, and one 600 wide the least of 8.
        layout()->setContentsMargins(side, std::max(size.height() / 10, top) + down, side, 8 - down);
    }
}

void DialogBarrier::close() {
    // A second call does nothing. A barrier that was never opened is hidden as well but has no
    // dialog, and it still has to go on to deleteLater.
    if (isHidden() && m_dialog)
        return;
    // Hidden before the focus moves, because keepFocus leaves a hidden barrier alone and would
    // otherwise pull the keyboard back.
    hide();
    // The button that led here may still be at work, or its page not be shown any more. Then a key leads back
    // from what is around it.
    QWidget* focused = m_focusBefore;
    while (focused && !(focused->isEnabled() && focused->isVisibleTo(window())))
        focused = focused->parentWidget();
    if (!focused) // it is gone
        focused = window()->findChild<QWidget*>(pagesBelowBanners);
    if (focused)
        focused->setFocus();
    // The call may come from a key, a press or a button inside the dialog, whose widgets must
    // outlast their own event.
    deleteLater();
}

void DialogBarrier::paintEvent(QPaintEvent*) {
    QPainter(this).fillRect(rect(), QColor(0, 0, 0, 0x8A));
}

void DialogBarrier::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Escape && m_isDismissible)
        close();
    // Nothing that is typed here reaches the page below.
    event->accept();
}

void DialogBarrier::mousePressEvent(QMouseEvent* event) {
    // The dialog is a direct child, so its geometry and the position of the press are in the same
    // coordinates.
    if (!m_isDismissible || !m_dialog || m_dialog->geometry().contains(event->pos()))
        return;
    // A press that went astray must not take what the user has typed.
    const QList<FormTextField*> fields = m_dialog->findChildren<FormTextField*>();
    // Without such fields none_of is true, and the press closes the dialog.
    if (std::ranges::none_of(fields, [](const FormTextField* field) { return field->editor().isModified(); }))
        close();
}

// Walks the focus chain of the whole window and skips what is not in this barrier. The chain is a
// ring, so the walk ends at `start`, which is tried last: a lone stop keeps the keyboard. The
// result is true even when nothing was found, or else Qt would look further in the page.
bool DialogBarrier::focusNextPrevChild(bool next) {
    QWidget* const start = isAncestorOf(window()->focusWidget()) ? window()->focusWidget() : this;
    QWidget* widget = start;
    do {
        widget = next ? widget->nextInFocusChain() : widget->previousInFocusChain();
        if (isAncestorOf(widget) && widget->isVisibleTo(this) && widget->isEnabled() &&
            widget->focusPolicy() & Qt::TabFocus) {
            widget->setFocus(next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
            return true;
        }
    } while (widget != start);
    // What had the keyboard may be hidden, and what comes in its place not be there yet.
    if (!start->isVisibleTo(this))
        setFocus();
    return true;
}

// Runs for events of the window: the place is worked out again after a resize and after any change
// of its dynamic properties. False lets the window handle the event as well.
bool DialogBarrier::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::Resize || event->type() == QEvent::DynamicPropertyChange)
        fitWindow();
    return false;
}

DialogSurface::DialogSurface(QWidget* parent)
    : Panel(
          [](const AppPalette& palette) {
              return Surface{.background = palette.card, .border = palette.border, .radius = 24};
          },
          parent)
    , m_column(new ScrollColumn(this)) {
    m_column->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn); // drawn only where there is more to see
    // When a text or widget in the content changes, its LayoutRequest is seen in eventFilter,
    // which asks for a new height.
    m_column->widget()->installEventFilter(this);
    setObjectName(QStringLiteral("app_dialog_surface"));
    QSizePolicy policy(QSizePolicy::Preferred, QSizePolicy::Preferred);
    // Without this flag the barrier's layout would not ask heightForWidth, and texts that wrap
    // would get the wrong height.
    policy.setHeightForWidth(true);
    setSizePolicy(policy);
    connect(m_column->verticalScrollBar(), &QScrollBar::rangeChanged, this, qOverload<>(&QWidget::update));
}

// Replaces the row of buttons; an empty list takes it away. The surface must go on managing the
// new row itself, as it is in no layout.
void DialogSurface::setButtons(const QList<AppButton*>& buttons) {
    if (m_buttons) {
        m_buttons->hide();
        m_buttons->deleteLater(); // one of them may be what leads here
    }
    m_buttons = buttons.isEmpty() ? nullptr : new DialogButtons(buttons, this);
    // The gap above the buttons belongs to the content, so heightForWidth counts it there and it
    // scrolls along.
    content().setContentsMargins(0, 0, 0, m_buttons ? content().spacing() : 0);
    if (m_buttons) {
        m_buttons->installEventFilter(this);
        m_buttons->show();
    }
    // The first call lets the barrier's layout ask for the new size, and the second arranges the
    // parts even if the size stays the same and no resize comes.
    updateGeometry();
    place();
}

void DialogSurface::paintEvent(QPaintEvent* event) {
    Panel::paintEvent(event);
    if (!m_buttons || m_column->verticalScrollBar()->maximum() == 0)
        return;
    QPainter painter(this); // where the content goes on below
    paintSurface(painter, {0, double(m_buttons->y()), double(width()), 1},
                 {.background = appThemeOf(this).palette.border});
}

void DialogSurface::resizeEvent(QResizeEvent*) {
    place();
}

void DialogSurface::place() {
    QRect inner = rect().adjusted(dialogPadding, dialogPadding, -dialogPadding, -dialogPadding);
    if (m_buttons) {
        const int height = m_buttons->heightForWidth(inner.width());
        // The row takes the lowest part: with an inner height of 300 and a row of 48, its top
        // moves down by 252, and those 252 are left for the column.
        m_buttons->setGeometry(inner.adjusted(0, inner.height() - height, 0, 0));
        inner.adjust(0, 0, 0, -height);
    }
    // The scroll bar has its place beside the content, in the padding.
    inner.adjust(0, 0, m_column->verticalScrollBar()->sizeHint().width(), 0);
    // Mirrored for languages that run from right to left, so the scroll bar lies in the padding on
    // the left there.
    m_column->setGeometry(QStyle::visualRect(layoutDirection(), rect(), inner));
}

bool DialogSurface::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::LayoutRequest) {
        updateGeometry();
        place();
    }
    return false;
}

void DialogSurface::setPreferredWidth(int width) {
    m_preferredWidth = width;
    updateGeometry();
}

QSize DialogSurface::sizeHint() const {
    return {m_preferredWidth, heightForWidth(m_preferredWidth)};
}

// Has to add up the same parts that place lays out. A width of 400 leaves 352 inside; content 200
// high and a row of 48 then make 48 + 200 + 48 = 296.
int DialogSurface::heightForWidth(int width) const {
    const QLayout& content = m_column->content();
    const int inner = width - 2 * dialogPadding;
    return 2 * dialogPadding +
           (content.hasHeightForWidth() ? content.totalHeightForWidth(inner)
                                        : content.totalSizeHint().height()) +
           (m_buttons ? m_buttons->heightForWidth(inner) : 0);
}

DialogHeader::DialogHeader(const UiText& title, QWidget* parent)
    : QWidget(parent) {
    auto* label = new TextLabel(appTextTheme::dialogTitle, title);
    label->setMaximumLines(2);
    auto* close = new AppButton(Icon::close, [](const AppLocalizations&) { return closeLabel(); });
    connect(close, &QPushButton::clicked, this, &DialogHeader::closeRequested);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 12);
    row->setSpacing(4);
    row->addWidget(label, 1);
    row->addWidget(close);
}

void DialogHeader::setTrailing(QWidget* trailing) {
    // The last position but one, so that the button to close stays at the end. The cast holds
    // because the constructor sets this kind of layout.
    static_cast<QHBoxLayout*>(layout())->insertWidget(layout()->count() - 1, trailing);
}

SheetHandle::SheetHandle(QWidget* parent)
    : QWidget(parent) {
    setFixedHeight(12);
}

void SheetHandle::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    paintSurface(painter, {(width() - 40) / 2.0, 0, 40, 4},
                 {.background = colorWithAlpha(appThemeOf(this).palette.textTertiary, 0.5), .radius = 2});
}

constexpr BadgeLook dialogBadge{.border = 0.35};

ConfirmDialogBody::ConfirmDialogBody(const Question& question, std::function<void(bool)> close,
                                     QWidget* parent)
    : QWidget(parent) {
    const PaletteColor tone = question.isDestructive ? &AppPalette::danger : &AppPalette::info;
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(new Badge(new IconLabel(question.icon, 28, tone), tone, dialogBadge), 0,
                      Qt::AlignHCenter);
    column->addSpacing(20);
    column->addWidget(centredText(appTextTheme::dialogTitle, question.title));
    column->addSpacing(12);
    column->addWidget(centredText(appTextTheme::dialogContent, question.message));
    column->addSpacing(8);

    auto* cancel = new DialogButton(question.cancelLabel);
    auto* confirm = new DialogButton(question.confirmLabel, true, question.isDestructive);
    connect(cancel, &QPushButton::clicked, this, [close] { close(false); });
    connect(confirm, &QPushButton::clicked, this, [close] { close(true); });
    column->addWidget(new DialogButtons({cancel, confirm}));
    if (question.isFromOutside) {
        // The second press of a double click on a web page must not answer for him.
        confirm->setEnabled(false);
        // With `confirm` as its context the timer does nothing if the dialog is gone before the
        // second is over. Cancelling works from the start.
        QTimer::singleShot(std::chrono::seconds(1), confirm, [confirm] { confirm->setEnabled(true); });
    }
}

// The question is taken by value because a coroutine goes on after its caller has moved on; a
// reference might not last until the answer.
Task<bool> showConfirmDialog(const QWidget* context, Question question) {
    auto* surface = new DialogSurface;
    surface->setAccessibleName(question.title.in(context));
    surface->setAccessibleDescription(question.message.in(context));
    const Task<std::optional<bool>> answer =
        showAppDialog<bool>(context, [&question, surface](std::function<void(bool)> close) {
            surface->content().addWidget(new ConfirmDialogBody(question, std::move(close)));
            return surface;
        });
    // A key that was meant for something else then presses neither of the buttons.
    if (question.isFromOutside)
        surface->setFocus(); // and no button
    // A dialog that ends without an answer counts as a no.
    co_return (co_await answer).value_or(false);
}

BusyDialogBody::BusyDialogBody(const UiText& title, QWidget* parent)
    : QWidget(parent) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(new Badge(new ProgressRing(28, 2, &AppPalette::info), &AppPalette::info, dialogBadge),
                      0, Qt::AlignHCenter);
    column->addSpacing(20);
    column->addWidget(centredText(appTextTheme::dialogTitle, title));
}

// The barrier is not dismissible, so neither Escape nor a press beside the dialog closes it; the
// destructor does.
BusyDialog::BusyDialog(const QWidget* context, const UiText& title)
    : m_barrier(new DialogBarrier(context, false, [] {})) {
    auto* surface = new DialogSurface;
    surface->setAccessibleName(title.in(context));
    surface->content().addWidget(new BusyDialogBody(title));
    m_barrier->open(surface);
}

// The queued call is dropped if the barrier is deleted before its turn comes.
BusyDialog::~BusyDialog() {
    // Not at once: it may end with the page that asks.
    if (m_barrier)
        QMetaObject::invokeMethod(m_barrier, &DialogBarrier::close, Qt::QueuedConnection);
}

} // namespace vossik
