#include "ui/settings/lan_exposure_dialog.h"

#include "base/async/worker.h"
#include "diagnostics/own_addresses.h"
#include "ui/common/feedback_toast.h"

#include <QVBoxLayout>

namespace vossik {

// Goes on although the dialog closes.
static Task<bool> store(SettingsService& settings, LanProxyCreds& store,
                        std::optional<LanCredentials> credentials, bool isExposed,
                        std::function<void()> apply) {
    if (credentials)
        co_await store.save(credentials->user, credentials->password);
    const bool isStored = co_await settings.setLanProxyEnabled(isExposed);
    if (isStored)
        apply();
    co_return isStored;
}

static TextLabel* remark(const UiText& text) {
    auto* label = new TextLabel(appTextTheme::bodySmall, text);
    label->setMaximumLines(0);
    return label;
}

// Its text begins with a sign of its own.
static QWidget* warning(const UiText& text) {
    auto* box = new Panel([](const AppPalette& palette) {
        return Surface{.background = colorWithAlpha(palette.warning, 0.1),
                       .border = colorWithAlpha(palette.warning, 0.35),
                       .radius = 12};
    });
    auto* label = new TextLabel({13, 400, 1.4}, text);
    label->setMaximumLines(0);
    auto* column = new QVBoxLayout(box);
    column->setContentsMargins(14, 12, 14, 12);
    column->addWidget(label);
    return box;
}

LanExposureDialog::LanExposureDialog(SettingsService& settings, LanProxyCreds& store,
                                     const std::optional<LanCredentials>& stored, std::function<void()> apply,
                                     std::function<void(bool)> close, QWidget* parent)
    : DialogSurface(parent)
    , m_settings(settings)
    , m_store(store)
    , m_apply(std::move(apply))
    , m_close(std::move(close))
    , m_credentials(stored.value_or(LanCredentials()))
    , m_switch(new SettingRow(Icon::none, &AppLocalizations::enableLanExposure,
                              &AppLocalizations::lanExposureDescription))
    , m_addressRow(new ValueRow(&AppLocalizations::lanAddress))
    , m_user(new ValueRow(&AppLocalizations::username))
    , m_password(new ValueRow(&AppLocalizations::password))
    , m_socksUrl(new ValueRow(QStringLiteral("SOCKS5")))
    , m_httpUrl(new ValueRow(QStringLiteral("HTTP")))
    , m_details(makeDetails())
    , m_save(new DialogButton(&AppLocalizations::save, true)) {
    setObjectName(QStringLiteral("lan_exposure_dialog"));
    setPreferredWidth(560);
    m_switch->setObjectName(QStringLiteral("lan_exposure_switch"));
    m_save->setObjectName(QStringLiteral("lan_exposure_save"));
    m_switch->setSwitch(settings.current().lanProxyEnabled);
    auto* cancel = new DialogButton(&AppLocalizations::cancel);

    QVBoxLayout& column = content();
    column.setSpacing(12);
    column.addWidget(new TextLabel(appTextTheme::dialogTitle, &AppLocalizations::lanProxyExposure));
    auto* card = new SectionCard;
    card->addRow(m_switch);
    column.addWidget(card);
    column.addWidget(m_details);
    column.addWidget(remark(&AppLocalizations::changesApplyNextConnect));
    setButtons({cancel, m_save});

    connect(m_switch, &SettingRow::clicked, this, &LanExposureDialog::setExposed);
    connect(m_save, &QPushButton::clicked, this, &LanExposureDialog::save);
    connect(cancel, &QPushButton::clicked, this, [this] { m_close(false); });
    setExposed(m_switch->isChecked());
    detectLanAddress();
}

QWidget* LanExposureDialog::makeDetails() {
    auto* details = new QWidget;
    auto* column = new QVBoxLayout(details);
    column->setContentsMargins({});
    column->setSpacing(8);
    m_show = m_password->addButton(Icon::show, {u"显示", u"show"});
    AppButton* renew = m_password->addButton(Icon::refresh, &AppLocalizations::regeneratePassword);
    renew->setObjectName(QStringLiteral("lan_exposure_regenerate"));
    m_addressRow->setObjectName(QStringLiteral("lan_exposure_address"));
    m_password->setObjectName(QStringLiteral("lan_exposure_password"));
    m_socksUrl->setObjectName(QStringLiteral("lan_exposure_socks_url"));
    for (ValueRow* row : {m_user, m_password, m_socksUrl, m_httpUrl}) {
        row->setMonospaced();
        row->setCopyable();
    }
    column->addWidget(warning(&AppLocalizations::lanExposureWarning));
    for (ValueRow* row : {m_addressRow, m_user, m_password})
        column->addWidget(row);
    auto* urls = new TextLabel(appTextTheme::titleSmall, &AppLocalizations::connectionUrlLabel);
    urls->setMaximumLines(0);
    column->addSpacing(4);
    column->addWidget(urls);
    column->addWidget(remark(&AppLocalizations::plaintextPasswordUrlsWarning));
    column->addWidget(m_socksUrl);
    column->addWidget(m_httpUrl);
    // Nobody could use the address of a proxy that is off.
    m_socksUrl->setVisible(m_settings.current().enableSocksProxy);

    connect(m_show, &QPushButton::clicked, this, [this] {
        m_isPasswordShown = !m_isPasswordShown;
        showCredentials();
    });
    connect(renew, &QPushButton::clicked, this, &LanExposureDialog::makeCredentials);
    return details;
}

void LanExposureDialog::setExposed(bool isExposed) {
    m_details->setVisible(isExposed);
    if (isExposed && m_credentials.password.isEmpty())
        makeCredentials();
    else
        showCredentials();
}

void LanExposureDialog::makeCredentials() {
    m_credentials = m_store.defaults();
    m_areCredentialsNew = true;
    showCredentials();
}

void LanExposureDialog::showCredentials() {
    const auto& [user, password] = m_credentials;
    const qsizetype dots = std::clamp<qsizetype>(password.size(), 8, 26);
    m_user->setValue(user);
    m_password->setValue(m_isPasswordShown ? password : QString(dots, u'•'));
    m_password->setCopiedText(password);
    m_show->setIcon(m_isPasswordShown ? Icon::hide : Icon::show, 16);
    m_show->setName(m_isPasswordShown ? UiText(u"隐藏", u"hide") : UiText(u"显示", u"show"));
    const Settings& settings = m_settings.current();
    const auto url = [&](const char* scheme, int port) {
        return QStringLiteral("%1://%2:%3@%4:%5")
            .arg(QLatin1StringView(scheme), user, password, m_address.value_or(QStringLiteral("<LAN_IP>")))
            .arg(port);
    };
    m_socksUrl->setValue(url("socks5", settings.localSocksPort));
    m_httpUrl->setValue(url("http", settings.localHttpPort));
}

ScopedTask LanExposureDialog::detectLanAddress() {
    m_addressRow->setValue(&AppLocalizations::lanAddressNotDetected);
    m_address = lanAddress(co_await onWorker(readLocalAddresses));
    if (!m_address)
        co_return;
    m_addressRow->setMonospaced();
    m_addressRow->setCopyable();
    m_addressRow->setValue(*m_address);
    showCredentials();
}

ScopedTask LanExposureDialog::save() {
    const Busy busy(m_save);
    const auto credentials = m_areCredentialsNew ? std::optional(m_credentials) : std::nullopt;
    bool isStored = false;
    try {
        isStored = co_await store(m_settings, m_store, credentials, m_switch->isChecked(), m_apply);
    } catch (const std::exception&) {
        // Told below like any other refusal; the storage has logged why.
    }
    if (isStored)
        m_close(true);
    else
        showAppSnackBar(this, {u"保存失败，请重试", u"Save failed. Please retry."}, SnackBarKind::error);
}

} // namespace vossik
