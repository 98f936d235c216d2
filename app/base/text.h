// Small rules for text that hold everywhere in the client. Lengths are UTF-16 units unless a name says
// otherwise.
#pragma once

#include <QByteArray>
#include <QString>
#include <cstdint>
#include <optional>

namespace vossik {

// Without Unicode blanks, line ends and byte-order marks at either end.
QString trimmed(QStringView text);
QStringView trimmedView(QStringView text);

// None also for an empty text.
std::optional<QString> unlessEmpty(std::optional<QString> text);

// Letters A to Z alone become small; everything else stays.
QString asciiLower(QStringView text);

// At most `units` UTF-16 units from the start, never half a surrogate pair.
QString cutUnits(QStringView text, qsizetype units);

// At most `count` Unicode code points from the start.
QString cutCodePoints(QStringView text, qsizetype count);
qsizetype codePointCount(QStringView text);

// A number with a fixed count of decimals and a point; exact ties go away from zero (1.25 -> "1.3").
QString fixedDecimals(double value, int decimals);

// The shortest text that reads back as the same number, always telling a real from an integer ("2.0").
QString realText(double value);

// A whole decimal number with an optional sign; blanks around it are allowed. None for anything else.
std::optional<std::int64_t> parseInteger(QStringView text);
// A decimal number with an optional fraction and exponent; blanks around it are allowed.
std::optional<double> parseReal(QStringView text);

// The text with U+FFFD for every half of a surrogate pair that stands alone.
QString wellFormed(const QString& text);

// Strict UTF-8: none when a sequence is overlong, cut short, a surrogate or out of range.
std::optional<QString> decodeUtf8(QByteArrayView bytes);

// Strict base64 of the standard alphabet with its padding; the URL-safe form may lack the padding.
std::optional<QByteArray> decodeBase64(QByteArrayView text);
std::optional<QByteArray> decodeBase64Url(QByteArrayView text);
// Base64 of either alphabet, with or without its padding.
std::optional<QByteArray> decodeAnyBase64(QStringView text);

// Hexadecimal of either letter case; none when the length is odd or a digit is wrong.
std::optional<QByteArray> decodeHex(QByteArrayView text);

} // namespace vossik
