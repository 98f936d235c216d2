// Takes share links and web addresses apart. Some links hold other things than a host where a host stands,
// which Qt's URL class refuses or rewrites.
#pragma once

#include "base/json.h"

#include <utility>

namespace vossik {

struct Uri {
    QString scheme;   // in lower case
    QString userInfo; // as written, like path, query and fragment
    QString host;     // in lower case, an IPv6 address without its brackets
    std::optional<int> port;
    QString path;
    QString query;
    QString fragment;

    // None when the text does not begin with "scheme://" or the rest up to the path cannot be read.
    static std::optional<Uri> parse(QStringView text) { return parse(text, false); }
    // The same for share links, whose user may be a key in base64 with a "/" in it.
    static std::optional<Uri> parseLink(QStringView text) { return parse(text, true); }
    QString toText() const;

private:
    static std::optional<Uri> parse(QStringView text, bool isLink);
};

// Of several that lead to the same server, such as "443,5000-6000".
QString firstPort(const QString& ports);

// None when an escape is broken or the bytes are no UTF-8.
std::optional<QString> decodePercent(QStringView text);

// One "key=value" of a query, in which "+" is a blank and a "%" without digits stands for itself. None when
// the bytes are no UTF-8.
std::optional<std::pair<QString, QString>> decodeQueryPair(QStringView pair);

} // namespace vossik
