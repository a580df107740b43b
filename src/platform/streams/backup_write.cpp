// BackupWrite: takes what BackupRead gave, in pieces of any size, and puts it into an
// open object.

#include <algorithm>

#include "platform/files/files.h"
#include "platform/files/open_file.h"
#include "platform/little_endian.h"
#include "platform/machine.h"
#include "platform/security/posix_security.h"
#include "platform/streams/named_streams.h"
#include "platform/streams/reparse.h"
#include "platform/streams/streams.h"
#include "platform/text/error_texts.h"
#include "platform/text/text.h"

using namespace zar;

namespace {

constexpr std::size_t headerSize = 20;
constexpr std::size_t longestName = 4096;        // bytes
constexpr std::uint64_t largestBlock = 1 << 20;  // of protection and links, which are collected

class WriteContext {
public:
    explicit WriteContext(std::shared_ptr<DiskFile> file) : file_(std::move(file)) {}

    // Takes all of it or fails with the last error set.
    bool write(std::span<const BYTE> bytes, bool processSecurity);

private:
    // What is being collected or passed on.
    enum class Step { header, name, offset, data };

    bool collect(std::span<const BYTE>& bytes, std::size_t wanted);
    bool begin();
    bool take(std::span<const BYTE> bytes);
    bool finish(bool processSecurity);
    void leaveOut();
    bool isCollected() const { return kind_ == BACKUP_SECURITY_DATA || kind_ == BACKUP_REPARSE_DATA; }

