/*
 * Moves the raw form of an enciphered file between the system and an ordinary file, through
 * functions of the security library that are looked up by name at run time. `open` gets a context,
 * `read` or `write` hands the system a callback that wraps the caller's function, and the
 * destructor gives the context back. A successful `open` has to come first, for the others don't
 * test what they look up. `judge` turns the system's errors into an Rc and logs them.
 */
#include "filedata/blocks/encrypted_files.h"

#include <string_view>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/messages/messages.h"
#include "base/win32_rc.h"
#include "filedata/codes.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "system/machine/file_subsystem.h"

namespace zar {
namespace {

using ExportCallback = DWORD(BYTE* piece, void* context, DWORD length);
using ImportCallback = DWORD(BYTE* room, void* context, DWORD* length);
using Open = DWORD(const WCHAR* name, DWORD flags, void** context);
using Read = DWORD(ExportCallback*, void* callbackContext, void* context);
using Write = DWORD(ImportCallback*, void* callbackContext, void* context);
using Close = void(void* context);

constexpr DWORD notEnciphering = 1717, systemBusy = 1723, encryptionDisabled = 6015;

template <class Function>
Function* find(const char* name) {
    return getFileSubsystemInfoHandle().libraries.function<Function>(SystemLibrary::security, name);
}

// The system's callbacks return only a DWORD, so the caller's function goes in and its Rc comes
// back by way of the context pointer. It lives on the stack of `read` or `write` for the time of
// that one call.
template <class Callback>
struct Call {
    const Callback& callback;
    Rc rc;
};

DWORD takePiece(BYTE* piece, void* context, DWORD length) {
    auto& call = *static_cast<Call<RawEncryptedFile::Take>*>(context);
    // An empty piece isn't passed on; the Rc stays as it was.
    if (length) call.rc = call.callback(ByteView(piece, length));
    return call.rc.ok() ? ERROR_SUCCESS : ERROR_OPERATION_ABORTED;
}

// `length` works both ways: the size of the room on entry, the bytes given on return. A 0 on
// return tells the system that the data has ended.
DWORD givePiece(BYTE* room, void* context, DWORD* length) {
    auto& call = *static_cast<Call<RawEncryptedFile::Give>*>(context);
    std::size_t count = 0;
    if (*length) call.rc = call.callback(std::span(room, *length), count);
    *length = static_cast<DWORD>(count);
    return call.rc.ok() ? ERROR_SUCCESS : ERROR_OPERATION_ABORTED;
}

Rc judge(DWORD error, std::u16string_view name, std::string_view function) {
    switch (error) {
        case ERROR_SUCCESS:
            return {};
        case notEnciphering:
        case encryptionDisabled:
        case systemBusy:
        // `open` sets this one itself when a function isn't found.
        case ERROR_MOD_NOT_FOUND:
            static_cast<void>(nlMsgTextLog(1798, name, error, psGetErrorText(error)));
            return error == ERROR_MOD_NOT_FOUND ? rc::encryptionMissing
                   : error == systemBusy        ? rc::busy
                                                : rc::accessDenied;
        default:
            static_cast<void>(
                nlMsgTextLog(1797, "RawEncryptedFile", function, error, name, __FILE__, __LINE__));
            return TransWin32RC(error, u"RawEncryptedFile");
    }
}

}  // namespace

RawEncryptedFile::~RawEncryptedFile() {
    // A context exists only after `open` found all four functions, so this lookup needs no test.
    if (context_) find<Close>("CloseEncryptedFileRaw")(context_);
}

Rc RawEncryptedFile::open(const std::u16string& name, For purpose) {
    name_ = name;
    auto* const open = find<Open>("OpenEncryptedFileRawW");
    // All four are asked for before anything is opened: a file that could be opened but not read
    // or closed would be of no use.
    const bool complete = open && find<Read>("ReadEncryptedFileRaw") &&
                          find<Write>("WriteEncryptedFileRaw") && find<Close>("CloseEncryptedFileRaw");
    const DWORD error =
        complete ? open(name.c_str(), static_cast<DWORD>(purpose), &context_) : ERROR_MOD_NOT_FOUND;
    return judge(error, name, "OpenEncryptedFileRaw()");
}

Rc RawEncryptedFile::read(const Take& take) {
    Call<Take> call{take, {}};
    const DWORD error = find<Read>("ReadEncryptedFileRaw")(takePiece, &call, context_);
    // The caller's own failure goes first, as the system would report just the aborted operation.
    // It isn't logged here.
    return call.rc.failed() ? call.rc : judge(error, name_, "ReadEncryptedFileRaw()");
}

Rc RawEncryptedFile::write(const Give& give) {
    Call<Give> call{give, {}};
    const DWORD error = find<Write>("WriteEncryptedFileRaw")(givePiece, &call, context_);
    return call.rc.failed() ? call.rc : judge(error, name_, "WriteEncryptedFileRaw()");
}

Rc copyRawEfsToFile(const std::u16string& encrypted, const std::u16string& raw, std::uint64_t& size,
                    const RawCopyNews& news) {
    size = 0;
    FileHandle file;
    RawEncryptedFile source;
    Rc rc = psFileOpen(file, raw, GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE, CREATE_ALWAYS,
                       FILE_ATTRIBUTE_TEMPORARY | FILE_FLAG_SEQUENTIAL_SCAN);
    // The target is already made by now, so it stays behind empty when the source can't be opened.
    if (rc.ok()) rc = source.open(encrypted, RawEncryptedFile::For::reading);
    if (rc.failed()) return rc;
    rc = source.read([&](ByteView piece) {
        if (const Rc written = psFileWrite(file, piece); written.failed()) return written;
        // Counted before `news` is asked, so `size` includes the piece at which `news` ended the
        // copy.
        size += piece.size();
        return news ? news(piece.size()) : Rc();
    });
    return rc.ok() ? file.close() : rc;
}

Rc recreateEfsFileFromRaw(const std::u16string& raw, const std::u16string& encrypted,
                          const RawCopyNews& news) {
    FileHandle file;
    Rc rc = psFileOpen(file, raw, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING, FILE_FLAG_SEQUENTIAL_SCAN);
    if (rc.failed()) return rc;
    // Holds only a failure of `news`. A failed read of the raw file goes into `rc` alone, and then
    // what was made so far stays.
    Rc ended;
    {
        // The inner block ends its life, and closes the file, before the deletion below.
        RawEncryptedFile target;
        rc = target.open(encrypted, RawEncryptedFile::For::making);
        if (rc.failed()) return rc;
        rc = target.write([&](std::span<std::uint8_t> room, std::size_t& count) {
            const Rc done = psFileRead(file, room, count);
            // At the end of the raw file `count` is 0: `news` isn't called, and the 0 ends the
            // writing.
            if (done.ok() && count && news) ended = news(count);
            return done.ok() ? ended : done;
        });
    }
    DWORD ignored = 0;
    if (ended.failed()) uc_DeleteFile(encrypted, ignored);
    return rc;
}

}  // namespace zar
