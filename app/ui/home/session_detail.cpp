#include "ui/home/session_detail.h"

#include "ui/common/layout.h"
#include "ui/common/text_label.h"
#include "ui/common/toolkit_texts.h"
#include "ui/common/value_row.h"
#include "ui/home/session_texts.h"

#include <QPainter>
#include <QVBoxLayout>

namespace vossik {

// Lines of a log; a press copies them.
class CopyBlock : public TappableSurface, public Backdrop {
public:
    explicit CopyBlock(const QString& text)
        : TappableSurface(text) {
        setLayoutDirection(Qt::LeftToRight); // whatever the language, logs are not in it
        setRadius(10);
        setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Preferred);
        auto* lines = new TextLabel({12, 400, 1.5, &AppPalette::textPrimary, 0, true}, text);
        lines->setMaximumLines(0);
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(12, 12, 12, 12);
        layout->addWidget(lines);
        connect(this, &QPushButton::clicked, this, [this, text] { copyToClipboard(this, text); });
    }

    QColor backdrop(const AppPalette& palette) const override { return palette.raisedSurface; }

protected:
    void paintEvent(QPaintEvent*) override {
        const AppPalette& palette = appThemeOf(this).palette;
        QPainter painter(this);
        paintBox(painter, {.background = palette.raisedSurface, .border = palette.border, .radius = 10},
                 palette.accent);
    }
};

static AppButton* copyButton(const QString& text) {
    auto* button = new AppButton(Icon::copy, [](const AppLocalizations&) { return copyLabel(); });
    QObject::connect(button, &QPushButton::clicked, button,
                     [button, text] { copyToClipboard(button, text); });
    return button;
}

SessionDetail::SessionDetail(const ConnectionHistoryRecord& session, bool isSheet, QWidget* parent)
    : DialogSurface(parent) {
    setObjectName(isSheet ? QStringLiteral("connection_history_detail_sheet")
                          : QStringLiteral("connection_history_detail_dialog"));
    setPreferredWidth(720);
    QVBoxLayout& column = content();
    if (isSheet) {
        auto* handle = new SheetHandle;
        handle->setObjectName(QStringLiteral("connection_history_detail_drag_handle"));
        column.addWidget(handle);
    }
    auto* header = new DialogHeader(session.node);
    header->findChild<AppButton*>()->setObjectName(QStringLiteral("connection_history_detail_close"));
    AppButton* copy = copyButton(fullSessionText(session));
    copy->setObjectName(QStringLiteral("connection_history_detail_copy"));
    header->setTrailing(copy);
    connect(header, &DialogHeader::closeRequested, this, &SessionDetail::closeRequested);
    column.addWidget(header);

    const auto addRow = [&column](const UiText& label, const QString& value) {
        auto* row = new ValueRow(label, value);
        column.addWidget(row);
        return row;
    };
    addRow(&AppLocalizations::nodeLabel, session.node);
    addRow(&AppLocalizations::timeLabel, formatSessionTime(session.date));
    if (session.server)
        addRow(&AppLocalizations::serverLabel,
               QStringLiteral("%1:%2").arg(*session.server).arg(session.port.value_or(0)))
            ->setMonospaced();
    if (session.protocol)
        addRow(&AppLocalizations::protocolLabel, *session.protocol);
    if (session.network)
        addRow(&AppLocalizations::transport, *session.network);
    if (session.durationSeconds > 0)
        addRow(&AppLocalizations::duration, formatSessionDuration(session.durationSeconds));
    addRow(&AppLocalizations::uploadLabel, formatTrafficMb(session.uploadMb));
    addRow(&AppLocalizations::downloadLabel, formatTrafficMb(session.downloadMb));
    addRow(&AppLocalizations::total, formatTrafficMb(session.uploadMb + session.downloadMb));

    constexpr TextStyle heading{13, 600, 1.4};
    column.addSpacing(16);
    column.addWidget(new TextLabel(heading, &AppLocalizations::connectionLog));
    column.addSpacing(8);
    column.addWidget(new CopyBlock(buildSessionLog(session)));
    if (const QString domains = formatAccessedDomains(session.accessLog); !domains.isEmpty()) {
        auto* row = new QHBoxLayout;
        row->addWidget(new TextLabel(heading, &AppLocalizations::accessedDomains), 1);
        row->addWidget(copyButton(domains));
        column.addSpacing(12);
        column.addLayout(row);
        column.addWidget(new CopyBlock(domains));
    }
}

Task<> openSessionDetail(const QWidget* context, ConnectionHistoryRecord session) {
    const bool isSheet = isCompactWidth(context);
    co_await showAppDialog<bool>(
        context,
        [&](const std::function<void(bool)>& close) {
            auto* detail = new SessionDetail(session, isSheet);
            detail->setMaximumHeight(context->window()->height() * (isSheet ? 82 : 78) / 100);
            QObject::connect(detail, &SessionDetail::closeRequested, detail, [close] { close(true); });
            return detail;
        },
        true, isSheet ? DialogPlacement::bottom : DialogPlacement::centred);
}

} // namespace vossik
