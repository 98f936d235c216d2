/*
 * Draws line edits, text areas, check boxes, menus, tips, plain lines and scroll bars from the
 * theme in m_shown, and leaves the rest to Qt's Fusion style beneath. A new theme comes in through
 * setTheme(), whose animation builds blends of the old and the new one and hands them to show();
 * that swaps m_shown, renews the toolkit's palettes and repaints the widgets. The polish()
 * functions prepare the application and each widget before use, and the application-wide event
 * filter keeps up with later changes. Measuring and drawing share the constants below, so both
 * sides have to change together.
 */
#include "ui/common/app_style.h"

#include "ui/common/system_look.h"

#include "ui/common/icons.h"
#include "ui/common/panel.h"

#include <QApplication>
#include <QCheckBox>
#include <QLineEdit>
#include <QMenu>
#include <QPainter>
#include <QPlainTextEdit>
#include <QStyleOption>
#include <QTextEdit>
#include <QToolTip>

namespace vossik {

constexpr int scrollBarWidth = 10;
constexpr int shortestSlider = 32;
// The width is kept free on both sides of a line edit by subElementRect(); sizeFromContents() adds
// width and height twice to the field's size.
constexpr QSize fieldPadding(16, 14);
// With the frame of 6 from pixelMetric() the text starts 18 pixels in, as in a line edit, where
// fieldPadding gives 16 and QLineEdit itself adds 2.
constexpr int textAreaMargin = 12;
constexpr int menuPadding = 6;
constexpr int menuItemHeight = 36, menuSeparatorHeight = 9;
// One column of menuMarkWidth serves the check mark or the submenu arrow at the end of an item,
// and another one the icon at its start.
constexpr int menuMarkWidth = 18, menuItemPadding = 12, menuIconGap = 10;

static QPalette toolkitPalette(const AppTheme& theme) {
    const AppPalette& p = theme.palette;
    // The constructor takes window text, button, light, dark, mid, text, bright text, base and
    // window, in this order, and fills all colour groups alike. The calls that follow replace or
    // add single roles.
    QPalette result(p.textPrimary, p.raisedSurface, p.raisedSurface, p.border, p.border, p.textPrimary,
                    p.textPrimary, p.raisedSurface, p.canvas);
    result.setColor(QPalette::AlternateBase, p.card);
    result.setColor(QPalette::PlaceholderText, readableShade(p.textTertiary, p.raisedSurface));
    result.setColor(QPalette::Highlight, p.accent);
    result.setColor(QPalette::HighlightedText, theme.scheme.onAccent);
    result.setColor(QPalette::Link, readableOn(p, p.canvas));
    result.setColor(QPalette::ToolTipBase, theme.scheme.inverseSurface);
    result.setColor(QPalette::ToolTipText, theme.scheme.onInverseSurface);
    // Only the disabled group changes here, so this has to come after the constructor has set the
    // same roles for all groups.
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText})
        result.setColor(QPalette::Disabled, role, colorWithAlpha(p.textPrimary, 0.38));
    return result;
}

// Of an empty box or circle, which nothing else shows.
static QColor boxOutline(const AppPalette& palette, const QWidget* widget) {
    // Without a widget there is nothing to ask for the background, so the card's colour stands in
    // for it.
    return readableShade(palette.textTertiary, widget ? backgroundBehind(widget) : palette.card,
                         outlineContrast);
}

static bool isTextArea(const QWidget* widget) {
    return qobject_cast<const QTextEdit*>(widget) || qobject_cast<const QPlainTextEdit*>(widget);
}

// What the user types starts where the screen's lines start, whatever its own direction.
static void alignToScreen(QWidget* widget) {
    // The side is already chosen from the widget's direction. Without AlignAbsolute Qt would swap
    // left and right once more in right-to-left text.
    const Qt::Alignment start =
        Qt::AlignAbsolute | (widget->isRightToLeft() ? Qt::AlignRight : Qt::AlignLeft);
    if (auto* line = qobject_cast<QLineEdit*>(widget)) {
        line->setAlignment(start | Qt::AlignVCenter);
        // On the right the toolkit keeps room for the cursor beyond the text.
        line->setTextMargins(0, 0, widget->isRightToLeft() ? -2 : 0, 0);
    } else if (auto* area = qobject_cast<QPlainTextEdit*>(widget)) {
        // The option is a copy: it is changed and put back, so that its other settings, such as
        // wrapping and tab stops, survive.
        QTextOption option = area->document()->defaultTextOption();
        option.setAlignment(start);
        area->document()->setDefaultTextOption(option);
    }
}

