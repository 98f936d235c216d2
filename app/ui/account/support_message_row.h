// One message of the support chat: its bubble, on the side of who wrote it.
#pragma once

#include "support/support_chat_message.h"
#include "ui/common/panel.h"
#include "ui/common/tappable_surface.h"

#include <QImage>

class QHBoxLayout;

namespace vossik {

class TextLabel;

// A picture in a bubble. It keeps its size when the image is taken away again.
class SupportPicture : public TappableSurface {
    Q_OBJECT

public:
    explicit SupportPicture(QWidget* parent = nullptr);

    void setImage(const QImage& image);
    void dropImage();
    // Makes it smaller where it is wider than this.
    void fit(int widest);

Q_SIGNALS:
    // It has come into sight without an image. Told while it paints.
    void imageNeeded();

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QImage m_image;
    QSize m_natural{140, 100};
    bool m_isAwaited = false;
};

class SupportMessageRow : public QWidget {
    Q_OBJECT

public:
    explicit SupportMessageRow(const SupportChatMessage& message, QWidget* parent = nullptr);

    const SupportChatMessage& message() const { return m_message; }
    SupportPicture* picture() const { return m_picture; }
    // In place of a picture that cannot be had.
    void showPictureFailure();

    // Makes the bubble fit a list of this width, and gives the row's height.
    int fit(int listWidth);

Q_SIGNALS:
    void sendAgainRequested();

private:
    Surface surface(const AppPalette& palette) const;

    const SupportChatMessage m_message;
    Panel* m_bubble;
    TextLabel* m_text = nullptr;
    SupportPicture* m_picture = nullptr;
};

} // namespace vossik
