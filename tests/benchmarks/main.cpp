// Entry of the benchmarks: one application object for all of them, no display needed.
#include <QApplication>
#include <QWidget>
#include <benchmark/benchmark.h>

int main(int argc, char** argv) {
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    if (application.arguments().contains(QStringLiteral("--empty-window"))) { // what start.cpp compares with
        QWidget window;
        window.resize(1000, 720);
        window.show();
        qInfo("shown");
        return QApplication::exec();
    }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
