// An announcement as a view shows it. It loads nothing by itself: pictures are fetched for it, and only those
// that the service keeps.
#pragma once

#include "support/announcement_content.h"

#include <QColor>
#include <QFont>
#include <QSet>
#include <QTextDocument>

namespace vossik {

class AnnouncementDocument : public QTextDocument {
    Q_OBJECT

public:
    struct Look {
        QFont body;
        QFont code;
        QColor text;
        QColor link;
        QColor border; // of tables
    };
    AnnouncementDocument(const AnnouncementContent& content, const Look& look, QObject* parent = nullptr);

    void setPicture(const QUrl& link, const QImage& picture);

    // What the view draws behind the text: the areas of code and of quotes.
    QList<QRectF> codeAreas() const { return areasOf(Kind::code); }
    QList<QRectF> quoteAreas() const { return areasOf(Kind::quote); }

Q_SIGNALS:
    // Once for each picture, while the document is laid out.
    void pictureNeeded(const QUrl& link);

protected:
    QVariant loadResource(int type, const QUrl& name) override;

private:
    enum class Kind { text = 1, code, quote };

    void settlePictures();
    void restyle(const Look& look);
    void restyleTables(const QTextFrame& frame, const QColor& border);
    QList<QRectF> areasOf(Kind kind) const;

    QSet<QUrl> m_needed;
};

} // namespace vossik
