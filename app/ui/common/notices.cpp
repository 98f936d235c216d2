/*
 * Draws small state notices and usage bars, and stacks banners over the pages of a window. Tones
 * are kept as functions of the palette, so that colours are worked out from the theme at hand.
 * showAbovePages() finds or makes the one layer of the outermost window and adds the banner; the
 * layer then places itself, moves the pages down and stores its bottom edge in a window property,
 * which bannersBottom() reads. keepOnTop() raises a child again when siblings come later, and then
 * the layer above it.
 */
#include "ui/common/notices.h"

#include "ui/common/title_bar.h"
#include "ui/common/toolkit_texts.h"

#include <QHBoxLayout>
#include <QPainter>

namespace vossik {

// The background callback captures this, not the tone, so that it follows later setState() calls.
// Panel is built before m_tone, so the callback must not run before the members are set.
StatusChip::StatusChip(const UiText& text, PaletteColor tone, Icon icon, QWidget* parent)
    : Panel(
          [this](const AppPalette& palette) {
              return Surface{.background = colorWithAlpha(m_tone(palette), 0.12), .radius = 8};
          },
          parent)
    , m_tone(&AppPalette::textSecondary)
    , m_icon(new IconLabel(icon, 14))
    , m_text(new TextLabel({12, 500, 1.35})) {
    setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Maximum);
    m_text->setMaximumLines(2);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(10, 5, 10, 5);
    row->setSpacing(6);
    row->addWidget(m_icon);
    row->addWidget(m_text, 1);
    setState(text, std::move(tone), icon);
}

void StatusChip::setState(const UiText& text, PaletteColor tone, Icon icon) {
    // The parameter is empty after the move, so icon and text take their copies from m_tone.
    m_tone = std::move(tone);
    m_icon->setIcon(icon);
    m_icon->setColor(m_tone);
    m_icon->setVisible(icon != Icon::none);
    m_text->setText(text);
    m_text->setColor(m_tone);
    update();
}

QSize StatusChip::sizeHint() const {
    // Below its one-line width the chip asks for the height that it needs at the present width.
    // The width asked for stays whole, so that it can grow back: 200 wide but squeezed to 170
    // gives 200 by heightForWidth(170).
    const QSize whole = Panel::sizeHint();
    return {whole.width(), width() < whole.width() ? heightForWidth(width()) : whole.height()};
}

QSize StatusChip::minimumSizeHint() const {
    // A chip of 90 keeps its 90, one of 300 may shrink to 160 and wrap.
    constexpr int longFrom = 160;
    return {std::min(Panel::sizeHint().width(), longFrom), Panel::minimumSizeHint().height()};
}

void StatusChip::resizeEvent(QResizeEvent* event) {
    // sizeHint() depends on the present width, so layouts must ask again when that changes, but
    // not for a new height alone.
    if (event->size().width() != event->oldSize().width())
        updateGeometry();
}

// The background callback copies the tone before m_tone takes it by move, since the base class is
// initialized first.
Banner::Banner(PaletteColor tone, Icon icon, const UiText& text, const UiText& title, Fill fill,
               QWidget* parent)
    : Panel(
          [tone, fill](const AppPalette& palette) {
              const QColor color = tone(palette);
              return fill == Fill::solid
                         ? Surface{.background = color, .radius = 12}
                         : Surface{.background = layered(colorWithAlpha(color, 0.08), palette.card),
                                   .border = colorWithAlpha(color, 0.28),
                                   .radius = 14};
          },
          parent)
    , m_tone(std::move(tone))
    , m_fill(fill)
    , m_outer(new QHBoxLayout(this))
    , m_row(new QHBoxLayout)
    , m_actions(new QHBoxLayout)
    , m_text(new TextLabel({13, 400, 1.45, &AppPalette::textSecondary}, text)) {
    const auto onFill = [this](const AppPalette& palette) { return blackOrWhiteOn(m_tone(palette)); };
    m_icon = new IconLabel(icon, 20, fill == Fill::solid ? PaletteColor(onFill) : m_tone);
    m_text->setMaximumLines(0);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(2);
    if (!title.isEmpty()) {
        auto* titleLabel = new TextLabel({14, 600, 1.4}, title);
        titleLabel->setMaximumLines(0);
        if (fill == Fill::solid)
            titleLabel->setColor(onFill);
        texts->addWidget(titleLabel);
    } else {
        m_text->setTextStyle({14, 500, 1.45});
    }
    // After setTextStyle(), since a text style can bring a colour of its own.
    if (fill == Fill::solid)
        m_text->setColor(onFill);
    texts->addWidget(m_text);
    m_row->setContentsMargins(0, 4, 0, 4);
    m_row->setSpacing(12);
    m_row->addSpacing(8); // unlike a margin it changes sides with the language
    m_row->addWidget(m_icon);
    m_row->addLayout(texts, 1);
    m_actions->addStretch();
    m_outer->setContentsMargins(8, 8, 8, 8);
    m_outer->setSpacing(4);
    m_outer->addLayout(m_row, 1);
    m_outer->addLayout(m_actions);
}

