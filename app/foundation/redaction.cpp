#include "foundation/redaction.h"

#include "base/error.h"
#include "base/regex.h"
#include "base/text.h"

namespace vossik {

QString redactSensitiveText(const QString& text) {
    const auto ignoringCase = [](QStringView pattern) {
        return regex(pattern, QRegularExpression::CaseInsensitiveOption);
    };
    // In this order: what an earlier rule replaced must not be looked at again.
    static const TextReplacements rules = {
        {ignoringCase(uR"re(https?://[^\s\)"\]\,>]+)re"), QStringLiteral("<url-redacted>")},
        {ignoringCase(uR"re(Bearer\s+[A-Za-z0-9._\-+/=]+)re"), QStringLiteral("Bearer <redacted>")},
        {ignoringCase(
             uR"re((\b(?:token|access_token|key|auth|authorization|password|secret|apikey|api_key|sid)=))re"
             uR"re((?!')[^&\s\)"\]\,>]+)re"),
         QStringLiteral("\\1<redacted>")},
        {ignoringCase(
             uR"re((\b(?:token|access_token|session_token|refresh_token|debug_token|channel_secret|key|)re"
             uR"re(secret|secret_key|private_key|auth|authorization|password|passwd|apikey|api_key|sid)\b)re"
             uR"re((?:\\*["'])?\s*[:=]\s*(?:\\*["'])?)(?!(?:Bearer )?<(?:url-)?redacted>)(?:)re"
             // A quoted value ends at its closing quote, which stands on the same line. Nothing is tried
             // twice here: the pattern must hold for texts of any length.
             uR"re((?<=[^\\]")(?!")[^"\\\r\n]*+(?:\\.[^"\\\r\n]*+)*+(?=")|)re"
             uR"re((?<=[^\\]')(?!')[^'\\\r\n]*+(?:\\.[^'\\\r\n]*+)*+(?=')|)re"
             // JSON within a JSON text has its quotes behind a backslash.
             uR"re((?<=\\")(?!\\")(?:[^"\\\r\n]++|\\{2,}+"?|\\[^"\\])*+(?=\\")|)re"
             uR"re((?:Basic\s+)?(?!\\+["'])[^"',}\]\s]+))re"),
         QStringLiteral("\\1<redacted>")},
        {ignoringCase(uR"re(\b[A-Z0-9._%+\-]+@[A-Z0-9.\-]+\.[A-Z]{2,}\b)re"),
         QStringLiteral("<email-redacted>")},
        {ignoringCase(uR"re(\b(?:\d{1,3}\.){3}\d{1,3}\b)re"), QStringLiteral("<ip-redacted>")},
        // A folder name with blanks is taken whole when a backslash tells where it ends.
        {ignoringCase(uR"re(([A-Z]:\\+Users\\+)[^/\\:"<>|\r\n]+(?=\\))re"), QStringLiteral("\\1<user>")},
        {ignoringCase(uR"re((/Users/|/home/|[A-Z]:\\+Users\\+)[^\s/\\:"<>|]+)re"),
         QStringLiteral("\\1<user>")},
    };
    QString result = wellFormed(text);
    for (const auto& [pattern, mark] : rules)
        result.replace(pattern, mark);
    return result;
}

QString redactSensitiveText(const std::exception_ptr& error) {
    return redactSensitiveText(errorText(error));
}

QString friendlyErrorText(const QString& errorText, const TextReplacements& replacements) {
    static const QRegularExpression blanks = regex(u"\\s+");
    QString result = redactSensitiveText(errorText);
    for (const auto& [pattern, replacement] : replacements)
        result.replace(pattern, replacement);
    return trimmed(result.replace(blanks, QStringLiteral(" ")));
}

QString friendlyErrorHint(const QString& errorText, const TextReplacements& hints) {
    for (const auto& [pattern, hint] : hints) {
        if (pattern.match(errorText).hasMatch())
            return hint;
    }
    return {};
}

QString errorMessageOf(const std::exception_ptr& error) {
    try {
        if (error)
            std::rethrow_exception(error);
    } catch (const Error& known) {
        return known.message();
    } catch (...) {
    }
    return errorText(error);
}

} // namespace vossik
