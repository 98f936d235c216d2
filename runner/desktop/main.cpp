// Runs the client on Linux, where it is developed.
#include "base/async/worker.h"
#include "engine/engine.h"
#include "engine/plugins/register_plugins.h"
#include "engine/view_controller.h"
#include <QApplication>
#include <cstdlib>

static int runClient(int argc, char** argv) {
    vossik::EngineProject project(L"data");
    project.entryArguments.assign(argv + 1, argv + argc);
    vossik::ViewController controller(1280, 720, project);
    if (!controller.engine())
        return 1;
    vossik::registerRunnerPlugins(*controller.engine());
    return QApplication::exec();
}

int main(int argc, char** argv) {
    const int exitCode = runClient(argc, argv);
    // An ordinary exit would free what a worker that is stuck in a native call still uses.
    if (vossik::closeWorkers())
        std::_Exit(exitCode);
    return exitCode;
}
