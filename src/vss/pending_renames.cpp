/*
 * Saves the registry value with the pending renames and puts it back when the object ends. save()
 * has to succeed first, since the destructor acts only on a saved state; keepPendingRenames()
 * clears that state. A missing value and an empty buffer stand for each other throughout, so
 * putting back "nothing" means deleting the value.
 */
#include "vss/pending_renames.h"

#include "base/text/format.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/registry/registry.h"
#include "system/codes.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

constexpr std::u16string_view sessionManager = u"SYSTEM\\CurrentControlSet\\Control\\Session Manager";
constexpr std::u16string_view valueName = u"PendingFileRenameOperations";

class Key {
public:
    // To be asked before read() or write(): the key is opened during construction, which can't
    // return a failure.
    Rc opened(std::string_view operation) const {
        if (key_.get()) return {};
        const Rc rc = TransWin32Err(key_.error());
        return vssFailed(operation,
                         formatText(u"Microsoft API RegCreateKeyEx() failed for '%s'; return code '%d'",
                                    sessionManager, rc),
                         rc);
    }
    // 0, 2 when there is no such value, or why it can't be read.
    DWORD read(std::vector<std::uint8_t>& value) const {
        DWORD type = 0, size = 0, error = 0;
        value.clear();
        // The first call has no buffer and only learns the size; the second fetches the data.
        if (!getRegValue(key_.get(), valueName, nullptr, type, size, error)) return error;
        value.resize(size);
        return getRegValue(key_.get(), valueName, value.data(), type, size, error) ? 0 : error;
    }
    bool write(const std::vector<std::uint8_t>& value) const {
        DWORD error = 0;
        return value.empty() ? deleteRegValue(key_.get(), valueName, error)
                             : setRegValue(key_.get(), valueName, value.data(), REG_MULTI_SZ,
                                           static_cast<DWORD>(value.size()), error);
    }

private:
    const RegKey key_{HKEY_LOCAL_MACHINE, sessionManager, KEY_ALL_ACCESS, RegKey::Missing::isMade};
};

}  // namespace

PendingRenames::~PendingRenames() {
    // A destructor can't hand on a failure, so the result is dropped.
    if (saved_) static_cast<void>(restore());
}

Rc PendingRenames::save() {
    const Key key;
    if (const Rc rc = key.opened("SavePendingFileRenameKey"); rc.failed()) return rc;
    const DWORD error = key.read(before_);
    // A missing value is a valid state to save: `before_` is empty then, and restore() deletes
    // what has been added.
    saved_ = error == 0 || error == ERROR_FILE_NOT_FOUND;
    if (saved_) return {};
    return vssFailed("SavePendingFileRenameKey", formatText(u"getRegValue from '%s' failed.", valueName),
                     rc::notUsable);
}

Rc PendingRenames::restore() {
    const Key key;
    if (const Rc rc = key.opened("RestorePendingFileRenameKey"); rc.failed()) return rc;
    std::vector<std::uint8_t> now;
    const DWORD error = key.read(now);
    // The order matters: write() is reached only if the value could be read and differs from
    // `before_`.
    if (error == ERROR_FILE_NOT_FOUND || now == before_ || (error == 0 && key.write(before_))) return {};
    return vssFailed("RestorePendingFileRenameKey",
                     formatText(before_.empty() ? u"RegDeleteValue for key '%s' failed."
                                                : u"RegSetValueExW for key '%s' failed.",
                                valueName),
                     rc::notUsable);
}

}  // namespace zar
