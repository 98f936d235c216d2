// A form: it says what is wrong beside the field, is busy while it saves, and tells a failure.
#include "trial_pages.h"

#include "base/async/scoped_task.h"
#include "ui/common/error_display.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/page_column.h"
#include "ui/common/section_card.h"
#include "ui/common/text_fields.h"

#include <QVBoxLayout>

namespace vossik {

// Shows a page with two port fields and a save button, where a press checks the input, then awaits
// the save and reports the result. The save itself finishes at once and stores nothing. The page
// is clicked once before it is returned, so it opens with its refusal message.
static Task<> savePorts(int, int) {
    co_return;
}

class PortsPage : public PageColumn {
public:
    explicit PortsPage(QWidget* window)
        : PageColumn(window)
        , m_socks(new FormTextField({u"SOCKS 端口", u"SOCKS port"}))
        , m_http(new FormTextField({u"HTTP 端口", u"HTTP port"}))
        , m_save(new AppButton(ButtonKind::filled, {u"保存", u"Save"})) {
        auto* fields = new QWidget;
        auto* column = new QVBoxLayout(fields);
        column->setContentsMargins({});
        column->setSpacing(16);
        for (FormTextField* field : {m_socks, m_http}) {
            field->setNumber(65535);
            column->addWidget(field);
        }
        m_socks->setText(QStringLiteral("21080"));
        m_http->setMessage({u"1024 到 65535 之间", u"Between 1024 and 65535"});
        m_http->setInputAction(FormTextField::InputAction::done);
        column->addWidget(m_save);
        auto* section =
            new SectionCard({u"本地代理", u"Local proxy"}, {u"供其他程序使用", u"For other programs"});
        section->add(fields);
        setGreatestWidth(560);
        add(section);
        // Enter goes through the button and not straight to save(), so a disabled button holds it
        // back as well.
        connect(m_http, &FormTextField::submitted, m_save, &QPushButton::click); // which may be busy
        connect(m_save, &QPushButton::clicked, this, &PortsPage::save);
    }

    TaskScope& taskScope() { return m_scope; }

private:
    ScopedTask save() {
        // Ports are compared as text. toInt() gives 0 for empty or non-numeric text, so those fall
        // under the lower limit too; 1024 itself passes.
        if (m_http->text() == m_socks->text() || m_http->text().toInt() < 1024) {
            m_http->setMessage({u"请输入另一个端口，1024 或以上", u"Enter another port, 1024 or above"},
                               true);
            co_return;
        }
        // Lives in the coroutine's frame, so it lasts across the co_await and ends on success and
        // failure alike. Refused input returns before it is made.
        const Busy busy(m_save);
        try {
            co_await savePorts(m_socks->text().toInt(), m_http->text().toInt());
            showAppSnackBar(this, {u"已保存", u"Saved"}, SnackBarKind::success);
        } catch (const std::exception&) {
            // Passes on the exception in flight with its full type, which the base class reference
            // alone would not show.
            showFailure(this, std::current_exception(), u"local-proxy-ports");
        }
    }

    FormTextField* m_socks;
    FormTextField* m_http;
    AppButton* m_save;
    TaskScope m_scope;
};

QWidget* trialFormPage(QWidget* window) {
    auto* page = new PortsPage(window);
    // The HTTP field has been given no text, which reads as 0, so this click ends in the refusal.
    page->findChild<AppButton*>()->click();
    return page;
}

} // namespace vossik
