/*
 * Shows one notice at a time as a child widget of the main window. showAppSnackBar prolongs an
 * equal notice or replaces the present one. Each notice fades in, waits for its timer, fades out
 * and deletes itself, with the pointer and the keyboard focus holding the timer back. A bar at the
 * lower edge is taken into account through a property on the main window: BarWatch writes it, and
 * the notice, which filters the window's events, places itself anew when it changes.
 */
#include "ui/common/feedback_toast.h"

#include "ui/common/layout.h"
#include "ui/common/system_look.h"
#include "ui/common/toolkit_texts.h"
#include "ui/common/trace_id.h"

#include <QAccessible>
#include <QApplication>
#include <QClipboard>
#include <QGraphicsOpacityEffect>
#include <QHBoxLayout>

namespace vossik {

constexpr double radius = 16;
constexpr auto* barHeightProperty = "heightOfBottomBar";

// Climbs from dialogs through their parents to the topmost window, so that notices and bar heights
// meet at the same widget whatever the context.
static QWidget* mainWindowOf(const QWidget* context) {
    QWidget* window = context->window();
    while (window->parentWidget())
        window = window->parentWidget()->window();
    return window;
}

Icon iconOf(SnackBarKind kind) {
    switch (kind) {
    case SnackBarKind::success:
        return Icon::success;
    case SnackBarKind::info:
        return Icon::info;
    case SnackBarKind::warning:
        return Icon::warning;
    case SnackBarKind::error:
        break;
    }
    return Icon::error;
}

PaletteColor colorOf(SnackBarKind kind) {
    switch (kind) {
    case SnackBarKind::success:
        return &AppPalette::success;
    case SnackBarKind::info:
        return &AppPalette::info;
    case SnackBarKind::warning:
        return &AppPalette::warning;
    case SnackBarKind::error:
        break;
    }
    return &AppPalette::danger;
}

static AppButton* smallButton(Icon icon) {
    const auto look = [](const AppTheme& theme) {
        ButtonStyle style = appButtonStyle(theme, ButtonKind::icon);
        // The padding leaves just the icon's size: 40 - 2 * 11 = 18.
        style.padding = {11, 11};
        style.minimumSize = {40, 40};
        return style;
    };
    auto* button = new AppButton(look);
    button->setIcon(icon, 18);
    button->setFixedSize(40, 40);
    return button;
}

FeedbackToast::FeedbackToast(const QString& text, SnackBarKind kind, QWidget* window)
    : Localized(
          [tone = colorOf(kind)](const AppPalette& palette) {
              return Surface{.background = palette.raisedSurface,
                             .border = colorWithAlpha(tone(palette), 0.42),
                             .radius = radius};
          },
          window)
    , m_traceId(extractTraceId(text).value_or(QString()))
    , m_tone(colorOf(kind))
    , m_message(new TextLabel({14, 600, 1.35}, withoutTraceId(text)))
    , m_shadow(new ShadowLayer(this, radius))
    , m_close(smallButton(Icon::close)) {
    setObjectName(QStringLiteral("app_feedback_toast"));
    // The accessible name keeps the whole text with the trace identifier, which the visible label
    // leaves out.
    setAccessibleName(text);
    // Covers what lies below it also for the pointer.
    setAttribute(Qt::WA_NoMousePropagation);

    m_message->setMaximumLines(4);

    auto* row = new QHBoxLayout(this);
    // The narrow margin belongs beside the close button, which stands at the left in a
    // right-to-left layout.
    row->setContentsMargins(isRightToLeft() ? 8 : 14, 12, isRightToLeft() ? 14 : 8, 12);
    row->setSpacing(0);
    row->addWidget(new Badge(new IconLabel(iconOf(kind), 21, m_tone), m_tone, {38, 11, 0.14}));
    row->addSpacing(12);
    row->addWidget(m_message, 1);
    if (!m_traceId.isEmpty()) {
        m_copy = smallButton(Icon::copy);
        m_copy->setObjectName(QStringLiteral("app_feedback_copy_trace"));
        connect(m_copy, &QPushButton::clicked, this, &FeedbackToast::copyTraceId);
        row->addWidget(m_copy);
    }
    m_close->setObjectName(QStringLiteral("app_feedback_dismiss"));
    connect(m_close, &QPushButton::clicked, this, &FeedbackToast::dismiss);
    row->addWidget(m_close);

    // Remembers who had the focus when it entered the notice from outside. Moves between the
    // notice's own buttons do not overwrite it.
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget* before, const QWidget* now) {
        if (isAncestorOf(now) && !isAncestorOf(before))
            m_focusBefore = before;
    });

    using namespace std::chrono_literals;
    m_end.setSingleShot(true);
    // Errors and warnings stay longer, as there is more to read or to act on.
    m_end.setInterval(kind == SnackBarKind::error || kind == SnackBarKind::warning ? 6s : 4s);
    connect(&m_end, &QTimer::timeout, this, [this] {
        const QWidget* focused = QApplication::focusWidget();
        if (isAncestorOf(focused) && showsFocus(focused))
            m_end.start(); // somebody is using it by keyboard
        else
            dismiss();
    });
    m_copiedEnd.setSingleShot(true);
    m_copiedEnd.setInterval(3s);
    connect(&m_copiedEnd, &QTimer::timeout, this, [this] { showCopied(false); });

    m_entrance.setStartValue(0.0);
    m_entrance.setEndValue(1.0);
    m_entrance.setDuration(reducedMotionDuration(200));
    m_entrance.setEasingCurve(QEasingCurve::OutCubic);
    connect(&m_entrance, &QVariantAnimation::valueChanged, this,
            [this](const QVariant& value) { appear(value.toDouble()); });
    // Fires at the end of both directions, so only a dismissed notice is deleted.
    connect(&m_entrance, &QVariantAnimation::finished, this, [this] {
        if (m_isDismissed)
            deleteLater();
    });

    const bool isLight = appThemeOf(this).scheme.isLight;
    m_shadow->setShadows({{colorWithAlpha(Qt::black, isLight ? 0.16 : 0.38), {0, 12}, 30, -4}});
    window->installEventFilter(this);
    // Goes before show(), so that the notice does not flash at full opacity before it fades in.
    appear(0);
    raise();
    show();
    // A duration of 0 means that there is no animation to bring the notice in, so it is put in its
    // end state directly.
    if (m_entrance.duration() > 0)
        m_entrance.start();
    else
        appear(1);
    m_end.start();
    QAccessibleEvent alert(this, QAccessible::Alert);
    QAccessible::updateAccessibility(&alert);
}