// m_to copies m_shown, because the parameter has been moved from by then; this relies on m_shown
// being declared before m_to. As both start as the same object, setting that theme again does
// nothing.
AppStyle::AppStyle(std::shared_ptr<const AppTheme> theme)
    : QProxyStyle(QStringLiteral("fusion"))
    , m_shown(std::move(theme))
    , m_to(m_shown) {
    m_change.setStartValue(0.0);
    m_change.setEndValue(1.0);
    connect(&m_change, &QVariantAnimation::valueChanged, this, [this](const QVariant& value) {
        const double share = value.toDouble();
        // The last step shows the target object itself instead of a blend, so nothing of the old
        // theme or of rounding remains.
        if (share >= 1)
            return show(m_to);
        // The blend starts as a copy of the target, and only palette and gradients are mixed.
        // Everything else, such as the scheme, takes its new value with the first step. At a share
        // of 0.25 the palette is a quarter of the way from m_from to m_to.
        auto between = std::make_shared<AppTheme>(*m_to);
        between->palette = lerpPalette(m_from->palette, m_to->palette, share);
        between->gradients = lerpGradients(m_from->gradients, m_to->gradients, share);
        show(std::move(between));
    });
}

// Themes are compared by pointer, not by content. Asking again for the theme that is already the
// target lets a running change go on undisturbed.
void AppStyle::setTheme(std::shared_ptr<const AppTheme> theme) {
    if (theme == m_to)
        return;
    m_change.stop();
    // A change that comes in the middle of another starts from the blend now on the screen, so the
    // palette does not jump back. Both ends must be set before the animation starts, since its
    // steps read them.
    m_from = m_shown;
    m_to = std::move(theme);
    m_change.setDuration(reducedMotionDuration(200));
    // With no duration there is nothing to blend, and the theme is shown at once.
    if (m_change.duration() == 0)
        return show(m_to);
    m_change.start();
}

// The toolkit's own elements take their colours from here.
static void setToolkitColors(const AppTheme& theme) {
    QPalette palette = toolkitPalette(theme);
    // The general palette comes first: setting it drops the palettes of single classes, so the one
    // for check boxes must follow.
    QApplication::setPalette(palette);
    QToolTip::setPalette(palette);
    // The disabled group is left out, so the label of a disabled check box keeps the fainter
    // colour from toolkitPalette().
    for (const auto group : {QPalette::Active, QPalette::Inactive})
        palette.setColor(group, QPalette::WindowText, theme.palette.textSecondary);
    QApplication::setPalette(palette, "QCheckBox");
}

// The theme is stored before the palettes are set, because setting them sends events to widgets
// whose handlers may ask for theme(). While this is not the application's style, only the theme is
// kept; polish() sets the colours later. All widgets are repainted, as those that draw themselves
// may read the theme without using a palette.
void AppStyle::show(std::shared_ptr<const AppTheme> theme) {
    m_shown = std::move(theme);
    if (QApplication::style() != this)
        return;
    setToolkitColors(*m_shown);
    for (QWidget* widget : QApplication::allWidgets())
        widget->update();
}

// Qt calls this when the style is installed. The filter on the application sees the events of its
// objects in the main thread, so eventFilter() has to stay quick.
void AppStyle::polish(QApplication* application) {
    QProxyStyle::polish(application);
    application->installEventFilter(this);
    setToolkitColors(*m_shown);
    QApplication::setFont(appFont({14}));
    QToolTip::setFont(appFont({12, 500}));
}

