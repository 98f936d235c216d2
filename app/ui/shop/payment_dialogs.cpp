/*
 * Builds the dialogs that lead through a payment: choosing a method, asking whether the payment
 * was made, and confirming it. Each function hands showAppDialog a builder that receives a close
 * callback; the buttons call it with the answer, and the awaiting coroutine resumes with that
 * answer or with an empty optional. What an empty optional means differs: no method in the first
 * dialog, possibly paid in the second, and nothing in the last. The builders capture the
 * parameters by reference, which holds because the coroutine keeps them while it waits, whereas
 * slots and loaders take copies.
 */
#include "ui/shop/payment_dialogs.h"

#include "ui/common/dialogs.h"
#include "ui/common/layout.h"
#include "ui/common/loaded_page.h"
#include "ui/common/value_row.h"

#include <QPainter>
#include <QVBoxLayout>

namespace vossik {

namespace {

// A button that paints its own box and lays its icon, name and arrow out as child widgets. The
// parent's own text is set as well, so that the button has a name apart from what its children
// show.
class MethodTile : public TappableSurface, public Backdrop {
public:
    MethodTile(const FetchImage& fetchImage, const PaymentMethodRecord& method) {
        // A method without a name gets the general word for one, so that neither the tile nor its
        // label is blank.
        const UiText name =
            method.name.isEmpty() ? UiText(&AppLocalizations::paymentMethod) : UiText(method.name);
        setObjectName(QStringLiteral("payment_method_") + textForm(method.id));
        setText(name);
        setRadius(radius);
        setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Preferred);
        setMinimumHeight(56);
        auto* label = new TextLabel({15, 500, 1.4}, name);
        label->setMaximumLines(4);
        auto* row = new QHBoxLayout(this);
        setRowMargins(*row, 16, 14, 10);
        row->setSpacing(14);
        row->addWidget(iconOf(method, fetchImage));
        row->addWidget(label, 1);
        row->addWidget(new IconLabel(Icon::next, 16, &AppPalette::textTertiary));
        // Presses on the icon or the label must reach the tile, or only the gaps between them
        // would react. This has to follow the adding of the children, since it touches just those
        // that exist by now.
        for (QWidget* child : findChildren<QWidget*>())
            child->setAttribute(Qt::WA_TransparentForMouseEvents);
    }
    // Must stay the colour that paintEvent fills the box with.
    QColor backdrop(const AppPalette& palette) const override { return palette.raisedSurface; }

protected:
    void paintEvent(QPaintEvent*) override {
        const AppPalette& palette = appThemeOf(this).palette;
        QPainter painter(this);
        paintBox(painter, {.background = palette.raisedSurface, .border = palette.border, .radius = radius},
                 palette.accent);
    }

private:
    static constexpr double radius = 12;

    static QWidget* iconOf(const PaymentMethodRecord& method, const FetchImage& fetchImage) {
        auto* image = new ServiceImage(fetchImage, {.size = 32, .radius = 8, .icon = Icon::card});
        // A method without an icon passes an empty string here, along with its name.
        image->show(method.icon.value_or(QString()), method.name);
        return image;
    }
};

// Gives a row without a parent; the layout that it is added to takes it over. The label has the
// stretch, so the amount keeps its own width at the far end.
QWidget* amountRow(const AmountLine& line) {
    auto* holder = new QWidget;
    auto* row = new QHBoxLayout(holder);
    row->setContentsMargins({});
    auto* label = new TextLabel(appTextTheme::dialogContent, line.label);
    label->setMaximumLines(2);
    auto* amount = new TextLabel({15, 600, 1.4}, line.amount);
    if (line.isWarning)
        amount->setColor(&AppPalette::warning);
    row->addWidget(label, 1);
    row->addWidget(amount);
    return holder;
}

// The accessible name is turned into a plain string here, in the language that holds for the
// context when the dialog is built.
DialogSurface* dialog(const QWidget* context, const UiText& title) {
    auto* surface = new DialogSurface;
    surface->setAccessibleName(title.in(context));
    surface->content().setSpacing(12);
    return surface;
}

// An icon over a title and a text, as of all that ends a step.
void addHead(DialogSurface& surface, Icon icon, PaletteColor tone, const UiText& title, const UiText& text) {
    surface.content().addWidget(new Badge(new IconLabel(icon, 30, tone), tone), 0, Qt::AlignHCenter);
    surface.content().addWidget(centredText(appTextTheme::dialogTitle, title));
    surface.content().addWidget(centredText(appTextTheme::dialogContent, text));
}

// Takes the known methods by value, so that they live in the coroutine itself. An empty list
// counts as not known and leads to a request; any other is given back without one.
Task<std::vector<PaymentMethodRecord>> loadPaymentMethods(CommerceService* commerce,
                                                          std::vector<PaymentMethodRecord> known) {
    if (known.empty())
        known = co_await commerce->fetchPaymentMethods();
    co_return known;
}

using ChosenMethod = std::optional<PaymentMethodRecord>;

} // namespace

