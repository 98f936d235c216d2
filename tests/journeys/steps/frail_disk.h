// What a computer keeps of a folder when it ends at a bad moment.
#pragma once

#include "tests/support/seeded_random.h"

#include <QCoreApplication>
#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <optional>

namespace vossik {

// Takes the place of the disk below the folder for this process, which it can end at any flush. A power cut
// leaves what was flushed; each later change is there or not. The disk can also be full.
class FrailDisk {
public:
    enum class End { killed, withoutPower };

    // What is there by now counts as flushed. `beforeEnd` is told before the process ends, on any thread.
    FrailDisk(QString folder, std::uint64_t seed, std::function<void(End)> beforeEnd);

    void setFull(bool isFull) { m_isFull = isFull; }
    // At that flush from now.
    void endAtFlush(int number, End how);
    [[noreturn]] void end(End how);

    // Puts into the folder what a power cut has left, before the next start.
    static void comeBack(const QString& folder);

    // Called by the system's functions.
    void flush(int descriptor);
    bool refuses(int descriptor) const;

private:
    using File = std::pair<std::uint64_t, std::int64_t>; // its number, which others get later, and its birth

    void noteFolder(const QString& path);
    [[noreturn]] void endLocked(End how);
    void leaveFlushed();

    const QString m_folder;
    SeededRandom m_random;
    const std::function<void(End)> m_beforeEnd;
    const qint64 m_process = QCoreApplication::applicationPid();
    std::atomic<bool> m_isFull = false;
    std::mutex m_mutex; // nothing is flushed any more once the process ends
    std::map<File, QByteArray> m_contents;
    std::map<QString, File> m_names;
    int m_flushesLeft = 0;
    std::optional<End> m_end;
};

} // namespace vossik