// Qt calls this before a widget is first shown, which is early enough to change window flags
// without hiding a visible menu. A tip duration below zero is Qt's default, derived from the
// text's length; one that the widget has set for itself stays.
void AppStyle::polish(QWidget* widget) {
    QProxyStyle::polish(widget);
    if (widget->toolTipDuration() < 0)
        widget->setToolTipDuration(3000);
    alignToScreen(widget);
    // Text starts at the same place in all kinds of fields.
    if (auto* area = qobject_cast<QPlainTextEdit*>(widget))
        area->document()->setDocumentMargin(textAreaMargin);
    if (auto* area = qobject_cast<QTextEdit*>(widget))
        area->document()->setDocumentMargin(textAreaMargin);
    if (qobject_cast<QMenu*>(widget)) {
        // Their corners are round.
        widget->setWindowFlags(widget->windowFlags() | Qt::FramelessWindowHint | Qt::NoDropShadowWindowHint);
        // Without this the corners outside the rounded panel, which drawPrimitive() leaves
        // unpainted, would show as a filled square.
        widget->setAttribute(Qt::WA_TranslucentBackground);
    }
    // The toolkit's tip is a private class, so it can only be known by its name. It derives from
    // QLabel, which the cast below relies on.
    if (widget->inherits("QTipLabel")) {
        widget->setAttribute(Qt::WA_TranslucentBackground);
        widget->setContentsMargins(3, 0, 3, 0);
        // Tips show names that come from outside.
        static_cast<QLabel*>(widget)->setTextFormat(Qt::PlainText);
    }
}

// Reacts to events without consuming them; the answer is left to the base class. The check for a
// widget comes first because the cast does not test the type.
bool AppStyle::eventFilter(QObject* watched, QEvent* event) {
    if (watched->isWidgetType()) {
        auto* widget = static_cast<QWidget*>(watched);
        // alignToScreen() stores a fixed side, so a field whose direction changes after polish()
        // has to be aligned again.
        if (event->type() == QEvent::LayoutDirectionChange)
            alignToScreen(widget);
        // Who takes the pointer again no longer looks for the keyboard's place.
        if (event->type() == QEvent::MouseButtonPress)
            widget->window()->setAttribute(Qt::WA_KeyboardFocusChange, false);
    }
    return QProxyStyle::eventFilter(watched, event);
}

