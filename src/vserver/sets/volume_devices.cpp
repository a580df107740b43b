/*
 * Lets a reader of backup sets take its bytes from a file or from a labelled tape through the same
 * calls. new_PvrDevice() picks the device, and devOpen() must succeed before anything is read, as
 * it learns the file's size or fixes the tape's block size. Both devices report the end as
 * rc::finished without bytes. On tape, going to the beginning also reads past the labels, so that
 * reading starts at the data.
 */
#include "vserver/sets/volume_devices.h"

#include <algorithm>

#include "base/ebcdic.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/volumes/tape.h"
#include "vserver/codes.h"

namespace zar {
namespace {

class QzcPvrFileObj final : public QzcPvrDeviceObj {
public:
    Rc devOpen(const pvrOpenRequest& request) override {
        Rc rc = psFileOpen(file_, request.name, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING,
                           FILE_FLAG_SEQUENTIAL_SCAN);
        // Going to the end tells the size, which devSkip() needs; the position is put back right
        // after.
        if (rc.ok()) rc = psFileSeekEx(file_, 0, SeekFrom::end, &size_);
        if (rc.ok()) rc = devGoToHomePosition();
        return rc.ok() ? rc : rc::setNotOpened;
    }

    Rc devGoToHomePosition() override {
        next_ = 0;
        return psFileSeekEx(file_, 0);
    }

    Rc devRead(std::span<std::uint8_t> room, std::size_t& got) override {
        if (const Rc rc = psFileReadFull(file_, room, got); rc.failed()) {
            (void)errorLogWrite(formatNarrow("Error %d reading from backup set file\n", rc));
            return rc::volumeFileFailed;
        }
        // devSkip() reckons from this position, so it must follow what was read. A last, shorter
        // piece is still a success; the read after it gets nothing and says rc::finished.
        next_ += got;
        return got == 0 ? rc::finished : rc::success;
    }

    std::uint64_t devSkip(std::uint64_t size) override {
        // With size_ at 1000 and next_ at 900, a skip of 300 becomes 100. The inner min keeps the
        // difference from running below zero.
        const std::uint64_t jump = std::min(size, size_ - std::min(size_, next_));
        if (jump == 0 || psFileSeekEx(file_, static_cast<std::int64_t>(next_ + jump)).failed()) return 0;
        next_ += jump;
        return jump;
    }

    // Many verbs are small, and the system reads ahead by itself.
    std::size_t blockSize() const override { return 256 * 1024; }

private:
    FileHandle file_;
    std::uint64_t next_ = 0, size_ = 0;
};

// What an error of a tape drive means: rc::finished at a mark, rc::noTape and more.
Rc DecodeDwRc(std::uint32_t windowsError) {
    switch (windowsError) {
        case ERROR_END_OF_MEDIA:
            return {};
        case ERROR_WRITE_PROTECT:
            return 4216;
        case ERROR_NOT_READY:
        case ERROR_NO_MEDIA_IN_DRIVE:
            return rc::noTape;
        case ERROR_NO_DATA:
            return 4217;
        case ERROR_FILEMARK_DETECTED:
            return rc::finished;
        case ERROR_MEDIA_CHANGED:
        case ERROR_BUS_RESET:
            return 4215;
        default:
            return rc::volumeUnreadable;
    }
}

class QzcPvrTapeObj final : public QzcPvrDeviceObj {
public:
    // rc::noTape without a tape, rc::wrongLabel for other labels.
    Rc devOpen(const pvrOpenRequest& request) override {
        constexpr std::size_t usual = 262'144, least = 4096, most = 16 << 20;
        // A request of 0 gives 262,144 bytes and one of 1000 gives 4096.
        blockSize_ = request.tapeBlockSize == 0 ? usual : std::clamp(request.tapeBlockSize, least, most);
        if (!tape_.open(request.name.c_str())) {
            ZAR_TRACE(TR_SESSION, "psPvrTapeOpen: Error %d opening Device %s\n", GetLastError(),
                      request.name);
            return rc::noTape;
        }
        return devGoToHomePosition();
    }

    Rc devGoToHomePosition() override {
        if (!tape_.rewind()) {
            ZAR_TRACE(TR_SESSION, "psPvrGoToHomePosition: Error %d rewinding tape\n", GetLastError());
            return rc::unmappedError;
        }
        // Needed after each rewind, or the labels would be read as data.
        return pvrDeviceReadLabelBlocks();
    }

    Rc devRead(std::span<std::uint8_t> room, std::size_t& got) override {
        DWORD count = 0;
        got = 0;
        if (tape_.read(room, count)) {
            got = count;
            return count == 0 ? rc::finished : rc::success;
        }
        const DWORD error = GetLastError();
        const Rc rc = DecodeDwRc(error);
        if (rc != rc::finished) ZAR_TRACE(TR_SESSION, "psPvrTapeRead: Error %d reading tape\n", error);
        // The block on the tape is larger than the room for it. The message names both limits,
        // since the code alone, rc::volumeUnreadable, does not tell why.
        if (error == ERROR_MORE_DATA)
            nlPrintf(9850, Tape::largestBlock, static_cast<std::uint32_t>(room.size()));
        return rc;
    }

    std::size_t blockSize() const override { return blockSize_; }

private:
    // Its first four characters; none at a mark.
    Rc readLabel(std::string& label) {
        std::uint8_t block[80];
        std::size_t got = 0;
        const Rc rc = devRead(block, got);
        label.clear();
        // A mark is no failure here: the label stays empty, and the caller decides whether one may
        // stand there.
        if (rc == rc::finished) return {};
        if (rc.failed()) return rc;
        // The labels are written in EBCDIC, while the names they are compared with are not.
        cvtEbcdicToAscii(CS_EBCDIC, block);
        if (got == sizeof block) label.assign(block, block + 4);
        return {};
    }

    Rc pvrDeviceReadLabelBlocks() {
        std::string label;
        // The order counts: the same three labels in another order give rc::wrongLabel.
        for (const char* const wanted : {"VOL1", "HDR1", "HDR2"}) {
            if (const Rc rc = readLabel(label); rc.failed()) return rc;
            if (label == wanted) continue;
            ZAR_TRACE(TR_SESSION, "pvrDeviceReadLabelBlocks: Error invalid volume header; Expected %s\n",
                      wanted);
            return rc::wrongLabel;
        }
        // A mark right behind HDR2 ends the labels, and the tape stands at the data.
        if (const Rc rc = readLabel(label); rc.failed() || label.empty()) return rc;
        if (label != "UHL1") return rc::wrongLabel;
        // Behind UHL1 the mark is still ahead, and this read moves the tape past it.
        if (const Rc rc = readLabel(label); rc.failed()) return rc::volumeUnreadable;
        return {};
    }

    Tape tape_;
    std::size_t blockSize_ = 0;
};

}  // namespace

std::unique_ptr<QzcPvrDeviceObj> new_PvrDevice(bool isTape) {
    if (isTape) return std::make_unique<QzcPvrTapeObj>();
    return std::make_unique<QzcPvrFileObj>();
}

bool isLabelledTape(const std::u16string& name) {
    // Asking rewinds the tape and reads its labels, so it must not be done while somebody reads
    // from it. A drive without a tape gives false too.
    return QzcPvrTapeObj().devOpen({.name = name, .isTape = true}).ok();
}

}  // namespace zar
