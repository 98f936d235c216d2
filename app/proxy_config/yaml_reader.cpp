#include "proxy_config/yaml_reader.h"

#include "base/text.h"

#include <algorithm>
#include <iterator>
#include <sstream>
#include <yaml-cpp/eventhandler.h>
#include <yaml-cpp/exceptions.h>
#include <yaml-cpp/parser.h>

namespace vossik {

namespace {

// A number only when its text form is the same text: "0123" and "1e5" may be passwords.
Json plainScalar(const std::string& text) {
    for (const char* word : {"true", "True", "TRUE"}) {
        if (text == word)
            return true;
    }
    for (const char* word : {"false", "False", "FALSE"}) {
        if (text == word)
            return false;
    }
    const bool isNumberLike = !text.empty() && (text[0] == '-' || (text[0] >= '0' && text[0] <= '9'));
    if (isNumberLike) {
        const QString form = QString::fromStdString(text);
        if (const auto integer = parseInteger(form); integer && QString::number(*integer) == form)
            return *integer;
        if (const auto real = parseReal(form); real && realText(*real) == form)
            return *real;
    }
    return text;
}

// The library takes every "?" between "{}" or "[]" for the mark of a key, also one within a text. This byte,
// which no UTF-8 holds, stands for those.
constexpr char questionInText = '\xFF';

void markQuestionsInTexts(std::string& text) {
    bool isAtLineStart = true;
    for (char& c : text) {
        if (c == '?' && !isAtLineStart)
            c = questionInText;
        isAtLineStart = c == '\n' || (isAtLineStart && (c == ' ' || c == '-'));
    }
}

// Puts the values together as the parser meets them.
class ValueBuilder : public YAML::EventHandler {
public:
    explicit ValueBuilder(JsonLimits limits)
        : m_limits(limits) {}
    // All that was read, or the whole members of the outermost mapping.
    Json take() {
        const bool isCut = !m_open.empty() && m_open.front().isMap;
        return isCut ? m_open.front().members.take() : std::move(m_root);
    }

    void OnDocumentStart(const YAML::Mark&) override {}
    void OnDocumentEnd() override {}
    void OnNull(const YAML::Mark&, YAML::anchor_t anchor) override { addScalar(anchor, Json()); }
    void OnScalar(const YAML::Mark&, const std::string& tag, YAML::anchor_t anchor,
                  const std::string& marked) override {
        std::string text = marked;
        std::ranges::replace(text, questionInText, '?');
        m_bytes += text.size();
        addScalar(anchor, tag == "?" ? plainScalar(text) : Json(std::move(text)));
    }
    void OnAlias(const YAML::Mark& mark, YAML::anchor_t anchor) override {
        const auto found = m_anchors.find(anchor);
        // An alias inside its own anchor would never end.
        if (found == m_anchors.end())
            throw YAML::ParserException(mark, "alias without value");
        const Anchor& target = found->second;
        checkDepth(mark, target.height);
        countCopy(target.bytes);
        m_bytes += target.bytes;
        add(target.value, target.height);
    }
    void OnSequenceStart(const YAML::Mark& mark, const std::string&, YAML::anchor_t anchor,
                         YAML::EmitterStyle::value) override {
        start(mark, anchor, false);
    }
    void OnMapStart(const YAML::Mark& mark, const std::string&, YAML::anchor_t anchor,
                    YAML::EmitterStyle::value) override {
        start(mark, anchor, true);
    }
    void OnSequenceEnd() override { end(); }
    void OnMapEnd() override { end(); }

private:
    static constexpr std::size_t mostCopiedBytes = 32 << 20;
    static constexpr std::size_t bytesOfValue = 64;
    // A map in a list of the document, like an entry of "proxies", counts only with keys that are texts.
    static constexpr std::size_t depthOfEntries = 2;

    struct Anchor {
        Json value;
        std::size_t bytes;
        int height;
    };
    struct Container {
        bool isMap;
        YAML::anchor_t anchor;
        std::size_t bytesBefore;
        int height = 1;
        Json::array_t elements;
        JsonMembers members;
        // What "<<" brings in, for the keys that the map itself does not have.
        Json::array_t merged;
        // A key whose value is still to come; a list or a map when both are to be left out.
        std::optional<Json> key;
        bool hasOtherKeys = false;
    };

    void checkDepth(const YAML::Mark& mark, int height) const {
        if (int(m_open.size()) + height > m_limits.depth)
            throw YAML::ParserException(mark, "nested too deeply");
    }

