// A page of each usual kind, made of the shared elements alone: patterns for new screens.
#pragma once

class QWidget;

namespace vossik {

QWidget* trialListPage(QWidget* window);
QWidget* trialSettingsPage(QWidget* window);
QWidget* trialFormPage(QWidget* window);
QWidget* trialDashboardPage(QWidget* window);

} // namespace vossik
