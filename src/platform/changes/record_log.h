// Records that outlive a process that is killed, not the machine: they are never synced. Between begin()
// and commit() something is on its way into the log; who is killed there leaves a log with a gap.
//
//     u32 length, its bytes     one record after the other
//     u32 0xFFFFFFFF            begin()
//     u32 0                     commit(): everything up to here is whole
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "platform/files/descriptor.h"

namespace zar {

class RecordLog {
public:
    // Hands over the records of the file in their order. False when there is a gap or no file, and when
    // `take` refuses one.
    static bool read(const std::string& path, const std::function<bool(std::string_view record)>& take);

    // A new log, which takes the place of the file at its first commit. Without a path, and after a
    // write that failed, it keeps nothing, and leaves no file that seems to be whole.
    explicit RecordLog(std::string path = {});
    RecordLog(RecordLog&&) = default;
    RecordLog& operator=(RecordLog&&) = default;

    bool keeps() const { return file_.open(); }
    std::uint64_t size() const { return size_; }
    const std::string& path() const { return path_; }

    void begin();
    void add(std::string_view record);
    void commit();

private:
    void write();
    void giveUp();

    std::string path_;
    Descriptor file_;
    std::string waiting_;  // of the transaction
    std::uint64_t size_ = 0;
    bool isInPlace_ = false;
};

}  // namespace zar
