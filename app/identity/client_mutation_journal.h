// Remembers changes that were sent to the service until their outcome is known, so that a repeat after a
// crash or a lost answer is the same operation and not a second one.
#pragma once

#include "identity/identity_storage.h"

#include <map>

namespace vossik {

// Records are objects with a key each. Whoever sends the changes knows what stands in them.
class ClientMutationJournal {
public:
    explicit ClientMutationJournal(IdentityStorage& storage);

    Task<std::map<QString, Json>> readClientMutations(DeviceScope scope);
    // Gives the record that is stored now: this one, or the one that was there before.
    Task<Json> persistClientMutationIfAbsent(DeviceScope scope, QString key, Json record);
    // Removes this very record; another one under the key stays.
    Task<> removeClientMutation(DeviceScope scope, QString key, Json record);
    // Gives each record to `keeps`, which may change it, and removes those that it refuses; all in one step.
    Task<> revise(DeviceScope scope, std::function<bool(Json& record)> keeps);

private:
    IdentityStorage& m_storage;
};

} // namespace vossik
