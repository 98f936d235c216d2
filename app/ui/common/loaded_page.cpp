/*
 * Runs a load as a coroutine and keeps one child widget in view: the ring, the content, or a panel
 * for the empty or failed state. reload() starts run(), which awaits the loader, drops its result
 * if a newer attempt has begun, and hands the outcome to replace(). m_hasContent decides what a
 * further load may disturb: content stays in view, while a panel gives way to the ring.
 */
#include "ui/common/loaded_page.h"

#include "ui/common/error_display.h"
#include "ui/common/progress_ring.h"
#include "ui/common/state_panel.h"
#include "ui/common/tappable_surface.h"

#include <QVBoxLayout>

namespace vossik {

LoadedPage::LoadedPage(LoadedPageTexts texts, QWidget* parent)
    : QWidget(parent)
    , m_texts(std::move(texts))
    , m_layout(new QVBoxLayout(this)) {
    using namespace std::chrono_literals;
    m_layout->setContentsMargins({});
    m_ringDelay.setSingleShot(true);
    m_ringDelay.setInterval(150ms);
    connect(&m_ringDelay, &QTimer::timeout, this, [this] {
        auto* holder = new QWidget;
        holder->setAccessibleName(UiText(&AppLocalizations::loading).in(this));
        auto* column = new QVBoxLayout(holder);
        auto* ring = new ProgressRing(32, 3);
        ring->setTrack(&AppPalette::border);
        column->addWidget(ring, 0, Qt::AlignCenter);
        replace(holder);
    });
}

void LoadedPage::reload() {
    if (!m_hasContent)
        m_ringDelay.start();
    setLoading(true);
    run();
}

void LoadedPage::showEvent(QShowEvent* event) {
    // The first showing is no reopening, and spontaneous events come from the window system, as
    // when a window is restored.
    const bool wasOpen = std::exchange(m_wasOpen, true);
    if (wasOpen && m_reloadsWhenReopened && !event->spontaneous())
        reload();
}

void LoadedPage::changeEvent(QEvent* event) {
    // What went wrong was told in the language of its time.
    if (event->type() == QEvent::LanguageChange && m_hasFailed && !m_isLoading)
        reload();
    QWidget::changeEvent(event);
}

ScopedTask LoadedPage::run() {
    const int attempt = ++m_attempt;
    MakeContent makeContent;
    std::exception_ptr failure;
    try {
        makeContent = co_await m_load();
    } catch (...) {
        // A handler may not contain co_await, so the failure is kept and dealt with below.
        failure = std::current_exception();
    }
    if (failure && !appStringsOf(this)) // which has no language before it comes into its window
        co_await nextTurn();
    // This must follow both waits. If a reload() has raised m_attempt from 1 to 2 meanwhile, the
    // first run ends here and leaves everything to the second.
    if (attempt != m_attempt)
        co_return;
    // A timer left running would put the ring in place of the content.
    m_ringDelay.stop();
    setLoading(false);
    const auto named = [this](const char16_t* part) {
        return m_texts.key.isEmpty() ? QString() : m_texts.key + QString::fromUtf16(part);
    };

    if (failure && m_hasContent) {
        showFailure(this, failure, m_texts.scenario, m_texts.failedMessage);
        co_return;
    }
    m_hasFailed = bool(failure);
    QWidget* content = failure ? nullptr : makeContent();
    // A null result means there is nothing to show, so the empty panel follows and the next load
    // may show the ring again.
    m_hasContent = content;
    if (content) {
        replace(content);
        co_return;
    }
    StatePanel* state =
        failure ? StatePanel::failed(failureText(this, failure, m_texts.scenario, m_texts.failedMessage),
                                     &AppLocalizations::retry, named(u"_retry_button"))
                : StatePanel::empty(m_texts.emptyIcon, m_texts.emptyTitle, m_texts.emptyMessage,
                                    &AppLocalizations::refresh, named(u"_refresh_button"));
    state->setObjectName(named(failure ? u"_error_state" : u"_empty_state"));
    connect(state, &StatePanel::actionRequested, this, &LoadedPage::reload);
    replace(state);
}

void LoadedPage::replace(QWidget* shown) {
    if (m_shown) {
        // Who has pressed its button goes on from here.
        if (m_shown->isAncestorOf(window()->focusWidget()))
            setFocus();
        // deleteLater() waits for the event loop; until then the old widget would stand beside the
        // new one.
        m_shown->hide();
        m_shown->deleteLater(); // its button may be what asked
    }
    m_shown = shown;
    m_layout->addWidget(shown);
    placeInTabOrder(this, shown);
}

void LoadedPage::setLoading(bool isLoading) {
    if (isLoading == m_isLoading)
        return;
    // The flag is set before the signal, so listeners already read the new value from isLoading().
    m_isLoading = isLoading;
    Q_EMIT loadingChanged(isLoading);
}

} // namespace vossik
