/*
 * Fills a table of cluster functions by name and wraps them so that callers get Win32 codes,
 * strings of the right size and handles that close themselves. The wrappers reach the table
 * through clusterFunctions(), so a table must be present before a cluster can be opened. Texts
 * pass through readClusterText(), which repeats a call until its buffer suffices, and lists
 * through forEachIn(), which asks for one item after another until the list ends or the visitor
 * stops it.
 */
#include "cluster/functions.h"

#include "base/current.h"
#include "base/trace/trace.h"

namespace zar {
namespace {

// Characters of the first attempt, without the terminating null.
constexpr DWORD usualLength = 255;

// A function that isn't found sets its slot to null, which callCluster() later turns into
// clusterFunctionMissing.
template <class Function>
bool find(HMODULE library, const char* name, Function*& slot) {
    slot = reinterpret_cast<Function*>(GetProcAddress(library, name));
    if (!slot) ZAR_TRACE(TR_CLUSTER, "the cluster's library lacks %s\n", name);
    return slot;
}

using VisitItem = std::function<bool(DWORD kind, const std::u16string& name)>;

// The end of the list counts as success, and so does a visitor that answers false. A caller that
// stops because of an error has to keep that error itself.
template <class Function>
DWORD forEachIn(HANDLE list, Function* next, const VisitItem& visit) {
    for (DWORD index = 0;; ++index) {
        DWORD kind = 0;
        std::u16string name;
        const DWORD error = readClusterText(
            [&](WCHAR* buffer, DWORD* length) {
                // The index stays the same when readClusterText() asks again, so a name too long
                // for the first buffer is read anew and not skipped.
                return callCluster(next, list, index, &kind, buffer, length);
            },
            name);
        if (error) return error == ERROR_NO_MORE_ITEMS ? ERROR_SUCCESS : error;
        if (!visit(kind, name)) return ERROR_SUCCESS;
    }
}

// Takes the bytes as UTF-16 up to the first null, or all of them when there is none. The halved
// size drops an odd last byte, and no bytes give an empty text.
std::u16string textOf(const std::vector<BYTE>& bytes) {
    std::u16string text(bytes.size() / 2, u'\0');
    std::copy_n(bytes.begin(), text.size() * 2, reinterpret_cast<BYTE*>(text.data()));
    return text.substr(0, text.find(u'\0'));
}

}  // namespace

bool ClusterFunctions::dsLoadFuncPtrs(HMODULE library, const OsVersion& version) {
    bool complete = true;
// find() stands before the test of `wanted`, so each slot is filled where possible, even for
// functions that this version needn't have and after another was missed.
#define ZAR_FIND(name, wanted) \
    if (!find(library, #name, name) && (wanted)) complete = false;
    ZAR_CLUSTER_FUNCTIONS(ZAR_FIND)
#undef ZAR_FIND
    return complete;
}

// Falls back to a table of nulls, so callers never have to test whether a cluster library was
// loaded.
const ClusterFunctions& clusterFunctions() {
    static const ClusterFunctions none;
    const ClusterFunctions* const present = current<ClusterFunctions>();
    return present ? *present : none;
}

DWORD dsOpenCluster(OpenedCluster& cluster) {
    // A null name means the cluster to which this machine belongs.
    return cluster.open(clusterFunctions().OpenCluster, nullptr);
}

DWORD dsOpenClusterResource(const OpenedCluster& cluster, const std::u16string& name,
                            OpenedResource& resource) {
    return resource.open(clusterFunctions().OpenClusterResource, cluster.get(), name.c_str());
}

DWORD dsOpenClusterGroup(const OpenedCluster& cluster, const std::u16string& name, OpenedGroup& group) {
    return group.open(clusterFunctions().OpenClusterGroup, cluster.get(), name.c_str());
}

// `ask` gets the room in characters, including the null, and must leave the length of the text
// there when it answers ERROR_MORE_DATA. After any error the text is empty.
DWORD readClusterText(const std::function<DWORD(WCHAR*, DWORD*)>& ask, std::u16string& text) {
    text.clear();
    for (DWORD needed = usualLength;;) {
        std::u16string room(std::size_t{needed} + 1, u'\0');
        DWORD length = needed + 1;
        const DWORD error = ask(room.data(), &length);
        // The first attempt offers 256 characters. For a name of 300 the length comes back as 300,
        // and the second attempt offers 301. A reported length that isn't above `needed` ends the
        // loop with the error.
        if (error == ERROR_MORE_DATA && length > needed) {
            needed = length;
            continue;
        }
        if (!error) text = room.substr(0, room.find(u'\0'));
        return error;
    }
}

DWORD forEachInCluster(const OpenedCluster& cluster, DWORD kinds,
                       const std::function<bool(DWORD, const std::u16string&)>& visit, const char** asked) {
    const ClusterFunctions& functions = clusterFunctions();
    OpenedList list;
    // Set before each of the two calls, so that after a failure it names the one that failed.
    if (asked) *asked = "ClusterOpenEnum()";
    if (const DWORD error = list.open(functions.ClusterOpenEnum, cluster.get(), kinds)) return error;
    if (asked) *asked = "ClusterEnum()";
    return forEachIn(list.get(), functions.ClusterEnum, visit);
}

DWORD resourcesOfGroup(const OpenedGroup& group, std::vector<std::u16string>& names) {
    const ClusterFunctions& functions = clusterFunctions();
    // The names are replaced, not added to. After an error in the middle of the list those read so
    // far remain.
    names.clear();
    OpenedGroupList list;
    if (const DWORD error =
            list.open(functions.ClusterGroupOpenEnum, group.get(), DWORD{clusterItem::contained}))
        return error;
    return forEachIn(list.get(), functions.ClusterGroupEnum, [&](DWORD, const std::u16string& name) {
        names.push_back(name);
        return true;
    });
}

DWORD askResource(const OpenedResource& resource, DWORD code, std::vector<BYTE>& answer) {
    answer.resize(1024);
    for (DWORD needed = 0;;) {
        const auto room = static_cast<DWORD>(answer.size());
        const DWORD error = callCluster(clusterFunctions().ClusterResourceControl, resource.get(), nullptr,
                                        code, nullptr, DWORD{0}, answer.data(), room, &needed);
        // The answer starts with 1024 bytes of room; if 1500 are needed, it grows to 1500 and the
        // resource is asked again.
        if (error == ERROR_MORE_DATA && needed > room) {
            answer.resize(needed);
            continue;
        }
        // Cuts the buffer to the bytes that were written. An error leaves it empty, on which
        // DsGetResourcecType() relies for its empty text.
        answer.resize(error ? 0 : std::min(needed, room));
        return error;
    }
}

std::u16string DsGetResourcecType(const OpenedResource& resource) {
    std::vector<BYTE> answer;
    const DWORD error = askResource(resource, resourceControl::getResourceType, answer);
    if (error) ZAR_TRACE(TR_CLUSTER, "a resource does not tell its type, error %u\n", error);
    return textOf(answer);
}

DWORD dsGetClusterInformation(const OpenedCluster& cluster, std::u16string& name) {
    return readClusterText(
        [&](WCHAR* buffer, DWORD* length) {
            CLUSTERVERSIONINFO version;
            return callCluster(clusterFunctions().GetClusterInformation, cluster.get(), buffer, length,
                               &version);
        },
        name);
}

DWORD dsGetMSClusterName(std::u16string& name) {
    OpenedCluster cluster;
    const DWORD error = dsOpenCluster(cluster);
    return error ? error : dsGetClusterInformation(cluster, name);
}

DWORD dsGetClusterResourceState(const OpenedResource& resource, DWORD& state, std::u16string& node) {
    constexpr DWORD missing = 10;
    auto* const ask = clusterFunctions().GetClusterResourceState;
    // Tested here and not left to callCluster(), because this function has its own answer for a
    // missing one.
    if (!ask) return missing;
    return readClusterText(
        [&](WCHAR* buffer, DWORD* length) {
            state = ask(resource.get(), buffer, length, nullptr, nullptr);
            // The call returns a state, while readClusterText() understands errors. The unknown
            // state is therefore exchanged for the last error, so that ERROR_MORE_DATA leads to
            // another attempt with more room.
            return state == unknownClusterState ? GetLastError() : DWORD{ERROR_SUCCESS};
        },
        node);
}

DWORD dsGetClusterGroupState(const OpenedGroup& group, std::u16string& node) {
    DWORD state = unknownClusterState;
    const DWORD error = readClusterText(
        [&](WCHAR* buffer, DWORD* length) {
            state = callCluster(clusterFunctions().GetClusterGroupState, group.get(), buffer, length);
            return state == unknownClusterState ? GetLastError() : DWORD{ERROR_SUCCESS};
        },
        node);
    // The state alone tells the caller of a failure; the error code is dropped.
    return error ? unknownClusterState : state;
}

DWORD dsGetNodeClusterState(const std::u16string& node, DWORD& state, std::u16string& stateName) {
    // Both results are reset first, so after an error the state is unknown and its name empty.
    stateName.clear();
    state = unknownClusterState;
    const DWORD error = callCluster(clusterFunctions().GetNodeClusterState, node.c_str(), &state);
    if (error) return error;
    stateName = state == nodeClusterState::notInstalled    ? u"ClusterStateNotInstalled"
                : state == nodeClusterState::notConfigured ? u"ClusterStateNotConfigured"
                : state == nodeClusterState::notRunning    ? u"ClusterStateNotRunning"
                : state == nodeClusterState::running       ? u"ClusterStateRunning"
                                                           : u"Undefined";
    return ERROR_SUCCESS;
}

DWORD dsGetClusterQuorumResource(const OpenedCluster& cluster, std::u16string& resource,
                                 std::u16string& device) {
    auto* const ask = clusterFunctions().GetClusterQuorumResource;
    // One call yields two texts, but readClusterText() can enlarge only one buffer. So the cluster
    // is asked twice, each time with one text in the growing buffer and the other in a fixed one
    // that is thrown away.
    const auto half = [&](bool isDevice) {
        // `isDevice` is copied because the inner function runs after the outer one has returned.
        return [&, isDevice](WCHAR* buffer, DWORD* length) {
            // The other text gets room that suffices for any name.
            std::u16string other(4096, u'\0');
            DWORD otherLength = 4096, logSize = 0;
            return isDevice
                       ? callCluster(ask, cluster.get(), other.data(), &otherLength, buffer, length, &logSize)
                       : callCluster(ask, cluster.get(), buffer, length, other.data(), &otherLength,
                                     &logSize);
        };
    };
    const DWORD error = readClusterText(half(false), resource);
    // When the resource can't be told, the device isn't asked for and keeps its old value.
    return error ? error : readClusterText(half(true), device);
}

}  // namespace zar
