#include "ui/home/session_texts.h"

#include "base/text.h"

namespace vossik {

QString formatSessionTime(const QDateTime& date) {
    return date.toLocalTime().toString(QStringLiteral("yyyy-MM-dd HH:mm"));
}

QString formatTrafficMb(double megabytes) {
    if (megabytes <= 0)
        return QStringLiteral("0 MB");
    if (megabytes < 1)
        return fixedDecimals(megabytes * 1024, 0) + QStringLiteral(" KB");
    if (megabytes >= 1024)
        return fixedDecimals(megabytes / 1024, 2) + QStringLiteral(" GB");
    return fixedDecimals(megabytes, 2) + QStringLiteral(" MB");
}

QString formatSessionDuration(std::int64_t seconds) {
    if (seconds < 1)
        return QStringLiteral("-");
    QString text;
    if (seconds >= 3600)
        text += QStringLiteral("%1h ").arg(seconds / 3600);
    if (seconds >= 60)
        text += QStringLiteral("%1m ").arg(seconds % 3600 / 60);
    return text + QStringLiteral("%1s").arg(seconds % 60);
}

QString buildSessionLog(const ConnectionHistoryRecord& session) {
    const QString time = formatSessionTime(session.date);
    QStringList lines{QStringLiteral("[%1] Session started").arg(time),
                      QStringLiteral("  Node: ") + session.node};
    if (session.server)
        lines += QStringLiteral("  Server: %1:%2").arg(*session.server).arg(session.port.value_or(0));
    if (session.protocol)
        lines += QStringLiteral("  Protocol: ") + *session.protocol;
    if (session.network)
        lines += QStringLiteral("  Transport: ") + *session.network;
    if (session.durationSeconds > 0)
        lines += QStringLiteral("  Duration: ") + formatSessionDuration(session.durationSeconds);
    lines += QStringLiteral("  Upload: ") + formatTrafficMb(session.uploadMb);
    lines += QStringLiteral("  Download: ") + formatTrafficMb(session.downloadMb);
    lines += QStringLiteral("  Total: ") + formatTrafficMb(session.uploadMb + session.downloadMb);
    lines += QStringLiteral("[%1] Session ended").arg(time);
    return lines.join(u'\n').trimmed();
}

QString formatAccessedDomains(const std::vector<Json>& entries) {
    QStringList lines;
    for (const Json& entry : entries) {
        const QString destination = asText(member(entry, "dest")).value_or(QString());
        if (destination.isEmpty())
            continue;
        const Json* time = member(entry, "ts");
        const double seconds = time && time->is_number() ? time->get<double>() : 0;
        const QString clock =
            seconds > 0
                ? QDateTime::fromSecsSinceEpoch(qint64(seconds)).toString(QStringLiteral("[HH:mm:ss] "))
                : QString();
        lines +=
            clock + destination + QStringLiteral(" -> ") + asText(member(entry, "out")).value_or(QString());
    }
    return lines.join(u'\n').trimmed();
}

QString fullSessionText(const ConnectionHistoryRecord& session) {
    const QString domains = formatAccessedDomains(session.accessLog);
    return buildSessionLog(session) +
           (domains.isEmpty() ? domains : QStringLiteral("\n\n--- Accessed Domains ---\n") + domains);
}

} // namespace vossik
