/*
 * Leads between the tabs and sub-pages and keeps one of them visible in a stack of widgets.
 * switchTab, openSubPage and closeSubPage set m_tab and m_subPage first and then call showPage,
 * which finds or makes the widget for that state; showNavigation brings the header and the bottom
 * bar into line with it. A change of tab happens behind a short fade, a sub-page opens and closes
 * at once. Tab pages are made once and kept, while a sub-page is made anew and deleted when it is
 * left.
 */
#include "shell/shell_frame.h"

#include "ui/common/notices.h"
#include "ui/common/page_header_bar.h"
#include "ui/common/system_look.h"

#include <QPainter>
#include <QShortcut>
#include <QStackedWidget>
#include <QVBoxLayout>

#include <ranges>

namespace vossik {

using namespace std::chrono_literals;

// Fades the page below it out and in by covering it.
class PageCurtain : public QWidget {
public:
    explicit PageCurtain(QWidget* page)
        : QWidget(page) {
        // The curtain is a child of the page but in no layout, so it learns of a new size only
        // through this filter.
        page->installEventFilter(this);
        m_cover.setStartValue(0.0);
        m_cover.setEndValue(1.0);
        connect(&m_cover, &QVariantAnimation::valueChanged, this, qOverload<>(&QWidget::update));
        // Once closed it stays visible to cover the change of page. Once open it hides, as a
        // widget on top would take the clicks meant for the page even when it paints nothing.
        connect(&m_cover, &QVariantAnimation::finished, this,
                [this] { setVisible(m_cover.direction() == QVariantAnimation::Forward); });
        hide();
    }

    void draw(bool isClosed) {
        // It slows down towards its end on the way back too.
        m_cover.setEasingCurve(isClosed ? QEasingCurve::OutCubic : QEasingCurve::InCubic);
        m_cover.setDuration(reducedMotionDuration(150));
        m_cover.setDirection(isClosed ? QVariantAnimation::Forward : QVariantAnimation::Backward);
        setVisible(m_cover.duration() > 0);
        raise();
        m_cover.start();
    }

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        // At 0 the page shows through unchanged, at 1 only the canvas colour is left.
        painter.fillRect(rect(),
                         colorWithAlpha(appPaletteOf(this).canvas, m_cover.currentValue().toDouble()));
    }
    bool eventFilter(QObject* page, QEvent* event) override {
        if (event->type() == QEvent::Resize)
            resize(static_cast<QWidget*>(page)->size());
        // It only watches: the event still goes on to the page.
        return false;
    }

private:
    QVariantAnimation m_cover;
};

// The bars get the member m_pages and not the parameter, which has been moved from by then. So
// m_pages and m_services must stay declared before the widgets.
ShellFrame::ShellFrame(ShellPages pages, Services services, QWidget* parent)
    : QWidget(parent)
    , m_pages(std::move(pages))
    , m_services(std::move(services))
    , m_header(new ShellHeader(m_pages, m_services.window, m_services.settings, m_services.branding,
                               m_services.fetchImage))
    , m_content(new QStackedWidget)
    , m_curtain(new PageCurtain(m_content))
    , m_bottomBar(new ShellTabs(ShellTabs::Form::bottomBar, m_pages, m_services.branding)) {
    m_content->setObjectName(pagesBelowBanners);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(m_header);
    column->addWidget(m_content, 1);
    column->addWidget(m_bottomBar);
    connect(m_header, &ShellHeader::tabPressed, this, &ShellFrame::switchTab);
    connect(m_header, &ShellHeader::subPagePressed, this, &ShellFrame::openSubPage);
    connect(m_bottomBar, &ShellTabs::pressed, this, &ShellFrame::switchTab);
    m_airportChange = m_services.airport.listen([this](const AirportProfile&) {
        // An open sub-page that the new configuration no longer offers is closed without asking
        // the back handlers and without subPageLeft, since the user did not go back himself.
        if (m_subPage != ShellSubPage::none && !isOffered(m_subPage))
            closeSubPage();
        showNavigation();
    });
    // Both keys work only while the focus is in the frame or in something inside it, which is why
    // showPage gives the focus to a new sub-page.
    for (const QKeySequence& key : {QKeySequence(Qt::Key_Escape), QKeySequence(Qt::ALT | Qt::Key_Left)})
        connect(new QShortcut(key, this, nullptr, nullptr, Qt::WidgetWithChildrenShortcut),
                &QShortcut::activated, this, [this] {
                    if (m_subPage != ShellSubPage::none)
                        goBack();
                });
    // This makes the first page and hands it the frame as its navigation, so all that a page may
    // ask of the frame must be set up above.
    showPage();
}

void ShellFrame::switchTab(ShellTab tab) {
    // A tab with a sub-page over it does not count as open: pressing it again leads from the
    // sub-page back to the tab.
    const bool isOpen = tab == m_tab && m_subPage == ShellSubPage::none;
    if (isOpen || m_switching.isActive() || !m_pages.contains(tab)) {
        // The bar may have marked the pressed tab already; this marks the open one again.
        showNavigation();
        return;
    }
    recordNavigation(tab);
    m_curtain->draw(true);
    // The page changes before the curtain is quite closed. With the full 150 ms, 90 ms are 0.6 of
    // the way, and the curve gives 1 - 0.4³, a cover of about 0.94. Until then m_tab names the
    // former tab, and further presses are dropped because m_switching is active.
    m_switching = m_services.clock.after(90ms, [this, tab] {
        m_tab = tab;
        m_subPage = ShellSubPage::none;
        showPage();
        m_curtain->draw(false);
    });
}

