// Restores that a storage system carries out by itself: it copies its copies back onto their volumes, in
// a moment. Who wants one asks whether the provider of that storage system can do it, and whether it can now;
// otherwise the files are copied.
//
//     std::uint32_t level = 1;
//     Rc rc = vssCheckOKVVssProvVersion(level);
//     if (rc.ok() && level > 0) rc = vssOKVSnapRestore(pairs, RevertStep::verify);
//     if (rc.ok()) rc = vssOKVSnapRestore(pairs, RevertStep::revert);
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "platform/snapshots/shadow_copies.h"

namespace zar {

inline constexpr std::u16string_view okvProviderName =
    u"OKV Cadrelle Volume Shadow Copy Service Hardware Provider";
inline constexpr std::u16string_view zylProviderName = u"OKV ZYL VSS HW Provider";

// Against the first version that can do it, 4.0 and 2.2.2: 0 older, 1 that one, 2 newer. Left as it is when
// there is no such provider.
Rc vssCheckOKVVssProvVersion(std::uint32_t& level);
Rc vssCheckZylVssProvVersion(std::uint32_t& level);

// Services that would disturb it; nothing happens without a volume to restore. A failure is logged, and
// the restore goes on.
struct InstantRestoreServices {
    bool exchangeReplication = false, exchangeSearch = false;
};
void psStopServiceBeforeInstantRestore(const InstantRestoreServices& services, std::size_t volumes);
void psStartServiceAfterInstantRestore(const InstantRestoreServices& services, std::size_t volumes);

// A copy in the storage system, and the volume that it is of.
struct LunPair {
    std::u16string target, source;
};

// What the makers' own objects do. Results below 0 are errors; what others mean stands with who reads them.
class OkvProvider {
public:
    virtual ~OkvProvider() = default;
    virtual HRESULT init() = 0;
    virtual HRESULT revertSnapshots(const std::vector<LunPair>& pairs) = 0;
    virtual HRESULT verifyMTMX(const std::vector<LunPair>& pairs) = 0;
};
class ZylProvider {
public:
    virtual ~ZylProvider() = default;
    virtual HRESULT Init(bool& done) = 0;
    virtual HRESULT RestoreSnapShot(std::u16string_view serial, bool& done) = 0;
};

// Whoever can reach some puts this in place. With nobody there all reverts answer rc::notUsable.
class StorageProviders {
public:
    virtual ~StorageProviders() = default;
    virtual std::unique_ptr<OkvProvider> okv() = 0;
    virtual std::unique_ptr<ZylProvider> zyl() = 0;
};

// 6128: newer copies have gone with it, or forbid it; 6111: the storage system is copying between the two;
// 682: the volume is about to be deleted there; 6052: all else that the provider says.
enum class RevertStep { verify, revert };
Rc vssOKVSnapRestore(const std::vector<LunPair>& pairs, RevertStep step);
// Pairs without a target are passed over.
Rc vssZYLSnapRestore(const std::vector<LunPair>& pairs);

}  // namespace zar
