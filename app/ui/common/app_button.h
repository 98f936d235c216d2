// A button in one of the theme's kinds, or with a look of its own.
#pragma once

#include "ui/common/theme.h"

#include <QPushButton>
#include <functional>

namespace vossik {

class AppButton : public QPushButton {
    Q_OBJECT

public:
    using Look = std::function<ButtonStyle(const AppTheme&)>;

    explicit AppButton(ButtonKind kind, const QString& text = {}, QWidget* parent = nullptr);
    explicit AppButton(Look look, const QString& text = {}, QWidget* parent = nullptr);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    Look m_look;
};

} // namespace vossik
