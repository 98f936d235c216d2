// Lets the user replace the airport's colours on this device.
#pragma once

#include "base/enumeration.h"
#include "foundation/settings_service.h"
#include "ui/common/branding.h"
#include "ui/common/dialogs.h"
#include "ui/common/text_fields.h"
#include "ui/common/value_slider.h"

#include <array>

namespace vossik {

VOSSIK_ENUMERATION(ThemeColorSlot, primary, lightBackground, lightNavigation, darkBackground, darkNavigation);

class ThemeColorCard;

class ThemeColoursEditor : public DialogSurface {
    Q_OBJECT

public:
    struct Slot {
        QColor airportColor;           // without a colour of the user's
        QList<QColor> contrastTargets; // of the texts that must be readable on it
        QString own;                   // "#RRGGBB", or empty
    };
    using Slots = std::array<Slot, 5>; // in the order of ThemeColorSlot
    // None when the user leaves all as it was.
    using Result = std::optional<UserThemeColors>;

    ThemeColoursEditor(const Slots& colors, std::function<void(Result)> close, QWidget* parent = nullptr);

private:
    // Shows the colour that the sliders change.
    Panel* makePreview();
    QWidget* makeSliders();
    void select(ThemeColorSlot slot);
    void showSelected();
    void slide();
    void finish(const Result& result);

    const std::function<void(Result)> m_close;
    std::array<ThemeColorCard*, 5> m_cards{};
    ThemeColorCard* m_selected = nullptr;
    TextLabel* m_edited;
    std::array<ValueSlider*, 3> m_sliders{}; // red, green, blue
    AppButton* m_apply;
};

// One colour: what it is for, its text, and the way back to the airport's.
class ThemeColorCard : public Panel {
    Q_OBJECT

public:
    ThemeColorCard(ThemeColorSlot slot, ThemeColoursEditor::Slot colors, QWidget* parent = nullptr);

    // The last valid one, or that of the sliders.
    const QColor& color() const { return m_color; }
    void setColor(const QColor& color);
    bool isValid() const { return m_isValid; }
    // Empty while it follows the airport.
    QString ownText() const { return m_isOwn ? m_input->text() : QString(); }
    void setSelected(bool isSelected);
    static UiText labelOf(ThemeColorSlot slot);

Q_SIGNALS:
    void selected();
    void changed();

protected:
    void mousePressEvent(QMouseEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void take();
    void reset();
    void showState();

    const ThemeColoursEditor::Slot m_colors;
    QColor m_color;
    bool m_isValid = true;
    bool m_isOwn;
    Panel* m_swatch;
    TextLabel* m_state;
    FormTextField* m_input;
    AppButton* m_reset;
};

// Shows the editor above the page and stores what comes of it; a failure is told there.
Task<> openThemeColoursEditor(QPointer<const QWidget> page, SettingsService& settings,
                              const BrandingStore& branding);

} // namespace vossik
