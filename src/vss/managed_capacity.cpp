/*
 * Adds up the data that snapshots protect, from the local versions and from the capacity objects
 * at the server. For each node asked about, the local figures are summed, while the server's
 * objects go into one list of volumes that both nodes share. To ask for a second node the session
 * is closed, renamed and checked again, and it gets its own name back before the totals are made.
 */
#include "vss/managed_capacity.h"

#include <algorithm>

#include "base/codes.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "filespace/server_corr_table.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "session/session_check.h"
#include "system/codes.h"
#include "system/machine/sys_info.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"
#include "versions/policy_manager.h"
#include "versions/server_versions.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

constexpr struct {
    std::u16string_view name;
    std::uint16_t code;
} products[] = {
    {u"Microsoft Exchange Database", 13}, {u"Microsoft SQL Database", 14}, {protectedVolumes, 18}};

// A session speaks for another node while this object lives.
class AsNode {
public:
    // The own name is copied before become() overwrites it in the session; end() needs it to go
    // back.
    AsNode(SessionObject& session, std::u16string_view node)
        : session_(session), own_(session.attr.names.asNode()) {
        result_ = become(node);
    }
    // Covers the ways out that don't call end(). The result is lost here, so whoever needs it
    // calls end() first.
    ~AsNode() { (void)end(); }
    AsNode(const AsNode&) = delete;
    AsNode& operator=(const AsNode&) = delete;

    Rc result() const { return result_; }
    Rc end() {
        // Only the first call switches back; later ones, such as the destructor's, do nothing and
        // succeed.
        if (std::exchange(ended_, true)) return {};
        return become(own_);
    }

private:
    Rc become(std::u16string_view node) {
        (void)session_.close();
        // The name changes between close() and checkSession(), so that no session begun for one
        // node goes on under the name of another.
        session_.attr.names.setAsNode(node);
        return checkSession(session_);
    }

    SessionObject& session_;
    const std::u16string own_;
    Rc result_;
    bool ended_ = false;
};

// The first number of a text that goes on behind it; what is left begins with the next separator.
bool takeNumber(std::u16string_view& text, std::uint32_t& number) {
    if (!text.starts_with(u'\\')) return false;
    // In "\12\34\C:" the next separator is at 3, so two characters from 1 are taken, "12", and
    // "\34\C:" is left. Without a further separator the rest of the text is the number.
    const std::string digits = toUtf8(text.substr(1, text.find(u'\\', 1) - 1));
    if (!readNumber(digits, number)) return false;
    text.remove_prefix(1 + digits.size());
    return true;
}

}  // namespace

// "\1\2\C:" stands for volume "C:" with 1 * 2^32 + 2 = 4294967298 bytes. After the two numbers
// there must be a separator and at least one character of a name.
void addToManagedCapacityList(std::u16string_view hl, std::vector<VolumeCapacity>& volumes) {
    std::uint32_t high = 0, low = 0;
    if (!takeNumber(hl, high) || !takeNumber(hl, low) || hl.size() < 2) return;
    const std::u16string_view volume = hl.substr(1);
    // Widened before the shift, since shifting a 32-bit value by 32 bits is undefined.
    const std::uint64_t capacity = std::uint64_t{high} << 32 | low;
    const auto found = std::ranges::find_if(
        volumes, [&](const VolumeCapacity& one) { return StriCmp(one.volume, volume) == 0; });
    // A volume that turns up again, in another file space or for another node, keeps its largest
    // figure instead of being counted twice.
    if (found == volumes.end())
        volumes.push_back({std::u16string(volume), capacity});
    else
        found->capacity = std::max(found->capacity, capacity);
}

// Adds to what is in `volumes` already. The first file space that fails ends the search, and what
// was found until then stays in the list.
Rc vssQueryManagedCapacity(SessionObject& session, std::vector<VolumeCapacity>& volumes) {
    constexpr std::string_view own = "vssQueryManagedCapacity";
    ServerCorrTable table;
    if (const Rc rc = table.ctGetTable(session); rc.failed())
        return vssFailed(own, formatText(u"ctGetTable() returned '%d'", rc), rc);
    for (const ServerCorrEntryPtr& fileSpace : table.ctGetItems()) {
        fileSpec_t spec;
        spec.fs = fileSpace->fsName;
        spec.fsID = fileSpace->fsID;
        spec.hl = u"\\*";
        spec.ll = capacityObjectName;
        spec.space.edit().fsCSType = fileSpace->isUnicode();
        Rc rc = cuBackQryEnh(session, {.spec = spec,
                                       .objType = ObjType::localDataCont,
                                       .node = session.attr.names.node(),
                                       .objState = ObjState::any});
        if (rc.ok())
            rc = forEachAnswer(BackupAnswers(session), [&](const BackupObject& object) {
                addToManagedCapacityList(object.hl, volumes);
            });
        if (rc.failed()) return vssFailed(own, formatText(u"cuBackQry() returned '%d'", rc), rc);
    }
    return {};
}

Rc vssQueryManagedCapacity(SessionObject& session, std::u16string_view asNode,
                           std::vector<VolumeCapacity>& volumes) {
    if (const Rc rc = vssQueryManagedCapacity(session, volumes); rc.failed() || asNode.empty()) return rc;
    AsNode other(session, asNode);
    // Who may not speak for it has the figures of the session's own node.
    const Rc rc = other.result().ok() ? vssQueryManagedCapacity(session, volumes) : rc::success;
    // Called by hand because the destructor would drop a failure to switch back. A failure of the
    // query itself takes precedence.
    const Rc back = other.end();
    return rc.failed() ? rc : back;
}

// Both places, for the node that the session speaks for.
static Rc addCapacity(SessionObject& session, LocalCapacity& local, std::vector<VolumeCapacity>& volumes) {
    // Filled apart from `local`, so that a failed query adds nothing to the sum.
    LocalCapacity its;
    if (const Rc rc = CLocalPolicyManager().lpmGetCapacityInfo(session, its); rc.failed()) return rc;
    local += its;
    return vssQueryManagedCapacity(session, volumes);
}

Rc vssGetCapacityInfo(SessionObject& session, std::u16string_view product, std::u16string_view asNode,
                      VssCapacity& capacity) {
    const auto known = std::ranges::find(products, product, [](const auto& one) { return one.name; });
    // Decided before anything is written to `capacity`.
    if (known == std::end(products) || testFlag(TEST_SKIPLPM)) return rc::leftOut;
    capacity.product = known->code;
    capacity.node = session.attr.names.authorizingNode();
    capacity.computer = psGetSysInfo().szComputerName;
    capacity.isCopyManager = StriCmp(session.attr.serverName, u"mirrixcopymanager") == 0;
    // addCapacity() only adds, so figures from an earlier use of the structure have to go.
    capacity.local = {};
    // One list for both nodes: a volume known to both counts once in `serverVolumes`.
    std::vector<VolumeCapacity> volumes;
    Rc rc = addCapacity(session, capacity.local, volumes);
    if (rc.ok() && !asNode.empty()) {
        AsNode other(session, asNode);
        // Who may not speak for it has the figures of the session's own node.
        if (other.result().ok()) rc = addCapacity(session, capacity.local, volumes);
        const Rc back = other.end();
        if (rc.ok()) rc = back;
    }
    if (rc.failed()) return rc;
    capacity.serverVolumes = volumes.size();
    capacity.serverCapacity = 0;
    // Each volume is rounded down to whole MiB before it is added: two of 1.5 MiB give 2, not 3.
    for (const VolumeCapacity& volume : volumes) capacity.serverCapacity += volume.capacity >> 20;
    return {};
}

}  // namespace zar
