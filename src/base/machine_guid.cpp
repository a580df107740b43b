#include "base/machine_guid.h"

#include "base/text/bytes.h"
#include "base/text/uuid.h"
#include "base/threads/named_mutex.h"
#include "platform/errors.h"
#include "platform/registry/registry.h"

namespace zar {
namespace {

constexpr char16_t keyPath[] = u"SOFTWARE\\Velmar\\Guid";
constexpr char16_t valueName[] = u"Velmarguid";

}  // namespace

MachineGuid utGuidCreate() {
    const Uuid uuid = uuidCreate();
    MachineGuid guid{};
    ByteWriter out(guid);
    out.u32(uuid.timeLow);
    out.u16(uuid.timeMid);
    out.u16(uuid.timeHighAndVersion);
    out.u8(uuid.clockSequenceHigh);
    out.u8(uuid.clockSequenceLow);
    out.put(uuid.node);
    return guid;
}

Rc utGuidRead(MachineGuid& guid) {
    const RegKey key(HKEY_LOCAL_MACHINE, keyPath);
    DWORD error = key.error();
    if (!key.get()) return error == ERROR_FILE_NOT_FOUND ? rc::guidMissing : rc::guidUnreadable;

    MachineGuid stored{};
    DWORD type = 0, size = stored.size();
    if (!getRegValue(key.get(), valueName, stored.data(), type, size, error))
        return error == ERROR_FILE_NOT_FOUND ? rc::guidMissing : rc::guidUnreadable;
    if (size != stored.size()) return rc::guidUnreadable;
    guid = stored;
    return rc::success;
}

Rc utGuidWrite(const MachineGuid& guid) {
    const RegKey key(HKEY_LOCAL_MACHINE, keyPath, KEY_ALL_ACCESS, RegKey::Missing::isMade);
    DWORD error = 0;
    if (!key.get() || !setRegValue(key.get(), valueName, guid.data(), REG_BINARY, guid.size(), error))
        return rc::guidNotWritten;
    return rc::success;
}

Rc utGuidEnsure(MachineGuid& guid) {
    if (const Rc rc = utGuidRead(guid); rc != rc::guidMissing) return rc;
    psMutex making;
    if (making.init(u"Global\\VelmarGuid").failed() || making.lock().failed()) return rc::guidNotWritten;
    Rc rc = utGuidRead(guid);  // another process may have made it meanwhile
    if (rc == rc::guidMissing) {
        rc = utGuidWrite(utGuidCreate());
        if (rc.ok()) rc = utGuidRead(guid);
    }
    (void)making.unlock();
    return rc;
}

}  // namespace zar
