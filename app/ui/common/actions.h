// The larger things that pages offer to press, and the text that says why one of them failed.
#pragma once

#include "ui/common/app_button.h"
#include "ui/common/progress_ring.h"
#include "ui/common/text_label.h"

namespace vossik {

// One of several choices that stand side by side in the same parent.
class SelectableTile : public TappableSurface {
    Q_OBJECT

public:
    explicit SelectableTile(const UiText& label, QWidget* parent = nullptr);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return {48, 48}; }

protected:
    void paintEvent(QPaintEvent* event) override;
};

// The one action that a page is about.
class PrimaryActionButton : public TappableSurface {
    Q_OBJECT

public:
    explicit PrimaryActionButton(const UiText& title, QWidget* parent = nullptr);

    void setBusy(bool isBusy) override;

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return {120, 56}; }

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    ProgressRing* m_ring;
};

// Says on the page itself what went wrong; the button copies the details.
class InlineErrorBlock : public QWidget {
    Q_OBJECT

public:
    explicit InlineErrorBlock(const UiText& copyLabel, QWidget* parent = nullptr);

    // Takes no room without a message. The button shows only when there are details.
    void setError(const UiText& message, const QString& details = {});

Q_SIGNALS:
    void copyRequested(const QString& details);

private:
    TextLabel* m_message;
    AppButton* m_copy;
    QString m_details;
};

} // namespace vossik