// Computes the place from the window's size, the bar and the progress of the animation. In a
// narrow window 360 wide and 700 high with a bar of 100, a notice 60 high gets width 328, left 16
// and a lower distance of max(88, 112) = 112, so its top is at 528. At the start of the entrance
// it lies 24 lower, and halfway 12 lower.
void FeedbackToast::place() {
    const QSize window = parentWidget()->size();
    const bool isWide = window.width() >= headerFromWidth;
    const int width = isWide ? 380 : window.width() - 32;
    const int height = heightForWidth(width);
    const int left = isWide ? window.width() - 20 - width : 16;
    const int away = m_entrance.duration() > 0 ? int(24 * (1 - m_entrance.currentValue().toDouble())) : 0;
    const int barHeight = parentWidget()->property(barHeightProperty).toInt();
    const int below = std::max(isWide ? 20 : 88, barHeight > 0 ? barHeight + 12 : 0);
    setGeometry(left, window.height() - below - height + away, width, height);
}

// The opacity effect exists only while the notice is partly transparent. At 1 it is removed, which
// also deletes it, and a later fade-out creates a new one. The cast relies on no other kind of
// effect being set on this widget.
void FeedbackToast::appear(double share) {
    if (share < 1 && !graphicsEffect())
        setGraphicsEffect(new QGraphicsOpacityEffect(this));
    if (auto* opacity = static_cast<QGraphicsOpacityEffect*>(graphicsEffect()))
        opacity->setOpacity(share);
    if (share >= 1)
        setGraphicsEffect(nullptr);
    m_shadow->setOpacity(share);
    place();
}

void FeedbackToast::stay() {
    // Under the pointer the timer stands still, and leaveEvent starts it again.
    if (!underMouse())
        m_end.start();
}

