/*
 * Shows a new version with its notes and one button for each download, and gives the user's answer
 * to the caller. UpdateDialog only builds the content and emits postponed; showUpdateDialog puts
 * it into an app dialog, turns that signal into the answer and waits for it. A required update has
 * neither the button for later nor a dialog that may be dismissed. Choosing a download opens its
 * link and leaves the dialog as it is.
 */
#include "ui/home/update_dialog.h"

#include "ui/common/app_button.h"
#include "ui/common/notices.h"
#include "ui/common/text_label.h"

#include <QVBoxLayout>

namespace vossik {

constexpr int dialogWidth = 400, greatestNotesHeight = 160;

static QWidget* notesBox(const QString& notes) {
    auto* text = new TextLabel({13, 400, 1.5, &AppPalette::textSecondary}, notes);
    text->setMaximumLines(0);
    text->setAlignment(Qt::AlignLeft | Qt::AlignTop);
    auto* scroll = new ScrollColumn;
    scroll->content().addWidget(text);
    auto* box = new Panel([](const AppPalette& palette) {
        return Surface{.background = palette.raisedSurface, .border = palette.border, .radius = 12};
    });
    auto* layout = new QHBoxLayout(box);
    layout->setContentsMargins(6, 12, 6, 12);
    layout->addSpacing(8); // away from the scroll bar, on whichever side that is
    layout->addWidget(scroll);
    // The text is measured at 332, which is 400 less 48 and less the 20 taken by this layout's 6 +
    // 8 + 6 across. The 24 are its margins of 12 above and below. Notes 90 high give a box of 114;
    // at 200 the box stops at 160 and the rest is scrolled to.
    box->setFixedHeight(std::min(text->heightForWidth(dialogWidth - 48 - 20) + 24, greatestNotesHeight));
    return box;
}

UpdateDialog::UpdateDialog(const AppUpdate& update, DownloadLinks& links, ErrorDisplay& errors,
                           QWidget* parent)
    : DialogSurface(parent) {
    setObjectName(QStringLiteral("update_dialog_surface"));
    setPreferredWidth(dialogWidth);
    QVBoxLayout& column = content();
    column.addWidget(new Badge(new IconLabel(Icon::update, 28, &AppPalette::accent), &AppPalette::accent,
                               {.fill = 0.12, .border = 0.3}),
                     0, Qt::AlignHCenter);
    column.addSpacing(20);
    column.addWidget(centredText(appTextTheme::dialogTitle, &AppLocalizations::newVersionAvailable));
    column.addSpacing(4);
    column.addWidget(centredText({14, 400, 1.4, &AppPalette::textSecondary}, u'v' + update.version));
    if (update.isRequired) {
        column.addSpacing(12);
        column.addWidget(new StatusChip(&AppLocalizations::updateRequired, &AppPalette::danger), 0,
                         Qt::AlignHCenter);
    }
    if (!update.notes.trimmed().isEmpty()) {
        column.addSpacing(16);
        column.addWidget(notesBox(update.notes.trimmed()));
    }
    column.addSpacing(12);
    for (const AppUpdate::Download& download : update.downloads) {
        // Compares addresses, so the loop variable must stay a reference; with a copy no button
        // would be the recommended one.
        const bool isRecommended = &download == &update.downloads.first();
        const bool isNamed = !download.label.trimmed().isEmpty();
        auto* button = new AppButton(isRecommended ? ButtonKind::filled : ButtonKind::outlined,
                                     isNamed ? UiText(download.label) : &AppLocalizations::download);
        if (isRecommended)
            button->setIcon(Icon::download, 18);
        // The link is copied because update need not outlive the constructor. links and errors are
        // held by reference and must outlive the dialog.
        connect(button, &QPushButton::clicked, this, [this, link = download.link, &links, &errors] {
            openDownloadLink(this, link, links, errors);
        });
        column.addSpacing(8);
        column.addWidget(button);
    }
    if (!update.isRequired) {
        auto* later = new AppButton(ButtonKind::text, &AppLocalizations::later);
        connect(later, &QPushButton::clicked, this, &UpdateDialog::postponed);
        column.addSpacing(4);
        column.addWidget(later);
    }
}

// Takes update by value, so the coroutine has its own copy whatever the caller does with his.
Task<bool> showUpdateDialog(const QWidget* context, AppUpdate update, DownloadLinks& links,
                            ErrorDisplay& errors) {
    auto* dialog = new UpdateDialog(update, links, errors);
    dialog->setAccessibleName(UiText(&AppLocalizations::newVersionAvailable).in(context));
    const Task<std::optional<bool>> answer = showAppDialog<bool>(
        context,
        [dialog](const std::function<void(bool)>& close) {
            QObject::connect(dialog, &UpdateDialog::postponed, dialog, [close] { close(true); });
            return dialog;
        },
        !update.isRequired);
    dialog->setFocus(); // and no button: it opens by itself, while the user may be typing
    // A dialog closed without an answer gives no value and so counts as false; only the button for
    // later gives true.
    co_return (co_await answer).value_or(false);
}

} // namespace vossik
