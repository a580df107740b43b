// A snapshot that a test keeps of a whole drive.
#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace zar {

class SnapshotSet;

class TestSnapshot {
public:
    explicit TestSnapshot(std::u16string_view drive);
    ~TestSnapshot();  // removes it
    TestSnapshot(const TestSnapshot&) = delete;
    TestSnapshot& operator=(const TestSnapshot&) = delete;

    std::string id;
    std::u16string device;

private:
    std::shared_ptr<SnapshotSet> set_;
};

}  // namespace zar
