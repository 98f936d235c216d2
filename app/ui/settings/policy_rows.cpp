#include "ui/settings/policy_rows.h"

#include "ui/common/flow_layout.h"
#include "ui/common/icons.h"
#include "ui/common/panel.h"
#include "ui/common/text_label.h"

#include <QPainter>
#include <QVBoxLayout>

namespace vossik {

static PaletteColor inBrightness(QRgb light, QRgb dark) {
    return [=](const AppPalette& palette) { return QColor(palette.canvas.lightness() > 127 ? light : dark); };
}
static const PaletteColor accentColor = inBrightness(0x4A4A6A, 0x9299A5);
static const PaletteColor mutedColor = inBrightness(0x7A7A9A, 0xA8B0BC);
static const PaletteColor titleColor = inBrightness(0x1A1A2E, 0xF4F6F8);

static TextLabel* mutedText(const UiText& text) {
    auto* label = new TextLabel({11, 400, 1.45}, text);
    label->setColor(mutedColor);
    label->setMaximumLines(0);
    return label;
}

// A name that the service uses, as people call it.
struct KnownName {
    const char16_t* key;
    const char16_t* chinese;
    const char16_t* english;
    Icon icon = Icon::none;
};
constexpr KnownName personaKinds[] = {
    {u"interactive_messaging", u"即时通讯", u"Interactive messaging", Icon::chat},
    {u"short_video_like", u"短视频", u"Short video-like", Icon::image},
    {u"social_feed_like", u"社交信息流", u"Social feed-like", Icon::list},
    {u"background_sync", u"后台同步", u"Background sync", Icon::refresh},
    {u"voice_call_like", u"语音通话", u"Voice call-like", Icon::phone},
    {u"low_latency", u"低延迟", u"Low latency", Icon::speed},
    {u"battery_saver", u"省电", u"Battery saver", Icon::lightning},
    {u"lossy_network", u"弱网络", u"Lossy network", Icon::noWifi}};
constexpr KnownName schedulers[] = {{u"kestril_bandit", u"Kestril 多臂赌博机", u"Kestril bandit"},
                                    {u"round_robin", u"轮询", u"Round robin"},
                                    {u"weighted_random", u"加权随机", u"Weighted random"},
                                    {u"sticky_by_session", u"会话粘性", u"Sticky by session"},
                                    {u"latency_priority", u"延迟优先", u"Latency priority"}};

template <std::size_t count>
static const KnownName* find(const KnownName (&names)[count], const QString& key) {
    const auto* found =
        std::ranges::find_if(names, [&](const KnownName& name) { return key == QStringView(name.key); });
    return found == std::end(names) ? nullptr : found;
}

static UiText nameOf(const KnownName* known, const QString& key) {
    return known           ? UiText(known->chinese, known->english)
           : key.isEmpty() ? UiText(u"(未知)", u"(unknown)")
                           : UiText(key);
}

class PolicyRow : public TappableSurface, public Backdrop {
public:
    PolicyRow(const ActivePolicy& policy, const QString& kind, std::int64_t now,
              const KnownName* persona = nullptr, const UiText& about = {})
        : m_column(new QVBoxLayout(this)) {
        setObjectName(kind + policy.id);
        setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Preferred);
        const UiText id = policy.id.isEmpty() ? UiText(u"(无 ID)", u"(no id)") : UiText(policy.id);
        setText(id);
        auto* title = new TextLabel({13, 600, 1.4, &AppPalette::textPrimary, 0, true}, id);
        title->setColor(titleColor);
        auto* texts = new QVBoxLayout;
        texts->setSpacing(2);
        texts->addWidget(title);
        auto* top = new QHBoxLayout;
        top->setSpacing(10);
        if (!about.isEmpty()) {
            top->addWidget(new IconLabel(persona ? persona->icon : Icon::help, 18, accentColor));
            texts->addWidget(mutedText(about));
        }
        top->addLayout(texts, 1);
        m_column->setContentsMargins(10, 10, 10, 10);
        m_column->setSpacing(6);
        m_column->addLayout(top);
        addChips({labeledChip(QStringLiteral("v"), QString::number(policy.schemaVersion)),
                  labeledChip(QStringLiteral("seq"), QString::number(policy.sequence))});
        m_column->addWidget(mutedText(activeSinceText(policy.activeSinceUnix, now)));
    }

    void addChips(const QList<QWidget*>& chips) {
        auto* row = new QWidget;
        auto* flow = new FlowLayout(6, row);
        for (QWidget* chip : chips)
            flow->addWidget(chip);
        m_column->addWidget(row);
    }