bool ShellFrame::isOffered(ShellSubPage page) const {
    // A page that is not in the map counts as not offered; one that is there is asked anew each
    // time.
    const auto entry = m_pages.find(page);
    return entry != m_pages.end() && entry->second.isOffered();
}

void ShellFrame::recordNavigation(PagePlace place) {
    // at() throws for an unknown place, so callers check first, as switchTab and openSubPage do.
    // The fixed name is recorded, not the title, which changes with the language.
    m_services.breadcrumbs.record(QString::fromLatin1(m_pages.at(place).name), QStringLiteral("navigation"));
}

// Sub-pages do not pile up: one opened from another replaces it, and going back leads to the tab
// beneath.
void ShellFrame::openSubPage(ShellSubPage page) {
    if (page == m_subPage || !isOffered(page))
        return;
    recordNavigation(page);
    m_subPage = page;
    showPage();
}

void ShellFrame::closeSubPage() {
    m_subPage = ShellSubPage::none;
    showPage();
}

void ShellFrame::addBackHandler(const QWidget* owner, std::function<bool()> goBack) {
    // There is no call to remove a handler. Those whose widget is gone are dropped when the next
    // one is added, and goBack skips them until then.
    std::erase_if(m_backHandlers, [](const BackHandler& handler) { return !handler.owner; });
    m_backHandlers.push_back({owner, std::move(goBack)});
}

void ShellFrame::goBack() {
    const auto handlers = m_backHandlers; // one may add others, or end with its page
    // The newest is asked first, and the first to return true has dealt with the step, so the
    // sub-page stays. The owner is looked at right before each call, as an earlier handler may
    // have deleted it.
    for (const BackHandler& handler : std::views::reverse(handlers))
        if (handler.owner && handler.goBack())
            return;
    // Kept here because closeSubPage resets m_subPage, and the signal has to name the page that
    // was left.
    const ShellSubPage left = m_subPage;
    closeSubPage();
    Q_EMIT subPageLeft(left);
}

QWidget* ShellFrame::tabPage(ShellTab tab) {
    // The reference stays valid even if making the page adds other tabs, since a std::map does not
    // move its entries.
    QWidget*& page = m_tabPages[tab];
    if (!page) {
        // Throws if the tab is not in the map. The frame starts on the connect tab, so the map
        // must contain that one.
        const ShellPage& entry = m_pages.at(tab);
        page = entry.make(*this);
        page->setObjectName(QStringLiteral("page_content_") + QString::fromLatin1(entry.key));
        m_content->addWidget(page);
    }
    return page;
}

// The bar and the page share one area, so that showPage can delete both together.
QWidget* ShellFrame::makeSubPage(ShellSubPage page) {
    const ShellPage& entry = m_pages.at(page);
    auto* area = new QWidget;
    area->setObjectName(QStringLiteral("page_content_subpage"));
    auto* column = new QVBoxLayout(area);
    column->setContentsMargins({});
    column->setSpacing(0);
    auto* header = new PageHeaderBar(entry.title);
    connect(header, &PageHeaderBar::backRequested, this, &ShellFrame::goBack);
    column->addWidget(header);
    column->addWidget(entry.make(*this), 1);
    m_content->addWidget(area);
    return area;
}

void ShellFrame::showPage() {
    QWidget* left = nullptr;
    // Compares what has been made with what is wanted, so a call without a change of sub-page does
    // not build it again.
    if (m_madeSubPage != m_subPage) {
        m_madeSubPage = m_subPage;
        left = m_subPageArea;
        m_subPageArea = m_subPage == ShellSubPage::none ? nullptr : makeSubPage(m_subPage);
        if (m_subPageArea)
            m_subPageArea->setFocus(); // so that a key leads back
    }
    // First, so that the keyboard comes along to where it was.
    m_content->setCurrentWidget(m_subPageArea ? m_subPageArea : tabPage(m_tab));
    if (left)
        left->deleteLater(); // it may be what closes it
    // The curtain is a sibling of the pages, and the one that has just become current may lie
    // above it.
    m_curtain->raise();
    showNavigation();
}

// Derives everything from the present state, so it may be called at any time, also when nothing
// has changed.
void ShellFrame::showNavigation() {
    m_header->showOpen(m_tab, m_subPage);
    // A wide frame shows the header, a narrow one the bottom bar. The latter gives way to a
    // sub-page, which has a bar of its own that leads back.
    m_header->setVisible(isWide());
    m_bottomBar->setCurrent(m_tab);
    m_bottomBar->setVisible(!isWide() && m_subPage == ShellSubPage::none && m_bottomBar->isWorthShowing());
}

void ShellFrame::resizeEvent(QResizeEvent*) {
    showNavigation();
    layout()->activate(); // it may be painted before the event loop gets to that
    // Sent at each resize, not only when the answer changes, so listeners must bear repeats.
    Q_EMIT takesPlaceOfTitle(isWide());
}

} // namespace vossik
