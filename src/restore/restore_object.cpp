#include "restore/restore_object.h"

#include <utility>

#include "base/answer.h"
#include "base/codes.h"
#include "session/session.h"

namespace zar {
namespace {

std::size_t dataSize(const SessionObject& session) {
    return session.attr.largeVerbs ? 1'048'564 : 32'768;
}

}  // namespace

restoreObj::restoreObj(std::shared_ptr<SessionObject> session, RestoreMode mode, restNotifyFunc notify,
                       SharedByRun sharedByRun)
    : sessP(std::move(session)),
      rpType(mode),
      shared(std::move(sharedByRun)),
      options(sessP->options()),
      notifyFunc(std::move(notify)),
      dataMemory(std::make_unique_for_overwrite<std::uint8_t[]>(dataSize(*sessP))),
      dataBuffer(dataMemory.get(), dataSize(*sessP)),
      promptCode(shared.globalData->tapePrompt ? answer::askForVolume : answer::waitForVolume) {
    rcResetReplaceAnswer(*this);
}

Rc restoreObj::notify(RestoreNews news, Rc value, std::uint64_t count, double elapsed, std::uint32_t kind) {
    if (!notifyFunc) return {};
    notifyInfo.session = sessP.get();
    return notifyFunc(news, notifyInfo, static_cast<std::uint32_t>(value.number()), count, elapsed, kind);
}

Rc restoreObj::report(RestoreNews news, Rc value, std::uint64_t count, double elapsed, std::uint32_t kind) {
    const Rc answer = notify(news, value, count, elapsed, kind);
    return answer == answer::skip || answer == answer::skipThis ? rc::success : answer;
}

void restoreObj::tellText(std::u16string_view text, Rc failure) {
    notifyInfo.messageText = text;
    (void)report(RestoreNews::statusMessage, failure);
}

void restoreObj::setSysStateResult(SysStateResult result) {
    if (sysStateResult_ != SysStateResult::failed) sysStateResult_ = result;
}

void rcResetReplaceAnswer(restoreObj& restObj) {
    restObj.replaceAnswer = restObj.shared.globalData->answerAtStart();
}

void rpSetEntryNotifyInfo(restoreObj& restObj, const restListEntry& entry) {
    restNotifyInfo& info = restObj.notifyInfo;
    info.fsID = entry.fsID;
    const auto name = [](ObjectNames& names, std::u16string_view fs, std::u16string_view hl,
                         std::u16string_view ll) {
        names.fs = fs;  // each keeps its room for the next object
        names.hl = hl;
        names.ll = ll;
    };
    name(info.source, entry.fs, entry.hl, entry.ll);
    name(info.destination, entry.destFs, entry.destHl, entry.destLl);
    info.destinationFullName.clear();
    info.attrib = &entry.attrib;
    info.serverAttrib = nullptr;
    info.drive = entry.spec->srcFileSpec.driveLetter;
    info.session = restObj.sessP.get();
    info.promptKind = PromptKind::ask;
    info.hasDestination = entry.hasDestination;
    info.messageText.clear();
}

}  // namespace zar
