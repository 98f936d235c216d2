// What a start of the client costs beside an empty window of the toolkit: the time until its window is on the
// screen, and the memory that it has for itself at rest. For a real display set QT_QPA_PLATFORM=xcb.
#include <QCoreApplication>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <QThread>
#include <benchmark/benchmark.h>

namespace {

struct Started {
    double milliseconds = 0;
    double megabytes = 0; // written by the process, so that no other one shares them
};

double ownMemory(qint64 process) {
    QFile file(QStringLiteral("/proc/%1/smaps_rollup").arg(process));
    if (!file.open(QIODevice::ReadOnly))
        return 0;
    for (const QByteArray& line : file.readAll().split('\n'))
        if (line.startsWith("Private_Dirty:"))
            return line.simplified().split(' ')[1].toDouble() / 1024;
    return 0;
}

std::optional<Started> start(const QString& program, const char* line) {
    static const QTemporaryDir home;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(QStringLiteral("HOME"), home.path());
    environment.remove(QStringLiteral("XDG_DATA_HOME"));
    // Every desktop has a session bus. Without one, the tray would look for a program that starts it.
    const QString bus = QStringLiteral("DBUS_SESSION_BUS_ADDRESS");
    if (!environment.contains(bus))
        environment.insert(bus, QStringLiteral("unix:path=/nowhere"));
    QProcess process;
    process.setProcessEnvironment(environment);
    process.setProcessChannelMode(QProcess::MergedChannels);
    QElapsedTimer timer;
    timer.start();
    process.start(program, QStringList());
    QByteArray printed;
    while (!printed.contains(line)) {
        if (!process.waitForReadyRead(10'000))
            return std::nullopt;
        printed += process.readAll();
    }
    Started started{.milliseconds = double(timer.nsecsElapsed()) / 1e6};
    QThread::sleep(1);
    started.megabytes = ownMemory(process.processId());
    process.kill();
    process.waitForFinished();
    return started;
}

double median(std::vector<double> values) {
    std::ranges::nth_element(values, values.begin() + values.size() / 2);
    return values[values.size() / 2];
}

// In turns, so that whatever else the machine does slows both down alike.
void startOfClient(benchmark::State& state) {
    const QString folder = QCoreApplication::applicationDirPath();
    std::vector<double> clientTimes, emptyTimes, clientMemory, emptyMemory;
    for (auto _ : state) {
        const auto client = start(folder + QStringLiteral("/vossik"), "desktop_window.shown");
        const auto empty = start(folder + QStringLiteral("/empty_window"), "shown");
        if (!client || !empty)
            return state.SkipWithError("no window came");
        clientTimes.push_back(client->milliseconds);
        emptyTimes.push_back(empty->milliseconds);
        clientMemory.push_back(client->megabytes);
        emptyMemory.push_back(empty->megabytes);
    }
    state.counters["client_ms"] = median(clientTimes);
    state.counters["empty_ms"] = median(emptyTimes);
    state.counters["times_as_long"] = median(clientTimes) / median(emptyTimes);
    state.counters["client_mb"] = median(clientMemory);
    state.counters["times_the_memory"] = median(clientMemory) / median(emptyMemory);
}

} // namespace

BENCHMARK(startOfClient)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(21);
