/*
 * Shows the plans on offer as a grid of pressable cards and reports the one that is chosen. The
 * page fetches the plans, builds a grid from them and connects its cards; a press emits the card's
 * plan. The id of the user's current plan is kept in the page, so it can be set before or after
 * the plans arrive. The feature lines of a card depend on the language and are rebuilt when it
 * changes, while the grid works out a common minimum height from the same lines.
 */
#include "ui/shop/plan_store.h"

#include "commerce/commerce_service.h"
#include "ui/common/flow_layout.h"
#include "ui/common/layout.h"
#include "ui/common/localized.h"
#include "ui/common/notices.h"
#include "ui/shop/plan_features.h"
#include "ui/shop/shop_texts.h"

#include <QPainter>
#include <QVBoxLayout>

namespace vossik {

namespace {

// A plan to press.
class PlanCard : public Localized<TappableSurface>, public Backdrop {
public:
    // The features start as an empty layout; retranslate fills it, because its lines need the
    // language. The number only serves to tell the object names of the cards apart.
    PlanCard(const PlanRecord& plan, int number)
        : m_plan(plan)
        , m_features(new QVBoxLayout) {
        // The card advertises the first period of the plan. A plan without any is shown as monthly
        // at a price of 0, which keeps front() from being called on an empty list.
        const PlanPeriod offer = plan.periods.empty() ? PlanPeriod{monthPeriod, 0} : plan.periods.front();
        setObjectName(QStringLiteral("plan_store_card_%1").arg(number));
        setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Preferred);
        // The text is a function of the language, so the period follows a change of it. Prices are
        // in hundredths: 3000 reads "¥30.00" here, and "¥30" in the large label below.
        setText([name = plan.name, price = formatAmount(double(offer.price) / 100),
                 period = periodLabel(plan, offer.key)](const AppLocalizations& strings) {
            return QStringLiteral("%1, %2 / %3").arg(name, price, period.in(strings));
        });

        auto* name = new TextLabel({18, 700, 1.3}, plan.name);
        name->setMaximumLines(4);
        auto* top = new QHBoxLayout;
        top->setSpacing(12);
        top->addWidget(new Badge(new IconLabel(Icon::plan, 20, &AppPalette::accent), &AppPalette::accent,
                                 {.size = 42, .radius = 12}));
        top->addWidget(name, 1);
        // An allowance of zero or less gets no chip.
        if (plan.transferEnable > 0)
            top->addWidget(new StatusChip(formatAllowance(plan.transferEnable), &AppPalette::accent));

        // As a chip, because the whole card is what is pressed.
        auto* buy = new StatusChip(&AppLocalizations::buyNow, &AppPalette::accent, Icon::forward);
        buy->setObjectName(QStringLiteral("plan_store_buy_%1").arg(number));
        auto* bottom = new QHBoxLayout;
        bottom->addWidget(new TextLabel({32, 800, 1.2}, formatPrice(double(offer.price) / 100)), 1);
        bottom->addWidget(buy);

        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(20, 20, 20, 16);
        column->setSpacing(14);
        column->addLayout(top);
        m_features->setSpacing(8);
        column->addLayout(m_features);
        column->addStretch();
        auto* price = new QVBoxLayout;
        price->setSpacing(2);
        price->addWidget(
            new TextLabel({13, 500, 1.3, &AppPalette::textSecondary}, periodLabel(plan, offer.key)));
        price->addLayout(bottom);
        column->addLayout(price);
        letPressesThrough();
    }

    const PlanRecord& plan() const { return m_plan; }
    // Changes nothing but the colour and width of the border, so a repaint is enough and no layout
    // is needed.
    void setCurrent(bool isCurrent) {
        m_isCurrent = isCurrent;
        update();
    }
    QColor backdrop(const AppPalette& palette) const override { return palette.card; }

protected:
    void paintEvent(QPaintEvent*) override {
        const AppPalette& palette = appThemeOf(this).palette;
        QPainter painter(this);
        paintBox(painter,
                 {.background = palette.card,
                  .border = m_isCurrent ? visibleOn(this, palette.accent) : palette.border,
                  .borderWidth = m_isCurrent ? 1.25 : 1,
                  .radius = cardRadius},
                 palette.accent);
    }

    void retranslate(const AppLocalizations& strings) override {
        // takeAt hands over the layout item, and deleting that does not delete its widget. Both
        // must go, the widget first, as it is reached through the item.
        while (QLayoutItem* line = m_features->takeAt(0)) {
            delete line->widget();
            delete line;
        }
        for (const QString& feature : planFeatures(m_plan, strings)) {
            auto* line = new QWidget;
            auto* row = new QHBoxLayout(line);
            row->setContentsMargins({});
            row->setSpacing(8);
            auto* text = new TextLabel({13, 400, 1.4, &AppPalette::textSecondary}, feature);
            text->setMaximumLines(3);
            row->addWidget(new IconLabel(Icon::check, 16, &AppPalette::success), 0, Qt::AlignTop);
            row->addWidget(text, 1);
            m_features->addWidget(line);
        }
        // The rows just made are new widgets that still catch the mouse; without this, presses on
        // a feature would not reach the card.
        letPressesThrough();
    }

private:
    static constexpr double cardRadius = 18;

