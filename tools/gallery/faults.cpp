/*
 * Draws a window, walks it with the Tab key and returns what a user could not read, reach or hit,
 * as lines of text. findFaults builds an Inspection, which takes a picture of the window and then
 * checks texts, controls and sideways scrolling. TextReader records the texts by rendering the
 * window onto itself; their colours are then compared with the picture. The Tab walk moves the
 * real focus, so it comes after the texts are read and the controls measured. The window must be
 * shown, as hidden controls are passed over.
 */
#include "faults.h"

#include "ui/common/app_button.h"
#include "ui/common/colors.h"
#include "ui/common/dialogs.h"
#include "ui/common/row_list.h"

#include <QAccessible>
#include <QApplication>
#include <QButtonGroup>
#include <QHelpEvent>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPaintEngine>
#include <QPainter>
#include <QPlainTextEdit>
#include <QScrollBar>
#include <QTextEdit>
#include <QToolTip>

namespace vossik {

namespace {

constexpr int smallestTarget = 24;
constexpr QChar ellipsis(0x2026);

struct PaintedText {
    QWidget* widget;
    QString text;
    QRectF area; // of its letters, in the window
    QColor color;
};

// A device that takes down the texts painted on it, and nothing else.
class TextReader : public QPaintEngine, public QPaintDevice, public QObject {
public:
    // The whole reading happens here, and texts is complete afterwards. The filter has to be in
    // place before render, or no paint event would tell which widget a text belongs to.
    explicit TextReader(QWidget& window)
        : QPaintEngine(AllFeatures)
        , m_window(window) {
        qApp->installEventFilter(this);
        window.render(this);
    }

    QList<PaintedText> texts;

protected:
    QPaintEngine* paintEngine() const override { return const_cast<TextReader*>(this); }
    // Gives the window's size at a ratio of 1, so that positions come out in the window's own
    // units whatever the screen's scale. The picture has device pixels, which is why colorBehind
    // scales.
    int metric(PaintDeviceMetric metric) const override {
        switch (metric) {
        case PdmWidth:
            return m_window.width();
        case PdmHeight:
            return m_window.height();
        case PdmDevicePixelRatio:
        case PdmDepth:
            return metric == PdmDepth ? 32 : 1;
        case PdmDpiX:
        case PdmDpiY:
        case PdmPhysicalDpiX:
        case PdmPhysicalDpiY:
            return 96;
        default:
            return QPaintDevice::metric(metric);
        }
    }

    bool begin(QPaintDevice*) override { return true; }
    bool end() override { return true; }
    Type type() const override { return User; }
    void updateState(const QPaintEngineState&) override {}
    void drawPath(const QPainterPath&) override {}
    void drawPolygon(const QPointF*, int, PolygonDrawMode) override {}
    void drawPixmap(const QRectF&, const QPixmap&, const QRectF&) override {}
    void drawImage(const QRectF&, const QImage&, const QRectF&, Qt::ImageConversionFlags) override {}
    // Takes the width from the item and the height from the letters: with the baseline at y 20, a
    // top of -9 and a height of 11, the area runs from 11 to 22. Text without ink, such as spaces,
    // is left out, so no recorded text is empty.
    void drawTextItem(const QPointF& at, const QTextItem& item) override {
        const QRectF letters = QFontMetricsF(item.font()).tightBoundingRect(item.text());
        if (letters.isEmpty())
            return;
        QColor color = painter()->pen().color();
        color.setAlphaF(color.alphaF() * float(painter()->opacity()));
        const QRectF area(at.x(), at.y() + letters.top(), item.width(), letters.height());
        texts += {m_painting, item.text(), painter()->deviceTransform().mapRect(area), color};
    }

    // A widget paints inside its own paint event, so the last one seen is the owner of the texts
    // that follow. For a text edit that is its viewport, not the edit, which is why isField asks
    // the parent too. Returning false lets the event through.
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() == QEvent::Paint && watched->isWidgetType())
            m_painting = static_cast<QWidget*>(watched);
        return false;
    }

private:
    QWidget& m_window;
    QWidget* m_painting = nullptr;
};

