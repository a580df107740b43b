#include "backup/walk/migrated_files.h"

#include <atomic>
#include <utility>

#include "backup/codes.h"
#include "backup/sending/send_context.h"
#include "backup/staging.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "object/file_names.h"
#include "options/codes.h"
#include "platform/files/files.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "system/paths/reparse_points.h"

namespace zar {
namespace {

constexpr std::uint32_t ofStubs =
    FILE_ATTRIBUTE_REPARSE_POINT | FILE_ATTRIBUTE_OFFLINE | FILE_ATTRIBUTE_SPARSE_FILE;

bool ordersRecalls() {
    return !testFlag(TEST_PARVEXDISABLETAPESORTING);
}

void setMigrated(attrib_t& attrib, bool migrated) {
    attrib.flags = (attrib.flags & ~attribFlag::migrState) | (migrated ? attribFlag::migrated : 0);
}

// Nothing but for a stub that the manager knows.
std::optional<std::uint32_t> psParvexCalcReparsePointCRC(const fileSpec_t& stub, const attrib_t& attrib) {
    SpaceManager* const manager = current<SpaceManager>();
    const std::u16string name = fmGetRealFullName(stub);
    const bool known = manager && (attrib.fs == FsCode::ntfs || attrib.fs == FsCode::refs) &&
                       (attrib.dep.dwFileAttributes & ofStubs) == ofStubs && HasFileParvexReparseTag(name);
    return known ? manager->psCalcReparsePointCRC(name, fmGetRealVolume(stub)) : std::nullopt;
}

}  // namespace

bool storesStubsAlone(SessionObject& session) {
    return sessTestFuncMap(session, ServerFunction::version5_5) && !testFlag(TEST_DISABLEBYPASSRECOGTOKEN);
}

std::string_view psParvexListMark(const attrib_t& attrib, bool isDelta) {
    SpaceManager* const manager = current<SpaceManager>();
    if (!manager || !manager->psIsWinHSMInstalled()) return "";
    return isDelta && psIsParvexStubFile(attrib) ? "(m) " : "(r) ";
}

// --- On the way of a walk ---

MigratedFiles::MigratedFiles(SessionObject& session, const baSpec& spec, const clientOptions& options)
    : session_(session), spec_(spec), options_(options) {}

MigratedFiles::~MigratedFiles() {
    if (names_) static_cast<void>(names_->baCacheMigrClose(!testFlag(TEST_PRESERVECACHEDB)));
    if (SpaceManager* const manager = current<SpaceManager>()) manager->psCleanUpThreadContext();
}

SpaceManager* MigratedFiles::manager() const {
    SpaceManager* const manager = current<SpaceManager>();
    return manager && manager->psIsPiRarAraViLoaded() ? manager : nullptr;
}

bool MigratedFiles::leavesOut(const fileSpec_t& object, const attrib_t& attrib) const {
    if (!psIsParvexStubFile(attrib)) return false;
    if (!options_.skipMigrated) return spec_.opType == RequestType::incrByDate;
    if (options_.auditLogging != AuditLogging::off)
        auditLogWrite(nlMsgTextW(1659, fmGetRealFsName(object), object.hl, object.ll));
    return true;
}

// Tells the manager that the data will be wanted.
Rc MigratedFiles::ask(const fileSpec_t& stub) {
    SpaceManager* const manager = this->manager();
    if (!manager || !ordersRecalls()) return {};
    const bool ownOrder = spec_.diskCacheMethod && spec_.opType == RequestType::incremental;
    const std::u16string name = fmGetRealFullName(stub);
    SpaceManager::ServerObject object;
    const Rc rc = manager->psQueryKRVInf(name, fmGetRealFsName(stub).str(), ownOrder ? &object : nullptr);
    if (rc == rc::comesLater && ownOrder)
        if (const Rc listed = doInsRetrieveList(name, object); listed.failed()) return listed;
    return rc == rc::comesLater || rc == rc::notOffered ? rc : Rc();
}

Rc MigratedFiles::psParvexTor(const fileSpec_t& stub) {
    return ask(stub);
}

Rc MigratedFiles::psParvexCmpIncTriggerRecall(const fileSpec_t& stub, attrib_t& attrib) {
    if (const Rc rc = ask(stub); rc.failed()) return rc;
    attrib.dep.dwFileAttributes &= ~FILE_ATTRIBUTE_OFFLINE;  // who sends it gets its data
    return {};
}

Rc MigratedFiles::psParvexCmpIncRecallCheck(const fileSpec_t& stub, const attrib_t& stored,
                                            bool contentChanged, attrib_t& attrib, AttribChange& change) {
    constexpr std::uint32_t marks = FILE_ATTRIBUTE_REPARSE_POINT | FILE_ATTRIBUTE_OFFLINE;
    const bool hasData = psIsParvexStubFile(stored) || ((stored.flags & attribFlag::migrState) == 0 &&
                                                        !(stored.dep.dwFileAttributes & marks));
    const bool alone = storesStubsAlone(session_);
    if (hasData ? contentChanged : alone || change != AttribChange::equal) {
        if (const Rc rc = psParvexCmpIncTriggerRecall(stub, attrib); rc.failed()) return rc;
        if (!hasData && change != AttribChange::equal) change = AttribChange::backup;
    } else {
        if (change != AttribChange::backup && options_.checkReparseContent) {
            const auto crc = psParvexCalcReparsePointCRC(stub, attrib);
            if (crc && *crc != stored.dep.parvexReparceCRC) change = AttribChange::backup;
        }
        if (SpaceManager* const manager = this->manager(); manager && ordersRecalls()) {
            const Rc rc = manager->psRemoveFileFromTor(fmGetRealFullName(stub), fmGetRealFsName(stub).str());
            if (rc.failed() && rc != rc::pluginMissing)
                ZAR_TRACE(TR_ARVEX, "PARVEX - '%s' stays on the list: rc = %d\n", stub.ll, rc);
        }
    }
    if (!hasData && alone && change == AttribChange::equal) change = AttribChange::backup;
    return {};
}

Rc MigratedFiles::doInsRetrieveList(const std::u16string& name, const SpaceManager::ServerObject& object) {
    if (object.last == 0) return rc::notUsable;
    constexpr std::uint16_t longestKey = 10;
    if (!names_) {
        auto names = std::make_unique<baCacheMigr>(longestKey);
        if (const Rc rc = names->baCacheMigrInit(fmGetRealVolume(spec_.fileSpec), spec_.diskCacheLoc);
            rc.failed())
            return rc;
        names_ = std::move(names);
    }
    const std::u16string key = formatText(u"%u", serial_);
    if (const Rc rc = names_->baCacheRetrieveAddEntry(name, key); rc.failed()) return rc;
    const auto& words = object.words;
    order_[{object.last, words[0], words[1], words[2], words[3], words[4]}] = key;
    ++serial_;
    return {};
}

Rc MigratedFiles::forEachAfterWalk(const std::function<Rc(const std::u16string& name)>& backUp) {
    SpaceManager* const manager = this->manager();
    if (!manager) return {};
    std::u16string name;
    for (; !order_.empty(); order_.erase(order_.begin())) {
        if (const Rc rc = names_->baCacheRetrieveQueryEntry(order_.begin()->second, name); rc.failed())
            return rc;
        if (const Rc rc = backUp(name); rc.failed()) return rc;
    }
    if (names_) return {};
    while (true) {
        const Rc rc = manager->psGetNextTapeMigrFile(fmGetRealFsName(spec_.fileSpec).str(), name);
        if (rc == rc::finished) return {};
        if (rc.failed()) return rc;
        if (const Rc done = backUp(name); done.failed()) return done;
    }
}

// --- On its way to the server ---

StubToSend::~StubToSend() {
    if (!data_.empty()) DeleteFileW(data_.c_str());  // mostly it is gone already
    if (!changed_) return;
    ObjectExtras& extras = item_.fileSpec.extras.edit();
    extras.dataSourceFile.clear();
    extras.dataSourceInUse = false;
    item_.attrib.dep.dwFileAttributes = fileAttributes_;
    setMigrated(item_.attrib, true);
}

Rc StubToSend::psParvexSendItRecallCheck(const SendContext& context) {
    attrib_t& attrib = item_.attrib;
    if (!psIsParvexStubFile(attrib)) return {};
    fileAttributes_ = attrib.dep.dwFileAttributes;
    const StubState* const before = item_.extras.find<StubState>();
    const bool incremental = context.funcSpec.request.opType == RequestType::incremental;
    const bool recalled = !(fileAttributes_ & FILE_ATTRIBUTE_OFFLINE);
    const bool serverKnows = storesStubsAlone(*context.session);
    if (!incremental || (before && before->refused) || (recalled && serverKnows))
        return psParvexRetrieveStubContent();
    if (recalled) {
        const bool readsCopy = fmGetFullName(item_.fileSpec) != fmGetRealFullName(item_.fileSpec);
        return readsCopy ? psParvexRetrieveStubContent() : psParvexRecall();
    }
    if (!serverKnows) {  // it goes as if the stub were the file
        changed_ = true;
        setMigrated(attrib, false);
        return {};
    }
    alone_ = true;
    item_.extras.get<StubState>();
    if (attrib.dep.parvexReparceCRC == 0)
        attrib.dep.parvexReparceCRC = psParvexCalcReparsePointCRC(item_.fileSpec, attrib).value_or(0);
    return {};
}

// The manager brings the data when the file is read, and wants to know who does.
Rc StubToSend::psParvexRecall() {
    SpaceManager* const manager = current<SpaceManager>();
    const std::u16string name = fmGetRealFullName(item_.fileSpec);
    if (!manager || !manager->psRegisterForWinHSMRecalls())
        ZAR_TRACE(TR_ARVEX, "PARVEX - '%s' is read without a registration\n", name);
    FileHandle file;
    std::uint8_t first = 0;
    std::size_t count = 0;
    Rc rc = psFileOpen(file, name, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                       OPEN_EXISTING, 0);
    if (rc.ok()) rc = psFileRead(file, {&first, 1}, count);
    if (rc.ok()) rc = file.close();
    if (rc.failed()) return rc;
    changed_ = true;
    setMigrated(item_.attrib, false);
    item_.attrib.flags |= attribFlag::sparseRanges;
    item_.attrib.dep.dwFileAttributes &= ~(FILE_ATTRIBUTE_OFFLINE | FILE_ATTRIBUTE_REPARSE_POINT);
    return {};
}

Rc StubToSend::psParvexRetrieveStubContent() {
    static std::atomic<std::uint32_t> retrieved{0};
    SpaceManager* const manager = current<SpaceManager>();
    if (!manager) return rc::notOffered;
    std::u16string directory;
    if (const Rc rc = baGetStagingDirectory(u"parvexretrieve", StagingOf::process, CleanUp::no, directory);
        rc.failed())
        return rc;
    data_ = directory + formatText(u"%0.8X.bin", ++retrieved);
    if (const Rc rc = manager->psRetrieveFile(fmGetRealFullName(item_.fileSpec), data_, 0); rc.failed())
        return rc;
    changed_ = true;
    ObjectExtras& extras = item_.fileSpec.extras.edit();
    extras.dataSourceFile = data_;
    extras.dataSourceInUse = true;
    setMigrated(item_.attrib, false);
    item_.attrib.dep.dwFileAttributes &= ~ofStubs;
    return psFileGetFileSize(data_, extras.dataSourceSize);
}

}  // namespace zar
