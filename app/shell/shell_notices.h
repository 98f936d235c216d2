// What work behind the pages has to tell the user, whichever page is open. The window shows it.
#pragma once

#include "ui/common/error_display.h"
#include "ui/common/feedback_toast.h"

namespace vossik {

struct ShellNotice {
    SnackBarKind kind = SnackBarKind::info;
    UiText text;
};
using ShellNotices = Stream<ShellNotice>;

} // namespace vossik