bool isTextArea(const QWidget* widget) {
    return qobject_cast<const QPlainTextEdit*>(widget) || qobject_cast<const QTextEdit*>(widget);
}

// What the user types into, which scrolls its text.
bool isField(const QWidget* widget) {
    return qobject_cast<const QLineEdit*>(widget) || isTextArea(widget) || isTextArea(widget->parentWidget());
}

// Besides Qt's buttons and inputs, anything with a hand cursor set on itself counts. WA_SetCursor
// is asked because cursor() is inherited: a label in a clickable card would otherwise count as
// well. Scroll bars are sliders to Qt and are left out.
bool isControl(const QWidget* widget) {
    return qobject_cast<const QAbstractButton*>(widget) || qobject_cast<const QLineEdit*>(widget) ||
           (isTextArea(widget) && !widget->property("readOnly").toBool()) ||
           (qobject_cast<const QAbstractSlider*>(widget) && !qobject_cast<const QScrollBar*>(widget)) ||
           (widget->testAttribute(Qt::WA_SetCursor) && widget->cursor().shape() == Qt::PointingHandCursor);
}

const RowList* listAround(const QWidget* widget) {
    while (widget && !qobject_cast<const RowList*>(widget))
        widget = widget->parentWidget();
    return qobject_cast<const RowList*>(widget);
}

bool isOneOfSeveral(const QWidget* widget) {
    const auto* button = qobject_cast<const QAbstractButton*>(widget);
    return button && (button->autoExclusive() || (button->group() && button->group()->exclusive()));
}

// Whether the arrow keys lead from one to the other: in a list, or among choices of which one is taken.
bool isByArrows(const QWidget* from, const QWidget* to) {
    // Widgets of different classes are not linked by arrows, so a button inside a row still needs
    // a Tab stop of its own.
    if (from->metaObject() != to->metaObject())
        return false;
    const RowList* list = listAround(from);
    return (list && list == listAround(to)) ||
           (isOneOfSeveral(from) && isOneOfSeveral(to) && from->parentWidget() == to->parentWidget());
}

// What screen readers call it.
QString nameOf(const QWidget* widget) {
    const QAccessibleInterface* spoken = QAccessible::queryAccessibleInterface(const_cast<QWidget*>(widget));
    return spoken ? spoken->text(QAccessible::Name).simplified() : QString();
}

class Inspection {
public:
    explicit Inspection(QWidget& window)
        : m_window(window)
        , m_picture(window.grab().toImage()) {}

    QStringList run() {
        // Texts come first, as checkControls moves the focus. Duplicates go at the end, since
        // several painted pieces can give the same line.
        checkTexts();
        checkControls();
        for (const auto* area : m_window.findChildren<QAbstractScrollArea*>())
            if (area->isVisible() && area->horizontalScrollBar()->maximum() > 0 && isInSight(area))
                note("scrolls sideways", area, QString::number(area->horizontalScrollBar()->maximum()));
        m_faults.removeDuplicates();
        return m_faults;
    }

private:
    void note(const char* fault, const QWidget* widget, const QString& detail) {
        // vossik::RowList becomes RowList. The first named widget upwards is added, passing over
        // the names Qt gives its own parts, as in "small: AppButton#save: 20 x 20".
        QString place = QString::fromLatin1(widget->metaObject()->className()).section(u':', -1);
        for (; widget; widget = widget->parentWidget())
            if (!widget->objectName().isEmpty() && !widget->objectName().startsWith(u"qt_")) {
                place += u'#' + widget->objectName();
                break;
            }
        m_faults += QStringLiteral("%1: %2: %3").arg(QLatin1StringView(fault), place, detail);
    }

    QRect areaOf(const QWidget* widget) const { return {widget->mapTo(&m_window, QPoint()), widget->size()}; }

    // The part that nothing around it cuts off.
    QRect sightOf(const QWidget* widget) const {
        QRect sight = areaOf(widget);
        for (widget = widget->parentWidget(); widget && widget != &m_window; widget = widget->parentWidget())
            sight &= areaOf(widget);
        return sight & m_window.rect();
    }

