// The sheets of the gallery: each shows some shared elements in all their states.
#pragma once

#include <QList>
#include <QString>
#include <functional>

class QWidget;

namespace vossik {

struct Sheet {
    QString name;
    std::function<QWidget*(QWidget* window)> build;
    int height = 760; // that shows all of it
};

const QList<Sheet>& gallerySheets();

QWidget* choicesSheet(QWidget* window);
QWidget* settingRowsSheet(QWidget* window);
QWidget* listsSheet(QWidget* window);
QWidget* noticesSheet(QWidget* window);
QWidget* valuesSheet(QWidget* window);
QWidget* sidePanelSheet(QWidget* window);
QWidget* bottomSheetSheet(QWidget* window);
QWidget* signInSheet(QWidget* window);
QWidget* signInAgainSheet(QWidget* window);
QWidget* refusedSignInSheet(QWidget* window);
QWidget* registrationSheet(QWidget* window);
QWidget* resetPasswordSheet(QWidget* window);
QWidget* qrLoginSheet(QWidget* window);
QWidget* expiredQrLoginSheet(QWidget* window);

// The pages for every day, in their usual states.
QList<Sheet> homeSheets();
QList<Sheet> accountSheets();
QList<Sheet> shopSheets();
// What stands above them, and around them.
QList<Sheet> homeNoticeSheets();
// The settings with their dialogs, and the tools.
QList<Sheet> settingsPageSheets();
QList<Sheet> rulePageSheets();

} // namespace vossik
