// The core's library as opened from its file, and the texts that it hands out.
#pragma once

#include "base/error.h"

#include <QByteArray>
#include <QStringList>
#include <memory>
#include <optional>
#include <vector>

namespace vossik {

// Opening it again by the same path gives the same library. It is never unloaded, since the core's own
// threads run in it.
class CoreLibrary {
public:
    // Fails with a SystemError.
    explicit CoreLibrary(const QString& path);

    // Null when the library does not export it.
    template <class Signature>
    Signature* find(const char* name) const {
        return reinterpret_cast<Signature*>(address(name));
    }
    // The first of the names that the library exports; fails with a StateError when it has none of them.
    template <class Signature>
    Signature* get(const std::vector<const char*>& names) const {
        QStringList missing;
        for (const char* name : names) {
            if (const auto function = find<Signature>(name))
                return function;
            missing += QString::fromLatin1(name);
        }
        throw StateError(QStringLiteral("Missing FFI symbol(s): ") + missing.join(QStringLiteral(", ")));
    }

private:
    void* address(const char* name) const;

    void* m_handle;
};

// Copies a text result of the core and gives it back with `release`; none for null. Every text result goes
// through here.
std::optional<QByteArray> takeBytes(char* text, void (*release)(char*));
// The same as text; none also for what is no UTF-8.
std::optional<QString> takeText(char* text, void (*release)(char*));

// Nobody can write or replace the file while the result lives, where the system knows such locks. Fails with
// a SystemError.
std::shared_ptr<void> holdUnchanged(const QString& path);

// Where the system looks for a library by its name, beside the program's own folder.
QStringList systemLibraryFolders();

} // namespace vossik
