/*
 * The test opens a link through the launcher plugin while the core's secret is in the environment.
 * A handler object takes the place of the desktop's program and notes whether it can see the
 * variable.
 */
#include "engine/plugins/url_launcher.h"

#include "base/command_runner.h"
#include "engine/engine.h"
#include "engine/plugins/register_plugins.h"
#include "engine/registrar.h"
#include "engine/view.h"
#include <QDesktopServices>
#include <gtest/gtest.h>

namespace vossik {

class LinkProgram : public QObject {
    Q_OBJECT

public:
    bool isOpened = false;
    bool seesSecret = false;

public Q_SLOTS:
    void open(const QUrl&) {
        isOpened = true;
        // Looked up while the link is being opened, since a program started at that moment would
        // inherit this environment.
        seesSecret = qEnvironmentVariableIsSet(coreSecretVariable);
    }
};

TEST(UrlLauncher, KeepsTheSecretOfTheCoreFromTheOpenedProgram) {
    View view{800, 600};
    Engine engine{view, EngineProject(L"data")};
    registerUrlLauncher(engine.registrarForPlugin("url_launcher"));
    auto* const launcher = dynamic_cast<UrlLauncher*>(engine.registrarForPlugin("url_launcher").plugin());
    const QString scheme = QStringLiteral("test");
    LinkProgram program;
    // Qt calls the handler by the name of its slot, so open has to stay a slot with this name.
    QDesktopServices::setUrlHandler(scheme, &program, "open");
    qputenv(coreSecretVariable, "secret");
    EXPECT_TRUE(launcher->open(QUrl(QStringLiteral("test:link"))));
    // The secret is hidden only during the opening and must be back afterwards with the same
    // value.
    EXPECT_EQ(qgetenv(coreSecretVariable), "secret");
    qunsetenv(coreSecretVariable);
    QDesktopServices::unsetUrlHandler(scheme);
    EXPECT_TRUE(program.isOpened);
    EXPECT_FALSE(program.seesSecret);
}

} // namespace vossik

#include "url_launcher_test_linux.moc"
