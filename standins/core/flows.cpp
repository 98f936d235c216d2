#include "flows.h"
#include <algorithm>

namespace standin {

void FlowLog::add(const Json& record) {
    Flow flow{record.at("flow_id"), encode(record)};
    const std::scoped_lock lock(m_mutex);
    if (m_flows.size() == capacity) {
        m_dropped += m_flows.front().acknowledged ? 0 : 1;
        m_flows.pop_front();
    }
    m_flows.push_back(std::move(flow));
}

std::string FlowLog::recent(size_t limit) const {
    const std::scoped_lock lock(m_mutex);
    std::string list;
    for (size_t i = m_flows.size() - std::min(limit, m_flows.size()); i < m_flows.size(); ++i) {
        list += (list.empty() ? "" : ",") + m_flows[i].text;
    }
    return "{\"flows\":[" + list + "]}";
}

std::string FlowLog::pending(size_t limit) const {
    const std::scoped_lock lock(m_mutex);
    std::string list;
    size_t count = 0;
    for (const Flow& flow : m_flows) {
        if (!flow.acknowledged && count++ < limit) {
            list += (list.empty() ? "" : ",") + flow.text;
        }
    }
    return "{\"flows\":[" + list + "],\"pending\":" + std::to_string(count) +
           ",\"dropped\":" + std::to_string(m_dropped) + "}";
}

int FlowLog::acknowledge(const Json& keys) {
    if (!keys.is_array() || keys.empty() || keys.size() > 500) {
        throw Failure("expected 1 to 500 flow keys");
    }
    const std::scoped_lock lock(m_mutex);
    for (const Json& key : keys) {
        const std::string id = textOf(key, "flow_id");
        if (id.size() != 32 || numberOf(key, "record_revision") < 1) {
            throw Failure("a flow key is malformed");
        }
        const auto flow = std::ranges::find(m_flows, id, &Flow::id);
        if (flow != m_flows.end()) {
            flow->acknowledged = true;
        }
    }
    return static_cast<int>(keys.size());
}

} // namespace standin
