// Runs the client on Linux, where it is developed.
#include "engine/engine.h"
#include "engine/plugins/register_plugins.h"
#include "engine/view_controller.h"
#include <QApplication>

int main(int argc, char** argv) {
    vossik::EngineProject project(L"data");
    project.entryArguments.assign(argv + 1, argv + argc);
    vossik::ViewController controller(1280, 720, project);
    if (!controller.engine())
        return 1;
    vossik::registerPlugins(*controller.engine());
    return QApplication::exec();
}
