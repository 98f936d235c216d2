// Lets what it holds fade in while it rises into its place.
#pragma once

#include <QTimer>
#include <QVariantAnimation>
#include <QWidget>

namespace vossik {

class EntranceAnimation : public QWidget {
    Q_OBJECT

public:
    explicit EntranceAnimation(QWidget* child, std::chrono::milliseconds delay = {},
                               std::chrono::milliseconds duration = std::chrono::milliseconds(300),
                               QWidget* parent = nullptr);

protected:
    void showEvent(QShowEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void place(double share);

    QWidget* m_child;
    QTimer m_delay;
    QVariantAnimation m_way; // 0 away, 1 in its place
    bool m_hasBegun = false;
};

} // namespace vossik
