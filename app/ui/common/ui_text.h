// Lets an element's text follow the language of its screen by itself.
#pragma once

#include "l10n/ui_text.h"

#include <QWidget>

namespace vossik {

// "Upload: 1.50 MB". After a label that runs from right to left the value keeps its own order.
QString labelledValue(const QString& label, const QString& value);

// One text of an element: handed to `show` when it is set, and again when the element's language changes.
class FollowingText : public QObject {
    Q_OBJECT

public:
    FollowingText(QWidget* owner, std::function<void(const QString&)> show);

    void set(const UiText& text);
    const UiText& get() const { return m_text; }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void show();

    QWidget* m_owner;
    std::function<void(const QString&)> m_show;
    UiText m_text;
    const AppLocalizations* m_language = nullptr; // in which it is shown
};

} // namespace vossik
