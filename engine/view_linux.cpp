#include "engine/view.h"

#include "base/async/worker.h"

#include <QCoreApplication>
#include <QFontDatabase>
#include <QGuiApplication>
#include <QVBoxLayout>
#include <QWidget>

namespace vossik {

namespace {

class Window : public QWidget {
protected:
    void closeEvent(QCloseEvent*) override { QCoreApplication::quit(); }
};

} // namespace

struct View::Private {
    Window window;
    QWidget root;
};

View::View(int width, int height)
    : m(std::make_unique<Private>()) {
    m->window.resize((QSizeF(width, height) / qGuiApp->devicePixelRatio()).toSize());
    auto* layout = new QVBoxLayout(&m->window);
    layout->setContentsMargins({});
    layout->addWidget(&m->root);
    m->root.hide();
    // The first text needs the system's fonts, and would wait for them until all is read.
    onWorker([] { QFontDatabase::families(); }).detach();
}

View::~View() = default;

QWidget& View::root() const {
    return m->root;
}

void View::showPicture() {
    m->root.show();
}

} // namespace vossik
