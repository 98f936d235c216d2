// Gives a name to what a widget paints itself, so that it can be found like a widget of its own.
#pragma once

#include <QEvent>
#include <QWidget>

namespace vossik {

class PaintedPart : public QWidget {
public:
    PaintedPart(QWidget* painter, const char* name)
        : QWidget(painter) {
        setObjectName(QString::fromLatin1(name));
        setAttribute(Qt::WA_TransparentForMouseEvents);
        painter->installEventFilter(this);
        resize(painter->size());
    }

protected:
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::Resize)
            resize(parentWidget()->size());
        return false;
    }
};

} // namespace vossik
