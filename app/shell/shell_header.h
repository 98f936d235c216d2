// The bar at the top of a wide window, in place of its title: the client's mark, the tabs, and the buttons
// for all else.
#pragma once

#include "foundation/settings_service.h"
#include "shell/shell_pages.h"
#include "shell/title_strip.h"
#include "ui/common/branding.h"

#include <QHBoxLayout>

namespace vossik {

class AppButton;
class ChoiceGroup;

// The pages that are offered as tabs, in one of their two forms.
class ShellTabs : public QWidget, public Backdrop {
    Q_OBJECT

public:
    enum class Form { header, bottomBar };
    ShellTabs(Form form, const ShellPages& pages, const BrandingStore& branding, QWidget* parent = nullptr);

    bool isWorthShowing() const { return m_tabs.size() > 1; }
    // None while something else is open.
    void setCurrent(std::optional<ShellTab> tab);

    QColor backdrop(const AppPalette& palette) const override;

Q_SIGNALS:
    void pressed(ShellTab tab);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    const Form m_form;
    const BrandingStore& m_branding;
    QList<ShellTab> m_tabs;
    ChoiceGroup* m_choices;
};

class ShellHeader : public WindowDragArea, public Backdrop {
    Q_OBJECT

public:
    static constexpr int usualHeight = 60;

    // The pages must live as long.
    ShellHeader(const ShellPages& pages, WindowManager& window, SettingsService& settings,
                BrandingStore& branding, const FetchImage& fetchImage, QWidget* parent = nullptr);

    // Looks too which buttons are offered now.
    void showOpen(ShellTab tab, ShellSubPage page);

    QColor backdrop(const AppPalette& palette) const override;

Q_SIGNALS:
    void tabPressed(ShellTab tab);
    void subPagePressed(ShellSubPage page);

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    struct PageButton {
        PagePlace place;
        AppButton* button;
    };

    AppButton* addButton(QHBoxLayout& row, const char* key, Icon icon, const UiText& name);
    void press(PagePlace place);
    void showTheme();

    const ShellPages& m_pages;
    SettingsService& m_settings;
    BrandingStore& m_branding;
    BrandLogo* m_logo;
    ShellTabs* m_tabs;
    std::vector<PageButton> m_pageButtons;
    AppButton* m_theme;
    Subscription m_brandChange;
};

} // namespace vossik