    std::shared_ptr<DiskFile> file_;
    std::shared_ptr<OpenFile> target_;  // where the data goes; none: nowhere
    std::u16string stream_;             // its name, for a named one
    Step step_ = Step::header;
    std::vector<BYTE> collected_;
    std::vector<BYTE> protection_;
    DWORD kind_ = 0;
    DWORD attributes_ = 0;
    std::uint64_t left_ = 0;  // of the data
    std::uint64_t at_ = 0;    // where in the target it goes
    std::size_t nameSize_ = 0;
    bool hole_ = false;  // a sparse block without data: the end of the file
};

// Moves bytes into collected_ until it has as many as wanted.
bool WriteContext::collect(std::span<const BYTE>& bytes, std::size_t wanted) {
    const std::size_t part = std::min(bytes.size(), wanted - collected_.size());
    collected_.insert(collected_.end(), bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(part));
    bytes = bytes.subspan(part);
    return collected_.size() == wanted;
}

// The header and the name are known: decides where the data goes.
bool WriteContext::begin() {
    target_ = nullptr;
    at_ = 0;
    if (isCollected() && left_ > largestBlock) return failWith(ERROR_INVALID_PARAMETER);
    if (kind_ == BACKUP_DATA || kind_ == BACKUP_SPARSE_BLOCK) {
        if (file_->type() == S_IFREG) target_ = file_;
    } else if (kind_ == BACKUP_ALTERNATE_DATA) {
        std::u16string& name = stream_;
        name.clear();
        for (std::size_t at = 0; at + 1 < nameSize_; at += 2) name += littleEndian<char16_t>(&collected_[at]);
        if (name.starts_with(u':')) name.erase(0, 1);
        name.resize(std::min(name.find(u':'), name.size()));
        bool existed = false;
        target_ = openNamedStream(file_, name, CREATE_ALWAYS, true, existed);
        if (!target_) leaveOut();
    }
    collected_.clear();
    return true;
}

// The object comes back without a stream that can't be kept here, and without half of one.
void WriteContext::leaveOut() {
    const DWORD error = GetLastError();
    target_ = nullptr;
    (void)removeNamedStream(file_->object(), stream_);
    if (Machine* machine = current<Machine>(); machine && error != ERROR_NOT_SUPPORTED)
        machine->noticeOnce(toUtf16(file_->object().currentPath() + " comes back without its attribute \"") +
                            stream_ + u"\": " + toUtf16(errorText(error)));
}

bool WriteContext::take(std::span<const BYTE> bytes) {
    left_ -= bytes.size();
    if (isCollected()) collected_.insert(collected_.end(), bytes.begin(), bytes.end());
    if (!target_) return true;
    DWORD count = 0;
    if (!target_->writeAt(bytes, count, &at_)) {
        if (kind_ != BACKUP_ALTERNATE_DATA) return false;
        leaveOut();
        return true;
    }
    at_ += count;
    return true;
}

bool WriteContext::finish(bool processSecurity) {
    step_ = Step::header;
    if (kind_ == BACKUP_SECURITY_DATA && processSecurity) protection_ = std::move(collected_);
    DWORD error = kind_ == BACKUP_REPARSE_DATA ? makeLink(*file_, collected_) : 0;
    collected_.clear();

    // The file ends where its data does, whatever was there before.
    const bool data = kind_ == BACKUP_DATA || kind_ == BACKUP_SPARSE_BLOCK;
    const bool ends = target_ && (kind_ == BACKUP_DATA || (data && hole_));
    std::uint64_t position = 0;
    if (ends && !(target_->seek(static_cast<std::int64_t>(at_), FILE_BEGIN, position) && target_->cutHere()))
        return false;
    if (target_ && kind_ == BACKUP_ALTERNATE_DATA && target_->lastClose()) leaveOut();
    // At once, so that nobody else reads the data; and again behind it, for a write takes
    // set-id bits away.
    const bool protects = kind_ == BACKUP_SECURITY_DATA || ends;
    if (!error && protects && !protection_.empty())
        error = writeSecurity(file_->object(), everyPart, protection_);
    return error == 0 || failWith(error);
}

bool WriteContext::write(std::span<const BYTE> bytes, bool processSecurity) {
    while (true) {
        switch (step_) {
            case Step::header:
                if (!collect(bytes, headerSize)) return true;
                kind_ = littleEndian(&collected_[0]);
                attributes_ = littleEndian(&collected_[4]);
                left_ = littleEndian<std::uint64_t>(&collected_[8]);
                nameSize_ = littleEndian(&collected_[16]);
                if (nameSize_ > longestName) return failWith(ERROR_INVALID_PARAMETER);
                collected_.clear();
                step_ = Step::name;
                break;
            case Step::name:
                if (!collect(bytes, nameSize_)) return true;
                if (!begin()) return false;
                step_ = kind_ == BACKUP_SPARSE_BLOCK ? Step::offset : Step::data;
                break;
            case Step::offset:
                if (left_ < 8) return failWith(ERROR_INVALID_PARAMETER);
                if (!collect(bytes, 8)) return true;
                at_ = littleEndian<std::uint64_t>(&collected_[0]);
                if (at_ > INT64_MAX - left_) return failWith(ERROR_INVALID_PARAMETER);
                left_ -= 8;
                hole_ = left_ == 0;
                collected_.clear();
                step_ = Step::data;
                break;
            case Step::data: {
                const auto part = static_cast<std::size_t>(std::min<std::uint64_t>(left_, bytes.size()));
                if (part > 0 && !take(bytes.first(part))) return false;
                bytes = bytes.subspan(part);
                if (left_ > 0) return true;
                if (!finish(processSecurity)) return false;
                break;
            }
        }
    }
}

}  // namespace

BOOL BackupWrite(HANDLE handle, const BYTE* buffer, DWORD size, DWORD* done, BOOL abort, BOOL processSecurity,
                 void** context) {
    if (done) *done = 0;
    auto* writer = static_cast<WriteContext*>(*context);
    if (abort) {
        delete writer;
        *context = nullptr;
        return TRUE;
    }
    if (!writer) {
        auto file = std::dynamic_pointer_cast<DiskFile>(shareObject(handle));
        if (!file) return failWith(ERROR_INVALID_HANDLE);
        *context = writer = new WriteContext(std::move(file));
    }
    if (!writer->write({buffer, size}, processSecurity)) return FALSE;
    if (done) *done = size;
    return TRUE;
}