Task<std::optional<PaymentMethodRecord>> choosePaymentMethod(const QWidget* context, ShopServices services,
                                                             QList<AmountLine> amounts,
                                                             std::vector<PaymentMethodRecord> known) {
    // Measured once, before the dialog opens, so that its width, its object name and its placement
    // agree even if the window is resized meanwhile.
    const bool isCompact = isCompactWidth(context);
    const auto build = [&](std::function<void(ChosenMethod)> close) {
        DialogSurface* surface = dialog(context, &AppLocalizations::choosePaymentMethod);
        surface->setObjectName(isCompact ? QStringLiteral("payment_methods_sheet")
                                         : QStringLiteral("payment_methods_dialog_content"));
        surface->setPreferredWidth(isCompact ? 640 : 520);
        auto* header = new DialogHeader(&AppLocalizations::choosePaymentMethod);
        header->findChild<AppButton*>()->setObjectName(QStringLiteral("payment_methods_close"));
        QObject::connect(header, &DialogHeader::closeRequested, surface, [close] { close(std::nullopt); });
        surface->content().addWidget(header);
        for (const AmountLine& line : amounts)
            surface->content().addWidget(amountRow(line));
        auto* list = new LoadedPage({.scenario = QStringLiteral("payment-methods"),
                                     .failedMessage = &AppLocalizations::paymentMethodsLoadFailed,
                                     .emptyIcon = Icon::card,
                                     .emptyMessage = &AppLocalizations::noPaymentMethods,
                                     .key = QStringLiteral("payment_methods")});
        // The loader keeps its own copy of the known methods and a reference to the service
        // itself, not to this coroutine's parameters. It can therefore run more than once, and
        // each run starts from the same list.
        list->load([&commerce = services.commerce, known] { return loadPaymentMethods(&commerce, known); },
                   [fetchImage = services.fetchImage,
                    close](const std::vector<PaymentMethodRecord>& methods) -> QWidget* {
                       // No widget means that there is nothing to list, for which the page has its
                       // empty icon and message.
                       if (methods.empty())
                           return nullptr;
                       auto* tiles = new QWidget;
                       tiles->setObjectName(QStringLiteral("payment_methods_list"));
                       auto* column = new QVBoxLayout(tiles);
                       column->setContentsMargins({});
                       column->setSpacing(8);
                       for (const PaymentMethodRecord& method : methods) {
                           auto* tile = new MethodTile(fetchImage, method);
                           // The slot runs long after this loop, so it holds copies of the method
                           // and of the callback.
                           QObject::connect(tile, &QPushButton::clicked, tile,
                                            [close, method] { close(method); });
                           column->addWidget(tile);
                       }
                       return tiles;
                   });
        surface->content().addWidget(list);
        return surface;
    };
    const std::optional<ChosenMethod> chosen = co_await showAppDialog<ChosenMethod>(
        context, build, true, isCompact ? DialogPlacement::bottom : DialogPlacement::centred);
    // There are two layers of optional: the outer is empty when the dialog ended without an
    // answer, the inner when the close button of the header was pressed. Both become "none" for
    // the caller; only a pressed tile gives a method.
    co_return chosen.value_or(std::nullopt);
}

// Gives false only for the "later" button. The other button gives true, and so does a dialog that
// ends without an answer.
Task<bool> askWhetherPaid(const QWidget* context, QUrl page, bool isOpened) {
    const auto build = [&](std::function<void(bool)> close) {
        DialogSurface* surface = dialog(context, &AppLocalizations::completePayment);
        surface->setPreferredWidth(460);
        // Whether the browser opened changes just the icon, its tone and the text. The buttons and
        // the link are the same in both cases, so the user can still open the page by hand.
        addHead(*surface, isOpened ? Icon::openOutside : Icon::warning,
                isOpened ? &AppPalette::accent : &AppPalette::warning, &AppLocalizations::completePayment,
                isOpened ? &AppLocalizations::paymentPageOpenComeBack
                         : &AppLocalizations::browserOpenFailedCopyLink);
        auto* later = new DialogButton(&AppLocalizations::laterAlt);
        auto* paid = new DialogButton(&AppLocalizations::iHavePaid, true);
        paid->setObjectName(QStringLiteral("payment_verify"));
        QObject::connect(later, &QPushButton::clicked, surface, [close] { close(false); });
        QObject::connect(paid, &QPushButton::clicked, surface, [close] { close(true); });
        surface->setButtons({later, paid});
        // Made last, so that the keyboard begins at the buttons.
        auto* link = new ValueRow(&AppLocalizations::payment, QString::fromUtf8(page.toEncoded()));
        // The text for a browser that did not open tells the user to copy the link, so this row
        // has to offer that.
        link->setCopyable();
        surface->content().addWidget(link);
        return surface;
    };
    const std::optional<bool> hasPaid = co_await showAppDialog<bool>(context, build);
    // A press on the window brings it back to the front, and may close the dialog.
    co_return hasPaid.value_or(true);
}

Task<> tellPaymentSuccessful(const QWidget* context) {
    const auto build = [&](std::function<void(bool)> close) {
        DialogSurface* surface = dialog(context, &AppLocalizations::paymentSuccessful);
        addHead(*surface, Icon::success, &AppPalette::success, &AppLocalizations::paymentSuccessful,
                &AppLocalizations::paymentSuccessfulPlanActive);
        auto* done = new DialogButton({u"完成", u"Done"}, true);
        done->setObjectName(QStringLiteral("payment_done"));
        QObject::connect(done, &QPushButton::clicked, surface, [close] { close(true); });
        surface->setButtons({done});
        return surface;
    };
    // The answer is dropped: however the dialog ends, the caller goes on once it is closed.
    co_await showAppDialog<bool>(context, build);
}

} // namespace vossik