    // Dialogs and notices are layers above the page.
    const QWidget* layerOf(const QWidget* widget) const {
        while (widget && widget->parentWidget() != &m_window)
            widget = widget->parentWidget();
        return widget;
    }

    // Not scrolled away, nor below something that is not part of it and hides all of it.
    bool isInSight(const QWidget* widget, const QRect& part = {}) const {
        const QRect sight = part.isNull() ? sightOf(widget) : part & sightOf(widget);
        if (sight.isEmpty())
            return false;
        // Only the centre of the visible part is probed. Null means bare window, and a hit within
        // the widget is its own content.
        const QWidget* upper = m_window.childAt(sight.center());
        if (!upper || widget->isAncestorOf(upper))
            return true;
        // Climbs to the largest widget at that point that does not hold the one asked about. It
        // ends at a child of the window at the latest, as the window holds both.
        while (upper != widget && !upper->parentWidget()->isAncestorOf(widget))
            upper = upper->parentWidget();
        // Within a layer a partial cover does not hide; from another layer, covering the centre is
        // enough.
        return upper == widget || upper->isAncestorOf(widget) ||
               (layerOf(upper) == layerOf(widget) && !areaOf(upper).contains(sight));
    }

    // Where it may paint: what scrolls may go on above and below.
    QRectF roomOf(const QWidget* widget) const {
        QRect room = areaOf(widget);
        bool isScrolled = false;
        for (widget = widget->parentWidget(); widget && widget != &m_window;
             widget = widget->parentWidget()) {
            const auto* area = qobject_cast<const QAbstractScrollArea*>(widget->parentWidget());
            isScrolled = isScrolled || (area && area->viewport() == widget);
            const QRect around = areaOf(widget);
            // From a viewport outwards only the sides limit the room: a row at y 600 in a viewport
            // 400 high keeps its height and is not taken as cut off, but is still held to the
            // viewport's width.
            room = isScrolled ? room & QRect(around.x(), room.y(), around.width(), room.height())
                              : room & around;
        }
        return room;
    }

    // The colour that there is most of besides the text's own.
    QColor colorBehind(const PaintedText& text) const {
        const QRectF sight = text.area & QRectF(sightOf(text.widget));
        const double scale = m_picture.devicePixelRatio();
        const QRect area =
            QRectF(sight.topLeft() * scale, sight.size() * scale).toAlignedRect() & m_picture.rect();
        QHash<QRgb, int> counts;
        // Begins with the text's own colour, which is never counted, so the first other pixel
        // replaces it. If there is no other, the text's colour is returned and the text counts as
        // unreadable.
        QRgb most = text.color.rgb();
        for (int y = area.top(); y <= area.bottom(); ++y)
            for (int x = area.left(); x <= area.right(); ++x) {
                const QRgb color = m_picture.pixel(x, y);
                if (color != text.color.rgb() && ++counts[color] > counts.value(most))
                    most = color;
            }
        return QColor::fromRgb(most);
    }

    bool isShortened(const PaintedText& painted) const {
        if (!painted.text.contains(ellipsis))
            return false;
        QStringList own;
        // A label that says "Loading…" itself is not shortened; "A long na…" painted for "A long
        // name" is.
        for (const QWidget* widget : {painted.widget, painted.widget->parentWidget()}) // a field's viewport
            for (const char* name : {"text", "placeholderText", "accessibleName"})
                own += widget->property(name).toString();
        return !own.join(u'\n').contains(ellipsis);
    }

    bool tooltipTells(const PaintedText& painted) const {
        const QPoint at = (painted.area & QRectF(sightOf(painted.widget))).center().toPoint();
        QWidget* below = m_window.childAt(at);
        if (!below)
            return false;
        // Acts as a mouse resting there: the widget gets a help event and answers by showing its
        // tooltip, whose text is then read back.
        QHelpEvent event(QEvent::ToolTip, below->mapFrom(&m_window, at), m_window.mapToGlobal(at));
        QCoreApplication::sendEvent(below, &event);
        constexpr QChar joiner(0x200D); // stands before the ellipsis in Arabic
        // Only the part before the first ellipsis is looked for: for "A phone wi…" the tooltip
        // must contain "A phone wi".
        const QString rest = painted.text.section(ellipsis, 0, 0).remove(joiner).simplified();
        return QToolTip::text().simplified().contains(rest);
    }

