// Downloads a long list of entries page by page. Pages that the service has not changed are taken from the
// last whole download.
#pragma once

#include "base/async/task.h"
#include "base/json.h"

#include <functional>
#include <map>

namespace vossik {

class EntryPageCache {
public:
    // Gives all pages as one document, or fails with a FormatError; then the former pages stay. `isWanted` is
    // asked before and after each request.
    Task<Json> downloadPaged(bool isFresh, std::function<bool()> isWanted,
                             std::function<Task<Json>(Json parameters)> request);
    void clear() { m_pages.clear(); }

private:
    std::map<std::int64_t, Json> m_pages; // by their cursors
};

} // namespace vossik
