// A number that the user chooses by sliding, with its label and value beside it.
#pragma once

#include "ui/common/text_label.h"

#include <QSlider>

namespace vossik {

// The slider alone, in the client's look; the keyboard moves it as usual.
class SliderTrack : public QSlider {
    Q_OBJECT

public:
    explicit SliderTrack(QWidget* parent = nullptr);

    QSize sizeHint() const override { return {160, 32}; }
    QSize minimumSizeHint() const override { return {80, 32}; }

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;

private:
    void follow(const QMouseEvent& event);
};

class ValueSlider : public QWidget {
    Q_OBJECT

public:
    ValueSlider(const UiText& label, int least, int most, QWidget* parent = nullptr);

    int value() const { return m_track->value(); }
    // Tells nobody.
    void setValue(int value);

Q_SIGNALS:
    // The user has chosen another value.
    void changed(int value);

private:
    SliderTrack* m_track;
    TextLabel* m_number;
    FollowingText m_name{this, [this](const QString& name) { m_track->setAccessibleName(name); }};
};

} // namespace vossik
