// A list with search: rows that are loaded, filtered, and chosen.
#include "trial_pages.h"
#include "ui/common/layout.h"
#include "ui/common/loaded_page.h"
#include "ui/common/page_header_bar.h"
#include "ui/common/row_list.h"
#include "ui/common/text_fields.h"

#include <QVBoxLayout>

namespace vossik {

// Shows ten thousand generated names in a list that can be searched and chosen from. Loaded names
// are kept whole in m_names, filter() derives m_shown from them, and the rows read m_shown by
// index. The list's count must therefore follow every change of m_shown.
static Task<QStringList> loadNodes() {
    QStringList names;
    for (int i = 1; i <= 10'000; ++i)
        names += QStringLiteral("Tokyo %1").arg(i);
    co_return names;
}

class NodesPage : public QWidget {
public:
    explicit NodesPage(QWidget* window)
        : QWidget(window)
        , m_search(new SearchField(&AppLocalizations::searchNodes))
        , m_page(new LoadedPage({.scenario = QStringLiteral("node-list"), .key = QStringLiteral("nodes")})) {
        auto* header = new PageHeaderBar({u"节点", u"Nodes"});
        auto* refresh = new AppButton(Icon::refresh, &AppLocalizations::refresh);
        header->setTrailing(refresh);
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins({});
        column->setSpacing(0);
        column->addWidget(header);
        auto* content = new QVBoxLayout;
        content->setContentsMargins(pagePaddingInsets(window));
        content->setSpacing(12);
        content->addWidget(m_search);
        content->addWidget(m_page, 1);
        column->addLayout(content, 1);

        connect(refresh, &QPushButton::clicked, m_page, &LoadedPage::reload);
        connect(m_page, &LoadedPage::loadingChanged, refresh, &AppButton::setBusy);
        connect(m_search, &SearchField::searched, this, &NodesPage::filter);
        // Started after the connections, so the refresh button hears of the first load too. An
        // empty result yields no list at all.
        m_page->load(loadNodes, [this](auto names) { return names.isEmpty() ? nullptr : makeList(names); });
    }

private:
    QWidget* makeList(const QStringList& names) {
        m_names = names;
        // The index counts within the filtered names: searching "tokyo 1000" leaves two, and index
        // 1 is "Tokyo 10000".
        m_list = RowList::of<TextRow>([this](TextRow& row, int index) {
            row.setIcon(Icon::server);
            row.setTexts(m_shown[index], QStringLiteral("VLESS"), QStringLiteral("87ms"));
            row.setSelected(m_shown[index] == m_chosen);
        });
        connect(m_list, &RowList::activated, this, [this](int index) {
            // Kept by name and not by index, so the choice survives a new search or a reload.
            m_chosen = m_shown[index];
            // The count is the same as before; setting it again is meant to refresh the rows'
            // selected marks.
            m_list->setCount(m_shown.size());
        });
        // Applies what was typed before the names arrived. m_list must be set by now, or the new
        // list would get no count.
        filter(m_search->text());
        return m_list;
    }

    void filter(const QString& text) {
        // Empty or blank text matches every name, so clearing the search brings all back.
        m_shown = m_names.filter(text.trimmed(), Qt::CaseInsensitive);
        if (m_list)
            m_list->setCount(m_shown.size());
    }

    SearchField* m_search;
    LoadedPage* m_page;
    QPointer<RowList> m_list; // there once nodes have been loaded
    QStringList m_names, m_shown;
    QString m_chosen = QStringLiteral("Tokyo 2");
};

QWidget* trialListPage(QWidget* window) {
    return new NodesPage(window);
}

} // namespace vossik
