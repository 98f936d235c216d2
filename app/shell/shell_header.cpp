/*
 * Builds the header of a wide window and the row of tabs, which serves both inside that header and
 * as a bar at the bottom. Both are filled once from the map of pages, whose order is the order of
 * tabs and buttons. A press only goes out as a signal; what is marked as open comes back through
 * showOpen and setCurrent, so these must be called after each change of page. The header follows
 * changes of brand and palette by itself.
 */
#include "shell/shell_header.h"

#include "ui/common/app_button.h"
#include "ui/common/choice_group.h"
#include "ui/common/surface.h"

#include <QEvent>
#include <QPainter>

namespace vossik {

// The width of the header from which the tabs get more room: at 1159 they have at least 320, at
// 1160 at least 380.
constexpr int widestTabsFrom = 1160;

ShellTabs::ShellTabs(Form form, const ShellPages& pages, const BrandingStore& branding, QWidget* parent)
    : QWidget(parent)
    , m_form(form)
    , m_branding(branding)
    , m_choices(new ChoiceGroup(form == Form::header ? ChoiceLook::tabs : ChoiceLook::bottomBar)) {
    QList<Choice> choices;
    for (const auto& [place, page] : pages) {
        if (page.offer != ShellPage::Offer::asTab)
            continue;
        // Filled in step with the choices, so that an index in one is the index in the other.
        // std::get throws if a sub-page is marked asTab; only a ShellTab may be.
        m_tabs += std::get<ShellTab>(place);
        // Both forms can exist at once, so their object names differ: the key "connect" gives
        // "sidebar_nav_connect" and "mobile_nav_connect".
        const char* area = form == Form::header ? "sidebar_nav_" : "mobile_nav_";
        choices += {.title = page.title,
                    .icon = form == Form::header ? Icon::none : page.icon,
                    .key = QString::fromLatin1(area) + QString::fromLatin1(page.key)};
    }
    m_choices->setChoices(choices);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins({});
    if (form == Form::bottomBar) {
        // Less the margins of 4 above and below, this leaves 60 for the choices.
        setFixedHeight(68);
        row->setContentsMargins(12, 4, 12, 4);
    }
    // Without an alignment the choices fill the whole bar; in the header they keep their own size
    // in the middle.
    row->addWidget(m_choices, 0, form == Form::header ? Qt::AlignCenter : Qt::Alignment());
    const auto tell = [this](int index) { Q_EMIT pressed(m_tabs.at(index)); };
    connect(m_choices, &ChoiceGroup::chosen, this, tell);
    // A press on the current tab is told as well, because it leads back from a sub-page that is
    // open over it.
    connect(m_choices, &ChoiceGroup::pressedAgain, this, tell);
}

void ShellTabs::setCurrent(std::optional<ShellTab> tab) {
    // -1 marks nothing. indexOf gives the same for a tab that is not in this row, such as one
    // offered as a button.
    m_choices->setCurrent(tab ? int(m_tabs.indexOf(*tab)) : -1);
}

QColor ShellTabs::backdrop(const AppPalette& palette) const {
    // Inside the header the tabs paint no ground of their own, so that of the header shows.
    if (m_form == Form::header)
        return Qt::transparent;
    return layered(m_branding.navigationForBrightness(appThemeOf(this).scheme.isLight), palette.surface);
}

void ShellTabs::paintEvent(QPaintEvent*) {
    if (m_form == Form::header)
        return;
    const AppPalette palette = appPaletteOf(this);
    QPainter painter(this);
    painter.fillRect(rect(), backdrop(palette));
    paintSurface(painter, {0, 0, double(width()), 1}, {.background = palette.border});
}

ShellHeader::ShellHeader(const ShellPages& pages, WindowManager& window, SettingsService& settings,
                         BrandingStore& branding, const FetchImage& fetchImage, QWidget* parent)
    : WindowDragArea(window, parent)
    , m_pages(pages)
    , m_settings(settings)
    , m_branding(branding)
    , m_logo(new BrandLogo(fetchImage, {.size = 32, .radius = 10, .letterSize = 17}))
    , m_tabs(new ShellTabs(ShellTabs::Form::header, pages, branding)) {
    setFixedHeight(usualHeight);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(12, 0, 12, 0);
    row->setSpacing(0);
    row->addSpacing(6); // unlike a margin it changes sides with the language, as the window's buttons do

    auto* start = new QWidget;
    auto* brand = new QHBoxLayout(start);
    brand->setContentsMargins({});
    brand->addWidget(m_logo);
    brand->addStretch();
    // Keeps its room even while showOpen hides the logo, so the tabs do not move.
    start->setMinimumWidth(92);

    auto* end = new QWidget;
    auto* buttons = new QHBoxLayout(end);
    buttons->setContentsMargins({});
    buttons->setSpacing(0);
    buttons->addStretch();
    for (const auto& [place, page] : pages) {
        if (page.offer != ShellPage::Offer::asButton)
            continue;
        AppButton* button = addButton(*buttons, page.key, page.icon, page.title);
        connect(button, &AppButton::clicked, this, [this, place] { press(place); });
        // Kept so that showOpen can mark, show and hide the button later.
        m_pageButtons.push_back({place, button});
    }
    m_theme = addButton(*buttons, "theme_toggle", Icon::dark, &AppLocalizations::theme);
    connect(m_theme, &AppButton::clicked, this, [this] {
        // Read at the click, so the choice is always the opposite of what is on screen: light
        // leads to dark and dark to light. The icon is not changed here but when the new palette
        // arrives in changeEvent.
        const bool isLight = appThemeOf(this).scheme.isLight;
        m_settings.setThemeMode(isLight ? AppThemeMode::dark : AppThemeMode::light).detach();
    });

    buttons->addSpacing(12);
    buttons->addWidget(makeWindowControls(window));

    // The equal stretch on both sides keeps the tabs in the middle as long as there is room.
    row->addWidget(start, 1);
    row->addWidget(m_tabs);
    row->addWidget(end, 1);
    // A single tab offers no choice, so the row shows from two on. Once is enough, as the tabs do
    // not change after they are built.
    m_tabs->setVisible(m_tabs->isWorthShowing());
    connect(m_tabs, &ShellTabs::pressed, this, &ShellHeader::tabPressed);

    const auto showBrand = [this] {
        const auto& brand = m_branding.brand();
        // An empty address stands for no logo, whether the brand is missing or has none.
        m_logo->show(brand ? brand->logoUrl.value_or(QString()) : QString(), m_branding.displayName());
    };
    m_brandChange = branding.observe(showBrand);
    // Called by hand too, so that the first look does not wait for a change.
    showBrand();
    showTheme();
}

AppButton* ShellHeader::addButton(QHBoxLayout& row, const char* key, Icon icon, const UiText& name) {
    auto* button = new AppButton(icon, name);
    button->setObjectName(QStringLiteral("sidebar_") + QString::fromLatin1(key));
    button->setFixedSize(48, 48);
    row.addWidget(button);
    return button;
}

void ShellHeader::press(PagePlace place) {
    if (const auto* tab = std::get_if<ShellTab>(&place))
        Q_EMIT tabPressed(*tab);
    else
        Q_EMIT subPagePressed(std::get<ShellSubPage>(place));
}

void ShellHeader::showOpen(ShellTab tab, ShellSubPage page) {
    // A page with a button of its own belongs to no tab; others do to the one that they were opened from.
    const bool isBeside =
        std::ranges::find(m_pageButtons, PagePlace(page), &PageButton::place) != m_pageButtons.end();
    // Without a sub-page this is the tab. A tab can be offered as a button as well, so the buttons
    // below are compared by place and not only by sub-page.
    const PagePlace open = isBeside ? PagePlace(page) : PagePlace(tab);
    m_tabs->setCurrent(isBeside ? std::nullopt : std::optional(tab));
    for (const auto& [place, button] : m_pageButtons) {
        button->setChosen(place == open);
        // Asked at each call, since the airport's configuration may add or withdraw a page.
        button->setVisible(m_pages.at(place).isOffered());
    }
    // The first page has the mark itself, and larger.
    m_logo->setVisible(tab != ShellTab::connect || page != ShellSubPage::none);
}

void ShellHeader::showTheme() {
    const bool isLight = appThemeOf(this).scheme.isLight;
    m_theme->setIcon(isLight ? Icon::light : Icon::dark);
    // The name is a function of the strings, so it can follow the language. The brightness is
    // captured by value and stays until showTheme runs again.
    m_theme->setName([isLight](const AppLocalizations& strings) {
        return strings.theme() + QStringLiteral(": ") + (isLight ? strings.lightMode() : strings.darkMode());
    });
}

void ShellHeader::changeEvent(QEvent* event) {
    // A change of theme reaches the button this way, whether it came from the button or from
    // elsewhere.
    if (event->type() == QEvent::PaletteChange)
        showTheme();
}

void ShellHeader::resizeEvent(QResizeEvent*) {
    m_tabs->setMinimumWidth(width() >= widestTabsFrom ? 380 : 320);
}

QColor ShellHeader::backdrop(const AppPalette&) const {
    return m_branding.navigationForBrightness(appThemeOf(this).scheme.isLight);
}

void ShellHeader::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), backdrop(appPaletteOf(this)));
    // A line of one pixel along the lower edge, inside the header's own height.
    paintSurface(painter, {0, height() - 1.0, double(width()), 1}, {.background = appPaletteOf(this).border});
}

} // namespace vossik
