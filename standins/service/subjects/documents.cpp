// What a client reads before it can do anything: the airport's document, and which actions the service takes.
#include "app/api/action_catalogue.h"
#include "backend.h"
#include "contract.h"

namespace standin {

namespace {
// Answers the requests by which a client learns who the service is and what it takes: the
// bootstrap document in a newer and an older form, a health check, the contract of actions, the
// gateways and a signed transport document. Both bootstrap replies start from the one template
// here, so a field changed in it changes in both. The transport document and the gateways live in
// the backend's state, where events replace them and handlers read them at each request. The table
// in documents() ties the handlers to their paths, actions and events and gives that state its
// first values.
Json bootstrapDocument(const Backend& backend) {
    Json document = Json::parse(R"({"api_version":"v3","schema":"client-bootstrap@1",
        "links":{"client_contract":"/api/v3/client/contract"},
        "config":{"service_name":"Demo","panel_type":"xboard","invite_domain":null,"dns_list":[],
        "features":{"enable_register":true,"enable_payment":true,"enable_invite":true,"enable_checkin":true,
            "enable_transfer":false,"email_verify":false,"send_verify":true,"recaptcha_enable":false,"cs_enabled":true,
            "max_devices":3,"recaptcha_site_key":null,"latency_multiplier":1.0},
        "branding":{"theme_version":1,"app_name":"Demo","button_style":"default","home_layout":"default",
            "primary_color":"#5B59C9","secondary_color":"#5B59C9","accent_color":"#5B59C9",
            "gradient_start":"#5B59C9","gradient_end":"#5B59C9","light_canvas_color":"#F5F5FA",
            "light_surface_color":"#FFFFFF","light_surface_raised_color":"#FFFFFF","light_border_color":"#DDDDE5",
            "surface_color":"#15151C","card_color":"#1E1E28","sidebar_color":"#15151C",
            "text_primary_color":"#FFFFFF","text_secondary_color":"#A0A0B0","success_color":"#2EB872",
            "warning_color":"#E8A33D","error_color":"#E5484D","latency_low_color":"#2EB872",
            "latency_medium_color":"#E8A33D","latency_high_color":"#E5484D","logo_url":null,"help_url":null,
            "terms_url":null,"privacy_url":null,"support_url":null,"website_url":null,"telegram_url":null},
        "subscription":{"update_interval":3600,"formats":["clash","v2ray","singbox"],"auto_update":true},
        "announcement":null}})");
    // Has to be a reference: the fields set through it must land in the document that is returned.
    Json& config = document["config"];
    config["service_id"] = backend.airport;
    // The braces make a list with one entry, not a plain string.
    config["api_domains"] = {backend.origin};
    config["bootstrap_domains"] = {backend.origin};
    return document;
}

WebReply bootstrap(Backend& backend, const WebRequest&) {
    return {encode(bootstrapDocument(backend))};
}

// Older services tell the same of their airport.
WebReply oldBootstrap(Backend& backend, const WebRequest&) {
    // Keeps only the inner config, so the API version, the schema and the links stay out of the
    // older reply. Apart from the two fields changed below, the config is the same as in the newer
    // one.
    Json config = bootstrapDocument(backend)["config"];
    config["panel_type"] = "sspanel";
    config["invite_domain"] = "https://panel.example";
    return {encode({{"code", 0}, {"data", config}})};
}

WebReply health(Backend&, const WebRequest&) {
    return {R"({"status":"ok"})"};
}

// Where else clients find the service: {"event": "change_gateways", "gateways": ["https://…"]}.
Json listGateways(const Call& call) {
    return {{"addresses", call.backend.state["gateways"]}};
}

Json changeGateways(Backend& backend, const Json& command) {
    // Replaces the whole list and adds nothing to the old one. Without "gateways" in the command,
    // at() throws and the old list stays.
    backend.state["gateways"] = command.at("gateways");
    return Json::object();
}

WebReply contract(Backend&, const WebRequest&) {
    Json reads = Json::array();
    // Reads come from the shared catalogue, so a read added there is announced here without a
    // change to this code.
    for (const vossik::ActionDescriptor& action : vossik::actionCatalogue) {
        if (action.isRead()) {
            reads.push_back(action.action);
        }
    }
    Json mutations = Json::array();
    // Mutations come from a table of their own, which also says for each whether it needs a
    // session and how large its answer may be.
    for (const Change& change : changes) {
        mutations.push_back({{"action", change.action},
                             {"path", change.path},
                             {"requires_session", change.requiresSession},
                             {"durable", change.isDurable},
                             {"max_response_bytes", change.largestAnswer}});
    }
    const Json contract = {{"decision", "use_v3"},
                           {"reason_code", "provider_v3_contract_accepted"},
                           {"contract_version", "client-contract@1"},
                           {"contract_revision", 1},
                           {"core_abi_version", 2},
                           {"schema_version", 1},
                           {"authenticated_read_actions", reads},
                           {"query_path", vossik::apiPath::query},
                           {"fallback_path", nullptr},
                           {"v2_fallback_allowed", false},
                           {"identity", {{"mutations", mutations}}}};
    return {encode({{"code", 0}, {"data", contract}})};
}

// Signs it with the key that development builds trust.
Json signedTransport(const std::string& payload) {
    std::string key;
    // The key is the bytes 0, 1, 2 and so on up to 31, hence the same at every run without being
    // stored.
    for (char byte = 0; byte < 32; ++byte) {
        key += byte;
    }
    // The payload goes out as the very text that was signed. Parsing and encoding it again on the
    // way could change its bytes and break the signature.
    return {{"payload", payload}, {"signature", toBase64(signEd25519(key, payload))}};
}

WebReply transport(Backend& backend, const WebRequest& request) {
    // The route names only the directory, so the file name is checked here. For an airport "demo"
    // the path must end in "/demo.json"; the slash keeps "/mydemo.json" from matching.
    return request.path.ends_with("/" + backend.airport + ".json")
               ? WebReply{encode(backend.state["transport"])}
               : notFound();
}

Json issueTransport(Backend& backend, const Json& command) {
    backend.state["transport"] = signedTransport(encode(command.at("payload")));
    return Json::object();
}
} // namespace

Subject subjects::documents() {
    // The first transport document is taken as it is from the macro, with the signature it brings;
    // signedTransport() makes only those issued later by the event.
    return {.state = {{"transport", decode(*fromBase64(VOSSIK_API_TRANSPORT_DOCUMENT))["document"]},
                      {"gateways", Json::array()}},
            .actions = {{"mw.addresses", listGateways}},
            .paths = {{"GET " + std::string(vossik::apiPath::legacyHealth), health},
                      {"GET " + std::string(vossik::apiPath::legacyBootstrap), oldBootstrap},
                      {"GET " + std::string(vossik::apiPath::bootstrap), bootstrap},
                      {"GET " + std::string(vossik::apiPath::contract), contract},
                      {"GET /api/v3/client/transport-config/", transport}},
            .events = {{"issue_transport", issueTransport}, {"change_gateways", changeGateways}}};
}

} // namespace standin
