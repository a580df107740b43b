#include "base/installation_key.h"

#include <openssl/rand.h>

#include <array>
#include <string>

#include "base/codes.h"
#include "base/current.h"
#include "base/files/files.h"
#include "platform/files/files.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"

namespace zar {
namespace {

using KeyBytes = std::array<std::uint8_t, installationKeySize>;

// Writes beside and renames, so that nobody ever reads half a key. The first one stays.
Rc makeKey(std::u16string_view path) {
    KeyBytes bytes;
    if (RAND_bytes(bytes.data(), static_cast<int>(bytes.size())) != 1) return rc::systemError;
    FileHandle file;
    std::u16string beside;
    const std::size_t name = path.rfind(u'\\');
    if (const Rc rc = psCreateTempFile(file, beside, path.substr(0, name == path.npos ? 0 : name));
        rc.failed())
        return rc;
    FirstFailure failure;
    failure.note(psFileWrite(file, bytes));
    wipe(bytes.data(), bytes.size());
    failure.note(psFileSync(file));
    failure.note(file.close());
    if (failure.result().ok()) failure.note(psFileRename(beside, path));
    if (failure.result().failed()) DeleteFileW(beside.c_str());
    return failure.result() == rc::alreadyExists ? rc::success : failure.result();
}

}  // namespace

Rc readInstallationKey(std::u16string_view path, Secret& key) {
    FileHandle file;
    if (const Rc rc = psFileOpen(file, path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING); rc.failed())
        return rc;
    std::array<std::uint8_t, installationKeySize + 1> bytes;
    std::size_t size = 0;
    const Rc rc = psFileReadFull(file, bytes, size);
    if (rc.ok() && size == installationKeySize)
        key = Secret(std::span<const std::uint8_t>(bytes).first(size));
    wipe(bytes.data(), bytes.size());
    if (rc.failed()) return rc;
    return size == installationKeySize ? rc::success : rc::readFailed;
}

Rc installationKey(std::u16string_view path, Secret& key) {
    const Rc rc = readInstallationKey(path, key);
    if (Machine* const machine = current<Machine>(); machine && rc == rc::readFailed)
        machine->noticeOnce(
            toUtf16(typedPathOf(std::u16string(path))) +
            u" is damaged. Put a copy of it back. Where there is none, move it away: a new one "
            u"is made, and passwords that were kept by it have to be given again.");
    if (rc != rc::notFound) return rc;
    if (const Rc made = makeKey(path); made.failed()) return made;
    return readInstallationKey(path, key);
}

}  // namespace zar
