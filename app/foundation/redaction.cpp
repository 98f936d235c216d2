/*
 * Replaces private parts of a text with marks by running lists of patterns over it, where a rule
 * sees the output of the rules before it. General texts use sensitiveTexts; crash texts use a list
 * of their own that borrows two of those rules by index. friendlyErrorText redacts before it
 * applies the caller's replacements, while friendlyErrorHint just looks for a pattern and returns
 * the caller's hint.
 */
#include "foundation/redaction.h"

#include "base/error.h"
#include "base/regex.h"
#include "base/text.h"

namespace vossik {

namespace {

QRegularExpression ignoringCase(QStringView pattern) {
    return regex(pattern, QRegularExpression::CaseInsensitiveOption);
}

// Built once and shared. redactCrashText takes entries 1 and 3 by position, so inserting or moving
// a rule here changes crash reports too. "Authorization: Bearer abc" becomes "Authorization:
// Bearer <redacted>" by the second rule, and the lookahead in the fourth then leaves that mark
// alone. {"password":"a b"} becomes {"password":"<redacted>"}, since the quoted branch runs up to
// the closing quote.
const TextReplacements& sensitiveTexts() {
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
        {ignoringCase(uR"re(\[[0-9a-f.]*:[0-9a-f:.]*(?:%\w+)?\](?=:\d))re"), QStringLiteral("<ip-redacted>")},
        // A folder name with blanks is taken whole when a backslash tells where it ends.
        {ignoringCase(uR"re(([A-Z]:\\+Users\\+)[^/\\:"<>|\r\n]+(?=\\))re"), QStringLiteral("\\1<user>")},
        {ignoringCase(uR"re((/Users/|/home/|[A-Z]:\\+Users\\+)[^\s/\\:"<>|]+)re"),
         QStringLiteral("\\1<user>")},
    };
    return rules;
}

void replaceIn(QString& text, const TextReplacements::value_type& rule) {
    text.replace(rule.first, rule.second);
}

} // namespace

QString redactSensitiveText(const QString& text) {
    // QRegularExpression fails on a subject with an unpaired surrogate, and the text would then
    // stay as it was. So wellFormed has to come before the first rule.
    QString result = wellFormed(text);
    for (const auto& rule : sensitiveTexts())
        replaceIn(result, rule);
    return result;
}

// The marks build on one another: token=abc first becomes token=<redacted> by the borrowed rule,
// and the general rule behind it turns that into <REDACTED>. Folder marks are fixed, so
// D:\Users\ann\x comes out as C:\Users\<USER>\x, and /home/ann/x as /Users/<USER>/x.
QString redactCrashText(const QString& text) {
    static const TextReplacements rules = {
        {regex(uR"re([a-zA-Z0-9._%+-]+@[a-zA-Z0-9.-]+\.[a-zA-Z]{2,})re"), QStringLiteral("<EMAIL>")},
        {regex(uR"re((?:\+?\d{1,3}[-.\s]?)?\d{7,15})re"), QStringLiteral("<PHONE>")},
        {regex(uR"re(\b\d{1,3}\.\d{1,3}\.\d{1,3}\.\d{1,3}\b)re"), QStringLiteral("<IP>")},
        {regex(uR"re((?:[0-9a-fA-F]{1,4}:){7}[0-9a-fA-F]{1,4})re"), QStringLiteral("<IPv6>")},
        {regex(uR"re([A-Z]:\\Users\\[^\\]+)re"), QStringLiteral("C:\\Users\\<USER>")},
        {regex(uR"re(/(?:Users|home)/[^/\s]+)re"), QStringLiteral("/Users/<USER>")},
        // The next one would leave {"token":"…"}, and all behind the first blank in a secret.
        sensitiveTexts()[1],
        sensitiveTexts()[3],
        {ignoringCase(uR"re((?:token|key|password|secret|credential|auth|bearer)[\s]*[=:]\s*\S+)re"),
         QStringLiteral("<REDACTED>")},
        {ignoringCase(uR"re([0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12})re"),
         QStringLiteral("<UUID>")},
    };
    QString result = wellFormed(text);
    for (const auto& rule : rules)
        replaceIn(result, rule);
    return result;
}

QString redactSensitiveText(const std::exception_ptr& error) {
    return redactSensitiveText(errorText(error));
}

// The caller's patterns see the text after redaction, so a pattern that looks for a web address
// must look for <url-redacted>. What the replacements put in is not redacted again.
QString friendlyErrorText(const QString& errorText, const TextReplacements& replacements) {
    static const QRegularExpression blanks = regex(u"\\s+");
    QString result = redactSensitiveText(errorText);
    for (const auto& [pattern, replacement] : replacements)
        result.replace(pattern, replacement);
    // Comes last so that blanks and line breaks brought in by a replacement are folded as well.
    return trimmed(result.replace(blanks, QStringLiteral(" ")));
}

// The first match wins, so special patterns belong before general ones. The text is matched as it
// was given, without redaction.
QString friendlyErrorHint(const QString& errorText, const TextReplacements& hints) {
    for (const auto& [pattern, hint] : hints) {
        if (pattern.match(errorText).hasMatch())
            return hint;
    }
    return {};
}

QString errorMessageOf(const std::exception_ptr& error) {
    try {
        // Rethrowing a null pointer is undefined, so a null error goes straight to errorText, as
        // does an exception that is not an Error.
        if (error)
            std::rethrow_exception(error);
    } catch (const Error& known) {
        return known.message();
    } catch (...) {
    }
    return errorText(error);
}

} // namespace vossik