void Banner::resizeEvent(QResizeEvent*) {
    constexpr int leastText = 260;
    // At a width of 500, buttons of 250 leave 250 for the text and go below it; buttons of 240
    // leave 260 and stay beside it. The hint of m_actions is the same in both directions, so the
    // choice does not flip back and forth.
    const bool isNarrow = width() - m_actions->sizeHint().width() < leastText;
    m_outer->setDirection(isNarrow ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight);
}

void Banner::setWorking() {
    const auto color = [this](const AppPalette& palette) {
        return m_fill == Fill::solid ? blackOrWhiteOn(m_tone(palette)) : m_tone(palette);
    };
    auto* ring = new ProgressRing(20, 2, color);
    ring->setTrack([color](const AppPalette& palette) { return colorWithAlpha(color(palette), 0.25); });
    // replaceWidget() hands the old layout item to the caller but leaves the old widget alive, so
    // both are deleted. m_icon then holds the ring, which a second call replaces in the same way.
    delete m_row->replaceWidget(m_icon, ring);
    delete std::exchange(m_icon, ring);
}

AppButton* Banner::addButton(ButtonKind kind, const UiText& label) {
    auto* button = new AppButton(
        [this, kind](const AppTheme& theme) {
            ButtonStyle style = appButtonStyle(theme, kind);
            style.padding = {12, 8};
            style.minimumSize = {40, 40};
            style.fontWeight = 600;
            if (m_fill == Fill::solid)
                style.foreground = blackOrWhiteOn(m_tone(theme.palette));
            return style;
        },
        label);
    m_actions->addWidget(button);
    return button;
}

AppButton* Banner::addAction(const UiText& label) {
    return addButton(ButtonKind::text, label);
}

void Banner::setClosable() {
    AppButton* close = addButton(ButtonKind::icon, {});
    // addButton() has put it into m_actions; this moves it beside the text, where it stays when
    // the actions go below.
    m_row->addWidget(close, 0, Qt::AlignTop);
    close->setIcon(Icon::close, 18);
    close->setName([](const AppLocalizations&) { return closeLabel(); });
    // The click comes from a child of the banner, which must not be destroyed before its signal
    // has returned.
    connect(close, &QPushButton::clicked, this, &QObject::deleteLater);
}

constexpr QLatin1StringView bannerLayerName{"banner_layer"};

// Null until the window gets its first banner; afterwards the layer stays and is only hidden when
// empty.
static QWidget* bannerLayerOf(const QWidget* window) {
    return window->findChild<QWidget*>(bannerLayerName, Qt::FindDirectChildrenOnly);
}

static void raiseToTop(QWidget* child) {
    child->raise();
    if (QWidget* banners = bannerLayerOf(child->parentWidget()))
        banners->raise();
}

// Raises a widget again whenever its parent gets another child.
class TopKeeper : public QObject {
public:
    // The child owns its keeper. It must have its parent already, since new siblings are noticed
    // there.
    explicit TopKeeper(QWidget* child)
        : QObject(child)
        , m_child(child) {
        child->parentWidget()->installEventFilter(this);
    }

protected:
    bool eventFilter(QObject*, QEvent* event) override {
        // The call is queued to m_child, so it is dropped if that is deleted in the meantime.
        if (event->type() == QEvent::ChildAdded &&
            static_cast<QChildEvent*>(event)->child()->isWidgetType() &&
            static_cast<QChildEvent*>(event)->child() != m_child)
            // Only after the other one has raised itself.
            QMetaObject::invokeMethod(m_child, [this] { raiseToTop(m_child); }, Qt::QueuedConnection);
        return false;
    }

private:
    QWidget* m_child;
};

void keepOnTop(QWidget* child) {
    new TopKeeper(child);
    raiseToTop(child);
}

constexpr char bannersBottomProperty[] = "vossik_banners_bottom";

int bannersBottom(const QWidget& window) {
    return window.property(bannersBottomProperty).toInt();
}

