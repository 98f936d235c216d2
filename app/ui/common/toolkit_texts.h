// The few texts that the toolkit itself shows, such as those of a text field's menu.
#pragma once

#include "l10n/locale.h"

#include <QTranslator>

namespace vossik {

// Install it in the application for as long as the locale is shown.
class ToolkitTexts : public QTranslator {
    Q_OBJECT

public:
    explicit ToolkitTexts(const Locale& locale);

    bool isEmpty() const override { return false; }
    QString translate(const char* context, const char* source, const char* disambiguation,
                      int count) const override;

private:
    QString m_locale;
};

// "Close", "Back" and "Copy" in the language of the installed texts.
QString closeLabel();
QString backLabel();
QString copyLabel();

} // namespace vossik
