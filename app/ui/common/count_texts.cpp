/*
 * Shortens counts and byte sizes by choosing a unit from fixed limits and dividing once, by powers
 * of 1000 for counts and of 1024 for sizes.
 */
#include "ui/common/count_texts.h"

#include "base/text.h"

#include <QLocale>

namespace vossik {

QString formatCompactCount(std::int64_t count) {
    // Negative counts end here too and are written in full.
    if (count < 1000)
        return QString::number(count);
    if (count > 999'999)
        return fixedDecimals(double(count) / 1'000'000, 2) + u'M';
    return fixedDecimals(double(count) / 1000, 1) + u'k';
}

QString formatThousands(std::int64_t count) {
    // A fixed locale keeps the commas whatever the system's language.
    return QLocale(QLocale::English, QLocale::UnitedStates).toString(qlonglong(count));
}

static QString formatBytes(std::int64_t bytes, int megabyteDecimals) {
    if (bytes < 1024)
        return QStringLiteral("%1 B").arg(bytes);
    // One less than 1024 * 1024, so 1'048'576 is the first size in MB.
    if (bytes > 1'048'575)
        return fixedDecimals(double(bytes) / 1'048'576, megabyteDecimals) + QStringLiteral(" MB");
    return fixedDecimals(double(bytes) / 1024, 1) + QStringLiteral(" KB");
}

QString formatPreviewBytes(std::int64_t bytes) {
    return formatBytes(bytes, 2);
}

QString formatGroupBytes(std::int64_t bytes) {
    return formatBytes(bytes, 1);
}

} // namespace vossik
