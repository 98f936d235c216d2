// Stages of the start that are named in one place alone. All others stand where they are reached.
#pragma once

#include <QString>

namespace vossik::startupStage {

inline const QString toolkitReady = QStringLiteral("toolkit.ready");
inline const QString screenBuilt = QStringLiteral("ui.running");
inline const QString firstFrame = QStringLiteral("ui.first_frame");

} // namespace vossik::startupStage
