// The errors of the client: each has a type name, a message and the text form that logs and screens show.
#pragma once

#include <QString>
#include <exception>
#include <string>

namespace vossik {

class Error : public std::exception {
public:
    explicit Error(QString message);

    const QString& message() const { return m_message; }
    // Name of the kind of error, as logs write it: "FormatError".
    virtual QString typeName() const { return QStringLiteral("Error"); }
    // What the error reads as when it is put into a text.
    virtual QString text() const { return m_message; }
    const char* what() const noexcept override { return m_utf8.c_str(); }

    // Under which logs and reports have the operation that failed; empty when it has none.
    const QString& traceId() const { return m_traceId; }
    void setTraceId(QString traceId) { m_traceId = std::move(traceId); }

private:
    QString m_message;
    std::string m_utf8;
    QString m_traceId;
};

// Outside data that does not have the form it should have.
class FormatError : public Error {
public:
    using Error::Error;
    QString typeName() const override { return QStringLiteral("FormatError"); }
};

// A call that does not fit the present state.
class StateError : public Error {
public:
    using Error::Error;
    QString typeName() const override { return QStringLiteral("StateError"); }
};

// An argument that the called operation cannot take.
class ArgumentError : public Error {
public:
    using Error::Error;
    QString typeName() const override { return QStringLiteral("ArgumentError"); }
};

// A value of another type than the one asked for.
class TypeError : public Error {
public:
    using Error::Error;
    QString typeName() const override { return QStringLiteral("TypeError"); }
};

// An operation that did not answer within its time.
class TimeoutError : public Error {
public:
    using Error::Error;
    QString typeName() const override { return QStringLiteral("TimeoutError"); }
};

// A file, folder or process that the system refused.
class SystemError : public Error {
public:
    using Error::Error;
    QString typeName() const override { return QStringLiteral("SystemError"); }
};

// Text form and type name of whatever was thrown, also when it is no Error.
QString errorText(const std::exception_ptr& error);
QString errorTypeName(const std::exception_ptr& error);
// Empty when it has none.
QString errorTraceId(const std::exception_ptr& error);

} // namespace vossik