    // Acts on the children that exist at the time of the call, so it has to be called again
    // whenever some are added.
    void letPressesThrough() {
        setRadius(cardRadius);
        for (QWidget* child : findChildren<QWidget*>())
            child->setAttribute(Qt::WA_TransparentForMouseEvents);
    }

    // A copy, since the card outlives the list that it was made from and reads the plan again at
    // each change of language.
    const PlanRecord m_plan;
    QVBoxLayout* m_features;
    bool m_isCurrent = false;
};

// All cards are at least as high as the one with the most features needs, so that rows look alike.
class PlanGrid : public QWidget {
public:
    explicit PlanGrid(const std::vector<PlanRecord>& plans)
        : m_layout(new FlowLayout(16, this)) {
        setObjectName(QStringLiteral("plan_store_list"));
        m_layout->setColumns(columnsFor);
        // The count is read before the card is added, so the numbers begin at 1.
        for (const PlanRecord& plan : plans)
            m_layout->addWidget(new PlanCard(plan, m_layout->count() + 1));
    }

    // Relies on the layout making the cards direct children of the grid. Whatever lies deeper is
    // not searched.
    QList<PlanCard*> cards() const { return findChildren<PlanCard*>(Qt::FindDirectChildrenOnly); }

protected:
    // Spacing and heights are worked out anew at each resize, since both depend on the width.
    // While there are no strings yet, the lines cannot be counted and the heights stay as they
    // are.
    void resizeEvent(QResizeEvent*) override {
        m_layout->setSpacing(width() >= 600 ? 16 : 12);
        const AppLocalizations* strings = appStringsOf(this);
        if (!strings)
            return;
        qsizetype most = 0;
        // Counts the lines that planFeatures gives rather than the rows in the cards, so it does
        // not matter whether the cards have filled theirs yet.
        for (const PlanCard* card : cards())
            most = std::max(most, planFeatures(card->plan(), *strings).size());
        const qsizetype least = columnsFor(width()) == 1 ? 228 : 240;
        // Each line counts for 34 over a base of 206. Without features that is 206, raised to 228
        // in one column or 240 in several; 5 features give 376; 12 would give 614 and are held at
        // 580. It is a minimum, so a card with longer texts can still grow.
        for (PlanCard* card : cards())
            card->setMinimumHeight(int(std::clamp<qsizetype>(206 + 34 * most, least, 580)));
    }

private:
    // Used by the layout and by resizeEvent alike, so that the least height fits the columns in
    // use. A width of 619 gives one column, 620 two and 900 three.
    static int columnsFor(int width) { return width >= 900 ? 3 : width >= 620 ? 2 : 1; }

    FlowLayout* m_layout;
};

} // namespace

PlanStore::PlanStore(CommerceService& commerce, QWidget* parent)
    : LoadedPage({.scenario = QStringLiteral("plan-list"),
                  .emptyIcon = Icon::store,
                  .emptyMessage = &AppLocalizations::noPlansAvailable,
                  .key = QStringLiteral("plan_store")},
                 parent) {
    reloadWhenReopened(); // prices
    // For an empty list no widget is made, and the page has its message for that.
    load([&commerce] { return commerce.fetchPlans(); },
         [this](const std::vector<PlanRecord>& plans) { return plans.empty() ? nullptr : makeGrid(plans); });
}

QWidget* PlanStore::makeGrid(const std::vector<PlanRecord>& plans) {
    auto* grid = new PlanGrid(plans);
    for (PlanCard* card : grid->cards()) {
        // Cards made after setCurrentPlan, or by a later reload, get their mark here.
        card->setCurrent(card->plan().id == m_currentPlanId);
        // The signal carries a reference into the card. A receiver that needs the plan for longer
        // than the card lives must copy it.
        connect(card, &QPushButton::clicked, this, [this, card] { Q_EMIT chosen(card->plan()); });
    }
    return grid;
}

void PlanStore::setCurrentPlan(std::int64_t id) {
    // Stored first, because there may be no grid yet; makeGrid then reads it.
    m_currentPlanId = id;
    // The grid is found by its object name and cast without a check, so no other widget in this
    // page may bear that name.
    if (auto* grid = findChild<QWidget*>(QStringLiteral("plan_store_list")))
        for (PlanCard* card : static_cast<PlanGrid*>(grid)->cards())
            card->setCurrent(card->plan().id == id);
}

} // namespace vossik
