// Settings pages: sections with a title, and rows that say what they are for and hold a switch, a value or
// the way to another page.
//
//   auto* section = new SectionCard(&AppLocalizations::behaviour);
//   auto* row = new SettingRow(Icon::connect, {u"自动连接", u"Auto-Connect"}, {u"…", u"Connect when …"});
//   row->setSwitch(settings.autoConnect);
//   connect(row, &SettingRow::clicked, this, [this](bool isOn) { … });
//   section->addRow(row);
#pragma once

#include "ui/common/icons.h"
#include "ui/common/panel.h"
#include "ui/common/tappable_surface.h"

class QHBoxLayout;
class QVBoxLayout;

namespace vossik {

class TextLabel;
class ToggleSwitch;

class SettingRow : public TappableSurface {
    Q_OBJECT

public:
    // Leads to another page or dialog unless it gets a switch; `clicked` tells when it is pressed.
    SettingRow(Icon icon, const UiText& title, const UiText& subtitle = {}, QWidget* parent = nullptr);

    void setSubtitle(const UiText& subtitle);
    // From now on the whole row turns the setting on and off; `clicked(isOn)` tells what the user does.
    void setSwitch(bool isOn);
    // What is set now, before the arrow.
    void setValue(const UiText& value);
    // In place of the arrow.
    void setTrailing(QWidget* trailing);

private:
    void showName();

    UiText m_titleText;
    UiText m_subtitleText;
    QHBoxLayout* m_row;
    TextLabel* m_subtitle;
    TextLabel* m_value = nullptr;
    QWidget* m_end;
    ToggleSwitch* m_switch = nullptr;
};

// A title, and below it a card. Lines part its rows.
class SectionCard : public QWidget {
    Q_OBJECT

public:
    explicit SectionCard(const UiText& title = {}, const UiText& subtitle = {}, QWidget* parent = nullptr);

    // Beside the title.
    void setTrailing(QWidget* trailing);
    // A row reaches from edge to edge; anything else stands within the card's padding.
    void addRow(QWidget* row);
    void add(QWidget* content);

private:
    QHBoxLayout* m_header;
    QVBoxLayout* m_rows;
};

} // namespace vossik