void AppStyle::drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                             const QWidget* widget) const {
    const AppPalette& palette = m_shown->palette;
    const bool enabled = option->state & State_Enabled;
    switch (element) {
    case PE_PanelLineEdit:
        // A line edit without a frame has a line width of 0 and gets no panel, so what is behind
        // it shows. subElementRect() and sizeFromContents() make the same test and add no padding
        // for it.
        if (const auto* frame = qstyleoption_cast<const QStyleOptionFrame*>(option);
            frame && frame->lineWidth > 0) {
            const bool wrong = widget && widget->property("wrong").toBool();
            const bool focused = option->state & State_HasFocus;
            paintSurface(*painter, option->rect, inputFieldTheme(palette, {enabled, focused, wrong}));
        }
        return;
    case PE_PanelMenu:
        return paintSurface(*painter, option->rect,
                            {.background = palette.raisedSurface, .border = palette.border, .radius = 12});
    // The border is already part of PE_PanelMenu; a frame here would draw a second one.
    case PE_FrameMenu:
        return;
    case PE_PanelTipLabel:
        return paintSurface(*painter, option->rect,
                            {.background = m_shown->scheme.inverseSurface, .radius = 8});
    case PE_FrameFocusRect:
        if (qobject_cast<const QCheckBox*>(widget))
            return; // its box shows the focus
        return paintSurface(*painter, option->rect,
                            {.border = palette.textPrimary, .borderWidth = 2, .radius = 6});
    case PE_IndicatorCheckBox: {
        const bool checked = option->state & State_On;
        painter->save();
        // Multiplied rather than set, so that an opacity the caller has chosen still counts: 0.8
        // becomes 0.4 for a disabled box. The restore() at the end takes it back along with the
        // pen and the render hint.
        painter->setOpacity(painter->opacity() * (enabled ? 1 : 0.5));
        paintSurface(*painter, option->rect,
                     {.background = checked ? palette.accent : QColor(Qt::transparent),
                      .border = checked ? palette.accent : boxOutline(palette, widget),
                      .borderWidth = 1.5,
                      .radius = 4});
        // The ring appears only when the focus was moved with the keyboard. eventFilter() clears
        // that mark of the window on a mouse press.
        if (option->state & State_HasFocus && option->state & State_KeyboardFocusChange)
            paintSurface(*painter, option->rect,
                         {.border = palette.textPrimary, .borderWidth = 2, .radius = 4});
        if (checked) {
            const QRectF box = option->rect;
            // Maps fractions of the box to points, so the mark scales with it. In a box of 24 at
            // the origin (0.25, 0.52) becomes (6, 12.48).
            const auto at = [&box](double x, double y) {
                return QPointF(box.x() + x * box.width(), box.y() + y * box.height());
            };
            painter->setRenderHint(QPainter::Antialiasing);
            painter->setPen(QPen(m_shown->scheme.onAccent, 2, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
            painter->drawPolyline(QPolygonF{at(0.25, 0.52), at(0.43, 0.7), at(0.76, 0.32)});
        }
        painter->restore();
        return;
    }
    default:
        QProxyStyle::drawPrimitive(element, option, painter, widget);
    }
}

void AppStyle::drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                           const QWidget* widget) const {
    const AppPalette& palette = m_shown->palette;
    if (element == CE_MenuItem)
        return drawMenuItem(*qstyleoption_cast<const QStyleOptionMenuItem*>(option), *painter);
    // PE_PanelMenu has painted the whole background already.
    if (element == CE_MenuEmptyArea)
        return;
    if (element == CE_ShapedFrame) {
        const auto* frame = qstyleoption_cast<const QStyleOptionFrame*>(option);
        const bool across = frame->frameShape == QFrame::HLine;
        if (across || frame->frameShape == QFrame::VLine) {
            const QRectF area = option->rect;
            return paintSurface(*painter,
                                across ? QRectF(area.x(), area.center().y(), area.width(), 1)
                                       : QRectF(area.center().x(), area.y(), 1, area.height()),
                                {.background = palette.border});
        }
        // isTextArea() is false for a null widget, so the widget can be used below without another
        // test.
        if (frame->frameShape == QFrame::StyledPanel && isTextArea(widget)) {
            const FieldState state{bool(option->state & State_Enabled), widget->hasFocus(),
                                   widget->property("wrong").toBool()};
            return paintSurface(*painter, option->rect, inputFieldTheme(palette, state));
        }
    }
    QProxyStyle::drawControl(element, option, painter, widget);
}

void AppStyle::drawComplexControl(ComplexControl control, const QStyleOptionComplex* option,
                                  QPainter* painter, const QWidget* widget) const {
    if (control != CC_ScrollBar)
        return QProxyStyle::drawComplexControl(control, option, painter, widget);
    const auto* bar = qstyleoption_cast<const QStyleOptionSlider*>(option);
    // With nothing to scroll the bar stays empty, without a groove or a slider.
    if (bar->minimum == bar->maximum)
        return;
    // True also while the pointer merely rests on the slider, not just while it is pressed.
    const bool held =
        bar->activeSubControls & SC_ScrollBarSlider && bar->state & (State_MouseOver | State_Sunken);
    // The same rectangle that Qt uses to find what was hit, less 2 on each side: a bar 10 wide
    // shows a slider 6 wide, whose radius of 3 makes its ends round.
    const QRect slider = subControlRect(control, bar, SC_ScrollBarSlider, widget).adjusted(2, 2, -2, -2);
    paintSurface(
        *painter, slider,
        {.background = colorWithAlpha(m_shown->palette.textTertiary, held ? 0.8 : 0.45), .radius = 3});
}

// Works from the edges inwards: the mark at the end, the icon at the start, then the texts in what
// is left. Positions are worked out for left-to-right and mirrored by visualRect() and
// visualAlignment().
void AppStyle::drawMenuItem(const QStyleOptionMenuItem& item, QPainter& painter) const {
    const AppPalette& palette = m_shown->palette;
    const QRect& area = item.rect;
    // The integer centre of a separator 9 high lies 4 below its top, which leaves 4 rows above the
    // line and 4 below it.
    if (item.menuItemType == QStyleOptionMenuItem::Separator)
        return paintSurface(painter, QRectF(area.x(), area.center().y(), area.width(), 1),
                            {.background = palette.border});
    const bool enabled = item.state & State_Enabled;
    if (enabled && item.state & State_Selected)
        paintSurface(painter, area, {.background = colorWithAlpha(palette.accent, 0.14), .radius = 8});

    const QColor color = enabled ? palette.textPrimary : colorWithAlpha(palette.textPrimary, 0.38);
    QRect content = area.adjusted(menuItemPadding, 0, -menuItemPadding, 0);
    // Reads content by reference, so it places things in what is left of the item at the time of
    // the call.
    const auto atEdge = [&](Qt::Alignment edge, int width) {
        return visualRect(
            item.direction, content,
            alignedRect(Qt::LeftToRight, edge | Qt::AlignVCenter, {width, content.height()}, content));
    };
    if (item.checked)
        paintIcon(painter, atEdge(Qt::AlignRight, menuMarkWidth), Icon::check,
                  readableOnRaisedSurface(palette));
    if (item.menuItemType == QStyleOptionMenuItem::SubMenu)
        paintIcon(painter, atEdge(Qt::AlignRight, menuMarkWidth), Icon::next, palette.textTertiary);
    if (!item.icon.isNull()) {
        item.icon.paint(&painter, atEdge(Qt::AlignLeft, menuMarkWidth), Qt::AlignCenter,
                        enabled ? QIcon::Normal : QIcon::Disabled);
        // Takes 28 pixels, the icon's column and its gap, from the start of the text. This must
        // follow the drawing of the icon, which still needs the full width.
        content = visualRect(item.direction, content, content.adjusted(menuMarkWidth + menuIconGap, 0, 0, 0));
    }
    // QMenu puts the shortcut after a tab. split() gives at least one part even for an empty text,
    // so first() is always valid.
    const QStringList parts = item.text.split(u'\t');
    const int flags = Qt::AlignVCenter | Qt::TextSingleLine | Qt::TextHideMnemonic;
    painter.setFont(item.font);
    painter.setPen(color);
    painter.drawText(content, flags | int(visualAlignment(item.direction, Qt::AlignLeft)), parts.first());
    if (parts.size() > 1) {
        painter.setPen(enabled ? palette.textTertiary : color);
        painter.drawText(content, flags | int(visualAlignment(item.direction, Qt::AlignRight)), parts.last());
    }
}

// The groove has no arrow buttons: the slider and the two page areas share its whole length. Both
// drawing and Qt's hit testing ask here, so what is seen is what can be grabbed.
QRect AppStyle::subControlRect(ComplexControl control, const QStyleOptionComplex* option, SubControl part,
                               const QWidget* widget) const {
    if (control != CC_ScrollBar)
        return QProxyStyle::subControlRect(control, option, part, widget);
    const auto* bar = qstyleoption_cast<const QStyleOptionSlider*>(option);
    const bool across = bar->orientation == Qt::Horizontal;
    const int length = across ? bar->rect.width() : bar->rect.height();
    // Computed in 64 bits, as the distance between the ends, and below the page times the length,
    // can exceed an int.
    const qint64 range = qint64(bar->maximum) - bar->minimum;
    // The slider's share of the bar is the page's share of the whole content: with a length of
    // 400, a page of 400 and a range of 600 it is 400 * 400 / 1000 = 160. Long content would
    // shrink it to almost nothing, so it stops at 32. On a bar shorter than that the lower limit
    // is the length itself, since std::clamp needs limits in order.
    const int slider = range > 0 ? std::clamp(int(qint64(bar->pageStep) * length / (range + bar->pageStep)),
                                              std::min(shortestSlider, length), length)
                                 : length;
    // The slider can travel only over what it does not cover. In the example above that is 240, so
    // position 300 of 0 to 600 starts it at 120.
    const int start = sliderPositionFromValue(bar->minimum, bar->maximum, bar->sliderPosition,
                                              length - slider, bar->upsideDown);
    // From and to run along the bar. Mirroring moves the parts of a horizontal bar only; those of
    // a vertical one span its full width.
    const auto stretch = [&](int from, int to) {
        const QRect& all = bar->rect;
        return visualRect(bar->direction, all,
                          across ? QRect(all.x() + from, all.y(), to - from, all.height())
                                 : QRect(all.x(), all.y() + from, all.width(), to - from));
    };
    switch (part) {
    case SC_ScrollBarGroove:
        return bar->rect;
    case SC_ScrollBarSlider:
        return stretch(start, start + slider);
    case SC_ScrollBarSubPage:
        return stretch(0, start);
    case SC_ScrollBarAddPage:
        return stretch(start + slider, length);
    default:
        return {};
    }
}

QRect AppStyle::subElementRect(SubElement element, const QStyleOption* option, const QWidget* widget) const {
    const auto* frame = qstyleoption_cast<const QStyleOptionFrame*>(option);
    // Only the sides are cut; in height the text is centred by the alignment from alignToScreen().
    if (element == SE_LineEditContents && frame && frame->lineWidth > 0)
        return option->rect.adjusted(fieldPadding.width(), 0, -fieldPadding.width(), 0);
    return QProxyStyle::subElementRect(element, option, widget);
}

QSize AppStyle::sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& size,
                                 const QWidget* widget) const {
    const auto* frame = qstyleoption_cast<const QStyleOptionFrame*>(option);
    // Adds 32 to the width and 28 to the height, so contents 20 high make a field of 48.
    if (type == CT_LineEdit && frame && frame->lineWidth > 0)
        return size + 2 * fieldPadding;
    if (const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
        type == CT_MenuItem && item) {
        if (item->menuItemType == QStyleOptionMenuItem::Separator)
            return {size.width(), menuSeparatorHeight};
        // The column for the mark is reserved in each item, checked or not, so that texts do not
        // shift. A text 100 wide takes 100 + 24 + 18 + 8 = 150, and with an icon 28 more; a
        // shortcut widens the gap from 8 to 24.
        return {size.width() + 2 * menuItemPadding + menuMarkWidth + (item->text.contains(u'\t') ? 24 : 8) +
                    (item->icon.isNull() ? 0 : menuMarkWidth + menuIconGap),
                menuItemHeight};
    }
    return QProxyStyle::sizeFromContents(type, option, size, widget);
}

