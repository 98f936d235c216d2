#include "ui/settings/local_ports_dialog.h"

#include "ui/common/latin_digits.h"
#include "ui/common/text_label.h"

#include <QVBoxLayout>

namespace vossik {

// Goes on although the dialog closes.
static Task<bool> applyStored(Task<bool> storing, std::function<void()> apply) {
    const bool isStored = co_await storing;
    if (isStored)
        apply();
    co_return isStored;
}

static Task<bool> store(SettingsService& settings, int socksPort, int httpPort, bool isSocksOn) {
    if (!co_await settings.setLocalProxyPorts(socksPort, httpPort))
        co_return false;
    co_return isSocksOn == settings.current().enableSocksProxy ||
        co_await settings.setSocksProxyEnabled(isSocksOn);
}

static AppButton* linkButton(const UiText& text) {
    return new AppButton(
        [](const AppTheme& theme) {
            ButtonStyle style = appButtonStyle(theme, ButtonKind::text);
            style.foreground = theme.palette.accent;
            style.padding = {8, 14};
            return style;
        },
        text);
}

static FormTextField* portField(const UiText& label, int port) {
    auto* field = new FormTextField(label);
    field->setNumber(99999); // what is no port is refused on saving
    field->setText(QString::number(port));
    return field;
}

static std::optional<int> portIn(const FormTextField& field) {
    bool isNumber = false;
    const int port = withLatinDigits(field.text()).toInt(&isNumber);
    return isNumber ? std::optional(port) : std::nullopt;
}

LocalPortsDialog::LocalPortsDialog(SettingsService& settings, std::function<void()> apply,
                                   std::function<void(Result)> close, QWidget* parent)
    : DialogSurface(parent)
    , m_settings(settings)
    , m_apply(std::move(apply))
    , m_close(std::move(close))
    , m_socksSwitch(new SettingRow(Icon::none, {u"SOCKS5 代理", u"SOCKS5 proxy"}))
    , m_socks(portField(&AppLocalizations::socks5Port, settings.current().localSocksPort))
    , m_http(portField(&AppLocalizations::httpPort, settings.current().localHttpPort))
    , m_reset(linkButton(&AppLocalizations::resetPortsToDefaults))
    , m_save(new DialogButton(&AppLocalizations::save, true)) {
    setObjectName(QStringLiteral("local_ports_dialog"));
    setPreferredWidth(440);
    m_socksSwitch->setSwitch(settings.current().enableSocksProxy);
    const auto tellSocks = [this] {
        m_socksSwitch->setSubtitle(
            m_socksSwitch->isChecked()
                ? UiText(u"关闭后不再监听本地 SOCKS5 端口，下次连接生效",
                         u"Programs can use the local SOCKS5 port; takes effect on next reconnect")
                : UiText(u"已关闭：不再监听本地 SOCKS5 端口，下次连接生效",
                         u"The local SOCKS5 port stays closed; takes effect on next reconnect"));
    };
    tellSocks();
    connect(m_socksSwitch, &SettingRow::clicked, this, tellSocks);
    m_socksSwitch->setObjectName(QStringLiteral("local_ports_socks_switch"));
    m_socks->setObjectName(QStringLiteral("local_ports_socks"));
    m_http->setObjectName(QStringLiteral("local_ports_http"));
    m_http->setInputAction(FormTextField::InputAction::done);
    m_reset->setObjectName(QStringLiteral("local_ports_reset"));
    m_save->setObjectName(QStringLiteral("local_ports_save"));
    auto* hint = new TextLabel(appTextTheme::bodySmall, &AppLocalizations::portRangeHint);
    auto* later = new TextLabel(appTextTheme::bodySmall, &AppLocalizations::changesApplyNextConnect);
    for (TextLabel* text : {hint, later})
        text->setMaximumLines(0);
    auto* cancel = new DialogButton(&AppLocalizations::cancel);

    QVBoxLayout& column = content();
    column.setSpacing(12);
    column.addWidget(new TextLabel(appTextTheme::dialogTitle, &AppLocalizations::localProxyPorts));
    auto* card = new SectionCard;
    card->addRow(m_socksSwitch);
    for (QWidget* widget : std::initializer_list<QWidget*>{card, m_socks, m_http, hint, later})
        column.addWidget(widget);
    column.addWidget(m_reset, 0, Qt::AlignLeft);
    setButtons({cancel, m_save});

    for (FormTextField* field : {m_socks, m_http})
        connect(&field->editor(), &QLineEdit::textChanged, this, &LocalPortsDialog::check);
    connect(m_http, &FormTextField::submitted, this, [this] {
        if (m_save->isEnabled())
            save();
    });
    connect(m_save, &QPushButton::clicked, this, &LocalPortsDialog::save);
    connect(m_reset, &QPushButton::clicked, this, &LocalPortsDialog::reset);
    connect(cancel, &QPushButton::clicked, this, [this] { m_close(Result::cancelled); });
    check();
}

void LocalPortsDialog::check() {
    const std::optional<int> socks = portIn(*m_socks), http = portIn(*m_http);
    const bool areEqual = socks && socks == http;
    for (FormTextField* field : {m_socks, m_http})
        field->setMessage(areEqual ? UiText(&AppLocalizations::portsMustDiffer) : UiText(), areEqual);
    m_save->setEnabled(socks && http && !areEqual);
}

void LocalPortsDialog::setBusy(bool isBusy) {
    m_reset->setEnabled(!isBusy);
    m_save->setBusy(isBusy);
}

ScopedTask LocalPortsDialog::save() {
    constexpr int lowest = 1024, highest = 65535; // which programs without special rights may use
    const int socks = portIn(*m_socks).value_or(0), http = portIn(*m_http).value_or(0);
    for (const auto& [field, port] : {std::pair(m_socks, socks), {m_http, http}})
        if (port < lowest || port > highest) {
            field->setMessage(&AppLocalizations::portOutOfRange, true);
            co_return;
        }
    const Busy busy(this);
    if (co_await applyStored(store(m_settings, socks, http, m_socksSwitch->isChecked()), m_apply))
        m_close(Result::saved);
    else
        m_socks->setMessage({u"保存失败，请重试", u"Save failed. Please retry."}, true);
}

ScopedTask LocalPortsDialog::reset() {
    const Busy busy(this);
    if (co_await applyStored(m_settings.resetLocalProxyPorts(), m_apply))
        m_close(Result::reset);
    else
        m_socks->setMessage({u"重置失败，请重试", u"Reset failed. Please retry."}, true);
}

} // namespace vossik
