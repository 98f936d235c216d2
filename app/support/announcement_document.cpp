#include "support/announcement_document.h"

#include "base/regex.h"
#include "base/text.h"

#include <QAbstractTextDocumentLayout>
#include <QTextBlock>
#include <QTextList>
#include <QTextTable>

namespace vossik {

namespace {

// Set on the block format by restyle() and read by areasOf(). Kinds start at 1, since a block
// without the property reads as 0 and must match none.
constexpr int kindProperty = QTextFormat::UserProperty + 1;
constexpr int codePadding = 8, quotePadding = 12;

// Pixel size of the font and the margins above and below. The table is indexed by level minus one,
// so levels must be held to 1 to 6 first.
struct Heading {
    int size;
    int above;
    int below;
};
constexpr Heading headings[] = {{24, 16, 12}, {20, 14, 10}, {18, 12, 8},
                                {16, 10, 6},  {14, 10, 6},  {12, 10, 6}};

// As much of a text as can be laid out at once. A list takes the square of its lines, and so does a word:
// what has no end gets places where it may break.
QString bounded(const QString& text, bool hasLines) {
    constexpr qsizetype longest = 50'000, mostLines = 2'000;
    static const QRegularExpression endless = regex(u"([^\\s<>&\"]{1000})");
    QString result = cutUnits(text, longest);
    if (hasLines)
        result = result.section(u'\n', 0, mostLines - 1);
    if (result.size() < text.size())
        result += u'…';
    // Puts a zero-width space after each 1000 characters without a gap, so a word of 2500 gets two
    // places to break.
    return result.replace(endless, QStringLiteral("\\1\u200B"));
}

// Calls the function for each run of equal text in the document.
template <class F>
void forEachFragment(const QTextDocument& document, F function) {
    for (QTextBlock block = document.begin(); block.isValid(); block = block.next())
        for (auto fragment = block.begin(); !fragment.atEnd(); ++fragment)
            function(block, fragment.fragment());
}

QTextCursor selection(QTextDocument& document, int start, int length) {
    QTextCursor cursor(&document);
    cursor.setPosition(start);
    cursor.setPosition(start + length, QTextCursor::KeepAnchor);
    return cursor;
}

} // namespace

AnnouncementDocument::AnnouncementDocument(const AnnouncementContent& content, const Look& look,
                                           QObject* parent)
    : QTextDocument(parent) {
    setUndoRedoEnabled(false);
    setDocumentMargin(0);
    setDefaultFont(look.body);
    const QString text = bounded(content.text, content.kind != AnnouncementContentKind::html);
    switch (content.kind) {
    case AnnouncementContentKind::plainText:
        setPlainText(text);
        break;
    case AnnouncementContentKind::markdown:
        setMarkdown(text, MarkdownFeatures(MarkdownDialectGitHub) | MarkdownNoHTML);
        break;
    case AnnouncementContentKind::html:
        setHtml(text);
        break;
    }
    // Before anything is laid out: the toolkit would look for files of these names. As one edit, since it
    // looks at the whole text after each.
    QTextCursor edit(this);
    edit.beginEditBlock();
    // Comes before restyle(), which then also formats the paragraphs and the replacement texts
    // that this step puts in.
    settlePictures();
    restyle(look);
    restyleTables(*rootFrame(), look.border);
    edit.endEditBlock();
}

// Puts each picture into a paragraph of its own, and takes out what is not the service's own.
void AnnouncementDocument::settlePictures() {
    struct Picture {
        int place;
        bool isOwn;
    };
    QList<Picture> pictures;
    forEachFragment(*this, [&pictures](const QTextBlock&, const QTextFragment& fragment) {
        const QTextImageFormat picture = fragment.charFormat().toImageFormat();
        // Equal pictures side by side share one fragment, with one character for each. A fragment
        // at 5 of length 2 gives the places 5 and 6, and prepending puts 6 first.
        if (picture.isValid())
            for (int i = 0; i < fragment.length(); ++i)
                pictures.prepend({fragment.position() + i, isAnnouncementPicture(QUrl(picture.name()))});
    });
    for (const auto& [place, isOwn] : pictures) { // the last first, so that the others stay where they are
        QTextCursor cursor = selection(*this, place, 1);
        if (!isOwn) {
            cursor.insertText(refusedPictureText(), QTextCharFormat());
            continue;
        }
        // The break after the picture comes first; one put before it would move the picture and
        // make its place wrong.
        cursor.setPosition(place + 1);
        if (!cursor.atBlockEnd())
            cursor.insertBlock();
        cursor.setPosition(place);
        if (!cursor.atBlockStart())
            cursor.insertBlock();
    }
}

// Writes all formats anew, with nothing of the old ones but what is meant.
void AnnouncementDocument::restyle(const Look& look) {
    // Reads the marks that the parser left on a block. setBlockFormat() below wipes them, so this
    // works only on blocks that are not yet rewritten.
    const auto kindOf = [](const QTextBlock& block) {
        const QTextBlockFormat format = block.blockFormat();
        if (format.nonBreakableLines() || format.hasProperty(QTextFormat::BlockCodeFence) ||
            format.hasProperty(QTextFormat::BlockCodeLanguage))
            return Kind::code;
        return format.hasProperty(QTextFormat::BlockQuoteLevel) ? Kind::quote : Kind::text;
    };
    struct Run {
        int start;
        int length;
        QTextCharFormat format;
    };
    // Collected first and applied after the walk, since new formats change the fragments being
    // walked. The positions stay right because no text is added or removed.
    QList<Run> runs;
    forEachFragment(*this, [&](const QTextBlock& block, const QTextFragment& fragment) {
        const QTextCharFormat old = fragment.charFormat();
        const int level = std::min(block.blockFormat().headingLevel(), 6);
        if (old.isImageFormat()) {
            // Only the name is carried over, so a size given in the announcement is lost. It must
            // remain an image format, or the picture would no longer be drawn.
            QTextImageFormat picture;
            picture.setName(old.toImageFormat().name());
            runs += {fragment.position(), fragment.length(), picture};
            return;
        }
        QTextCharFormat format;
        // Nothing else that is let through names a font.
        const bool isMonospaced = old.fontFixedPitch() || old.hasProperty(QTextFormat::FontFamilies);
        // Sets all font properties at once, so it has to come before the size, weight and slant
        // below.
        format.setFont(isMonospaced || kindOf(block) == Kind::code ? look.code : look.body);
        if (level > 0)
            format.setProperty(QTextFormat::FontPixelSize, headings[level - 1].size);
        format.setFontWeight(level > 0 ? QFont::Bold : old.fontWeight());
        format.setFontItalic(old.fontItalic());
        format.setFontStrikeOut(old.fontStrikeOut());
        format.setFontUnderline(old.fontUnderline());
        QColor color = look.text;
        if (kindOf(block) == Kind::quote)
            color.setAlphaF(color.alphaF() * 0.8f);
        // Comes after the fading for quotes, so a link in a quote keeps its full colour. An anchor
        // without a target is formatted as ordinary text.
        if (old.isAnchor() && !old.anchorHref().isEmpty()) {
            format.setAnchor(true);
            format.setAnchorHref(old.anchorHref());
            format.setFontUnderline(true);
            color = look.link;
        }
        format.setForeground(color);
        runs += {fragment.position(), fragment.length(), format};
    });
    for (const Run& run : runs)
        selection(*this, run.start, run.length).setCharFormat(run.format);

    // The kind of the block above has to be remembered, since that block has already lost the
    // parser's marks. The block below still has them, so it can be asked directly.
    Kind before = Kind::text;
    for (QTextBlock block = begin(); block.isValid(); block = block.next()) {
        const QTextBlockFormat old = block.blockFormat();
        const Kind kind = kindOf(block);
        QTextBlockFormat format;
        format.setObjectIndex(old.objectIndex()); // the list that it belongs to
        // Proportional height would also stretch the line of a picture and leave a gap. Looking at
        // the first fragment is enough, since settlePictures() gave each picture its own
        // paragraph.
        if (!block.begin().fragment().charFormat().isImageFormat())
            format.setLineHeight(160, QTextBlockFormat::ProportionalHeight);
        // Items and cells stand close together; other paragraphs keep 8 below them. Headings, then
        // code and quotes, overwrite this further down.
        format.setBottomMargin(block.textList() || QTextCursor(block).currentTable() ? 0 : 8);
        const int level = std::min(old.headingLevel(), 6);
        if (level > 0) {
            format.setHeadingLevel(level);
            format.setTopMargin(headings[level - 1].above);
            format.setBottomMargin(headings[level - 1].below);
        }
        // Neighbouring blocks of one kind look like a single box: only the first has padding above
        // and only the last below, plus the usual 8 as a gap. Three blocks of code get 8, 0, 0
        // above and 0, 0, 16 below.
        if (kind != Kind::text) {
            const int padding = kind == Kind::code ? codePadding : quotePadding;
            const bool isLast = !block.next().isValid() || kindOf(block.next()) != kind;
            format.setLeftMargin(padding);
            format.setRightMargin(padding);
            format.setTopMargin(before == kind ? 0 : padding);
            format.setBottomMargin(isLast ? padding + 8 : 0);
        }
        before = kind;
        format.setProperty(kindProperty, int(kind));
        // A horizontal rule exists only as this property of its block and would vanish without it.
        if (old.hasProperty(QTextFormat::BlockTrailingHorizontalRulerWidth))
            format.setProperty(QTextFormat::BlockTrailingHorizontalRulerWidth,
                               old.property(QTextFormat::BlockTrailingHorizontalRulerWidth));
        QTextCursor(block).setBlockFormat(format);
    }
}

// Goes through all frames below the given one, so tables within cells are reached too. Each gets
// an entirely new format, and widths or colours set for the old one are lost.
void AnnouncementDocument::restyleTables(const QTextFrame& frame, const QColor& border) {
    for (QTextFrame* child : frame.childFrames()) {
        if (auto* table = qobject_cast<QTextTable*>(child)) {
            QTextTableFormat format;
            format.setBorder(1);
            format.setBorderStyle(QTextFrameFormat::BorderStyle_Solid);
            format.setBorderBrush(border);
            format.setBorderCollapse(true);
            format.setCellPadding(6);
            format.setCellSpacing(0);
            format.setBottomMargin(8);
            table->setFormat(format);
        }
        restyleTables(*child, border);
    }
}

// The link must equal the one that pictureNeeded() named, since the document looks pictures up by
// it. The whole text is marked as changed because the real size replaces that of a single pixel
// and moves what follows.
void AnnouncementDocument::setPicture(const QUrl& link, const QImage& picture) {
    addResource(ImageResource, link, picture);
    markContentsDirty(0, characterCount());
}

QVariant AnnouncementDocument::loadResource(int type, const QUrl& name) {
    // Never nothing: then the toolkit would read a file of that name.
    static const QImage transparent = [] {
        QImage image(1, 1, QImage::Format_ARGB32_Premultiplied);
        image.fill(Qt::transparent);
        return image;
    }();
    if (type == ImageResource && isAnnouncementPicture(name) && !m_needed.contains(name)) {
        // Noted before the signal, so a receiver that answers at once and causes a new layout does
        // not get asked again.
        m_needed += name;
        Q_EMIT pictureNeeded(name);
    }
    return transparent;
}

// Joins neighbouring blocks into one area: code, code, text, code gives two. Code areas then grow
// by the padding that restyle() left free above and below them; quotes stay as laid out.
QList<QRectF> AnnouncementDocument::areasOf(Kind kind) const {
    QList<QRectF> areas;
    bool goesOn = false;
    for (QTextBlock block = begin(); block.isValid(); block = block.next()) {
        const bool isOfKind = block.blockFormat().intProperty(kindProperty) == int(kind);
        if (isOfKind) {
            const QRectF area = documentLayout()->blockBoundingRect(block);
            if (goesOn)
                areas.last() |= area;
            else
                areas += area;
        }
        goesOn = isOfKind;
    }
    const int padding = kind == Kind::code ? codePadding : 0;
    for (QRectF& area : areas)
        area.adjust(0, -padding, 0, padding);
    return areas;
}

} // namespace vossik
