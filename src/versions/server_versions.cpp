#include "versions/server_versions.h"

#include <algorithm>

#include "backup/groups/group_leaders.h"
#include "object/file_names.h"
#include "options/policy_binding.h"
#include "session/comm_object.h"
#include "settings/current_options.h"
#include "system/path_parsing.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"

namespace zar {
namespace {

using enum LmProperty;

// "\LOCAL_VERSIONS\ANNA-PC" "\FSSNAPDC_2 20261223185500"
fileSpec_t objectOf(const CDataContainer& version, const ServerCorrEntry& fileSpace) {
    fileSpec_t spec = fmNewFileSpec(version.getProperty(LM_BACKUP_OBJNAME),
                                    u"\\LOCAL_VERSIONS\\" + version.getProperty(LM_COMPUTER_NAME),
                                    u"\\" + version.versionName());
    spec.fsID = fileSpace.fsID;
    spec.space.edit().fsCSType = fileSpace.isUnicode();
    return spec;
}

}  // namespace

std::u16string ServerVersions::name() const {
    const Options options = session_.options();
    return options->tcpServerAddress.empty() ? options->storage : options->tcpServerAddress;
}

bool ServerVersions::isMine(const CDataContainer& version) const {
    return version.has(LM_NODENAME, session_.attr.names.authorizingNode()) && !session_.attr.onFailoverServer;
}

bool ServerVersions::isAsked(const CDataContainer& version) const {
    return isMine(version) && !version.getProperty(LM_SERVER_OBJECT).empty() &&
           version.has(LM_OPTION_SERVER, name());
}

bool ServerVersions::isUntold(const CDataContainer& version) const {
    return isMine(version) && version.getProperty(LM_SERVER_OBJECT).empty();
}

Rc ServerVersions::load() {
    if (loaded_) return {};
    const Rc rc = table_.ctGetTable(session_);
    loaded_ = rc.ok();
    return rc;
}

Rc ServerVersions::sbrmReconcileGetObjs(const std::vector<CDataContainer>& versions) {
    std::map<std::u16string_view, std::vector<const CDataContainer*>> byFileSpace;
    for (const CDataContainer& version : versions)
        if (isAsked(version)) byFileSpace[version.getProperty(LM_BACKUP_OBJNAME)].push_back(&version);
    if (byFileSpace.empty()) return {};
    if (const Rc rc = load(); rc.failed()) return rc;

    std::vector<ServerAnswer> answers;
    for (const auto& [fileSpace, known] : byFileSpace) {
        ServerAnswer& answer = answers.emplace_back();
        for (const CDataContainer* version : known) answer.asked.insert(version->versionName());
        const ServerCorrEntryPtr entry = table_.ctFindCorrItem(fileSpace);
        if (!entry) continue;  // it has gone, with all that was in it
        fileSpec_t all = objectOf(*known.front(), *entry);
        all.ll = u"\\*";
        const Rc asked = cuBackQryEnh(
            session_, {.spec = all, .objType = ObjType::groupBase, .node = session_.attr.names.node()});
        if (asked.failed()) return asked;
        BackupAnswers objects(session_);
        BackupObject object;
        Rc rc;
        while ((rc = cuGetBackQryResp(objects, object)).ok()) {
            const std::u16string name(object.ll.substr(std::min<std::size_t>(1, object.ll.size())));
            if (!answer.asked.contains(name)) continue;  // another installation's on this machine
            answer.there.insert(name);
            objects_[name] = object.record.objId;
        }
        if (rc != rc::finished && rc != Rc(abortNoMatch)) return rc;
    }
    answers_ = std::move(answers);
    return {};
}

Rc ServerVersions::sbrmRegister(const CDataContainer& version, std::uint64_t& object) {
    object = 0;
    if (const Rc rc = load(); rc.failed()) return rc;
    const ServerCorrEntryPtr entry = table_.ctFindCorrItem(version.getProperty(LM_BACKUP_OBJNAME));
    if (!entry) return {};
    attrib_t attrib;
    pbBindDefaultMC(*session_.policy->rules(), attrib, OperationKind::incremental);
    const fileSpec_t spec = objectOf(version, *entry);
    const GroupLeader leader{.spec = spec, .attrib = attrib};
    const Rc rc = baCreateGroupLeader(session_, leader, object);
    return rc.ok() ? baCloseGroupLeader(session_, leader, object) : rc;
}

// Numbers from the repository could be those of somebody else's objects by now.
Rc ServerVersions::deleteServerObj(const CDataContainer& version) {
    if (!isAsked(version)) return {};
    const std::u16string name = version.versionName();
    const bool isKnown = std::ranges::any_of(
        answers_, [&](const ServerAnswer& answer) { return answer.asked.contains(name); });
    if (!isKnown) return rc::notOffered;
    const auto object = objects_.find(name);
    return object == objects_.end() ? Rc() : GroupRecoveryProcess(session_, object->second);
}

}  // namespace zar
