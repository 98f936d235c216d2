#include "ui/account/announcement_view.h"

#include "base/async/worker.h"
#include "ui/common/panel.h"

#include <QAbstractTextDocumentLayout>
#include <QBuffer>
#include <QEvent>
#include <QImageReader>
#include <QPainter>
#include <QScrollArea>
#include <QTextBlock>

namespace vossik {

constexpr int greatestPictureWidth = 800;

static QImage decode(QByteArray bytes, int greatestWidth) {
    QBuffer buffer(&bytes);
    QImageReader reader(&buffer);
    const QSize size = reader.size();
    if (size.width() > greatestWidth)
        reader.setScaledSize(
            size.scaled(greatestWidth, size.height(), Qt::KeepAspectRatio).expandedTo({1, 1}));
    return reader.read();
}

AnnouncementView::AnnouncementView(AnnouncementContent content, FetchImage fetchPicture, OpenLink openLink,
                                   QWidget* parent)
    : QTextBrowser(parent)
    , m_content(std::move(content))
    , m_fetchPicture(std::move(fetchPicture)) {
    setFrameShape(NoFrame);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    viewport()->setAutoFillBackground(false);
    setOpenLinks(false);
    connect(this, &QTextBrowser::anchorClicked, this, [openLink = std::move(openLink)](const QUrl& link) {
        if (isAnnouncementLink(link))
            openLink(link);
    });
    showContent();
}

void AnnouncementView::showContent() {
    const AppPalette palette = appPaletteOf(this);
    AnnouncementDocument* const old = m_document;
    m_document =
        new AnnouncementDocument(m_content,
                                 {.body = appFont(appTextTheme::bodyLarge),
                                  .code = appFont(appTextTheme::code),
                                  .text = palette.textPrimary,
                                  .link = readableShade(palette.accent, backgroundBehind(viewport())),
                                  .border = palette.border},
                                 this);
    // Not inside the layout that asks for them.
    connect(m_document, &AnnouncementDocument::pictureNeeded, this, &AnnouncementView::load,
            Qt::QueuedConnection);
    setDocument(m_document);
    const QList<QTextFormat> formats = m_document->allFormats();
    const bool hasLinks = std::ranges::any_of(formats, [](const QTextFormat& format) {
        return format.isCharFormat() && !format.toCharFormat().anchorHref().isEmpty();
    });
    setFocusPolicy(hasLinks ? Qt::StrongFocus : Qt::ClickFocus);
    connect(m_document->documentLayout(), &QAbstractTextDocumentLayout::documentSizeChanged, this,
            &AnnouncementView::fitContent);
    delete old;
    fitContent();
}

void AnnouncementView::fitContent() {
    setFixedHeight(int(std::ceil(m_document->size().height())));
}

ScopedTask AnnouncementView::load(QUrl link) {
    if (!m_pictures.contains(link)) {
        const int width = int(greatestPictureWidth * devicePixelRatioF());
        QImage picture;
        try {
            const QByteArray bytes = co_await m_fetchPicture(link);
            picture = co_await onWorker([bytes, width] { return decode(bytes, width); });
        } catch (const std::exception&) {
            // The text is there without it.
        }
        if (picture.isNull())
            co_return;
        m_pictures.insert(link, picture);
    }
    showPicture(link);
}

void AnnouncementView::showPicture(const QUrl& link) {
    const double ratio = devicePixelRatioF();
    const int room = int(viewport()->width() * ratio);
    QImage picture = m_pictures.value(link);
    if (picture.width() > room)
        picture = picture.scaledToWidth(std::max(room, 1), Qt::SmoothTransformation);
    picture.setDevicePixelRatio(ratio);
    m_document->setPicture(link, picture);
}

bool AnnouncementView::event(QEvent* event) {
    const bool isTaken = QTextBrowser::event(event);
    if (event->type() == QEvent::Polish)
        m_document->setDocumentMargin(0); // the style gives texts the margin of a field
    return isTaken;
}

void AnnouncementView::focusInEvent(QFocusEvent* event) {
    QTextBrowser::focusInEvent(event);
    // Its first stop is a link, not the text as a whole.
    if (event->reason() == Qt::TabFocusReason || event->reason() == Qt::BacktabFocusReason)
        focusNextPrevChild(event->reason() == Qt::TabFocusReason);
}

bool AnnouncementView::focusNextPrevChild(bool next) {
    const bool isTaken = QTextBrowser::focusNextPrevChild(next);
    if (!hasFocus())
        return isTaken;
    // The page scrolls to what gets the focus, and here the focus stays.
    for (QWidget* above = parentWidget(); above; above = above->parentWidget())
        if (auto* page = qobject_cast<QScrollArea*>(above))
            page->ensureWidgetVisible(this);
    return isTaken;
}

void AnnouncementView::changeEvent(QEvent* event) {
    QTextBrowser::changeEvent(event);
    if (event->type() == QEvent::PaletteChange && m_document)
        showContent();
}

void AnnouncementView::resizeEvent(QResizeEvent* event) {
    QTextBrowser::resizeEvent(event);
    const int narrower = std::min(event->size().width(), event->oldSize().width());
    for (const auto& [link, picture] : m_pictures.asKeyValueRange())
        if (picture.width() > narrower * devicePixelRatioF())
            showPicture(link);
    fitContent();
}

void AnnouncementView::paintEvent(QPaintEvent* event) {
    const AppTheme& theme = appThemeOf(this);
    const QColor shade = theme.scheme.isLight ? Qt::black : Qt::white;
    QPainter painter(viewport());
    for (const QRectF& area : m_document->codeAreas())
        paintSurface(painter, area,
                     {.background = colorWithAlpha(shade, theme.scheme.isLight ? 0x10 : 0x15),
                      .border = colorWithAlpha(shade, theme.scheme.isLight ? 0x20 : 0x30),
                      .radius = 6});
    for (const QRectF& area : m_document->quoteAreas()) {
        // Where its text begins, which need not be written in the user's direction.
        const int place = m_document->documentLayout()->hitTest(area.center(), Qt::FuzzyHit);
        const bool isFromRight = m_document->findBlock(place).textDirection() == Qt::RightToLeft;
        paintSurface(painter, {isFromRight ? area.right() - 3 : area.left(), area.top(), 3, area.height()},
                     {.background = visibleOn(viewport(), theme.palette.accent), .radius = 1.5});
    }
    painter.end();
    QTextBrowser::paintEvent(event);
}

} // namespace vossik
