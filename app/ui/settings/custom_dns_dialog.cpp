#include "ui/settings/custom_dns_dialog.h"

#include "base/regex.h"
#include "base/text.h"
#include "ui/common/latin_digits.h"
#include "ui/common/text_label.h"

#include <QHostAddress>
#include <QVBoxLayout>

namespace vossik {

static bool isAddress(const QString& text) {
    static const QRegularExpression ipv4 =
        regex(u"^(25[0-5]|2[0-4][0-9]|1[0-9]{2}|[1-9]?[0-9])(\\.(25[0-5]|2[0-4][0-9]|1[0-9]{2}|[1-9]?[0-9])){"
              u"3}$");
    static const QRegularExpression ipv6 = regex(u"^[0-9a-fA-F:]+$");
    return ipv4.match(text).hasMatch() ||
           (ipv6.match(text).hasMatch() && QHostAddress(text).protocol() == QHostAddress::IPv6Protocol);
}

static FormTextField* addressField(const UiText& label, const QString& address) {
    auto* field = new FormTextField(label);
    field->setHint(QStringLiteral("1.1.1.1"));
    field->setText(address);
    return field;
}

CustomDnsDialog::CustomDnsDialog(SettingsService& settings, std::function<void(bool)> close, QWidget* parent)
    : DialogSurface(parent)
    , m_settings(settings)
    , m_close(std::move(close))
    , m_first(addressField({u"DNS 服务器 1", u"DNS server 1"}, settings.current().customDnsServers.value(0)))
    , m_second(addressField({u"DNS 服务器 2（可选）", u"DNS server 2 (optional)"},
                            settings.current().customDnsServers.value(1)))
    , m_save(new DialogButton(&AppLocalizations::save, true)) {
    setObjectName(QStringLiteral("custom_dns_dialog"));
    setPreferredWidth(440);
    m_first->setObjectName(QStringLiteral("custom_dns_first"));
    m_second->setObjectName(QStringLiteral("custom_dns_second"));
    m_second->setInputAction(FormTextField::InputAction::done);
    m_save->setObjectName(QStringLiteral("custom_dns_save"));
    auto* about = new TextLabel(appTextTheme::dialogContent,
                                {u"留空则使用机场默认 DNS 行为。最多可设置 2 个。",
                                 u"Leave empty to keep the airport-provided default. Up to 2 servers."});
    about->setMaximumLines(0);
    auto* cancel = new DialogButton(&AppLocalizations::cancel);

    QVBoxLayout& column = content();
    column.setSpacing(12);
    column.addWidget(new TextLabel(appTextTheme::dialogTitle, {u"自定义 DNS 服务器", u"Custom DNS servers"}));
    for (QWidget* widget : std::initializer_list<QWidget*>{about, m_first, m_second})
        column.addWidget(widget);
    setButtons({cancel, m_save});

    connect(&m_second->editor(), &QLineEdit::textChanged, this, [this] { m_first->setMessage({}); });
    connect(m_second, &FormTextField::submitted, this, &CustomDnsDialog::save);
    connect(m_save, &QPushButton::clicked, this, &CustomDnsDialog::save);
    connect(cancel, &QPushButton::clicked, this, [this] { m_close(false); });
}

ScopedTask CustomDnsDialog::save() {
    QStringList servers;
    for (const FormTextField* field : {m_first, m_second}) {
        const QString server = withLatinDigits(trimmed(field->text()));
        if (server.isEmpty())
            continue;
        if (!isAddress(server)) {
            m_first->setMessage(
                [server](const AppLocalizations& strings) {
                    return QStringLiteral("\"%1\" ").arg(server) +
                           UiText(u"不是合法的 IP 地址", u"is not a valid IP address").in(strings);
                },
                true);
            co_return;
        }
        servers += server;
    }
    const Busy busy(m_save);
    // What the disk refuses holds all the same, and is stored later.
    co_await m_settings.setCustomDnsServers(servers);
    m_close(true);
}

} // namespace vossik
