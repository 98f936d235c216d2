#include "shell/window_bounds.h"

#include "base/error.h"

#include <cmath>

namespace vossik {

namespace {

using namespace std::chrono_literals;

const QString storedKey = QStringLiteral("settings_windows_physical_bounds_v1");
constexpr double smallestSide = 100;

bool isFiniteNonEmptyRect(const QRectF& rect) {
    return std::isfinite(rect.left()) && std::isfinite(rect.top()) && std::isfinite(rect.right()) &&
           std::isfinite(rect.bottom()) && rect.width() > 0 && rect.height() > 0;
}

const Value* valueIn(const Value& map, const char* key) {
    const auto* members = std::get_if<ValueMap>(&map);
    if (!members)
        return nullptr;
    const auto found = members->find(key);
    return found == members->end() ? nullptr : &found->second;
}

std::optional<double> numberIn(const Value& map, const char* key) {
    const Value* value = valueIn(map, key);
    if (const auto* number = value ? std::get_if<double>(value) : nullptr)
        return *number;
    if (const auto* number = value ? std::get_if<std::int32_t>(value) : nullptr)
        return *number;
    return std::nullopt;
}

bool isTrueIn(const Value& map, const char* key) {
    const Value* value = valueIn(map, key);
    const bool* flag = value ? std::get_if<bool>(value) : nullptr;
    return flag && *flag;
}

std::optional<QRectF> rectFromBoundsMap(const Value& map) {
    const auto x = numberIn(map, "x"), y = numberIn(map, "y"), width = numberIn(map, "width"),
               height = numberIn(map, "height");
    if (!x || !y || !width || !height)
        return std::nullopt;
    const QRectF rect(*x, *y, *width, *height);
    return isFiniteNonEmptyRect(rect) ? std::optional(rect) : std::nullopt;
}

} // namespace

std::optional<QRectF> fitBoundsToDisplays(const QRectF& saved, const QList<DisplayArea>& displays) {
    const QRectF* chosen = nullptr;
    const QRectF* fallback = nullptr;
    bool isFallbackPrimary = false;
    double largest = 0;
    for (const DisplayArea& display : displays) {
        if (!isFiniteNonEmptyRect(display.workArea))
            continue;
        if (!fallback || (display.isPrimary && !isFallbackPrimary)) {
            fallback = &display.workArea;
            isFallbackPrimary = display.isPrimary;
        }
        const QRectF shared = display.workArea.intersected(saved);
        if (const double area = shared.width() * shared.height(); area > largest) {
            largest = area;
            chosen = &display.workArea;
        }
    }
    if (!chosen)
        chosen = fallback;
    if (!chosen || !isFiniteNonEmptyRect(saved))
        return std::nullopt;
    const double width = std::min(saved.width(), chosen->width());
    const double height = std::min(saved.height(), chosen->height());
    const auto inside = [](double place, double first, double last) {
        return std::max(first, std::min(place, last));
    };
    return QRectF(inside(saved.left(), chosen->left(), chosen->right() - width),
                  inside(saved.top(), chosen->top(), chosen->bottom() - height), width, height);
}

WindowBounds::WindowBounds(Messenger& messenger, PreferencesStore& preferences, Clock& clock, LogLine log)
    : m_channel(messenger, "com.tolvenarx.app/windows_window_geometry")
    , m_preferences(preferences)
    , m_clock(clock)
    , m_log(std::move(log)) {}

Task<std::optional<QRectF>> WindowBounds::restoreTarget() {
    const std::optional<QRectF> saved = readSavedPhysicalBounds();
    if (!saved)
        co_return std::nullopt;
    try {
        co_return fitBoundsToDisplays(*saved, co_await readDisplayWorkAreas());
    } catch (const std::exception&) {
        m_log(QStringLiteral("[Main] physical display lookup failed: ") +
              errorText(std::current_exception()));
    }
    co_return std::nullopt;
}

Task<bool> WindowBounds::restorePhysicalBounds(QRectF target) {
    try {
        const std::optional<State> state = co_await readPhysicalWindowBounds();
        if (state && (state->isVisible || state->isMinimized))
            co_return true;
        const Value isMoved = co_await call("setPhysicalWindowBounds", ValueMap{{"x", target.left()},
                                                                                {"y", target.top()},
                                                                                {"width", target.width()},
                                                                                {"height", target.height()}});
        if (const bool* answer = std::get_if<bool>(&isMoved); answer && !*answer)
            m_log(QStringLiteral("[Main] physical restore skipped because the window is visible"));
        co_return true;
    } catch (const std::exception&) {
        m_log(QStringLiteral("[Main] restore physical window bounds failed: ") +
              errorText(std::current_exception()));
    }
    co_return false;
}

void WindowBounds::scheduleBoundsSave() {
    m_saving = m_clock.after(300ms, [this] { savePhysicalBounds().detach(); });
}

ScopedTask WindowBounds::finishSaving() {
    if (!m_saving.isActive())
        co_return;
    m_saving.cancel();
    co_await savePhysicalBounds();
}

std::optional<QRectF> WindowBounds::readSavedPhysicalBounds() const {
    const Json* stored = m_preferences.value(storedKey);
    const std::optional<Json> record = parseJson(textOf(stored).value_or(QString()));
    if (!record || intOf(member(*record, "version")) != 1)
        return std::nullopt;
    double numbers[4];
    std::size_t count = 0;
    for (const char* name : {"x", "y", "w", "h"}) {
        const Json* number = member(*record, name);
        if (!number || !number->is_number() || !std::isfinite(number->get<double>()))
            return std::nullopt;
        numbers[count++] = number->get<double>();
    }
    const QRectF rect(numbers[0], numbers[1], numbers[2], numbers[3]);
    return rect.width() >= smallestSide && rect.height() >= smallestSide ? std::optional(rect) : std::nullopt;
}

Task<QList<DisplayArea>> WindowBounds::readDisplayWorkAreas() {
    const Value answer = co_await call("getPhysicalDisplayWorkAreas");
    QList<DisplayArea> displays;
    if (const auto* list = std::get_if<ValueList>(&answer))
        for (const Value& display : *list)
            if (const std::optional<QRectF> area = rectFromBoundsMap(display))
                displays += {*area, isTrueIn(display, "primary")};
    co_return displays;
}

Task<std::optional<WindowBounds::State>> WindowBounds::readPhysicalWindowBounds() {
    const Value answer = co_await call("getPhysicalWindowBounds");
    const std::optional<QRectF> bounds = rectFromBoundsMap(answer);
    if (!bounds)
        co_return std::nullopt;
    co_return State{*bounds, isTrueIn(answer, "minimized"), isTrueIn(answer, "visible")};
}

ScopedTask WindowBounds::savePhysicalBounds() {
    std::optional<State> state;
    try {
        state = co_await readPhysicalWindowBounds();
    } catch (const std::exception&) {
        co_return; // the former place stays
    }
    const auto isWhole = [&] {
        return state->bounds.width() >= smallestSide && state->bounds.height() >= smallestSide;
    };
    // Another move has begun meanwhile.
    if (m_saving.isActive() || !state || !state->isVisible || state->isMinimized || !isWhole())
        co_return;
    const Json record = {{"version", 1},
                         {"x", state->bounds.left()},
                         {"y", state->bounds.top()},
                         {"w", state->bounds.width()},
                         {"h", state->bounds.height()}};
    m_preferences.write(storedKey, jsonText(record)).detach();
}

Task<Value> WindowBounds::call(std::string method, Value arguments) {
    const Completer<MethodReply> answered;
    m_channel.invokeMethod(std::move(method), std::move(arguments),
                           [answered](const MethodReply& reply) { answered.complete(reply); });
    const MethodReply reply = co_await answered.task();
    if (const auto* error = std::get_if<MethodError>(&reply))
        throw SystemError(QString::fromStdString(error->code + ": " + error->message));
    if (const auto* value = std::get_if<Value>(&reply))
        co_return *value;
    throw SystemError(QStringLiteral("The runner does not place windows"));
}

} // namespace vossik