int AppStyle::pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const {
    switch (metric) {
    case PM_IndicatorWidth:
    case PM_IndicatorHeight:
        return 24;
    case PM_CheckBoxLabelSpacing:
        return 10;
    case PM_ScrollBarExtent:
        return scrollBarWidth;
    case PM_MenuHMargin:
    case PM_MenuVMargin:
        return menuPadding;
    // The menu's border is painted inside its panel and takes no room of its own.
    case PM_MenuPanelWidth:
        return 0;
    case PM_ToolTipLabelFrameWidth:
        return 6;
    case PM_DefaultFrameWidth:
        // The square corners of the text stay inside the rounded ones of the field.
        return isTextArea(widget) ? 6 : QProxyStyle::pixelMetric(metric, option, widget);
    default:
        return QProxyStyle::pixelMetric(metric, option, widget);
    }
}

int AppStyle::styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                        QStyleHintReturn* returned) const {
    switch (hint) {
    case SH_LineEdit_PasswordCharacter:
        return u'•';
    case SH_ToolTip_WakeUpDelay:
        return 450;
    // Scroll bars that are not transient keep their room beside the content instead of fading in
    // above it.
    case SH_ScrollBar_Transient:
    case SH_EtchDisabledText:
        return 0;
    case SH_Widget_Animation_Duration:
        return reducedMotionDuration(200);
    default:
        return QProxyStyle::styleHint(hint, option, widget, returned);
    }
}

} // namespace vossik
