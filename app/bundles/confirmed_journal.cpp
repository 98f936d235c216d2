#include "bundles/confirmed_journal.h"

#include "base/async/worker.h"
#include "base/error.h"
#include "base/files.h"

#include <QFile>

namespace vossik {

namespace {

constexpr qint64 largestFile = 5'242'880;
constexpr int version = 2;

std::optional<Envelopes> readConfirmedJournal(const QString& path) {
    removeUnfinishedCopies(path);
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly) || file.size() > largestFile)
        return std::nullopt;
    const std::optional<Json> document = parseJson(file.readAll());
    const Json* const envelopes = document ? member(*document, "envelopes") : nullptr;
    if (!envelopes || !envelopes->is_array() || envelopes->size() > ConfirmedJournal::mostEnvelopes ||
        intOf(member(*document, "version")) != version)
        return std::nullopt;
    return Envelopes(envelopes->begin(), envelopes->end());
}

void writeConfirmedJournal(const QString& path, const Envelopes& envelopes) {
    const auto excess =
        std::max<std::ptrdiff_t>(0, std::ssize(envelopes) - std::ptrdiff_t(ConfirmedJournal::mostEnvelopes));
    const QByteArray content = jsonBytes(
        {{"version", version}, {"envelopes", Json::array_t(envelopes.begin() + excess, envelopes.end())}});
    if (content.size() > largestFile)
        throw SystemError(QStringLiteral("confirmed envelopes exceed kernel byte cap"));
    writeFileDurably(path, content);
}

void keepKillSwitchesAlone(const QString& path, Envelopes known) {
    const auto isOther = [](const Json& envelope) { return !isEngagedKillSwitch(envelope); };
    std::erase_if(known, isOther);
    if (known.empty()) {
        known = readConfirmedJournal(path).value_or(Envelopes());
        std::erase_if(known, isOther);
    }
    if (!known.empty())
        writeConfirmedJournal(path, known);
    else if (QFile file(path); file.exists() && !file.remove())
        throw SystemError(QStringLiteral("cannot remove %1: %2").arg(path, file.errorString()));
}

} // namespace

ConfirmedJournal::ConfirmedJournal(QString folder)
    : m_folder(std::move(folder)) {}

QString ConfirmedJournal::confirmedJournalFile(const QString& scope) const {
    return QStringLiteral("%1/%2.json").arg(m_folder, scope);
}

Task<std::optional<Envelopes>> ConfirmedJournal::read(QString scope) {
    return m_steps.add([path = confirmedJournalFile(scope)] {
        return onWorker([path] { return readConfirmedJournal(path); });
    });
}

Task<> ConfirmedJournal::write(QString scope, Envelopes envelopes) {
    return m_steps.add([path = confirmedJournalFile(scope), envelopes = std::move(envelopes)] {
        return onWorker([path, envelopes] { writeConfirmedJournal(path, envelopes); });
    });
}

Task<> ConfirmedJournal::keepKillSwitches(QString scope, Envelopes known) {
    return m_steps.add([path = confirmedJournalFile(scope), known = std::move(known)] {
        return onWorker([path, known] { keepKillSwitchesAlone(path, known); });
    });
}

} // namespace vossik