// Holds the banners above the pages; as large as they are, so that the pages below can be used.
class BannerLayer : public QWidget {
public:
    explicit BannerLayer(QWidget* window)
        : QWidget(window) {
        setObjectName(bannerLayerName);
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(8, 8, 8, 8);
        column->setSpacing(8);
        window->installEventFilter(this);
        keepOnTop(this);
    }

protected:
    bool event(QEvent* event) override {
        if (event->type() == QEvent::LayoutRequest)
            place();
        return QWidget::event(event);
    }
    bool eventFilter(QObject*, QEvent* event) override {
        // place() sets a window property itself and so comes back here; setting an equal value
        // sends no event, which ends it.
        if (event->type() == QEvent::Resize || event->type() == QEvent::DynamicPropertyChange)
            place();
        return false;
    }

private:
    void place() {
        constexpr int widest = 640;
        const int width = std::min(parentWidget()->width(), widest);
        // Hidden banners do not count either. This comes first because the code below asks
        // isHidden(), which unlike isVisible() does not depend on whether the window is shown yet.
        setVisible(!layout()->isEmpty());
        // A window of 1000 gives a layer of 640 at x = 180, one of 500 a layer of 500 at 0.
        setGeometry((parentWidget()->width() - width) / 2, titleBarBottom(*parentWidget()), width,
                    layout()->hasHeightForWidth() ? layout()->totalHeightForWidth(width)
                                                  : layout()->totalSizeHint().height());
        if (auto* pages = parentWidget()->findChild<QWidget*>(pagesBelowBanners)) {
            pages->setContentsMargins(0, isHidden() ? 0 : height(), 0, 0);
            if (!window()->focusWidget()) // a banner had it and is gone
                pages->setFocus();
        }
        // QRect::bottom() is the last row inside: a top of 40 and a height of 60 give 99, and 100
        // is stored.
        parentWidget()->setProperty(bannersBottomProperty, isHidden() ? 0 : geometry().bottom() + 1);
    }
};

void showAbovePages(const QWidget* context, QWidget* banner) {
    QWidget* window = context->window();
    // Climbs from dialogs to the window that owns them, so that a banner can outlive the dialog
    // that asked for it.
    while (window->parentWidget())
        window = window->parentWidget()->window();
    QWidget* layer = bannerLayerOf(window);
    if (!layer)
        layer = new BannerLayer(window);
    layer->layout()->addWidget(banner);
    layer->show();
}

UsageBar::UsageBar(PaletteColor tone, QWidget* parent)
    : QWidget(parent)
    , m_tone(std::move(tone)) {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    m_way.setStartValue(0.0);
    m_way.setEndValue(1.0);
    m_way.setDuration(1400);
    m_way.setLoopCount(-1);
    m_way.setEasingCurve(QEasingCurve::InOutSine);
    connect(&m_way, &QVariantAnimation::valueChanged, this, qOverload<>(&QWidget::update));
}

void UsageBar::setShare(double share) {
    m_isEndless = false;
    m_way.stop();
    m_share = std::clamp(share, 0.0, 1.0);
    setAccessibleDescription(QStringLiteral("%1 %").arg(std::lround(m_share * 100)));
    update();
}

void UsageBar::setEndless() {
    m_isEndless = true;
    setAccessibleDescription({});
    // While the bar is hidden, starting is left to showEvent().
    if (isVisible())
        m_way.start();
}

void UsageBar::setTone(PaletteColor tone) {
    m_tone = std::move(tone);
    update();
}

void UsageBar::showEvent(QShowEvent*) {
    if (m_isEndless)
        m_way.start();
}

void UsageBar::hideEvent(QHideEvent*) {
    // m_isEndless stays set, so the motion starts again at the next showing.
    m_way.stop();
}

void UsageBar::paintEvent(QPaintEvent*) {
    const AppPalette palette = appPaletteOf(this);
    const QRectF track = QRectF(0, (height() - 6) / 2.0, width(), 6);
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.5);
    paintSurface(
        painter, track,
        {.background = blendColors(backgroundBehind(this), palette.textSecondary, 0.18), .radius = 3});
    QRectF done = track;
    if (m_isEndless) {
        done.setWidth(track.width() * 0.35);
        // The part starts and ends outside the track: on 200 it is 70 wide, and its left edge runs
        // from -70 over 65 to 200. What sticks out is then cut off.
        done.moveLeft((track.width() + done.width()) * m_way.currentValue().toDouble() - done.width());
        done = done.intersected(track);
    } else {
        // What is little can still be seen.
        done.setWidth(m_share > 0 ? std::max(track.width() * m_share, 6.0) : 0);
    }
    // Mirrors it: 0 to 50 on a track of 200 becomes 150 to 200.
    if (isRightToLeft())
        done.moveLeft(track.width() - done.right());
    if (done.width() > 0)
        paintSurface(painter, done, {.background = visibleOn(this, m_tone(palette)), .radius = 3});
}

} // namespace vossik