    void checkTexts() {
        QList<PaintedText> texts = TextReader(m_window).texts;
        texts.removeIf([this](const PaintedText& painted) {
            return !painted.widget || !isInSight(painted.widget, painted.area.toAlignedRect());
        });
        for (const PaintedText& painted : texts) {
            const QRectF room = roomOf(painted.widget);
            const QRectF& area = painted.area;
            // How far the text sticks out, negative when inside: a room from 100 to 200 and a text
            // from 98 to 190 give 2, more than the 1.5 allowed.
            const double beside = std::max(room.left() - area.left(), area.right() - room.right());
            const double above = std::max(room.top() - area.top(), area.bottom() - room.bottom());
            if (!isField(painted.widget) && std::max(beside, above) > 1.5)
                note("cut off", painted.widget, painted.text);
            if (isShortened(painted))
                note(tooltipTells(painted) ? "shortened" : "shortened without a tooltip", painted.widget,
                     painted.text);
            const QColor behind = colorBehind(painted);
            // Translucent text is first laid over the colour behind it. The 0.05 allowed below is
            // half of the last digit that the message prints, and disabled widgets are let off.
            const double contrast = contrastRatio(layered(painted.color, behind), behind);
            const bool isEmoji = painted.text.front().isSurrogate(); // with colours of its own
            if (painted.widget->isEnabled() && !isEmoji && contrast < textContrast - 0.05)
                note("contrast", painted.widget,
                     QStringLiteral("%1 (%2 on %3): %4")
                         .arg(contrast, 0, 'f', 1)
                         .arg(painted.color.name(QColor::HexArgb), behind.name(), painted.text));
        }
        for (qsizetype i = 0; i < texts.size(); ++i)
            for (qsizetype k = i + 1; k < texts.size(); ++k) {
                const QRectF both = texts[i].area & texts[k].area;
                if (both.width() > 2 && both.height() > 2 && texts[i].text != texts[k].text &&
                    layerOf(texts[i].widget) == layerOf(texts[k].widget))
                    note("texts over each other", texts[k].widget,
                         texts[i].text + QStringLiteral(" / ") + texts[k].text);
            }
    }

    // All that Tab reaches, all around.
    QList<QWidget*> tabStops() {
        constexpr int mostLinks = 50;
        QList<QWidget*> stops, unmarked;
        QStringList returns;
        int links = 0; // a text with links is left only after the last of them
        // Each press goes to where the focus is, or to the window if nowhere. The round ends when
        // the focus is lost or comes to a stop already known.
        for (QWidget* at = m_window.focusWidget();;) {
            QKeyEvent tab(QEvent::KeyPress, Qt::Key_Tab, Qt::NoModifier, QStringLiteral("\t"));
            QCoreApplication::sendEvent(at ? at : &m_window, &tab);
            QWidget* const next = m_window.focusWidget();
            // A text with links keeps the focus for each of them; the limit keeps a text that
            // never lets go from holding the loop forever.
            if (next && next == at && isTextArea(next) && ++links < mostLinks)
                continue;
            // Asked before the round ends, so the step from the last stop to the first is listed
            // too. That is the one return allowed below.
            if (next && !stops.isEmpty() && isBackUp(at, next))
                returns += nameOf(at) + QStringLiteral(" -> ") + nameOf(next);
            if (!next || stops.contains(next))
                break;
            links = 0;
            stops += at = next;
            // Takes the focus away and gives it back, which the next press relies on.
            if (!showsKeyboard(at))
                unmarked += at;
        }
        if (returns.size() > 1) // it returns to the top once
            note("Tab goes back up", stops.first(), returns.join(QStringLiteral(", ")));
        for (const QWidget* stop : unmarked)
            if (stops.size() > 1)
                note("does not show the keyboard's place", stop, nameOf(stop));
        return stops;
    }

