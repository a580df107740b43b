/*
 * Restores volumes from hardware snapshots through the storage providers of OKV and ZYL, and does
 * the checks and service calls around that. Both restore functions take their provider from the
 * current StorageProviders, initialise it and hand it the pairs; OKV gets the whole list in one
 * call, ZYL one target at a time. What a provider answers becomes an Rc, through a table for OKV
 * and through refused() for failures of either. The version checks stand apart and report a level
 * that the caller compares.
 */
#include "vss/instant_restore.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <span>

#include "base/codes.h"
#include "base/current.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "platform/processes/services.h"
#include "platform/text/text.h"
#include "snapshot/codes.h"
#include "snapshot/provider_types.h"
#include "system/codes.h"
#include "vss/codes.h"
#include "vss/shadow_copy_service.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

// One answer of a provider: the number it returns, the Rc for our callers and the words for the
// trace.
struct Meaning {
    HRESULT result;
    Rc rc;
    std::string_view text;
};
constexpr std::string_view isCopying = "a mapping between the same volumes is copying already";
constexpr Meaning ofRevert[] = {
    {0, rc::success, "done"},
    {300, rc::copiesInTheWay, "done; newer and current cascading snapshots were deleted"},
    {301, rc::copiesInTheWay, "done in part: some ids of deleted snapshots are left"},
    {715, rc::copyingAlready, isCopying},
};
// Separate from ofRevert because a number counts only for the call that returned it: 721 is known
// here, while the same 721 from a revert is reported as a failure of the provider.
constexpr Meaning ofVerify[] = {
    {0, rc::success, "supported"},
    {100, rc::copiesInTheWay, "every mapping of the target disks has the copy rate 0"},
    {800, rc::copiesInTheWay, "a mapping with the copy rate 0 stands among faster ones"},
    {715, rc::copyingAlready, isCopying},
    {721, rc::volumeGoes, "the source volume is about to be deleted"},
};

// What people can do about it stands in the provider's own log.
Rc refused(std::string_view operation, const std::u16string& text) {
    const Rc rc = vssFailed(operation, text, rc::copyProviderFailed);
    nlPrintf(1687);
    return rc;
}

// A listed result is just traced and translated, so 715 gives rc::copyingAlready without a message
// from here. One that is not listed, say 999, goes through refused() as "hr = 0x000003e7" and
// gives rc::copyProviderFailed.
Rc meaningOf(HRESULT result, std::span<const Meaning> meanings, std::string_view operation,
             std::string_view call) {
    const auto known = std::ranges::find(meanings, result, &Meaning::result);
    if (known == meanings.end())
        return refused(operation, formatText(u"%s failed, hr = 0x%08lx", call, result));
    ZAR_TRACE(TR_VSS, "%s(): %s returned 0x%08lx: %s\n", operation, call, result, known->text);
    return known->rc;
}

using Version = std::array<int, 3>;

// Reads up to `numbers` parts, at most the three that Version holds, with any single character
// between them; parts not read stay 0. With two numbers, "4.10.1" gives {4, 10, 0}.
Version versionIn(std::u16string_view text, std::size_t numbers) {
    const std::string narrow = toUtf8(text);
    const char *at = narrow.data(), *const end = at + narrow.size();
    Version version{};
    for (int& number : std::span(version).first(numbers)) {
        at = std::from_chars(at, end, number).ptr;
        // Tested before the step over the separator, so that `at` never passes the end; an empty
        // text stops here at once.
        if (at == end) break;
        ++at;
    }
    return version;
}

Rc checkVersion(std::u16string_view id, std::u16string_view name, const Version& least, std::size_t numbers,
                std::uint32_t& level) {
    bool found = false;
    std::u16string text;
    if (const Rc rc = vssGetProviderVersion(id, found, text); rc.failed()) {
        (void)vssFailed("vssGetProviderVersion", formatText(u"returned '%d'", rc), rc);
        (void)errorLogWrite(nlMsgTextW(5263, name, u"Failed to query OKV VSS provider version"));
        return rc;
    }
    // A provider that is not installed is no failure, but `level` keeps what the caller put in, so
    // it has to be set beforehand.
    if (!found) return {};
    const Version installed = versionIn(text, numbers);
    // Arrays compare part by part from the left. Against {4, 0, 0}, 3.9 gives 0 for older, 4.0
    // gives 1 for the same and 4.1 gives 2 for newer.
    level = installed < least ? 0 : installed == least ? 1 : 2;
    return {};
}

using ServiceCall = BOOL(const WCHAR*, const WCHAR*, DWORD&);

