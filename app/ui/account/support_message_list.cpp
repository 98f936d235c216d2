/*
 * Keeps a scrolled column of message rows in step with the chat and loads their pictures as they
 * come into sight. setMessages() reuses the rows whose message is unchanged, layOut() stacks them
 * and sizes the inner widget by hand, and showNear() hides what is far away. A picture painted
 * without an image asks for one; loadPicture() fetches it, has a worker decode it and lays out
 * again. The rows may change during such a wait, so the result is matched against m_entries once
 * more.
 */
#include "ui/account/support_message_list.h"

#include "base/async/worker.h"
#include "ui/account/picture_viewer.h"
#include "ui/common/entrance_animation.h"
#include "ui/common/system_look.h"

#include <QBuffer>
#include <QImageReader>
#include <QPainter>
#include <QScrollBar>

namespace vossik {

constexpr int gap = 10, margin = 16;
constexpr int mostImages = 20;
constexpr QSize shownSize(508, 360), viewedSize(4096, 4096);
constexpr qsizetype mostAnimated = 8;

// Null when it is no picture.
static QImage decode(QByteArray bytes, QSize largest) {
    QBuffer buffer(&bytes);
    QImageReader reader(&buffer);
    reader.setAutoTransform(true);
    // Large pictures shrink while they are read: 2000x1000 becomes 508x254 within 508x360. An
    // unknown size is negative and passes unscaled. A strip of 10000x10 would come to a height of
    // 0, hence the lower bound of 1.
    if (const QSize size = reader.size(); size.width() > largest.width() || size.height() > largest.height())
        reader.setScaledSize(size.scaled(largest, Qt::KeepAspectRatio).expandedTo({1, 1}));
    return reader.read();
}

SupportMessageList::SupportMessageList(FetchPicture fetchPicture, QWidget* parent)
    : QScrollArea(parent)
    , m_fetchPicture(std::move(fetchPicture)) {
    setFrameShape(NoFrame);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setWidget(new QWidget);
    viewport()->setAutoFillBackground(false);
    // After setWidget(), which turns the filling on.
    widget()->setAutoFillBackground(false);
    m_scrolling.setEasingCurve(QEasingCurve::OutQuad);
    connect(&m_scrolling, &QVariantAnimation::valueChanged, this,
            [this](const QVariant& value) { verticalScrollBar()->setValue(value.toInt()); });
}

SupportMessageList::Entry
SupportMessageList::makeEntry(const SupportChatMessage& message,
                              std::optional<std::chrono::milliseconds> entranceDelay) {
    auto* row = new SupportMessageRow(message);
    connect(row, &SupportMessageRow::sendAgainRequested, this,
            [this, row] { Q_EMIT sendAgainRequested(row->message()); });
    if (SupportPicture* picture = row->picture()) {
        // Queued, since the signal comes out of a paint event and loading ends in a new layout.
        // The row can be gone when the call arrives, hence the QPointer.
        connect(
            picture, &SupportPicture::imageNeeded, this, [this, row = QPointer(row)] { loadPicture(row); },
            Qt::QueuedConnection);
        connect(picture, &QPushButton::clicked, this, [this, row] { openPicture(row->message()); });
    }
    QWidget* shown = entranceDelay ? new EntranceAnimation(row, *entranceDelay) : static_cast<QWidget*>(row);
    shown->setParent(widget());
    return {row, shown};
}

void SupportMessageList::setMessages(const QList<SupportChatMessage>& messages) {
    const auto discard = [](const Entry& entry) {
        entry.widget->hide();
        entry.widget->deleteLater(); // its button may be what asked
    };
    // A long conversation stands there at once.
    const bool isAnimated = messages.size() - qsizetype(m_entries.size()) <= mostAnimated;
    std::vector<Entry> entries;
    std::size_t next = 0; // of the old ones, which keep their order
    int added = 0;
    // Old A B C against new A C D: A stays, the search for C passes B, which is discarded, and D
    // finds nothing and gets a new row.
    for (const SupportChatMessage& message : messages) {
        std::size_t same = next;
        while (same < m_entries.size() && m_entries[same].row->message() != message)
            ++same;
        if (same == m_entries.size()) {
            const std::chrono::milliseconds delay(30 * added++);
            entries.push_back(makeEntry(message, isAnimated ? std::optional(delay) : std::nullopt));
            continue;
        }
        for (; next < same; ++next)
            discard(m_entries[next]);
        entries.push_back(m_entries[next++]);
    }
    for (; next < m_entries.size(); ++next)
        discard(m_entries[next]);
    m_entries = std::move(entries);
    layOut();
    if (added > 0)
        scrollToEnd();
}

// A row is measured again when the width differs from the one it was fitted to, so whoever changes
// its content must reset fittedTo. Heights of 40 and 60 put two rows at 16 and 66 and make the
// inner widget 142 high.
void SupportMessageList::layOut() {
    const int width = viewport()->width() - 2 * margin;
    int y = margin;
    for (Entry& entry : m_entries) {
        if (entry.fittedTo != width) {
            entry.height = entry.row->fit(width);
            entry.fittedTo = width;
        }
        entry.widget->setGeometry(margin, y, width, entry.height);
        y += entry.height + gap;
    }
    widget()->resize(viewport()->width(), y - gap + margin);
    showNear();
}

// Rows far from sight are hidden: the toolkit would look at all of them with each change.
void SupportMessageList::showNear() {
    // One viewport height is added above and below: at 600 high and scrolled to 1000, rows between
    // 400 and 2200 are shown. New rows become visible here too.
    const int height = viewport()->height(), top = verticalScrollBar()->value() - height;
    for (const Entry& entry : m_entries)
        entry.widget->setVisible(entry.widget->y() < top + 3 * height &&
                                 entry.widget->geometry().bottom() > top);
}

// Keys scroll it.
void SupportMessageList::paintEvent(QPaintEvent*) {
    QPainter painter(viewport());
    if (showsFocus(this))
        paintSurface(painter, viewport()->rect(),
                     {.border = appThemeOf(this).palette.textPrimary, .borderWidth = 2, .radius = 8});
}

void SupportMessageList::focusInEvent(QFocusEvent* event) {
    QScrollArea::focusInEvent(event);
    viewport()->update();
}

void SupportMessageList::focusOutEvent(QFocusEvent* event) {
    QScrollArea::focusOutEvent(event);
    viewport()->update();
}

void SupportMessageList::scrollContentsBy(int across, int down) {
    QScrollArea::scrollContentsBy(across, down);
    showNear();
}

void SupportMessageList::resizeEvent(QResizeEvent* event) {
    const QScrollBar* bar = verticalScrollBar();
    // Read before layOut() moves the maximum, so that a reader at the end is kept there.
    const bool isAtEnd = bar->value() == bar->maximum();
    layOut();
    QScrollArea::resizeEvent(event);
    if (isAtEnd)
        verticalScrollBar()->setValue(bar->maximum());
}

void SupportMessageList::scrollToEnd() {
    // start() does nothing while the animation runs, so a newer end would be missed.
    m_scrolling.stop();
    m_scrolling.setDuration(isVisible() ? reducedMotionDuration(220) : 0);
    m_scrolling.setStartValue(verticalScrollBar()->value());
    m_scrolling.setEndValue(verticalScrollBar()->maximum());
    m_scrolling.start();
}

ScopedTask SupportMessageList::loadPicture(QPointer<SupportMessageRow> row) {
    if (!row || !row->picture())
        co_return;
    const double ratio = devicePixelRatioF();
    QImage image;
    try {
        const QByteArray bytes = co_await m_fetchPicture(row->message());
        // In pixels of the screen: 1016x720 at a ratio of 2, which setDevicePixelRatio() below
        // turns back into 508x360.
        const QSize largest = (QSizeF(shownSize) * ratio).toSize();
        image = co_await onWorker([bytes, largest] { return decode(bytes, largest); });
    } catch (const std::exception&) {
        // The row says so.
    }
    // setMessages() may have discarded the row during the wait, and it lives on until its deferred
    // deletion; being in m_entries is what counts.
    const auto entry = std::ranges::find(m_entries, row.data(), &Entry::row);
    if (!row || entry == m_entries.end())
        co_return;
    const QScrollBar* bar = verticalScrollBar();
    // A running scroll is on its way to the end and counts as being there.
    const bool isAtEnd = bar->value() == bar->maximum() || m_scrolling.state() == QVariantAnimation::Running;
    if (image.isNull()) {
        row->showPictureFailure();
    } else {
        image.setDevicePixelRatio(ratio);
        row->picture()->setImage(image);
        m_loaded += row->picture();
        dropOldImages();
    }
    // The content has changed at the same width, so the stored height no longer holds.
    entry->fittedTo = -1;
    layOut();
    if (isAtEnd)
        scrollToEnd();
}

// Deleted pictures go first, as the loop uses the pointers. From the oldest on, images out of
// sight are dropped until 20 remain; those in sight stay, even beyond that number. A dropped one
// is asked for again when it is next painted.
void SupportMessageList::dropOldImages() {
    m_loaded.removeIf([](const QPointer<SupportPicture>& picture) { return !picture; });
    for (qsizetype i = 0; i < m_loaded.size() && m_loaded.size() > mostImages;) {
        if (m_loaded[i]->visibleRegion().isEmpty())
            m_loaded.takeAt(i)->dropImage();
        else
            ++i;
    }
}

// Fetches anew and decodes larger than for the list. The message is a copy, since its row may be
// deleted during the waits.
ScopedTask SupportMessageList::openPicture(SupportChatMessage message) {
    QImage image;
    try {
        const QByteArray bytes = co_await m_fetchPicture(message);
        image = co_await onWorker([bytes] { return decode(bytes, viewedSize); });
    } catch (const std::exception&) {
        // It could be seen a moment ago, and is asked for again with the next press.
    }
    if (!image.isNull())
        co_await showPicture(this, image);
}

} // namespace vossik
