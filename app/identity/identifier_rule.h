// What may stand in a request as an identifier of the client or the service.
#pragma once

#include <QString>

namespace vossik {

// Not empty, no blank at either end, no control character, and at most so many bytes of UTF-8.
bool isIdentifier(QStringView text, qsizetype maximumBytes);

// Fails with an ArgumentError that names the field.
void requireIdentifier(QStringView text, qsizetype maximumBytes, const char* field);

// A version-4 UUID in small letters, as operations have it.
bool isOperationId(QStringView text);

constexpr qsizetype maximumAirportId = 128;
constexpr qsizetype maximumDeviceId = 64;
constexpr qsizetype maximumKeyId = 64;
constexpr qsizetype maximumAccountId = 512;

} // namespace vossik
