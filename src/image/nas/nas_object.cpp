/*
 * Fills fixed-layout records, hands them to a plug-in's entry points through ask, and turns what
 * comes back into result codes and fields of the object. new_NasObject starts the plug-in; nasOpen
 * or nasSignOnAsAdmin then gets the handle that the later requests carry. A query has three steps:
 * begin, read until noMore, end. nasGetNasInfo and nasMakeNasList do all three, with what the
 * caller has set in source and question. The list functions at the end open an object of their own
 * and leave the closing to its destructor.
 */
#include "image/nas/nas_object.h"

#include <algorithm>
#include <span>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "system/codes.h"

namespace zar {
namespace {

// Reading an answer gives one of these codes when it works, so the loops below compare with
// hasResponse and not with success.
constexpr Rc hasResponse{imageEntry::hasResponse}, noMore{imageEntry::noMore};
constexpr std::uint8_t images = 253;  // the type of object of file servers

// Stops at the first name that does not fit, so the record may be partly filled.
Rc putNames(piNasQueryIn& in, const fileSpec_t& spec) {
    const bool fits = putText(in.fsName, spec.fs) && putText(in.hl, spec.hl) && putText(in.ll, spec.ll);
    return fits ? rc::success : rc::nameTooLong;
}

OptionString optionString() {
    OptionString options;
    options.add(u"IGNOREFAIL", u"YES");
    options.addArguments();
    options.add(u"TAPEPROMPT", u"NO");
    return options;
}

// Lengths that plug-ins give are limits to check.
bool fits(const NasSecretIn& secret) {
    // A length of 64 fills the array and is allowed; 65 is not.
    return secret.length <= sizeof secret.bytes;
}
// Copies all 64 bytes whatever the length says, so a length that is too big cannot lead it past
// the array. The length is taken over as it is; nasSignonAuthEx tests it with fits afterwards.
void copyAnswer(NasSecretIn& to, const std::uint8_t (&bytes)[64], std::uint64_t length) {
    std::ranges::copy(bytes, to.bytes);
    to.length = length;
}

// nasSignonAuthEx and nasSoAuthResult send the same challenges. With firstOnly, challengeB is not
// written and stays as the record came in.
void fillChallenges(piNasSignOnAuthExIn& in, std::uint32_t handle, const nasVerifierRecord& verifier) {
    in.version = 1;
    in.handle = handle;
    in.challengeA = verifier.challengeA;
    if (!verifier.firstOnly) in.challengeB = verifier.challengeB;
    in.firstOnly = verifier.firstOnly;
}

}  // namespace

// --- Beginning and end ---

std::unique_ptr<NasObject> new_NasObject(SessionObject& session, Rc& rc) {
    // Asked first, so that no plug-in is started for a server without the function.
    if (!sessTestFuncMap(session, ServerFunction::nas)) {
        ZAR_TRACE(TR_NAS, "new_NasObject() Exit.  Server is down level.");
        rc = rc::serverTooOld;
        return nullptr;
    }
    const auto in = std::make_unique<Wiped<piNasInitBlock>>();
    piNasInitAnswer answer{};
    // When no plug-in comes back, the caller learns why from the rc that startPlugin was given.
    std::unique_ptr<PiObj> plugin = startPlugin(PluginType::nas, *in, answer, session, rc);
    return plugin ? std::make_unique<NasObject>(session, std::move(plugin)) : nullptr;
}

// A node that the session was offered goes before the option. It is chosen once and copied, so a
// later change of the session does not reach this object.
NasObject::NasObject(SessionObject& session, std::unique_ptr<PiObj> plugin)
    : session_(session),
      plugin_(std::move(plugin)),
      node_(session.attr.offeredNode.empty() ? session.options()->nasNodeName : session.attr.offeredNode) {}

// The members still exist here, so plugin_ can be called. The code of the close is dropped, as a
// destructor cannot return it.
NasObject::~NasObject() {
    if (open_) (void)nasClose();
}

Rc NasObject::nasOpen() {
    const auto in = std::make_unique<Wiped<piNasOpenIn>>();
    in->version = 1;
    Rc rc = optionString().putInto(in->options);
    put(in->nasNode, node_, rc);
    if (!admin.empty()) {
        put(in->admin, admin, rc);
        putPassword(in->adminPassword, adminPassword, rc);
    }
    put(in->application, u"DEVIVU", rc);
    // The puts report through this one rc. Nothing has been sent yet, so leaving here needs no
    // close.
    if (rc.failed()) return rc;
    piNasOpenOut out{};
    rc = ask<piNasOpenIn>(nasEntry::open, *in, out);
    if (rc.failed()) {
        ZAR_TRACE(TR_NAS, "nasOpen() Exit.  piNasOpen() failed.  rc = %d", rc);
        return rc;
    }
    // Taken only after success: while open_ is false, the destructor does not call close.
    handle_ = out.handle;
    open_ = true;
    ZAR_TRACE(TR_NAS, "nasOpen() Exit.  handle = %d", handle_);
    return {};
}

Rc NasObject::nasClose() {
    // Cleared before the call, so that the destructor does not repeat a close that failed.
    open_ = false;
    const piNasHandleIn in{1, handle_};
    piNasShortAnswer out{};
    return ask(nasEntry::close, in, out);
}

// --- Signing on as an administrator ---

Rc NasObject::nasSignOnAsAdmin() {
    const auto in = std::make_unique<Wiped<piNasSignOnAsAdminIn>>();
    in->version = 1;
    Rc rc = optionString().putInto(in->options);
    if (session_.options()->passwordAccess == PasswordAccess::generate) put(in->nasNode, node_, rc);
    if (!admin.empty()) {
        put(in->admin, admin, rc);
        putPassword(in->adminPassword, adminPassword, rc);
    }
    put(in->application, u"DEVIVU", rc);
    if (rc.failed()) return rc;
    piNasSignOnAsAdminOut out{};
    rc = ask<piNasSignOnAsAdminIn>(nasEntry::signOnAsAdmin, *in, out);
    // An expired password still counts as signed on: authority and handle are taken, and the
    // caller gets the code to act on. Leaving here with it would lose the handle, and nobody would
    // close it.
    if (rc.failed() && rc != rc::passwordExpired) return rc;
    session_.attr.adminAuthority = out.authority;
    // The sign-on may be done for another session than the object's own; both get the authority.
    if (verifier.session) verifier.session->attr.adminAuthority = out.authority;
    handle_ = out.handle;
    open_ = true;
    return rc;
}

Rc NasObject::nasSignonAuthEx() {
    Wiped<piNasSignOnAuthExIn> in;
    fillChallenges(in, handle_, verifier);
    Wiped<piNasSignOnAuthExOut> out;
    const Rc rc = ask<piNasSignOnAuthExIn, piNasSignOnAuthExOut>(nasEntry::signOnAuthEx, in, out);
    if (rc.failed()) return rc;
    copyAnswer(verifier.answerC, out.answerC, out.lengthC);
    // With firstOnly, answerD keeps what it had, and the check of the lengths covers that, too.
    if (!verifier.firstOnly) copyAnswer(verifier.answerD, out.answerD, out.lengthD);
    if (fits(verifier.answerC) && fits(verifier.answerD)) return {};
    // One bad length spoils both: with lengthC 32 and lengthD 65, neither answer is kept.
    verifier.answerC = verifier.answerD = {};
    return rc::systemError;
}

Rc NasObject::nasSoAuthResult() {
    Wiped<piNasSignOnAuthExIn> in;
    fillChallenges(in, handle_, verifier);
    piNasSoAuthResultOut out{};
    const Rc rc = ask<piNasSignOnAuthExIn>(nasEntry::soAuthResult, in, out);
    // Stored before anybody looks at rc, so the details of a refused sign-on are there, too. If
    // the entry is missing, zeros replace an older result.
    verifier.result = out;
    if (verifier.firstOnly) verifier.result.user = {};
    return rc;
}

Rc NasObject::nasBeginVerifierUpdate() {
    piNasBeginVerifierUpdateIn in{};
    in.version = 1;
    in.handle = handle_;
    if (!putText(in.admin, admin)) return rc::nameTooLong;
    const SessionObject& session = verifier.session ? *verifier.session : session_;
    in.authentication = session.attr.authentication;
    piNasShortAnswer out{};
    return ask(nasEntry::beginVerifierUpdate, in, out);
}

Rc NasObject::nasVerifierUpdate() {
    Wiped<piNasVerifierUpdateIn> in;
    in.version = 1;
    in.handle = handle_;
    in.verifierE = verifier.verifierE;
    in.verifierF = verifier.verifierF;
    piNasShortAnswer out{};
    return ask<piNasVerifierUpdateIn>(nasEntry::verifierUpdate, in, out);
}

// --- Upkeep ---

Rc NasObject::nasDelete() {
    piNasDeleteIn in{};
    in.version = 1;
    in.handle = handle_;
    if (!putText(in.fsName, source.fs)) return rc::nameTooLong;
    in.deleteType = deleteType;
    in.repository = repository;
    piNasShortAnswer out{};
    return ask(nasEntry::erase, in, out);
}

Rc NasObject::nasLoadToc(TocLoading& loading) {
    piNasLoadTocIn in{};
    in.version = 1;
    in.handle = handle_;
    in.action = loading.action;
    in.objectId = loading.objectId;
    in.token = loading.token;
    in.value = loading.value;
    piNasLoadTocOut out{};
    const Rc rc = ask(nasEntry::loadToc, in, out);
    // Copied after a failure, too; out starts as zeros, so a call that fills nothing sets even the
    // token to 0.
    loading.token = out.token;
    loading.status = out.status;
    loading.abortReason = out.abortReason;
    loading.percentComplete = out.percentComplete;
    loading.askAgainAfter = out.askAgainAfter;
    return rc;
}

// --- Questions ---

Rc NasObject::begin(std::uint8_t state, bool withInfo) {
    constexpr std::uint8_t allVersions = 0xFF;
    const auto in = std::make_unique<piNasQueryIn>();
    in->version = 1;
    in->handle = handle_;
    in->kind = static_cast<std::uint32_t>(question);
    Rc rc = putNames(*in, source);
    in->objectType = images;
    if (withInfo) {
        put(in->name, optionName, rc);
        put(in->nasNode, node_, rc);
        // The query has room for 510 of the 516 bytes of info. Copying them all would run on into
        // objectType.
        std::ranges::copy(std::span(info.objectInfo).first<sizeof in->objectInfo>(), in->objectInfo);
        in->value = queryValue;
        // Without a value, the caller's objectType is not sent and the type stays 253.
        if (queryValue != 0) in->objectType = objectType;
    }
    // A date counts when it is set, not zero and not of neverDate's year. The state then becomes
    // 255, whatever was passed, because the version of that moment need not be the active one.
    const bool ofMoment = pitDate && !pitDate->isZero() && pitDate->year() != neverDate.year();
    in->state = ofMoment ? allVersions : state;
    putDate(in->pitDate, pitDate.value_or(neverDate));
    if (rc.failed()) return rc;
    piNasQueryOut out{};
    return ask(nasEntry::beginQuery, *in, out);
}

Rc NasObject::nasBeginQuery() {
    // 255 is allVersions of begin. nasGetNasInfo passes 2 in the same case, so the two ask
    // differently when inactive is set.
    return begin(inactive ? 255 : 1, true);
}

Rc NasObject::nasGetNextResp(nasQueryResp& answer) {
    // Cleared each time, so that nothing of the answer before shows through. That wipes the
    // version, too, which is why it is set again.
    answer = {};
    answer.version = 2;
    const piNasHandleIn in{1, handle_};
    const Rc rc = ask(nasEntry::getQueryResp, in, answer);
    if (rc != hasResponse) return rc;
    ZAR_TRACE(TR_NAS_DETAIL, "nasGetNextResp(): '%s', type '%s', %llu of %llu bytes", textIn(answer.fsName),
              textIn(answer.fsType), answer.occupancy.value(), answer.capacity.value());
    // 516 is accepted; 517 becomes systemError, which also ends the callers' loops.
    return answer.objectInfoLength > sizeof answer.objectInfo ? rc::systemError : rc;
}

Rc NasObject::nasEndQuery() {
    const piNasHandleIn in{1, handle_};
    piNasShortAnswer out{};
    return ask(nasEntry::endQuery, in, out);
}

Rc NasObject::nasGetNasInfo() {
    if (const Rc rc = begin(inactive ? 2 : 1, false); rc.failed()) {
        ZAR_TRACE(TR_NAS, "nasGetNasInfo(): piNasBeginQuery failed, rc = %d", rc);
        return rc;
    }
    nasQueryResp answer;
    Rc rc;
    while ((rc = nasGetNextResp(answer)) == hasResponse) info = answer;
    // Ended after a failed read as well, and then the code of the read is returned. If no answer
    // came, info stays as it was.
    const Rc ended = nasEndQuery();
    if (rc == noMore) return ended;
    ZAR_TRACE(TR_NAS, "nasGetNasInfo(): piNasQueryResp failed, rc = %d", rc);
    return rc;
}

// Appends without clearing: what the list held stays, and so do the answers read before a failure.
Rc NasObject::nasMakeNasList(std::vector<nasQueryResp>& list) {
    if (const Rc rc = nasBeginQuery(); rc.failed()) return rc;
    nasQueryResp answer;
    Rc rc;
    while ((rc = nasGetNextResp(answer)) == hasResponse) list.push_back(answer);
    const Rc ended = nasEndQuery();
    return rc == noMore ? ended : rc;
}

// Reads the whole list and compares names exactly. The first match wins; without one, found is not
// touched.
Rc NasObject::nasIsFileSystemValid(std::u16string_view fsName, nasQueryResp& found) {
    std::vector<nasQueryResp> list;
    if (const Rc rc = nasMakeNasList(list); rc.failed()) return rc;
    const auto same =
        std::ranges::find_if(list, [&](const nasQueryResp& one) { return textIn(one.fsName) == fsName; });
    const bool isFound = same != list.end();
    if (isFound) found = *same;
    ZAR_TRACE(TR_NAS, "%s  Exit.  File system %s", "nasIsFileSystemValid()",
              isFound ? "found." : "not found.");
    return isFound ? rc::success : rc::invalidFileSystem;
}

// --- Lists for everybody ---

std::unique_ptr<NasObject> openNas(SessionObject& session, Rc& rc) {
    std::unique_ptr<NasObject> nas = new_NasObject(session, rc);
    if (!nas) return nullptr;
    nas->admin = session.attr.userId;
    if (!nas->admin.empty()) nas->adminPassword = session.attr.password;
    rc = nas->nasOpen();
    // After a failure the object goes away here. open_ is still false, so no close is sent.
    return rc.ok() ? std::move(nas) : nullptr;
}

namespace {

Rc listFileSystems(SessionObject& session, NasQuestion question, std::u16string_view option,
                   std::vector<nasQueryResp>& list) {
    Rc rc;
    const std::unique_ptr<NasObject> nas = openNas(session, rc);
    if (!nas) return rc;
    nas->question = question;
    nas->optionName = option;
    rc = nas->nasMakeNasList(list);
    // noMore from reading is already dealt with in nasMakeNasList. From the beginning or the end
    // of the query it can still arrive, and is taken as success.
    return rc == noMore ? rc::success : rc;
}

}  // namespace

Rc nasGetAllLocal(SessionObject& session, std::vector<nasQueryResp>& list) {
    return listFileSystems(session, NasQuestion::allFileSystems, {}, list);
}

Rc nasGetOptionValue(SessionObject& session, std::vector<nasQueryResp>& list, std::u16string_view option) {
    return listFileSystems(session, NasQuestion::ofOption, option, list);
}

}  // namespace zar
