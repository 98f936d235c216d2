/*
 * Shows the connection as a dot, a title, a detail text and a button, with a row for the trace
 * identifier of a failure. A new status comes in through setConnection, which keeps it, sets the
 * colours, the button and the title, and then has retranslate fill in the texts that need the
 * strings of a language. setLayout changes sizes and alignment and ends by applying the kept
 * status again. A press of the button leaves as the signal connectPressed; nothing here changes
 * the connection itself.
 */
#include "ui/home/home_status.h"

#include "ui/common/app_button.h"
#include "ui/common/system_look.h"
#include "ui/common/trace_id.h"
#include "ui/common/value_row.h"

#include <QHBoxLayout>
#include <QPainter>
#include <QVariantAnimation>

namespace vossik {

// Changes its colour with the connection.
class StatusDot : public QWidget {
public:
    // The animation holds no colour, just the way from 0 to 1. Each step asks for a repaint, and
    // paintEvent mixes the two colours by that number.
    StatusDot() {
        setFixedSize(8, 8);
        m_way.setStartValue(0.0);
        m_way.setEndValue(1.0);
        connect(&m_way, &QVariantAnimation::valueChanged, this, qOverload<>(&QWidget::update));
    }

    // Takes a member of the palette, not a colour, so that each repaint looks it up in the present
    // theme. The same member again returns early, so a repeated status does not start the fade
    // anew.
    void setColor(QColor AppPalette::* color) {
        if (color == m_color)
            return;
        m_former = std::exchange(m_color, color);
        // Starting an animation that already runs does nothing, so it is stopped first. With a
        // duration of 0 it goes to its end value at once, which gives a hidden dot its new colour
        // without a fade.
        m_way.stop();
        m_way.setDuration(isVisible() ? reducedMotionDuration(150) : 0);
        m_way.start();
    }

protected:
    void paintEvent(QPaintEvent*) override {
        const AppPalette& palette = appThemeOf(this).palette;
        QPainter painter(this);
        paintSurface(
            painter, rect(),
            {.background = blendColors(palette.*m_former, palette.*m_color, m_way.currentValue().toDouble()),
             .radius = 4});
    }

private:
    QColor AppPalette::* m_color = &AppPalette::textTertiary;
    // Equal to m_color at first, so the dot has one plain colour before any animation has run.
    QColor AppPalette::* m_former = &AppPalette::textTertiary;
    QVariantAnimation m_way;
};

// The first match wins, so work in progress hides the state beneath it: connected and busy again
// gives info, not success. A pending cleanup gives the warning colour just while disconnecting,
// and a failure counts when nothing else is true.
static QColor AppPalette::* dotColor(const HomeConnectionStatus& connection) {
    const HomeConnectState& state = connection.state;
    if (state.isDisconnecting && state.canRetryCleanup)
        return &AppPalette::warning;
    if (state.isConnecting || state.isDisconnecting)
        return &AppPalette::info;
    if (state.isConnected)
        return &AppPalette::success;
    return connection.hasFailed ? &AppPalette::danger : &AppPalette::textTertiary;
}

// Disconnecting comes before all else, whatever busyFirst is. For a status with both isConnected
// and isConnecting, true gives the connecting label and false the connected one; in the other
// cases busyFirst makes no difference.
UiText connectionTitle(const HomeConnectionStatus& connection, bool busyFirst) {
    const HomeConnectState& state = connection.state;
    if (state.isDisconnecting)
        return &AppLocalizations::disconnectingLabel;
    if (state.isConnecting && (busyFirst || !state.isConnected))
        return &AppLocalizations::connectingLabel;
    if (state.isConnected)
        return &AppLocalizations::statusConnected;
    return connection.hasFailed ? &AppLocalizations::connectionFailed : &AppLocalizations::statusDisconnected;
}

HomeStatus::HomeStatus(QWidget* parent)
    : Localized(parent)
    , m_column(new QVBoxLayout(this))
    , m_detailRow(new QHBoxLayout)
    , m_state(new QWidget)
    , m_dot(new StatusDot)
    , m_title(new TextLabel({42, 600, 1.5}))
    , m_detail(new TextLabel({14, 400, 1.5, &AppPalette::textSecondary}))
    , m_trace(new QWidget)
    , m_traceId(new TextLabel({12, 400, 1.4, &AppPalette::textTertiary}))
    , m_button(new HomeConnectButton) {
    m_state->setObjectName(QStringLiteral("home_connection_status"));
    auto* state = new QHBoxLayout(m_state);
    state->setContentsMargins({});
    state->setSpacing(8);
    state->addWidget(m_dot);
    state->addWidget(
        new TextLabel({14, 500, 1.4, &AppPalette::textSecondary}, &AppLocalizations::serviceStatus));
    m_title->setMaximumLines(2);
    m_detail->setMaximumLines(0); // the longest ends with the code that support needs
    m_detail->setMaximumWidth(320);
    connect(m_button, &QPushButton::clicked, this, &HomeStatus::connectPressed);

    auto* copy =
        new AppButton(Icon::copy, [this](const AppLocalizations&) { return copyTraceIdLabel(this); });
    copy->setIcon(Icon::copy, 14);
    copy->setFixedSize(28, 28);
    // The identifier is read back from the label at the time of the click, so what is copied is
    // what the row shows then.
    connect(copy, &QPushButton::clicked, this,
            [this] { copyText(this, extractTraceId(m_traceId->text()).value_or(QString())); });
    auto* trace = new QHBoxLayout(m_trace);
    trace->setContentsMargins({});
    trace->setSpacing(4);
    trace->addWidget(m_traceId);
    trace->addWidget(copy);

    m_column->setContentsMargins({});
    m_column->setSpacing(0);
    m_column->addWidget(m_state);
    m_column->addWidget(m_title);
    m_detailRow->addStretch();
    // The large factor gives the text nearly all the width until it reaches its 320. The two
    // stretches share what is left, and setLayout changes the first of them: in a row of 600 with
    // a text of 320, the text has 140 on either side when centred, and 0 before it and 280 after
    // it when beside.
    m_detailRow->addWidget(m_detail, 1000);
    m_detailRow->addStretch(1);
    m_column->addLayout(m_detailRow);
    m_column->addWidget(m_trace);
    m_column->addSpacing(20);
    m_column->addWidget(m_button);
    // Runs last, since it touches the dot, the button and the labels made above.
    setConnection({});
}

void HomeStatus::setLayout(bool isBeside, bool isCompact) {
    m_title->setTextStyle({.size = isCompact ? 42 : 52,
                           .weight = 600,
                           .height = 1.5, // less would cut what hangs below the line, in Arabic above all
                           .letterSpacing = isCompact ? -1.2 : -1.8});
    m_button->setScale(isBeside || isCompact ? 0.85 : 1);
    const Qt::Alignment place = isBeside ? Qt::AlignLeft : Qt::AlignHCenter;
    // These parts are placed as a whole by the column, which must hold them already. The title and
    // the detail text instead align their lines within their own width.
    for (QWidget* part : {m_state, m_trace, static_cast<QWidget*>(m_button)})
        m_column->setAlignment(part, place);
    m_title->setAlignment(place | Qt::AlignVCenter);
    m_detail->setAlignment(place | Qt::AlignVCenter);
    m_detailRow->setStretch(0, isBeside ? 0 : 1);
    setConnection(m_connection); // colours its texts
}

void HomeStatus::setConnection(const HomeConnectionStatus& connection) {
    m_connection = connection;
    m_dot->setColor(dotColor(connection));
    m_button->setState(connection.state);
    // An old failure does not colour the texts once a new attempt runs or the connection stands.
    // This follows the order in connectionTitle, so the danger colour goes with the title for a
    // failed connection.
    const bool isError = connection.hasFailed && !connection.state.isConnected &&
                         !connection.state.isConnecting && !connection.state.isDisconnecting;
    m_title->setText(connectionTitle(connection, true));
    m_title->setColor(isError ? &AppPalette::danger : &AppPalette::textPrimary);
    m_detail->setColor(isError ? &AppPalette::danger : &AppPalette::textSecondary);
    // Without strings the detail and the trace row stay as they are. The status is already in
    // m_connection, which is where retranslate reads it.
    if (const AppLocalizations* strings = appStringsOf(this))
        retranslate(*strings);
}

void HomeStatus::retranslate(const AppLocalizations& strings) {
    // Both sides of the comparison below go through this, so that "Connecting..." and
    // "Connecting…" count as the same text.
    const auto withEllipsis = [](QString text) { return text.replace(QStringLiteral("..."), u"…"_qs); };
    const QString message = withEllipsis(m_connection.message.in(strings));
    const std::optional<QString> traceId = extractTraceId(message);
    // The identifier has a row of its own, so it is taken out of the message and does not appear
    // twice.
    const QString detail = traceId ? withoutTraceId(message) : message;
    const HomeConnectState& state = m_connection.state;
    const bool isConnected = state.isConnected && !state.isConnecting && !state.isDisconnecting;
    m_detail->setText(detail);
    // A message that merely repeats the title is hidden, as is any message while the connection is
    // up and idle.
    m_detail->setVisible(!isConnected && !detail.isEmpty() &&
                         detail != withEllipsis(connectionTitle(m_connection, true).in(strings)));
    m_traceId->setText(traceId ? traceIdLabel(this) + QStringLiteral(": ") + *traceId : QString());
    m_trace->setVisible(!isConnected && traceId);
}

} // namespace vossik