void FeedbackToast::dismiss() {
    // Close button, timer and Escape can all lead here, and only the first call counts.
    if (m_isDismissed)
        return;
    m_isDismissed = true;
    m_end.stop();
    m_copiedEnd.stop();
    // Gives the focus back only if it is inside the notice, so that it is not taken from a place
    // the user has since moved to.
    if (m_focusBefore && isAncestorOf(QApplication::focusWidget()))
        m_focusBefore->setFocus();
    if (m_entrance.duration() == 0) {
        hide();
        return deleteLater();
    }
    // If the entrance is still running, it turns round from where it is. Otherwise it runs back
    // from the end.
    m_entrance.setDirection(QVariantAnimation::Backward);
    m_entrance.start();
}

void FeedbackToast::copyTraceId() {
    QGuiApplication::clipboard()->setText(m_traceId);
    showCopied(true);
    m_copiedEnd.start();
}

// Needs m_copy, which exists only with a trace identifier. retranslate checks for it, and the
// other callers are reached through that button.
void FeedbackToast::showCopied(bool isCopied) {
    m_copy->setIcon(isCopied ? Icon::check : Icon::copy, 18);
    m_copy->setIconColor(isCopied ? m_tone : PaletteColor(&AppPalette::textSecondary));
    const AppLocalizations* strings = appStringsOf(this);
    m_copy->setName(isCopied && strings ? strings->copiedToClipboard() : copyTraceIdLabel(this));
}

void FeedbackToast::retranslate(const AppLocalizations&) {
    // Keeps the check mark if the language changes while the three seconds are running.
    if (m_copy)
        showCopied(m_copiedEnd.isActive());
    m_close->setName(closeLabel());
}

bool FeedbackToast::eventFilter(QObject*, QEvent* event) {
    // A property change on the window may be a new bar height. The event is passed on in either
    // case.
    if (event->type() == QEvent::Resize || event->type() == QEvent::DynamicPropertyChange)
        place();
    return false;
}

void FeedbackToast::mousePressEvent(QMouseEvent*) {
    // Without the limit of four lines the height may grow, so the notice is placed anew and
    // extends upwards from the same lower edge.
    m_message->setMaximumLines(0);
    place();
}

void FeedbackToast::enterEvent(QEnterEvent*) {
    m_end.stop();
}

void FeedbackToast::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Escape)
        dismiss();
    else
        Localized::keyPressEvent(event);
}

void FeedbackToast::leaveEvent(QEvent*) {
    // A notice on its way out must not start its timer again.
    if (!m_isDismissed)
        m_end.start();
}

void showAppSnackBar(const QWidget* context, const UiText& message, SnackBarKind kind) {
    QWidget* window = mainWindowOf(context);
    const QString text = message.in(context);
    // One property holds all that tells two notices apart.
    constexpr auto* keyProperty = "noticeKey";
    // The kind comes first as a number, so an error "Failed" has the key "3|Failed", and the same
    // text as a warning counts as another notice.
    const QString key = QString::number(int(kind)) + u'|' + text;
    for (auto* shown : window->findChildren<FeedbackToast*>(Qt::FindDirectChildrenOnly)) {
        if (shown->isHidden())
            continue; // replaced already
        // An equal notice that is already fading out does not count, and a new one takes its
        // place.
        if (!shown->isDismissed() && shown->property(keyProperty) == key)
            return shown->stay();
        // Hidden at once because deletion comes later. Until then the check above skips it.
        shown->hide();
        shown->deleteLater();
    }
    (new FeedbackToast(text, kind, window))->setProperty(keyProperty, key);
}

namespace {

// Keeps the bar's height in a property of the main window, and 0 while the bar is hidden. The cast
// in the filter is valid because keepNoticesAbove installs it on widgets only.
class BarWatch : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        auto* bar = static_cast<QWidget*>(watched);
        // A resize of a hidden bar is ignored, as it would reserve room for something that is not
        // on screen.
        if (event->type() == QEvent::Show || (event->type() == QEvent::Resize && bar->isVisible()))
            mainWindowOf(bar)->setProperty(barHeightProperty, bar->height());
        else if (event->type() == QEvent::Hide)
            mainWindowOf(bar)->setProperty(barHeightProperty, 0);
        return false;
    }
};

} // namespace

// The watch belongs to the bar and goes with it. A height is recorded only at the next show or
// resize, so call this before the bar is shown.
void keepNoticesAbove(QWidget* bar) {
    bar->installEventFilter(new BarWatch(bar));
}

} // namespace vossik
