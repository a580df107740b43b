// All databases of the repository, for the sessions of one process: one of each file, however many
// use it, and one session at a time works with them. Nobody sends anything meanwhile.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "vserver/repository/object_database.h"
#include "vserver/repository/policy_database.h"

namespace zar {

class vsLqContext {
public:
    // The databases lie in a directory of their own below the root.
    explicit vsLqContext(std::u16string root) : root_(std::move(root)) {}
    ~vsLqContext();

    // A node's databases stay open, and closed to other processes, until the last session is over.
    void sessionBegins();
    void sessionEnds();

    struct Node {
        Node(const std::u16string& path, const std::u16string& name);
        Rc open();
        // All that it changes, or nothing when it fails.
        Rc change(const std::function<Rc()>& work);

        lqDbFilespaceDatabase fileSpaces;
        lqDbObjectDatabase objects;
        bool isThinned = false;  // everything was, since the start
    };
    // rc::invalidParameter for a name that no node can have, rc::timedOut while another process is there.
    Rc withNode(std::u16string_view node, const std::function<Rc(Node& node)>& work);
    // Each database by itself: one that can't be opened is passed over.
    void withEach(std::u16string_view node, const std::function<void(LqDatabase& database)>& work);
    // Only while it works: other processes wait for it.
    Rc withPolicy(const std::function<Rc(lqDbNodeProxyDatabase& policy)>& work);
    // As it was when a session began or changed it.
    using Policy = std::shared_ptr<const std::vector<PolicyEntry>>;
    Rc policy(Policy& entries);

    // What changes in the policy and of nodes from now on stays with the next commit, or is undone.
    void beginPolicyChanges();
    Rc endPolicyChanges(bool keeps);

    const std::u16string& root() const { return root_; }
    static bool isNodeName(std::u16string_view name);

private:
    Node& nodeOf(std::u16string_view name);  // the caller holds the mutex
    std::u16string directory() const { return root_ + u"\\.KrvLqDatabases"; }

    const std::u16string root_;
    std::mutex mutex_;
    int sessions_ = 0;
    std::map<std::u16string, std::unique_ptr<Node>, std::less<>> nodes_;
    std::mutex policyMutex_;  // taken after the other
    std::unique_ptr<lqDbNodeProxyDatabase> policyDatabase_;
    bool changesPolicy_ = false;  // and may undo it
    Policy policy_;
};

// Below the option VSSALTSTAGINGDIR, or the program's own folder.
std::u16string vssGetStagingDir();

}  // namespace zar
