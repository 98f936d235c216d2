// The upper part of the node picker: what the list holds, what can be done with it, and the search.
#pragma once

#include "ui/common/app_button.h"
#include "ui/common/text_fields.h"
#include "ui/home/node_list_state.h"

class QAction;

namespace vossik {

class NodePickerHeader : public QWidget {
    Q_OBJECT

public:
    // With `isCompact` the actions stand as a bar of buttons, else as icons beside the title.
    NodePickerHeader(const HomeActions& actions, bool isCompact, QWidget* parent = nullptr);

    void show(const NodeListContent& content);
    SearchField& search() const { return *m_search; }

private:
    void addIcons(QBoxLayout& row);
    void addBar(QBoxLayout& column);

    const HomeActions m_actions;
    TextLabel* m_subtitle;
    SearchField* m_search;
    TappableSurface* m_refresh = nullptr;
    QList<TappableSurface*> m_testing; // busy during a latency test
};

} // namespace vossik
