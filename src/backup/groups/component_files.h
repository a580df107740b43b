// Components: sets of files, wherever they lie, each of which the server keeps as a group. A writer's
// database is one, an object of the system state another:
//
//     ObjEnumRequest& own = request.extras.get<ObjEnumRequest>();
//     own.components.push_back({.writerName = u"PostgreSQL", .groupId = id, .fileList = {{u"C:\\srv\\db"}}});
//     request.opType = RequestType::vssGroup;
//
// Files are read from the request's snapshot, where it has one. What a former group of the component holds
// already joins the new one without being sent; so each group is whole, and comes back without any other.
// Where nothing at all has changed the former group itself takes the place of the new one.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "backup/file_kinds.h"
#include "base/text/ds_date.h"
#include "platform/snapshots/described_files.h"

namespace zar {

struct objEnum {
    std::u16string writerName, componentName;
    std::uint64_t groupId = 0;        // of its leader, which is open
    std::uint64_t parentGroupId = 0;  // that this belongs to; 0: the group stands alone
    std::uint32_t mgmtClass = 0;      // of its leader: no rule binds a file of it elsewhere
    std::uint32_t copyGroup = 0;
    // A former group: what did not change since goes over from it. 0: everything is sent.
    std::uint64_t serverGroupId = 0;
    dsDate serverGroupDate = {};  // when that was taken, by this machine's clock
    std::vector<VssFiledesc> fileList = {}, excludeList = {};
    std::vector<VssFiledesc> asBefore = {};  // are not read: the former group has what belongs to the others
    bool fromSnapshot = true;
    bool allOrNothing = false;  // one changed file sends the others, too
    bool sizeOnly = false;      // its files stay where they are
    // The loss of a file is told and does not spoil the rest: system files come and go.
    bool continueOnError = false;
    // What a service has written down of its database: its kind of system object, and that of each file.
    std::uint32_t systemObject = 0;
    std::function<std::uint8_t(const std::u16string& path)> fileKind = {};
};

struct ObjEnumRequest {
    std::vector<objEnum> components;
    std::u16string fsName;   // the file space of their groups
    std::uint32_t fsID = 0;  // its number
    // Leads a file into the snapshot of its drive, where the request has one. A failure is the file's.
    std::function<Rc(const baSpec& request, fileSpec_t& file)> lead = {};
    // All is sent, on the consumer's thread and with its session: closes the groups.
    std::function<Rc(txnConCtx&, funcSpecInfo&)> sent = {};

    struct Figures {
        std::uint64_t objects = 0, bytes = 0, sent = 0;
    };
    // Of each component, once the walk is done.
    std::shared_ptr<std::vector<Figures>> figures = std::make_shared<std::vector<Figures>>();
    // Of all files that were sent: bits of VssGroupInformation.
    std::shared_ptr<std::atomic<std::uint32_t>> result = std::make_shared<std::atomic<std::uint32_t>>(0);
};

class ComponentFileKind : public FileKind {
public:
    ComponentFileKind();
    bool hasFileSpace() const override { return false; }
    Rc tellServer(const SendContext& context, TxnItem& item, const ObjectHeader& header) override;
    Rc complete(txnConCtx& ctx, funcSpecInfo& funcSpec) override;
};

Rc psBaObjEnum(baProducerCtx& ctx, baSpec& spec);

// The request that sends them. `path` lies on the drive that it is counted for.
Rc requestOfComponents(std::u16string_view path, ObjEnumRequest own, baSpec& request);

// The directory, or the file, that the walk of these begins with; and where that lies, if its name is a link.
Rc placeOf(const VssFiledesc& files, fileSpec_t& place);
Rc placeToReadOf(const VssFiledesc& files, fileSpec_t& place);

// What the last backup of a component has and this machine has not any more: those of the files that are not
// there now of which its group has something, as paths. They are told; without SKIPMISSINGSYSWFILES the
// component is not to be backed up: rc::notFound.
Rc checkLost(SessionObject& session, const objEnum& component, std::uint32_t fsID, std::uint64_t lastGroup,
             const std::vector<VssFiledesc>& gone, std::vector<std::u16string>& lost);

}  // namespace zar
