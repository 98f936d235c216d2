#include "base/error.h"

namespace vossik {

Error::Error(QString message)
    : m_message(std::move(message))
    , m_utf8(m_message.toStdString()) {}

QString errorText(const std::exception_ptr& error) {
    if (!error)
        return {};
    try {
        std::rethrow_exception(error);
    } catch (const Error& known) {
        return known.text();
    } catch (const std::exception& other) {
        return QString::fromUtf8(other.what());
    } catch (...) {
        return QStringLiteral("unknown error");
    }
}

QString errorTypeName(const std::exception_ptr& error) {
    if (!error)
        return {};
    try {
        std::rethrow_exception(error);
    } catch (const Error& known) {
        return known.typeName();
    } catch (const std::exception&) {
        return QStringLiteral("Exception");
    } catch (...) {
        return QStringLiteral("Unknown");
    }
}

QString errorTraceId(const std::exception_ptr& error) {
    try {
        if (error)
            std::rethrow_exception(error);
    } catch (const Error& known) {
        return known.traceId();
    } catch (...) {
        // What is none of our errors carries none.
    }
    return {};
}

} // namespace vossik
