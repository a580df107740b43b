// What verbs that insert objects say of them, in all their forms.
#pragma once

#include <cstdint>

#include "storage/verbs/change_run.h"
#include "wire/fields.h"

namespace zar {

// --- File space and class. 0, or the reason for an abort. ---

std::uint16_t placeByNumber(ChangeRun& run, const auto& verb, NewVersion& version) {
    StoredFileSpace* fileSpace = nullptr;
    if (const std::uint16_t refused = run.own(verb.fsID, fileSpace)) return refused;
    version.name.fileSpace = fileSpace->id;
    version.mgmtClass = verb.mgmtClass;
    version.copyGroup = verb.copyGroup;
    return 0;
}

std::uint16_t placeByName(ChangeRun& run, const auto& verb, NewVersion& version) {
    StoredFileSpace* fileSpace = nullptr;
    if (const std::uint16_t refused = run.ownByName(verb.fsName.wire(), fileSpace)) return refused;
    version.name.fileSpace = fileSpace->id;
    const PolicySet& policy = run.context.settings.policy;
    const MgmtClass* mgmtClass = psqGetMCByName(&policy, verb.mgmtClassName.text(TextRules()));
    if (!mgmtClass) mgmtClass = psqGetMCByName(&policy, {});
    if (!mgmtClass) return abortReason::system;
    version.mgmtClass = mgmtClass->number;
    const auto& group =
        version.name.repository == Repository::archive ? mgmtClass->archive : mgmtClass->backup;
    version.copyGroup = group ? group->number : 0;
    return 0;
}

// The key that the object's data is enciphered with, where the client gives it away. It came
// under the session's key, which ends with the session.
std::uint16_t keepObjectKey(ChangeRun& run, const SecretBytes& key, NewVersion& version);

std::uint16_t takeVersion(ChangeRun& run, const auto& verb, Repository repository, NewVersion& version) {
    version.name = {0, verb.objType, verb.hl.wire(), verb.ll.wire(), repository};
    version.owner = verb.owner.wire();
    version.info = verb.objInfo;
    version.stream = run.stream;
    if constexpr (requires { verb.recogToken; }) {
        version.extras.recognitionToken = copied(verb.recogToken);
        version.extras.clientHeader = copied(verb.clientDataHdr);
    }
    if constexpr (requires { verb.clientEncrKey; })
        if (const std::uint16_t refused = keepObjectKey(run, verb.clientEncrKey, version)) return refused;
    if constexpr (requires { verb.fsName; })
        return placeByName(run, verb, version);
    else
        return placeByNumber(run, verb, version);
}

}  // namespace zar
