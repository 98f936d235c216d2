#include "tunnel/egress/guarded_folder.h"

#include <QDir>
#include <QFileInfo>
#include <memory>
#include <windows.h>

#include <sddl.h> // needs the one above

namespace vossik {

namespace {

// Windows takes no file for a link that it must not follow unless it is asked to open the link itself.
constexpr DWORD plainFile = FILE_FLAG_OPEN_REPARSE_POINT | FILE_ATTRIBUTE_NORMAL;

[[noreturn]] void failToDescribe(const char* function) {
    throw SystemError(QStringLiteral("OS Error: %1 failed, errno = %2")
                          .arg(QString::fromLatin1(function))
                          .arg(GetLastError()));
}

// In the form that may be longer than 260 characters.
std::wstring native(const QString& path) {
    const QString name = QDir::toNativeSeparators(path);
    const bool isInNetwork = name.startsWith(QStringLiteral("\\\\"));
    return (isInNetwork ? QStringLiteral("\\\\?\\UNC") + name.sliced(1) : QStringLiteral("\\\\?\\") + name)
        .toStdWString();
}

HANDLE handleOf(std::intptr_t handle) {
    return reinterpret_cast<HANDLE>(handle);
}

struct Closer {
    using pointer = HANDLE;
    void operator()(HANDLE handle) const { CloseHandle(handle); }
};
struct Freer {
    void operator()(void* memory) const { LocalFree(memory); }
};

std::wstring currentUserSid() {
    HANDLE opened = nullptr;
    if (!OpenProcessToken(GetCurrentProcess(), TOKEN_QUERY, &opened))
        failToDescribe("OpenProcessToken");
    const std::unique_ptr<HANDLE, Closer> token(opened);
    DWORD size = 0;
    GetTokenInformation(token.get(), TokenUser, nullptr, 0, &size);
    if (size == 0)
        failToDescribe("GetTokenInformation size query");
    std::vector<std::max_align_t> user(size / sizeof(std::max_align_t) + 1);
    if (!GetTokenInformation(token.get(), TokenUser, user.data(), size, &size))
        failToDescribe("GetTokenInformation");
    wchar_t* text = nullptr;
    if (!ConvertSidToStringSidW(reinterpret_cast<const TOKEN_USER*>(user.data())->User.Sid, &text))
        failToDescribe("ConvertSidToStringSidW");
    const std::unique_ptr<wchar_t, Freer> sid(text);
    return sid.get();
}

// Full access for the system and for this user, and none for anybody else.
class PrivateAcl {
public:
    PrivateAcl() {
        const std::wstring text = L"D:P(A;OICI;FA;;;SY)(A;OICI;FA;;;" + currentUserSid() + L")";
        PSECURITY_DESCRIPTOR descriptor = nullptr;
        if (!ConvertStringSecurityDescriptorToSecurityDescriptorW(text.c_str(), SDDL_REVISION_1, &descriptor,
                                                                  nullptr))
            failToDescribe("ConvertStringSecurityDescriptorToSecurityDescriptorW");
        m_descriptor.reset(descriptor);
        m_attributes = {sizeof(SECURITY_ATTRIBUTES), descriptor, FALSE};
    }
    SECURITY_ATTRIBUTES* attributes() { return &m_attributes; }
    void apply(const QString& path) const {
        if (!SetFileSecurityW(native(path).c_str(),
                              PROTECTED_DACL_SECURITY_INFORMATION | DACL_SECURITY_INFORMATION,
                              m_descriptor.get()))
            throw FileSystemError(QStringLiteral("transactional egress private DACL application failed"),
                                  path, "SetFileSecurityW", int(GetLastError()));
    }

private:
    std::unique_ptr<void, Freer> m_descriptor;
    SECURITY_ATTRIBUTES m_attributes{};
};

DWORD handleAttributes(HANDLE handle, const QString& path) {
    FILE_ATTRIBUTE_TAG_INFO info{};
    if (!GetFileInformationByHandleEx(handle, FileAttributeTagInfo, &info, sizeof info))
        throw FileSystemError(QStringLiteral("transactional egress handle attributes unavailable"), path,
                              "GetFileInformationByHandleEx", int(GetLastError()));
    // Wine tells a link by its name alone.
    const DWORD ofName = GetFileAttributesW(native(path).c_str());
    if (ofName == INVALID_FILE_ATTRIBUTES)
        throw FileSystemError(QStringLiteral("transactional egress path attributes unavailable"), path,
                              "GetFileAttributesW", int(GetLastError()));
    return info.FileAttributes | ofName;
}

std::intptr_t checkedFile(HANDLE handle, const char* message, const QString& path) {
    if (handle == INVALID_HANDLE_VALUE)
        throw FileSystemError(QString::fromLatin1(message), path, "CreateFileW", int(GetLastError()));
    std::unique_ptr<HANDLE, Closer> file(handle);
    if (handleAttributes(handle, path) & FILE_ATTRIBUTE_REPARSE_POINT)
        throw FileSystemError(QStringLiteral("transactional egress handle must not be a reparse point"),
                              path);
    return reinterpret_cast<std::intptr_t>(file.release());
}

bool isMissing(DWORD code) {
    return code == ERROR_FILE_NOT_FOUND || code == ERROR_PATH_NOT_FOUND;
}

// Without a share for deletion, so that nobody can move or replace the folder meanwhile. Windows heeds that
// only of who reads in it, which a user may not do in each folder above his own.
HANDLE openFolder(const QString& path) {
    const auto open = [name = native(path)](DWORD access) {
        return CreateFileW(name.c_str(), access, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, OPEN_EXISTING,
                           FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT, nullptr);
    };
    const HANDLE reading = open(FILE_LIST_DIRECTORY | FILE_READ_ATTRIBUTES);
    return reading == INVALID_HANDLE_VALUE && !isMissing(GetLastError()) ? open(FILE_READ_ATTRIBUTES)
                                                                         : reading;
}

} // namespace

void OpenFile::fail(const char* message, const char* function) const {
    throw FileSystemError(QString::fromLatin1(message), m_path, function, int(GetLastError()));
}

OpenFile::~OpenFile() {
    if (handleOf(m_handle) != INVALID_HANDLE_VALUE)
        CloseHandle(handleOf(m_handle));
}

std::int64_t OpenFile::size() const {
    LARGE_INTEGER size{};
    if (!GetFileSizeEx(handleOf(m_handle), &size))
        fail("transactional egress file size unavailable", "GetFileSizeEx");
    return size.QuadPart;
}

std::int64_t OpenFile::readSome(char* to, std::int64_t count) const {
    DWORD read = 0;
    if (!ReadFile(handleOf(m_handle), to, DWORD(count), &read, nullptr))
        fail("transactional egress file read failed", "ReadFile");
    return read;
}

std::int64_t OpenFile::writeSome(const char* from, std::int64_t count) const {
    DWORD written = 0;
    if (!WriteFile(handleOf(m_handle), from, DWORD(count), &written, nullptr))
        fail("transactional egress file write failed", "WriteFile");
    return written;
}

void OpenFile::flush() const {
    if (!FlushFileBuffers(handleOf(m_handle)))
        fail("transactional egress file flush failed", "FlushFileBuffers");
}

void OpenFile::rewind() const {
    if (!SetFilePointerEx(handleOf(m_handle), {}, nullptr, FILE_BEGIN))
        fail("transactional egress file rewind failed", "SetFilePointerEx");
}

bool OpenFile::tryToLock() const {
    OVERLAPPED place{};
    if (LockFileEx(handleOf(m_handle), LOCKFILE_EXCLUSIVE_LOCK | LOCKFILE_FAIL_IMMEDIATELY, 0, MAXDWORD,
                   MAXDWORD, &place))
        return true;
    if (GetLastError() != ERROR_LOCK_VIOLATION)
        fail("transactional egress lock acquisition failed", "LockFileEx");
    return false;
}

GuardedFolder::GuardedFolder(const QString& path)
    : m_path(QDir::cleanPath(path)) {
    PrivateAcl acl;
    for (const QString& folder : folderChain(path)) {
        HANDLE handle = openFolder(folder);
        if (handle == INVALID_HANDLE_VALUE && isMissing(GetLastError())) {
            if (m_chain.empty())
                throw FileSystemError(
                    QStringLiteral("transactional egress directory has no existing ancestor"), m_path);
            if (!CreateDirectoryW(native(folder).c_str(), acl.attributes()) &&
                GetLastError() != ERROR_ALREADY_EXISTS)
                throw FileSystemError(
                    QStringLiteral("transactional egress private directory creation failed"), folder,
                    "CreateDirectoryW", int(GetLastError()));
            handle = openFolder(folder);
        }
        if (handle == INVALID_HANDLE_VALUE)
            throw FileSystemError(QStringLiteral("transactional egress directory guard open failed"), folder,
                                  "CreateFileW", int(GetLastError()));
        m_chain.emplace_back(reinterpret_cast<std::intptr_t>(handle), folder);
        const DWORD attributes = handleAttributes(handle, folder);
        if (!(attributes & FILE_ATTRIBUTE_DIRECTORY))
            throw FileSystemError(QStringLiteral("transactional egress path component is not a directory"),
                                  folder);
        if (attributes & FILE_ATTRIBUTE_REPARSE_POINT)
            throw FileSystemError(
                QStringLiteral("transactional egress directory chain contains a reparse point"), folder);
    }
    acl.apply(m_path);
}

std::optional<OpenFile> GuardedFolder::open(const QString& name) const {
    const QString path = pathOf(name);
    const HANDLE handle = CreateFileW(native(path).c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE,
                                      nullptr, OPEN_EXISTING, plainFile, nullptr);
    if (handle == INVALID_HANDLE_VALUE && isMissing(GetLastError()))
        return std::nullopt;
    return std::make_optional<OpenFile>(checkedFile(handle, "transactional egress file open failed", path),
                                        path);
}

OpenFile GuardedFolder::create(const QString& name) const {
    const QString path = pathOf(name);
    PrivateAcl acl;
    const HANDLE handle = CreateFileW(native(path).c_str(), GENERIC_READ | GENERIC_WRITE, 0, acl.attributes(),
                                      CREATE_NEW, plainFile, nullptr);
    return {checkedFile(handle, "transactional egress file create-new failed", path), path};
}

OpenFile GuardedFolder::openLock(const QString& name) const {
    const QString path = pathOf(name);
    PrivateAcl acl;
    const HANDLE handle =
        CreateFileW(native(path).c_str(), GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE,
                    acl.attributes(), OPEN_ALWAYS, plainFile, nullptr);
    OpenFile file(checkedFile(handle, "transactional egress lock file open failed", path), path);
    acl.apply(path);
    return file;
}

int GuardedFolder::rename(const QString& from, const QString& to, bool replaces) const {
    const DWORD flags = MOVEFILE_WRITE_THROUGH | (replaces ? MOVEFILE_REPLACE_EXISTING : 0);
    return MoveFileExW(native(pathOf(from)).c_str(), native(pathOf(to)).c_str(), flags) ? 0
                                                                                        : int(GetLastError());
}

bool GuardedFolder::isPassing(int refusal) {
    return refusal == ERROR_ACCESS_DENIED || refusal == ERROR_SHARING_VIOLATION ||
           refusal == ERROR_LOCK_VIOLATION;
}

void GuardedFolder::remove(const QString& name) const {
    DeleteFileW(native(pathOf(name)).c_str());
}

} // namespace vossik