    void addValues(const UiText& label, const QStringList& values) {
        if (values.isEmpty())
            return;
        m_column->addWidget(mutedText(label));
        m_column->addWidget(valueChips(values));
    }
    QColor backdrop(const AppPalette& palette) const override {
        return colorWithAlpha(accentColor(palette), 0.05);
    }

protected:
    void paintEvent(QPaintEvent*) override {
        const AppPalette& palette = appThemeOf(this).palette;
        QPainter painter(this);
        paintBox(painter,
                 {.background = backdrop(palette),
                  .border = colorWithAlpha(mutedColor(palette), 0.18),
                  .radius = 8},
                 palette.accent);
    }

private:
    QVBoxLayout* m_column;
};

TappableSurface* flowPersonaRow(const FlowPersonaStatus& persona, std::int64_t now) {
    const KnownName* kind = find(personaKinds, persona.personaKind);
    auto* row = new PolicyRow(persona, QStringLiteral("flow_persona_row_"), now, kind,
                              nameOf(kind, persona.personaKind));
    row->addValues({u"绑定到出站:", u"Bound to outbounds:"}, persona.appliesToOutboundTags);
    return row;
}

TappableSurface* packetTemplateRow(const PacketTemplateStatus& packets, std::int64_t now) {
    const auto known = [](const QString& text) { return text.isEmpty() ? QStringLiteral("?") : text; };
    auto* row = new PolicyRow(packets, QStringLiteral("packet_template_row_"), now);
    row->addChips({labeledChip({u"记录", u"record"}, known(packets.recordSizeMode)),
                   labeledChip({u"填充", u"padding"}, known(packets.paddingMode))});
    row->addValues({u"适用于:", u"Applies to:"}, packets.appliesTo);
    return row;
}

TappableSurface* protocolTemplateRow(const ProtocolTemplateStatus& protocol, std::int64_t now) {
    auto* row = new PolicyRow(protocol, QStringLiteral("protocol_template_row_"), now);
    row->addValues({u"所需能力:", u"Required capabilities:"}, protocol.requiredCapabilities);
    return row;
}

TappableSurface* scenarioPolicyRow(const ScenarioPolicyStatus& scenario, std::int64_t now) {
    auto* row = new PolicyRow(scenario, QStringLiteral("scenario_policy_row_"), now);
    row->addChips({labeledChip({u"调度", u"scheduler"},
                               nameOf(find(schedulers, scenario.schedulerKind), scenario.schedulerKind)),
                   labeledChip({u"候选", u"candidates"}, QString::number(scenario.candidateCount))});
    return row;
}

UiText activeSinceText(std::int64_t activeSince, std::int64_t now) {
    constexpr std::int64_t minute = 60, hour = 60 * minute, day = 24 * hour;
    if (activeSince <= 0)
        return {u"激活时间未知", u"Active since: unknown"};
    const std::int64_t seconds = now - activeSince;
    if (seconds < 0)
        return {QStringLiteral("激活时刻: %1").arg(activeSince),
                QStringLiteral("Active since (unix): %1").arg(activeSince)};
    const auto span = [](std::int64_t count, const char16_t* chinese, const char16_t* english) {
        return UiText(QStringLiteral("已激活 %1").arg(count) + QString::fromUtf16(chinese),
                      QStringLiteral("Active for %1").arg(count) + QString::fromUtf16(english));
    };
    return seconds < minute ? span(seconds, u"秒", u"s")
           : seconds < hour ? span(seconds / minute, u"分钟", u"m")
           : seconds < day  ? span(seconds / hour, u"小时", u"h")
                            : span(seconds / day, u"天", u"d");
}

static Panel* chip(const Surface& look, const QList<TextLabel*>& texts) {
    auto* chip = new Panel([look](const AppPalette& palette) {
        Surface surface = look;
        surface.radius = 10;
        if (look.borderWidth > 0)
            surface.border = palette.border;
        else
            surface.background = colorWithAlpha(palette.textSecondary, 0.1);
        return surface;
    });
    auto* row = new QHBoxLayout(chip);
    row->setContentsMargins(8, 3, 8, 3);
    row->setSpacing(0);
    for (TextLabel* text : texts)
        row->addWidget(text);
    return chip;
}

QWidget* labeledChip(const UiText& label, const UiText& value) {
    auto* name = new TextLabel({11, 400, 1.4}, [label](const AppLocalizations& strings) {
        return label.in(strings) + QStringLiteral(": ");
    });
    name->setColor([](const AppPalette& palette) { return colorWithAlpha(palette.textSecondary, 0.8); });
    Panel* labeled = chip({.borderWidth = 0},
                          {name, new TextLabel({11, 600, 1.4, &AppPalette::textSecondary, 0, true}, value)});
    labeled->setLayoutDirection(Qt::LeftToRight); // as both of its languages run
    return labeled;
}

QWidget* valueChips(const QStringList& values) {
    auto* row = new QWidget;
    auto* flow = new FlowLayout(6, row);
    for (const QString& value : values)
        flow->addWidget(
            chip({}, {new TextLabel({11, 400, 1.4, &AppPalette::textSecondary, 0, true}, value)}));
    return row;
}

} // namespace vossik
