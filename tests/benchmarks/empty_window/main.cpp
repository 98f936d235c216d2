// What start.cpp compares the client with.
#include <QApplication>
#include <QTimer>
#include <QWidget>

int main(int argc, char** argv) {
    QApplication application(argc, argv);
    QWidget window;
    window.resize(1000, 720);
    window.show();
    QTimer::singleShot(0, [] { qInfo("shown"); });
    return QApplication::exec();
}
