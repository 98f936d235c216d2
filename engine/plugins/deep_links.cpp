#include "engine/plugins/deep_links.h"

namespace vossik {

QString linkAmong(const std::vector<std::string>& arguments) {
    for (const std::string& argument : arguments)
        if (const QString text = QString::fromStdString(argument);
            text.startsWith(u"tolvenarx:", Qt::CaseInsensitive))
            return text;
    return {};
}

} // namespace vossik
