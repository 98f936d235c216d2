/*
 * Translates a handful of texts by searching a small table. Once installed, it is asked by
 * QCoreApplication::translate, so the toolkit's menus and the label functions at the end get their
 * words from the same place. The context is ignored; the English text alone is the key.
 */
#include "ui/common/toolkit_texts.h"

#include <QCoreApplication>

namespace vossik {

struct ToolkitText {
    const char* english;
    const char16_t* simplified;
    const char16_t* traditional;
    const char16_t* arabic;
};

constexpr ToolkitText texts[] = {
    {"Undo", u"撤销", u"復原", u"تراجع"},
    {"Redo", u"重做", u"重做", u"إعادة"},
    {"Cut", u"剪切", u"剪下", u"قص"},
    {"Copy", u"复制", u"複製", u"نسخ"},
    {"Copy Link Location", u"复制链接地址", u"複製連結網址", u"نسخ عنوان الرابط"},
    {"Paste", u"粘贴", u"貼上", u"لصق"},
    {"Delete", u"删除", u"刪除", u"حذف"},
    {"Select All", u"全选", u"全選", u"تحديد الكل"},
    {"Close", u"关闭", u"關閉", u"إغلاق"},
    {"Back", u"返回", u"返回", u"رجوع"},
};

ToolkitTexts::ToolkitTexts(const Locale& locale)
    : m_locale(locale.name()) {}

QString ToolkitTexts::translate(const char*, const char* source, const char*, int) const {
    // Menu texts mark their shortcut letter: "Cu&t" has to become "Cut" to be found.
    const QByteArray plain = QByteArray(source).replace('&', "");
    for (const ToolkitText& text : texts) {
        if (plain != text.english)
            continue;
        // Must come before the test for "zh", which "zh_TW" passes too.
        if (m_locale == u"zh_TW")
            return QString::fromUtf16(text.traditional);
        if (m_locale.startsWith(u"zh"))
            return QString::fromUtf16(text.simplified);
        if (m_locale == u"ar")
            return QString::fromUtf16(text.arabic);
    }
    // A null string tells Qt that there is no translation here, and it falls back to other
    // translators or the English source.
    return {};
}

QString closeLabel() {
    return QCoreApplication::translate("vossik", "Close");
}

QString backLabel() {
    return QCoreApplication::translate("vossik", "Back");
}

QString copyLabel() {
    return QCoreApplication::translate("vossik", "Copy");
}

} // namespace vossik
