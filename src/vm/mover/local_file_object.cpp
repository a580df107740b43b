/*
 * Sends a local file to the server as one object, and refuses it unless exactly the announced
 * number of bytes can be read from it. The size is measured first and told to the server when the
 * object is opened; the content then follows in blocks, and the object is closed again even when
 * they failed. With a group, joining it and sending go through a transaction that may run both
 * again; without one the object goes into the transaction that the caller has open.
 */
#include "vm/mover/local_file_object.h"

#include <algorithm>
#include <vector>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "base/trace/trace_flags.h"
#include "platform/files/files.h"

namespace zar {
namespace {

// All of the file, and nothing else.
Rc sendContent(vmAPISendData& api, const FileHandle& file, const LocalFileObject& object,
               std::uint64_t size) {
    constexpr std::size_t blockSize = 262144;
    std::vector<std::uint8_t> block(blockSize);
    // When the reads fill the block, 600000 bytes go as 262144, 262144 and 75712, and left falls
    // to 337856, 75712 and 0.
    for (std::uint64_t left = size; left > 0;) {
        std::size_t count = 0;
        {
            const InstrInterval interval(InstrCategory::vmIo);
            // Reading nothing while bytes are still owed means that the file has shrunk, so it
            // ends like a failed read.
            if (const Rc rc = psFileRead(file, block, count); rc.failed() || count == 0) {
                ZAR_TRACE(TR_VMGEN, "vmSendViaFile(): Error %d reading file %s\n", rc, object.localPath);
                return rc::refused;
            }
        }
        // The server gets no more than the announced size, even when the block holds more: with 4
        // bytes left and 10 read, 4 are sent and the test below then refuses the file.
        if (const Rc rc = api.sendData(ByteView(block).first(std::min<std::uint64_t>(count, left)));
            rc.failed()) {
            ZAR_TRACE(TR_VMGEN, "vmSendViaFile(): Error %d sending file %s\n", rc, object.localPath);
            return rc;
        }
        if (count > left) {
            ZAR_TRACE(
                TR_VMGEN,
                "vmSendViaFile(): bytesLeftToSend %I64u is less then sizeRead %I64u while processing file "
                "%s.\n",
                left, count, object.localPath);
            return rc::refused;
        }
        left -= count;
    }
    // A file that has grown behind its announced size shows here by one more byte. A read that
    // fails counts as the end.
    std::size_t more = 0;
    return psFileRead(file, std::span(block).first(1), more).ok() && more != 0 ? rc::refused : rc::success;
}

Rc send(vmAPISendData& api, const FileHandle& file, const LocalFileObject& object, std::uint64_t size,
        vmAPISendData::Sent& sent) {
    Rc rc = api.initSendData(
        {.name = object.name, .mgmtClass = object.mgmtClass, .size = size, .isControl = true});
    if (rc.failed()) return rc;
    rc = sendContent(api, file, object, size);
    // Once opened, the object is closed even after a failure. The error of the content is the
    // earlier one and wins over that of the closing.
    const Rc ended = api.termSendData(&sent);
    return rc.failed() ? rc : ended;
}

}  // namespace

Rc vmSendViaFile(vmAPISendData& api, const LocalFileObject& object, vmAPISendData::Sent& sent) {
    sent = {};
    const std::u16string path(object.localPath);
    FileHandle file;
    std::uint64_t size = 0;
    Rc rc = psFileOpen(file, path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
    if (rc.ok()) rc = psFileGetFileSize(path, size);
    if (rc.failed()) {
        (void)errorLogWrite(formatText(u"vmSendViaFile(): Error getting stats for file %s.\n", path));
        return rc;
    }
    if (testFlag(TEST_CTLFILESIZE_ZERO))
        size = static_cast<std::uint32_t>(testFlagNumber(TEST_CTLFILESIZE_ZERO));
    if (size == 0) {
        return failedStep(TR_VMGEN, "vmSendViaFile", formatText(u"File %s has zero size.", path),
                          rc::refused);
    }
    // What is not the whole file is not kept. In the caller's transaction that is up to the caller.
    rc = !object.group ? send(api, file, object, size, sent) : api.inTransaction([&] {
        Rc joined = psFileSeekEx(file, 0);  // it may be the second time
        // The group is joined inside the transaction, so that a repeated run joins it again before
        // it sends.
        if (joined.ok())
            joined = api.openGroup({.step = vmAPISendData::GroupStep::add,
                                    .name = *object.group,
                                    .kind = VmObjectKind::file,
                                    .leader = object.groupLeader});
        return joined.ok() ? send(api, file, object, size, sent) : joined;
    });
    return rc.failed()
               ? failedStep(TR_VMGEN, "vmSendViaFile", formatText(u"Failed sending file %s", path), rc)
               : rc;
}

}  // namespace zar