    void countCopy(std::size_t bytes) {
        m_copiedBytes += bytes;
        if (m_copiedBytes > mostCopiedBytes)
            throw YAML::ParserException(YAML::Mark::null_mark(), "too many copies");
    }

    void start(const YAML::Mark& mark, YAML::anchor_t anchor, bool isMap) {
        checkDepth(mark, 1);
        m_open.push_back({.isMap = isMap, .anchor = anchor, .bytesBefore = m_bytes});
    }

    void end() {
        Container done = std::move(m_open.back());
        m_open.pop_back();
        Json value;
        if (!done.isMap)
            value = std::move(done.elements);
        else if (!done.hasOtherKeys || m_open.size() != depthOfEntries)
            value = membersOf(done);
        m_bytes += bytesOfValue;
        keep(done.anchor, value, m_bytes - done.bytesBefore, done.height);
        add(std::move(value), done.height);
    }

    static Json membersOf(Container& map) {
        if (map.merged.empty())
            return map.members.take();
        JsonMembers all;
        const auto put = [&all](Json& source) {
            for (auto& [name, value] : source.get_ref<Json::object_t&>())
                all.put(name, std::move(value));
        };
        // The first of several counts more than the next.
        for (auto source = map.merged.rbegin(); source != map.merged.rend(); ++source)
            if (source->is_object())
                put(*source);
        Json own = map.members.take();
        put(own);
        return all.take();
    }

    void addScalar(YAML::anchor_t anchor, Json value) {
        m_bytes += bytesOfValue;
        keep(anchor, value,
             bytesOfValue + (value.is_string() ? value.get_ref<const std::string&>().size() : 0), 0);
        add(std::move(value), 0);
    }

    void keep(YAML::anchor_t anchor, const Json& value, std::size_t bytes, int height) {
        if (anchor == YAML::NullAnchor)
            return;
        countCopy(bytes);
        m_anchors.insert_or_assign(anchor, Anchor{value, bytes, height});
    }

    void add(Json value, int height) {
        if (m_open.empty()) {
            m_root = std::move(value);
            return;
        }
        Container& parent = m_open.back();
        parent.height = std::max(parent.height, height + 1);
        if (!parent.isMap) {
            parent.elements.push_back(std::move(value));
        } else if (!parent.key) {
            parent.hasOtherKeys |= !value.is_string();
            if (value.is_primitive() && !value.is_string())
                value = textForm(value);
            parent.key = std::move(value);
        } else {
            if (*parent.key == "<<" && value.is_array())
                std::ranges::move(value.get_ref<Json::array_t&>(), std::back_inserter(parent.merged));
            else if (*parent.key == "<<" && value.is_object())
                parent.merged.push_back(std::move(value));
            else if (parent.key->is_string())
                parent.members.put(std::move(parent.key->get_ref<std::string&>()), std::move(value));
            parent.key.reset();
        }
    }

    JsonLimits m_limits;
    Json m_root;
    std::vector<Container> m_open;
    std::unordered_map<YAML::anchor_t, Anchor> m_anchors;
    std::size_t m_bytes = 0;
    std::size_t m_copiedBytes = 0;
};

// JSON writes characters beyond the first 65,536 as two escapes, which the library refuses.
QString withoutSurrogateEscapes(QStringView text) {
    if (!text.contains(u"\\ud", Qt::CaseInsensitive))
        return text.toString();
    QString result;
    qsizetype copied = 0;
    for (qsizetype i = text.indexOf(u'\\'); i >= 0; i = text.indexOf(u'\\', i)) {
        bool isHex = false;
        const ushort unit = text.mid(i + 2, 4).toUShort(&isHex, 16);
        if (text.mid(i + 1, 1) == u"u" && isHex && QChar::isSurrogate(unit)) {
            result += text.sliced(copied, i - copied);
            result += QChar(unit);
            copied = i + 6;
        }
        i = std::max(i + 2, copied);
    }
    result += text.sliced(copied);
    return wellFormed(result);
}

} // namespace

YamlDocument readYaml(QStringView text, JsonLimits limits) {
    std::string marked = withoutSurrogateEscapes(text).toStdString();
    markQuestionsInTexts(marked);
    std::istringstream stream(std::move(marked));
    ValueBuilder builder(limits);
    YamlDocument document;
    try {
        YAML::Parser parser(stream);
        parser.HandleNextDocument(builder);
    } catch (const YAML::Exception& error) {
        document.error =
            error.mark.is_null()
                ? QStringLiteral("too many copies")
                : QStringLiteral("line %1, column %2").arg(error.mark.line + 1).arg(error.mark.column + 1);
    }
    document.value = builder.take();
    return document;
}

} // namespace vossik
