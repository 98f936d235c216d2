// How somebody becomes a signed-in user: by password, by a link, or by a QR code that a phone confirms.
#include "backend.h"

namespace standin {

namespace {
// Opens and ends sessions. Password, registration, login link and QR code each prove who somebody
// is in their own way, and then meet in Backend::openSession, which makes the token and the
// answer. Mail codes, link tokens and QR codes wait in the state between two requests and are used
// up by the one that succeeds. A QR code takes three steps: one device makes it, a signed-in
// account confirms it, and the first device, asking again, receives its session.
const std::string linkScheme = "tolvenarx";
constexpr int64_t codeLifetime = 180; // seconds

// Picks the members that a client may see, under the names it knows them by. The password is left
// out, so an account should not be sent without passing through here.
Json userOf(const Json& account) {
    return {{"id", account["id"]},
            {"email", account["email"]},
            {"uuid", account["uuid"]},
            {"plan_id", account["plan_id"]},
            {"plan_name", account["plan_name"]},
            {"expired_at", account["expired_at"]},
            {"u", account["upload"]},
            {"d", account["download"]},
            {"transfer_enable", account["total"]},
            {"balance", account["balance"]},
            {"avatar_url", nullptr}};
}

Json login(const Call& call) {
    const Json account = call.backend.state["accounts"].value(textOf(call.parameters, "e"), Json());
    // An unknown address and a wrong password get the same refusal, so the answer does not tell
    // whether the account exists.
    if (!account.is_object() || !sameText(textOf(account, "password"), textOf(call.parameters, "k"))) {
        throw Refusal{2002, "邮箱或密码错误"};
    }
    return call.backend.openSession(textOf(account, "email"), call.device);
}

void checkMailCode(const Call& call, const std::string& email) {
    const std::string code = call.backend.state["mail_codes"].value(email, "");
    // The test for an empty code matters: without it, an empty "ec" would match an address for
    // which no code was ever made.
    if (code.empty() || textOf(call.parameters, "ec") != code) {
        throw Refusal{4001, "验证码错误"};
    }
    // A right code works once; after a wrong one it stays for another try.
    call.backend.state["mail_codes"].erase(email);
}

Json signUp(const Call& call) {
    const std::string email = textOf(call.parameters, "e");
    Json& accounts = call.backend.state["accounts"];
    // The length is counted in bytes, so a letter outside ASCII counts for more than one.
    if (email.find('@') == std::string::npos || textOf(call.parameters, "k").size() < 8) {
        throw Refusal{4001, "邮箱或密码格式错误"};
    }
    if (accounts.contains(email)) {
        throw Refusal{4003, "该邮箱已注册"};
    }
    // Comes after the other checks, because a right code is erased by its check and a refused
    // sign-up would otherwise use it up.
    if (call.parameters.contains("ec")) {
        checkMailCode(call, email);
    }
    // The right side is evaluated before accounts[email] adds the member, so the size does not yet
    // count the new account: with two accounts the new id is 3.
    accounts[email] =
        newAccount(int64_t(accounts.size()) + 1, email, textOf(call.parameters, "k"), call.backend.now());
    return call.backend.openSession(email, call.device);
}

Json loginWithToken(const Call& call) {
    Json& tokens = call.backend.state["login_tokens"];
    const std::string email = tokens.value(textOf(call.parameters, "token"), "");
    if (email.empty()) {
        throw Refusal{4001, "登录链接已失效"};
    }
    // Erased before the session is opened, so a link signs in once.
    tokens.erase(textOf(call.parameters, "token"));
    Json session = call.backend.openSession(email, call.device);
    // The client came with nothing but a token, so it has to be told whose session this is.
    session["email"] = email;
    return session;
}

Json logout(const Call& call) {
    // The session is removed, whereas endSessions keeps it and changes its state.
    call.backend.state["sessions"].erase(call.token);
    return Json::object();
}

// The code goes to nobody's mailbox: the control request tells it.
Json sendMailCode(const Call& call) {
    // Adding 1000000 and dropping the first digit below keeps leading zeros: 42 becomes 1000042
    // and then "000042".
    const std::string digits = std::to_string(1000000 + int(std::stoul(randomHex(4), nullptr, 16) % 1000000));
    call.backend.state["mail_codes"][textOf(call.parameters, "e")] = digits.substr(1);
    return Json::object();
}

Json resetPassword(const Call& call) {
    const std::string email = textOf(call.parameters, "e");
    // The same action serves both steps: without "ec" it makes a code, with "ec" it sets the new
    // password.
    if (!call.parameters.contains("ec")) {
        return sendMailCode(call);
    }
    checkMailCode(call, email);
    // For an address without an account nothing changes and the answer is the same.
    if (Json& accounts = call.backend.state["accounts"]; accounts.contains(email)) {
        accounts[email]["password"] = textOf(call.parameters, "k");
        // The empty device stands for every device, so whoever signed in with the former password
        // is signed out.
        call.backend.endSessions(email, {}, "closed");
    }
    return Json::object();
}

Json makeCode(const Call& call) {
    const std::string sid = toHex(randomBytes(24));
    // Goes back to the device that asked and is not part of the QR content, so having seen the
    // picture is not enough to sign the questions in lookAtCode.
    const std::string secret = toHex(randomBytes(24));
    Backend& backend = call.backend;
    backend.state["codes"][sid] = {{"secret", secret},
                                   {"device", call.device},
                                   {"status", "pending"},
                                   {"expires_at", backend.now() + codeLifetime}};
    // Lets the "confirm_qr" event do without a "sid".
    backend.state["last_code"] = sid;
    return {{"sid", sid},
            {"qr_content", linkScheme + "://confirm-desktop?airport=" + backend.airport + "&sid=" + sid},
            {"channel_secret", secret},
            {"expires_in_seconds", codeLifetime}};
}

Json lookAtCode(const Call& call) {
    Backend& backend = call.backend;
    const std::string sid = textOf(call.parameters, "sid");
    // Answered before the signature is looked at, as without the code there is no secret to check
    // it with.
    if (!backend.state["codes"].contains(sid)) {
        return {{"status", "not_found"}};
    }
    Json& code = backend.state["codes"][sid];
    // The signature is the HMAC, in hex, of the sid, a colon and the sent "ts", keyed with the
    // channel secret.
    const std::string expected =
        toHex(hmacSha256(textOf(code, "secret"), sid + ":" + textOf(call.parameters, "ts")));
    if (!sameText(expected, textOf(call.parameters, "sig"))) {
        backend.complain("a look at a QR code with a wrong signature");
        throw Refusal{4001, "签名错误"};
    }
    // A code expires when it is looked at, not by a timer. One made at 1000 is still good at 1179
    // and expired at 1180. A confirmed code is not affected.
    if (textOf(code, "status") == "pending" && numberOf(code, "expires_at") <= backend.now()) {
        code["status"] = "expired";
    }
    if (textOf(code, "status") != "confirmed") {
        return {{"status", code["status"]}};
    }
    code["status"] = "consumed"; // whoever repeats this question gets its answer again
    // Opened for the device that asks, with the account that confirmCode or the event wrote into
    // the code.
    const Json session = backend.openSession(textOf(code, "email"), call.device);
    return {{"status", "confirmed"},
            {"session_token", session["s"]},
            {"airport_id", backend.airport},
            {"user_info", session["u"]}};
}

Json confirmCode(const Call& call) {
    Json& codes = call.backend.state["codes"];
    const std::string sid = textOf(call.parameters, "sid");
    // Checks the time itself, since a code that nobody has looked at is still "pending" after its
    // lifetime.
    if (!codes.contains(sid) || textOf(codes[sid], "status") != "pending" ||
        numberOf(codes[sid], "expires_at") <= call.backend.now()) {
        throw Refusal{4001, "二维码已失效"};
    }
    codes[sid]["status"] = "confirmed";
    codes[sid]["email"] = call.account;
    return Json::object();
}

// Only a sign-in tells the account's "id".
Json userInfo(const Call& call) {
    Json user = userOf(call.user());
    user.erase("id");
    return {{"u", user}};
}

Json changePassword(const Call& call) {
    if (!sameText(textOf(call.user(), "password"), textOf(call.parameters, "old_password"))) {
        throw Refusal{4001, "原密码错误"};
    }
    call.user()["password"] = textOf(call.parameters, "new_password");
    return Json::object();
}

// Does the phone's part for the account in the command. Unlike confirmCode it tests neither the
// status nor the time.
Json confirmQrCode(Backend& backend, const Json& command) {
    const std::string sid = command.value("sid", textOf(backend.state, "last_code"));
    if (!backend.state["codes"].contains(sid)) {
        throw Failure("no such QR code");
    }
    backend.state["codes"][sid]["email"] = backend.accountIn(command)["email"];
    backend.state["codes"][sid]["status"] = "confirmed";
    return Json::object();
}

Json makeLoginLink(Backend& backend, const Json& command) {
    const std::string token = toHex(randomBytes(24));
    // The token is tied to the address alone, and stays until loginWithToken erases it.
    backend.state["login_tokens"][token] = backend.accountIn(command)["email"];
    return {{"link", "tolvenarx://login?airport=" + backend.airport + "&token=" + token}};
}
} // namespace

// The account must exist already, since its members are read for the answer. Former sessions are
// left open, also those of the same device.
Json Backend::openSession(const std::string& email, const std::string& device) {
    const std::string token = toHex(randomBytes(32));
    state["sessions"][token] = {{"email", email}, {"device", device}, {"state", "open"}};
    return {{"s", token},
            {"refresh_credential", newRefreshCredential(device)},
            {"u", userOf(state["accounts"][email])},
            {"caps", state["capabilities"]}};
}

// An empty device matches all of the account's sessions. They stay in the store with the given
// word as their state.
void Backend::endSessions(const std::string& email, const std::string& device, const std::string& how) {
    for (auto& [token, session] : state["sessions"].items()) {
        if (textOf(session, "email") == email && (device.empty() || textOf(session, "device") == device)) {
            session["state"] = how;
        }
    }
}

// The accounts and capabilities that the handlers use are not set up here, so they have to be in
// the state already.
Subject subjects::sign_in() {
    return {.state = {{"sessions", Json::object()},
                      {"codes", Json::object()},
                      {"login_tokens", Json::object()},
                      {"mail_codes", Json::object()}},
            .actions = {{"auth.login", login},
                        {"auth.register", signUp},
                        {"auth.token_login", loginWithToken},
                        {"auth.logout", logout},
                        {"auth.send_verify", sendMailCode},
                        {"auth.forget", resetPassword},
                        {"auth.confirm_desktop", confirmCode},
                        {"qr.init", makeCode},
                        {"qr.status", lookAtCode},
                        {"user.info", userInfo},
                        {"user.change_pwd", changePassword}},
            .events = {{"confirm_qr", confirmQrCode}, {"login_link", makeLoginLink}}};
}

} // namespace standin
