// The chat with the service's support. "answer_as_support" makes things happen in it: "say" adds messages
// (texts, or a number of them), "script" is what the agent answers to the next messages, an "id" begins
// another conversation, "status" is its own, and "busy" is how many uploads find the one before still at
// work.
#include "app/api/action_catalogue.h"
#include "backend.h"

namespace standin {

namespace {
constexpr size_t mostTold = 60'000; // bytes in one answer

// Messages are numbered from 1 in each conversation, and pictures lie under the number of their
// message as text. A new one therefore has to replace all members together.
Json newConversation() {
    return {{"id", randomHex(16)},
            {"status", "ai"},
            {"messages", Json::array()},
            {"pictures", Json::object()},
            {"script",
             {"Thank you. Which node do you use?", "I ask a colleague to look at it.",
              "It is mended. Please try again."}}};
}

// Makes the conversation at the first use: operator[] leaves a null for an unknown account, which
// is filled here. The result refers into the state, so changes through it last.
Json& conversationOf(Backend& backend, const std::string& account) {
    Json& conversation = backend.state["conversations"][account];
    if (conversation.is_null()) {
        conversation = newConversation();
    }
    return conversation;
}

// The number is the count of messages plus one. As messages are only appended, numbers have no
// gaps and can serve as the cursor of cs.history.
int64_t add(Backend& backend, Json& conversation, const std::string& role, const std::string& text,
            const std::string& type = "text") {
    Json& messages = conversation["messages"];
    const int64_t number = int64_t(messages.size()) + 1;
    messages.push_back({{"seq", number},
                        {"role", role},
                        {"content_type", type},
                        {"text", text},
                        {"created_at", std::to_string(backend.now())}});
    return number;
}

// Uses up one line of the script for each call. The three lines of a new conversation answer three
// messages; the fourth gets no answer and the status stays as it was.
void letAgentAnswer(Backend& backend, Json& conversation) {
    Json& script = conversation["script"];
    if (!script.empty()) {
        conversation["status"] = "agent";
        add(backend, conversation, "agent", script[0]);
        script.erase(0);
    }
}

// Gives back the running conversation, so opening twice does no harm. A closed or resolved one is
// replaced, and with its id go its messages, pictures and script.
Json open(const Call& call) {
    Json& conversation = conversationOf(call.backend, call.account);
    if (textOf(conversation, "status") == "closed" || textOf(conversation, "status") == "resolved") {
        conversation = newConversation();
    }
    return {{"session_uuid", conversation["id"]}};
}

// Checks that the client means the current conversation. An id from before a replacement is
// refused, and so is any call before the first open, since the conversation made then has a random
// id.
Json& conversationIn(const Call& call) {
    Json& conversation = conversationOf(call.backend, call.account);
    if (textOf(call.parameters, "session_uuid") != textOf(conversation, "id")) {
        throw Refusal{4004, "会话不存在"};
    }
    return conversation;
}

Json tellNews(const Call& call) {
    const Json& conversation = conversationIn(call);
    Json news = Json::array();
    size_t size = 0;
    for (const Json& message : conversation["messages"]) {
        if (numberOf(message, "seq") > numberOf(call.parameters, "since")) {
            // The size grows for messages that are left out too. Once the limit is reached no
            // later, smaller one can slip in, so the answer is a run without gaps and the client
            // can ask on from its last number. Sizes of 30,000 and 29,999 make 59,999 and both go;
            // whatever follows waits.
            size += message.dump().size();
            if (size < mostTold) {
                news.push_back(message);
            }
        }
    }
    return {{"status", conversation["status"]}, {"messages", news}};
}

Json takeMessage(const Call& call) {
    Json& conversation = conversationIn(call);
    // The client gets the number of its own message. The agent's answer takes the next one, so a
    // first message is 1 and its answer 2, which cs.history then tells.
    const int64_t number = add(call.backend, conversation, "user", textOf(call.parameters, "text"));
    letAgentAnswer(call.backend, conversation);
    return {{"seq", number}};
}

// Who sends or gets a picture, if the proof says so.
struct Sender {
    std::string account;
    std::string key;
};
// Computes the proof anew from the headers and compares. The fields and their order are part of
// what is proven, and "further" adds what is special to the request. The domain keeps a proof for
// an upload from serving as one for a download.
std::optional<Sender> senderOf(Backend& backend, const WebRequest& request, const char* domain,
                               const std::vector<std::string>& further) {
    const std::string device = request.header("x-device-id");
    const std::string keyId = request.header("x-key-id");
    const std::string bearer = request.header("authorization");
    const Sender sender{backend.accountOf(request), backend.keyOf(device, keyId)};
    // "Bearer " has 7 characters, and what follows is the token. The min keeps substr within a
    // shorter or missing header, which gives an empty token.
    std::vector<std::string> fields = {backend.airport, device, keyId,
                                       bearer.substr(std::min<size_t>(bearer.size(), 7))};
    fields.insert(fields.end(), further.begin(), further.end());
    const std::string proven = proof(toHex(sha256(sender.key)), domain, fields);
    // An empty key means that none is known, and it proves nothing, though a proof could be
    // computed from it.
    const bool isProven = !sender.key.empty() && sameText(proven, request.header("x-cs-image-proof"));
    if (!isProven && !sender.key.empty()) { // it may have forgotten the key
        backend.complain("a picture with a wrong proof");
    }
    return isProven && !sender.account.empty() ? std::optional(sender) : std::nullopt;
}

// Not sealed like other answers to an upload, because no proven key is there to seal it with.
WebReply refused() {
    return {R"({"message":"refused"})", 403};
}

// The body is the bare picture, and its hash is among the proven fields. Beyond the proof every
// outcome is a sealed answer with a code and a receipt, even when the picture is not taken.
WebReply takePicture(Backend& backend, const WebRequest& request) {
    const std::string operation = request.header("idempotency-key");
    const std::string createdAt = request.header("x-client-operation-created-at");
    const std::string id = request.header("x-cs-session-uuid");
    const auto sender = senderOf(backend, request, VOSSIK_IMAGE_UPLOAD_DOMAIN,
                                 {operation, createdAt, id, toHex(sha256(request.body))});
    if (!sender) {
        return refused();
    }
    Json& conversation = conversationOf(backend, sender->account);
    // Stays null until the picture is stored, which is how a repeated upload is told from a first
    // one.
    Json& outcome = backend.state["operations"][operation];
    Json receipt = {{"id", operation}, {"created_at", std::stoll(createdAt)}, {"state", "completed"}};
    Json answer;
    // Comes before the other checks, so each upload counts one down, repeated or not: with "busy"
    // at 2 two uploads are told 4091 with a pending receipt, and the third goes through.
    if (numberOf(conversation, "busy") > 0) {
        conversation["busy"] = numberOf(conversation, "busy") - 1;
        receipt["state"] = "pending";
        answer = {{"c", 4091}, {"m", "still at work"}};
    } else if (id != textOf(conversation, "id")) {
        answer = {{"c", 4004}, {"m", "会话不存在"}};
    } else {
        // A repeat of a finished operation skips this and gets the stored number again, so neither
        // the picture nor the agent's answer appears twice.
        if (outcome.is_null()) {
            const int64_t number = add(backend, conversation, "user", "", "image");
            // Base64, because JSON text cannot hold arbitrary bytes.
            conversation["pictures"][std::to_string(number)] = toBase64(request.body);
            outcome = {{"action", request.path}, {"data", {{"seq", number}}}};
            letAgentAnswer(backend, conversation);
        }
        answer = {{"c", 0}, {"m", ""}, {"d", outcome["data"]}};
    }
    answer["operation_receipt"] = receipt;
    backend.save();
    return {encode(seal(sender->key, encode(answer), backend.now()))};
}

// The same inside of ordinary actions, for clients of an older service.
Json takePictureText(const Call& call) {
    Json& conversation = conversationIn(call);
    // The text is kept as it came, in the same form that takePicture stores, so a picture can be
    // fetched in either way. No operation is recorded: sending it again adds another message.
    const int64_t number = add(call.backend, conversation, "user", "", "image");
    conversation["pictures"][std::to_string(number)] = textOf(call.parameters, "image_b64");
    letAgentAnswer(call.backend, conversation);
    return {{"seq", number}};
}

Json tellPictureText(const Call& call) {
    // The keys of the pictures are texts, so the number has to become one.
    const std::string number = std::to_string(numberOf(call.parameters, "seq"));
    return {{"image_b64", textOf(conversationIn(call)["pictures"], number.c_str())}};
}

WebReply sendPicture(Backend& backend, const WebRequest& request) {
    const std::string id = request.header("x-cs-session-uuid");
    const std::string number = request.header("x-cs-seq");
    const auto sender = senderOf(backend, request, VOSSIK_IMAGE_DOWNLOAD_DOMAIN, {id, number});
    if (!sender) {
        return refused();
    }
    const Json& conversation = conversationOf(backend, sender->account);
    // Looks only into the current conversation; the id of an earlier one finds no picture.
    const std::string picture =
        id == textOf(conversation, "id") ? textOf(conversation["pictures"], number.c_str()) : "";
    return {*fromBase64(picture), 200, "application/octet-stream"};
}

// Lets a test play the support's side. Messages added here use up no line of the script.
Json answerAsSupport(Backend& backend, const Json& command) {
    Json& conversation = conversationOf(backend, textOf(backend.accountIn(command), "email"));
    if (command.contains("id")) {
        // Has to come before the parts are set: a fresh conversation would otherwise wipe the
        // status or script from the same command.
        conversation = newConversation();
    }
    for (const char* part : {"id", "status", "script", "busy"}) {
        if (command.contains(part)) {
            conversation[part] = command[part];
        }
    }
    const Json said = command.value("say", Json::array());
    // "say" may be a number; then this loop has nothing to do and the next one makes the messages.
    for (const Json& text : said.is_array() ? said : Json::array()) {
        add(backend, conversation, "agent", text);
    }
    for (int64_t i = 1; i <= numberOf(command, "say"); ++i) {
        // Every third message is the user's: of 6, numbers 3 and 6 are, and the other four are the
        // agent's.
        add(backend, conversation, i % 3 == 0 ? "user" : "agent", "Message " + std::to_string(i));
    }
    return {{"id", conversation["id"]}};
}
} // namespace

// Upload and download share one path, taken from the client's own catalogue, and differ by the
// method in the key. They get the raw request and check it themselves, while the actions get a
// Call.
Subject subjects::customer_service() {
    const std::string path(vossik::apiPath::customerServiceImage);
    return {.state = {{"conversations", Json::object()}},
            .actions = {{"cs.open", open},
                        {"cs.history", tellNews},
                        {"cs.send", takeMessage},
                        {"cs.send_image", takePictureText},
                        {"cs.get_image", tellPictureText}},
            .paths = {{"POST " + path, takePicture}, {"GET " + path, sendPicture}},
            .events = {{"answer_as_support", answerAsSupport}}};
}

} // namespace standin
