// How long the client takes from the start of its process until its window is on the screen, beside an empty
// window of the toolkit. The aim is 1.5 times as long, on a real display: set QT_QPA_PLATFORM=xcb.
#include <QCoreApplication>
#include <QProcess>
#include <QTemporaryDir>
#include <benchmark/benchmark.h>

static void startUntil(benchmark::State& state, const QString& program, const QStringList& arguments,
                       const char* line) {
    const QTemporaryDir home;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(QStringLiteral("HOME"), home.path());
    environment.remove(QStringLiteral("XDG_DATA_HOME"));
    // Every desktop has a session bus. Without one, the tray would look for a program that starts it.
    const QString bus = QStringLiteral("DBUS_SESSION_BUS_ADDRESS");
    if (!environment.contains(bus))
        environment.insert(bus, QStringLiteral("unix:path=/nowhere"));
    for (auto _ : state) {
        QProcess process;
        process.setProcessEnvironment(environment);
        process.setProcessChannelMode(QProcess::MergedChannels);
        process.start(program, arguments);
        QByteArray printed;
        while (!printed.contains(line)) {
            if (!process.waitForReadyRead(10'000))
                return state.SkipWithError("no window came");
            printed += process.readAll();
        }
        state.PauseTiming();
        process.kill();
        process.waitForFinished();
        state.ResumeTiming();
    }
}

static void startOfEmptyWindow(benchmark::State& state) {
    startUntil(state, QCoreApplication::applicationFilePath(), {QStringLiteral("--empty-window")}, "shown");
}
BENCHMARK(startOfEmptyWindow)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(20);

static void startOfClient(benchmark::State& state) {
    startUntil(state, QCoreApplication::applicationDirPath() + QStringLiteral("/vossik"), {},
               "desktop_window.init.ready");
}
BENCHMARK(startOfClient)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(20);
