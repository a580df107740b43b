// A cluster that a text in `outside` describes. It answers the functions of cluster_api.h; changes last
// as long as this process.
//
//     cluster    Harbour
//     quorum     Witness                 the resource that decides who goes on
//     spare      Available Storage       the group of disks that nobody uses
//     save       cp -r /srv/cluster/. "$TO"
//     load       cp -r "$FROM"/. /srv/cluster
//
//     node       north
//     node       south
//     state      down                    up; paused, absent
//     start      ssh south systemctl start clussvc
//
//     group      Books
//     owner      north                   the first node
//     resource   Books Disk              belongs to the group above it
//     type       Physical Disk
//     signature  0x1234ABCD              or `guid {...}`
//     volume     F:                      or \\?\Volume{...}\ for one without a letter
//     resource   Virtual Machine web
//     type       Virtual Machine
//     property   VmID 8D1F
//     needs      Books Disk
//     slow       3                       changes take so many questions for the state
//
// Commands may stand by whatever they change: start, stop, online, offline, maintain, destroy, checkpoint.
// They find its name in NAME. One that fails can print the Win32 code to answer.
#pragma once

#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/cluster/cluster_api.h"
#include "platform/processes/libraries.h"
#include "platform/snapshots/texts.h"

namespace zar {

struct ClusterItem {
    DWORD kind = 0;  // clusterItem
    std::u16string name, id;
    TextPart text;
    std::u16string type;          // of a resource
    DWORD state = 0;              // nodeState, resourceState or groupState
    ClusterItem* home = nullptr;  // the group of a resource, the node of a group
    std::vector<ClusterItem*> needs;
    std::vector<BYTE> properties;
    ClusterMaintenance maintenance;
    DWORD coming = 0;        // the state that it goes to
    unsigned remaining = 0;  // questions until it is there
    bool deleted = false;
};

class DescribedCluster {
public:
    explicit DescribedCluster(std::string_view text);

    const TextPart& head() const { return head_; }
    std::u16string name() const;

    // Guards all items.
    std::mutex& mutex() { return mutex_; }
    ClusterItem* find(DWORD kind, std::u16string_view name);
    std::vector<ClusterItem*> all(DWORD kinds) const;
    std::vector<ClusterItem*> resourcesOf(const ClusterItem& group) const;
    ClusterItem& add(DWORD kind, std::u16string_view name);
    DWORD stateOf(ClusterItem& item);
    // Runs the command `word`, if there is one; ERROR_IO_PENDING when the state comes later.
    DWORD change(ClusterItem& item, std::string_view word, DWORD state);

private:
    void describe(ClusterItem& item);

    TextPart head_;
    std::mutex mutex_;
    std::vector<std::unique_ptr<ClusterItem>> items_;
};

bool sameName(std::u16string_view one, std::u16string_view other);  // without case
// Where those look who know an identifier only.
void nameInRegistry(const ClusterItem& item);
DWORD runFor(const TextPart& text, std::string_view word, std::vector<NamedText> variables);
// What the last command that failed on this thread had to say, for people.
std::string& lastSaid();

// That of the current machine; null without a text.
DescribedCluster* describedCluster();

std::span<const LibraryFunction> clusterLibrary();          // "clusapi.dll"
std::span<const LibraryFunction> resourceUtilityLibrary();  // "resutils.dll"

// The cluster's service on a node: SERVICE_RUNNING or SERVICE_STOPPED, or ERROR_SERVICE_DOES_NOT_EXIST.
DWORD clusterServiceState(const WCHAR* node, DWORD& state);
DWORD switchClusterService(const WCHAR* node, bool on);

}  // namespace zar
