// What the handle of a file is: the file on disk, or one of its named streams. The
// Windows functions on handles are thin covers over this.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/files/object_ref.h"
#include "platform/files/posix_facts.h"
#include "platform/files/share_rules.h"
#include "platform/processes/handles.h"

namespace zar {

class LinuxPath;

class OpenFile : public StreamObject {
public:
    bool read(std::span<BYTE> room, DWORD& count) override { return readAt(room, count, nullptr); }
    bool write(std::span<const BYTE> bytes, DWORD& count) override { return writeAt(bytes, count, nullptr); }

    // At the file pointer when `at` is null.
    virtual bool readAt(std::span<BYTE> room, DWORD& count, const std::uint64_t* at) = 0;
    virtual bool writeAt(std::span<const BYTE> bytes, DWORD& count, const std::uint64_t* at) = 0;
    virtual bool seek(std::int64_t distance, DWORD method, std::uint64_t& position) = 0;
    virtual bool size(std::uint64_t& size) = 0;
    virtual bool cutHere() = 0;
    virtual bool flush() = 0;

    // The file itself, for a stream the one that it belongs to.
    virtual ObjectRef object() const = 0;
    virtual mode_t type() const = 0;

    // Where the bytes are; -1 when they are in no file of their own.
    virtual int descriptor() const = 0;

    ShareEntry& sharing() { return sharing_; }

private:
    ShareEntry sharing_;
};

class DiskFile : public OpenFile {
public:
    DiskFile(Descriptor file, bool pathOnly, mode_t type)
        : file_(std::move(file)), pathOnly_(pathOnly), type_(type) {}
    ~DiskFile() override;

    bool readAt(std::span<BYTE> room, DWORD& count, const std::uint64_t* at) override;
    bool writeAt(std::span<const BYTE> bytes, DWORD& count, const std::uint64_t* at) override;
    bool seek(std::int64_t distance, DWORD method, std::uint64_t& position) override;
    bool size(std::uint64_t& size) override;
    bool cutHere() override;
    bool flush() override;
    DWORD lastClose() override;

    ObjectRef object() const override { return {file_.number(), pathOnly_}; }
    mode_t type() const override { return type_; }
    int descriptor() const override { return file_.number(); }

    // What it was when it was opened by its name, or a new one when it was protected; 0 before.
    struct Version {
        std::uint64_t number = 0;
        timespec changed{};
        PosixFacts posix{};
        std::uint64_t volume = 0;
    };
    void openedAs(const Version& version) { opened_ = version; }
    const Version& openedAs() const { return opened_; }

    // It was made without a name, and has none yet: nobody else has done anything with it, and all that it
    // can have got from its folder are a group and an access list.
    void isNew(bool now) { isNew_ = now; }
    bool isNew() const { return isNew_; }

    void deleteOnClose(const LinuxPath& path);

    // The handle goes on with another object that took this one's place on disk.
    void become(Descriptor other, mode_t type);

    bool lock(std::uint64_t from, std::uint64_t count, bool exclusive, bool wait);
    bool unlock(std::uint64_t from, std::uint64_t count);

private:
    struct Range {
        std::uint64_t from;
        std::uint64_t count;
        bool exclusive;
        friend bool operator==(const Range&, const Range&) = default;
    };

    bool setLock(int kind, std::uint64_t from, std::uint64_t count, bool wait) const;

    Descriptor file_;
    bool pathOnly_;
    mode_t type_;
    Version opened_;
    bool isNew_ = false;
    Descriptor directory_;  // of the name that goes at the end
    std::string nameToDelete_;
    std::mutex locksMutex_;
    std::vector<Range> locks_;
};

// The object of a handle, or null with the last error set.
inline OpenFile* openFile(HANDLE handle) {
    return objectOf<OpenFile>(handle);
}

}  // namespace zar
