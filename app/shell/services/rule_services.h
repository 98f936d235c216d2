// The rules by which traffic goes through the proxy, past it or nowhere.
#pragma once

#include "foundation/redaction.h"
#include "rule_subscriptions/routing_rules.h"
#include "rule_subscriptions/rule_subscriptions.h"
#include "shell/services/account_services.h"

namespace vossik {

// Joins the airport's own rules and the rule subscriptions over one shared download service.
// downloads stands first because routing and subscriptions are both built from it, and being
// destroyed last it outlives them. The callbacks capture this, so the object has to keep its
// address.
struct RuleServices {
private:
    const ClientPlace& m_place;
    StorageServices& m_storage;
    CoreServices& m_core;
    ServiceRoad& m_road;
    AccountServices& m_account;
    ReportServices& m_reports;

public:
    RuleServices(const ClientPlace& place, StorageServices& storage, CoreServices& core, ServiceRoad& road,
                 AccountServices& account, ReportServices& reports)
        : m_place(place)
        , m_storage(storage)
        , m_core(core)
        , m_road(road)
        , m_account(account)
        , m_reports(reports) {}

    // Key id, access token and addresses are functions, because each can change with the session
    // or the airport while this object stays. A download can thus ask for the present ones.
    RuleBlobDownloads downloads{{.http = m_road.http,
                                 .airport = m_road.airport,
                                 .session = m_road.session,
                                 .deviceId = m_road.readDeviceId,
                                 .keyId = [this] { return readKeyId(); },
                                 .accessToken = [this] { return m_road.identity.readSessionToken(); },
                                 .serviceAddresses = [this] { return m_road.serviceAddresses(); },
                                 .log = m_storage.log}};
    // PolicyServices reaches in here too: it resets these rules when the policies ask for it, and
    // has them leave the account in the clean-up after an update.
    RoutingRules routing{{.accountBound = m_storage.accountBound,
                          .calls = m_road.api,
                          .downloads = downloads,
                          .geo = m_core.geo,
                          .airport = m_road.airport,
                          .session = m_road.session,
                          .accessToken = [this] { return m_road.identity.readSessionToken(); },
                          .isLegacy = m_road.isLegacy,
                          .supportFolder = m_place.supportFolder,
                          .clock = m_storage.clock,
                          .log = m_storage.log}};

    // Does not renew the airport's rules itself but calls back into routing, so these have one
    // owner. Failures that it reports as degraded go to reportDegraded below.
    RuleSubscriptions subscriptions{
        {.accountBound = m_storage.accountBound,
         .calls = m_road.api,
         .downloads = downloads,
         .preferences = m_storage.preferences,
         .secureStorage = m_storage.secureStorage,
         .random = m_storage.random,
         .airport = m_road.airport,
         .session = m_road.session,
         .accountId = [this] { return m_account.session.accountId(); },
         .isLegacy = m_road.isLegacy,
         .supportFolder = m_place.supportFolder,
         .refreshAirportRules = [this] { return routing.renew(); },
         .reportDegraded = [this](const std::exception_ptr& failure) { reportDegraded(failure); },
         .clock = m_storage.clock,
         .log = m_storage.log}};

private:
    // Waits for the whole master key but passes on its id alone.
    Task<QString> readKeyId() { co_return (co_await m_road.keys.getMasterKey()).id; }
    // The text of the failure is redacted first, since it goes into an event for the service. The
    // same context names the event and goes into the making of its trace id. The report is
    // detached, so the subscriptions go on without waiting for it.
    void reportDegraded(const std::exception_ptr& failure) {
        const QString context = QStringLiteral("rule-metadata-degraded");
        m_reports.events
            .reportOperationalError({.context = context,
                                     .type = errorTypeName(failure),
                                     .message = redactSensitiveText(failure),
                                     .traceId = m_reports.errorDisplay.newTraceId(context),
                                     .details = {},
                                     .source = QStringLiteral("rule_subscription_service")})
            .detach();
    }
};

} // namespace vossik
