// What one administrator's session does. Changes that belong together are kept until "commit" and
// carried out then in one step; before that each is tried, with those before it, and undone, so
// that its answer is right and nobody else waits.
#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/secret.h"
#include "options/policy/policy_set.h"
#include "storage/admin/command.h"
#include "storage/admin/command_answer.h"
#include "storage/catalogue/object_changes.h"
#include "storage/object_store.h"
#include "storage/settings/settings_in_force.h"

namespace zar {

// For commands that only ask.
class AdminQuestion {
public:
    ObjectStore& store;
    ObjectCatalogue& catalogue;  // with what the session has changed and not committed yet
    const PolicySet& policy;
    CommandAnswer& answer;
    SettingsInForce& settings;

    std::uint16_t fail(std::string_view why) const;
    std::uint16_t fail(Rc rc) const;  // of the server itself
};

// For commands that change something, inside one transaction.
class AdminChanges {
public:
    ObjectStore& store;
    ObjectCatalogue& catalogue;
    ObjectChanges& objects;
    PolicySet policy;
    std::set<std::u16string> classes;  // of the policy that were changed
    const Seconds now;
    bool asks = false;  // it only says what it would remove
    std::string said;
    std::set<std::pair<std::int64_t, Seconds>> passwords{};  // that were given, with their nodes

    std::uint16_t fail(std::string_view why);
    std::uint16_t fail(Rc rc);
    std::uint16_t done(std::string_view what);
    std::uint16_t removed(const std::string& what);
};

// As people type it.
std::u16string inCapitals(std::string_view name);
// As they see and type it.
std::string shownName(const StoredFileSpace& fileSpace);

class Administration {
public:
    Administration(ObjectStore& store, SettingsInForce& settings) : store_(store), settings_(settings) {}

    enum class Commit : bool { no, yes };
    enum class Confirm : bool { no, yes };
    // The result of the command, whose answer has no end yet.
    std::uint16_t run(const Secret& text, Commit commit, Confirm confirm, CommandAnswer& answer);
    // Who has given a node its password knows it.
    bool hasSetPassword(std::int64_t node, Seconds when) const { return passwords_.contains({node, when}); }

private:
    static constexpr std::size_t mostPending = 2'000;  // each is tried with all before it

    std::uint16_t ask(const AdminCommand& command, CommandAnswer& answer);
    // All that is pending, and one more.
    std::uint16_t change(const AdminCommand* last, Commit commit, bool asks, CommandAnswer& answer);

    ObjectStore& store_;
    SettingsInForce& settings_;
    std::vector<AdminCommand> pending_;
    std::set<std::pair<std::int64_t, Seconds>> passwords_;
};

}  // namespace zar
