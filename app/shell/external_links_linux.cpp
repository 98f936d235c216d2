#include "shell/external_links.h"

namespace vossik {

std::optional<Command> commandThatOpens(const QUrl&) {
    return std::nullopt;
}

} // namespace vossik