    // In the next column it may begin at the top again.
    bool isBackUp(const QWidget* from, const QWidget* to) const {
        if (from->parentWidget() == to->parentWidget() && qobject_cast<DialogButtons*>(to->parentWidget()))
            return false; // the answer that changes nothing comes first, also from below
        // Back up means wholly above and not in a later column. From y 300 to y 0 counts at the
        // same x, but not when the next stop starts to the right of where the last one ended. In
        // right-to-left windows the sides are swapped.
        const QRect before = nearestSightOf(from), after = nearestSightOf(to);
        const bool isBeside =
            m_window.isRightToLeft() ? after.right() <= before.left() : after.left() >= before.right();
        return after.bottom() < before.top() && !isBeside;
    }

    // What is scrolled away counts as at the edge where it went.
    QRect nearestSightOf(const QWidget* widget) const {
        // A widget at y 900 in a viewport from 100 to 499 is placed at 499. Going on from it to a
        // button at y 510, below the viewport, is then no step up.
        QRect place = areaOf(widget);
        for (widget = widget->parentWidget(); widget; widget = widget->parentWidget()) {
            const QRect around = areaOf(widget);
            place.setTop(std::clamp(place.top(), around.top(), around.bottom()));
            place.setBottom(std::clamp(place.bottom(), around.top(), around.bottom()));
        }
        return place;
    }

    // Whether it looks otherwise without the focus.
    bool showsKeyboard(QWidget* stop) const {
        QWidget* shown = stop; // the field around an editor
        for (QWidget* above = stop; above; above = above->parentWidget())
            if (above->focusProxy() == stop)
                shown = above;
        // Qt's styles ask the window for this attribute before they draw a focus frame, so it must
        // be set before the first picture.
        m_window.setAttribute(Qt::WA_KeyboardFocusChange);
        const QRect area = areaOf(shown);
        const QImage with = m_window.grab(area).toImage();
        stop->clearFocus();
        const QImage without = m_window.grab(area).toImage();
        stop->setFocus(Qt::TabFocusReason);
        return with != without;
    }

    void checkControls() {
        QList<QWidget*> controls = m_window.findChildren<QWidget*>();
        controls.removeIf([this](const QWidget* widget) {
            return !widget->isVisible() || !isControl(widget) || !isInSight(widget) ||
                   widget->testAttribute(Qt::WA_TransparentForMouseEvents);
        });
        for (const QWidget* control : controls) {
            const QRect area = areaOf(control), around = areaOf(control->parentWidget());
            if (area.left() < around.left() || area.right() > around.right())
                note("outside", control, {});
            if (std::min(area.width(), area.height()) < smallestTarget)
                note("small", control, QStringLiteral("%1 x %2").arg(area.width()).arg(area.height()));
            if (nameOf(control).isEmpty())
                note("without a name", control, {});
            // Comparing addresses takes each pair once and no control with itself. Controls inside
            // each other may overlap, as may those in different layers.
            for (const QWidget* other : controls) {
                const QRect both = sightOf(control) & sightOf(other);
                if (control < other && both.width() > 1 && both.height() > 1 &&
                    layerOf(control) == layerOf(other) && !control->isAncestorOf(other) &&
                    !other->isAncestorOf(control))
                    note("controls over each other", control, nameOf(other));
            }
        }
        // Comes after the measuring, since Tab can scroll the page and move controls.
        const QList<QWidget*> stops = tabStops();
        for (QWidget* control : controls) {
            // Reached means being a stop, handing the focus to one, or lying within reach of the
            // arrow keys from one.
            const bool isReached = std::ranges::any_of(stops, [control](const QWidget* stop) {
                return stop == control || stop == control->focusProxy() || isByArrows(stop, control);
            });
            // The system has keys for what the window's own buttons do.
            const bool isOfWindow = control->objectName().startsWith(u"window_control_");
            if (control->isEnabled() && !isReached && !isOfWindow)
                note("not reached by Tab", control, nameOf(control));
        }
    }

    QWidget& m_window;
    const QImage m_picture;
    QStringList m_faults;
};

} // namespace

QStringList findFaults(QWidget& window) {
    return Inspection(window).run();
}

} // namespace vossik
