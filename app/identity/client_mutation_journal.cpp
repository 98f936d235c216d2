#include "identity/client_mutation_journal.h"

#include "base/error.h"

namespace vossik {

namespace {

// The operations of a scope's entry; none when there is no entry.
const Json* operationsIn(const std::optional<Json>& entry) {
    if (!entry)
        return nullptr;
    const Json* operations = member(*entry, "operations");
    if (!operations || !operations->is_object())
        throw StateError(QStringLiteral("invalid persisted client mutation journal"));
    return operations;
}

} // namespace

ClientMutationJournal::ClientMutationJournal(IdentityStorage& storage)
    : m_storage(storage) {}

Task<std::map<QString, Json>> ClientMutationJournal::readClientMutations(DeviceScope scope) {
    const std::optional<Json> entry =
        co_await m_storage.readScopedIdentityEntry(IdentitySlot::mutationOperations, scope);
    std::map<QString, Json> records;
    if (const Json* operations = operationsIn(entry))
        for (const auto& [name, record] : operations->items())
            records.emplace(QString::fromStdString(name), record);
    co_return records;
}

Task<Json> ClientMutationJournal::persistClientMutationIfAbsent(DeviceScope scope, QString key, Json record) {
    const std::string name = vossik::key(key);
    co_await m_storage.change(IdentitySlot::mutationOperations, scope,
                              [scope, name, record](std::optional<Json>& entry) {
                                  const Json* operations = operationsIn(entry);
                                  if (operations && operations->contains(name))
                                      return;
                                  if (!entry)
                                      entry = Json({{"airport", scope.airportId},
                                                    {"device", scope.deviceId},
                                                    {"operations", Json::object()}});
                                  (*entry)["operations"][name] = record;
                              });
    const std::map<QString, Json> stored = co_await readClientMutations(scope);
    const auto found = stored.find(key);
    if (found == stored.end())
        throw StateError(QStringLiteral("client mutation operation persistence not durable"));
    co_return found->second;
}

Task<> ClientMutationJournal::removeClientMutation(DeviceScope scope, QString key, Json record) {
    return m_storage.change(IdentitySlot::mutationOperations, std::move(scope),
                            [name = vossik::key(key), record](std::optional<Json>& entry) {
                                const Json* operations = operationsIn(entry);
                                const Json* stored = operations ? member(*operations, name) : nullptr;
                                if (!stored || *stored != record)
                                    return;
                                (*entry)["operations"].erase(name);
                                if ((*entry)["operations"].empty())
                                    entry.reset();
                            });
}

Task<> ClientMutationJournal::revise(DeviceScope scope, std::function<bool(Json& record)> keeps) {
    return m_storage.change(IdentitySlot::mutationOperations, std::move(scope),
                            [keeps](std::optional<Json>& entry) {
                                if (!operationsIn(entry))
                                    return;
                                Json kept = Json::object();
                                for (auto& [name, record] : (*entry)["operations"].items())
                                    if (keeps(record))
                                        kept[name] = std::move(record);
                                if (kept.empty())
                                    entry.reset();
                                else
                                    (*entry)["operations"] = std::move(kept);
                            });
}

} // namespace vossik