// Nothing is returned: a service that fails is reported and the next one is still tried, so the
// restore does not depend on them. Without volumes no service is touched.
void callServices(std::string_view own, ServiceCall& call, std::string_view verb,
                  const InstantRestoreServices& services, std::size_t volumes) {
    if (volumes == 0) return;
    const struct {
        bool wanted;
        const char16_t* name;
    } all[] = {{services.exchangeReplication, u"MSExchangeRepl"},
               {services.exchangeSearch, u"HostControllerService"}};
    for (const auto& service : all) {
        DWORD error = 0;
        // The call is made for wanted services alone, and a true answer means that it worked;
        // `error` is read only after a false one.
        if (!service.wanted || call(nullptr, service.name, error)) continue;
        (void)vssFailed(own, formatText(u"fail to %s %s service. rc=%d", verb, service.name, error),
                        Rc(static_cast<std::int32_t>(error)));
    }
}

}  // namespace

Rc vssCheckOKVVssProvVersion(std::uint32_t& level) {
    // With this flag the provider counts as older than the least version, and is not asked.
    if (testFlag(TEST_VSSIRUSEHCI)) {
        level = 0;
        return {};
    }
    // Two numbers are compared, so 4.0.7 counts as the same as 4.0. The third of the least version
    // has to stay 0, as versionIn() leaves it 0 too; with a 1 there, each 4.0 would seem older.
    return checkVersion(okvProviderId, okvProviderName, {4, 0, 0}, 2, level);
}

Rc vssCheckZylVssProvVersion(std::uint32_t& level) {
    // All three numbers count here: 2.2.1 is older, and 2.10.0 is newer because numbers are
    // compared, not text.
    return checkVersion(zylProviderId, zylProviderName, {2, 2, 2}, 3, level);
}

void psStopServiceBeforeInstantRestore(const InstantRestoreServices& services, std::size_t volumes) {
    callServices("psStopServiceBeforeInstantRestore", StopSvc, "stop", services, volumes);
}

// Needs the same services and volumes as the stop before it, or a stopped service stays down.
void psStartServiceAfterInstantRestore(const InstantRestoreServices& services, std::size_t volumes) {
    callServices("psStartServiceAfterInstantRestore", StartSvc, "start", services, volumes);
}

Rc vssOKVSnapRestore(const std::vector<LunPair>& pairs, RevertStep step) {
    constexpr std::string_view own = "vssOKVSnapRestore";
    const bool verify = step == RevertStep::verify;
    // The flag skips the check alone, before a provider is created; a revert still runs.
    if (verify && testFlag(TEST_VSSSKIPVERIFYVLQMTMX)) return {};
    StorageProviders* const providers = current<StorageProviders>();
    const std::unique_ptr<OkvProvider> provider = providers ? providers->okv() : nullptr;
    if (!provider) {
        (void)errorLogWrite(nlMsgTextW(5263, u"OKV VSS Hardware Provider",
                                       u"Cannot get a pointer to OKV VSS provider COM object interface"));
        return vssFailed(own, u"CoCreateInstance() failed", rc::notUsable);
    }
    constexpr HRESULT otherManager = 50;
    // Both outcomes give the same Rc; only the text tells an unsupported manager from other
    // failures.
    if (const HRESULT result = provider->init(); result != 0)
        return refused(own,
                       result == otherManager
                           ? u"The provider does not support the storage system's manager of objects."
                           : formatText(u"IOkvVssProv::init failed, hr=0x%08lx. Look in OKV VSS provider "
                                        u"log 'OKVVss.log' for detailed error information.",
                                        result));
    for (const LunPair& pair : pairs)
        ZAR_TRACE(TR_VSS, "%s(): Mirrix relationship is [%s] -> [%s]\n", own, pair.target, pair.source);
    return verify
               ? meaningOf(provider->verifyMTMX(pairs), ofVerify, own, "IOKVVssProv::verifyMTMX()")
               : meaningOf(provider->revertSnapshots(pairs), ofRevert, own, "IOkvVssProv::revertSnapshots");
}

// Stops at the first pair that fails; those restored before it are not undone here.
Rc vssZYLSnapRestore(const std::vector<LunPair>& pairs) {
    constexpr std::string_view own = "vssZYLSnapRestore";
    StorageProviders* const providers = current<StorageProviders>();
    const std::unique_ptr<ZylProvider> provider = providers ? providers->zyl() : nullptr;
    if (!provider) return vssFailed(own, u"Can't create ZYL's zProvider COM object.", rc::notUsable);
    bool done = false;
    // Two answers have to agree: the call must not return a negative result, and `done` must have
    // been set.
    if (provider->Init(done) < 0 || !done)
        return refused(own, u"Can't initialize ZYL's zProvider COM object.");
    for (const LunPair& pair : pairs) {
        if (pair.target.empty()) continue;
        // Cleared for each pair, or the true of the one before could pass for success.
        done = false;
        if (provider->RestoreSnapShot(pair.target, done) < 0 || !done)
            return refused(own, formatText(u"zProviderP->RestoreSnapShot(%s) failed", pair.target));
    }
    return {};
}

}  // namespace zar
