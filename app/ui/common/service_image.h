// Pictures: those that the service links to, and codes to scan.
#pragma once

#include "base/async/scoped_task.h"
#include "ui/common/icons.h"

#include <QImage>
#include <QWidget>

class QUrl;

namespace vossik {

using FetchImage = std::function<Task<QByteArray>(QUrl link)>;

// A logo or portrait, or the first letter of its name or an icon for as long as there is none. Only web links
// are asked for, and what is too large is left out.
class ServiceImage : public QWidget {
    Q_OBJECT

public:
    struct Look {
        int size = 48;
        double radius = 14; // half the size for a circle
        double letterSize = 22;
        PaletteColor fill = &AppPalette::accent; // behind the letter
        Icon icon = Icon::none;                  // in place of the letter
    };

    ServiceImage(FetchImage fetch, Look look, QWidget* parent = nullptr);

    void show(const QString& link, const QString& name);
    // "home_brand" names its picture "home_brand_logo", and the letter "home_brand_fallback".
    void nameParts(const QByteArray& prefix);
    TaskScope& taskScope() { return m_scope; }

Q_SIGNALS:
    // It shows a picture now, or the letter again.
    void pictureChanged(bool hasPicture);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void setPicture(QImage image);
    ScopedTask load(QUrl link);

    FetchImage m_fetch;
    Look m_look;
    QString m_link;
    QString m_name;
    QImage m_image;
    TaskScope m_scope;
};

// Black on white in every theme, so that any camera reads it.
class QrCode : public QWidget {
    Q_OBJECT

public:
    explicit QrCode(int size = 200, QWidget* parent = nullptr);

    // A text that is too long for a code shows nothing.
    void setText(const QString& text);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QImage m_modules; // a pixel each
};

} // namespace vossik
