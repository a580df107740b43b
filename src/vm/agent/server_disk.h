// A disk of a backup as the server has it: the tables tell where each block lies, and both tables and data
// are fetched when they are needed, in parts.
#pragma once

#include <array>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/threads/thread_manager.h"
#include "vm/agent/shown_disks.h"
#include "vm/mover/data_mover.h"
#include "vm/restore/backup_contents.h"
#include "vm/tables/lookup_table.h"

namespace zar {

class SessionObject;

// Sessions with the server for those who read at the same time. One that breaks is opened again: whoever
// reads waits, as long as COMMRESTARTDURATION says. Nothing can end a program that does.
class ServerLine {
public:
    // `node`: another one, which lets this one read; mostly empty.
    ServerLine(std::shared_ptr<SessionObject> session, std::u16string node)
        : session_(std::move(session)), node_(std::move(node)) {}
    ~ServerLine();
    ServerLine(const ServerLine&) = delete;
    ServerLine& operator=(const ServerLine&) = delete;

    // Does the work anew when the line broke meanwhile. Answers what it answered last.
    Rc with(const std::function<Rc(vmAPISendData&)>& work);

private:
    Rc take(std::unique_ptr<vmAPISendData>& api);
    bool isWorthWaiting();

    const std::shared_ptr<SessionObject> session_;
    const std::u16string node_;
    std::mutex mutex_;  // guards the rest
    std::vector<std::unique_ptr<vmAPISendData>> idle_;
    std::optional<std::chrono::steady_clock::time_point> brokenSince_;
};

class ServerDisk : public BackupDisk {
public:
    explicit ServerDisk(ServerLine& line) : line_(line) {}

    // Asks which objects make up the disk; nothing of them is read yet.
    Rc open(const BackupContents& backup, const DiskRestoreData& disk);

    std::uint64_t size() const override { return size_; }
    Rc read(std::uint64_t at, std::span<std::uint8_t> room) override;
    DiskArea area(std::uint64_t at) override;

private:
    static constexpr std::uint64_t windowSize = 256 << 10;
    static constexpr std::size_t mostWindows = 256;
    // So many at once, over a line each: the server proves what it reads, and that takes longer than to
    // bring it here.
    static constexpr std::size_t windowsAhead = 8, readersAhead = 3;

    struct Table {
        JobNumber job;
        std::uint64_t id = 0;
        std::shared_ptr<const LookupTable> content;
    };
    struct Window {
        std::uint64_t number = 0;
        std::shared_ptr<std::uint8_t[]> run;  // which may hold others, too
        std::span<const std::uint8_t> bytes;
    };
    struct Part {
        std::uint64_t object = 0, offset = 0, size = 0, to = 0;  // bytes; the last within the window
    };

    Rc tableOf(Megablock megablock, std::shared_ptr<const LookupTable>& table);
    Rc locate(std::uint64_t at, std::uint64_t size, std::vector<Part>& parts);
    Rc fetch(std::uint64_t at, std::span<std::uint8_t> room);

    // These hold the lock.
    bool isKnown(std::uint64_t number) const;
    void readAhead(std::uint64_t behind);
    Rc load(std::unique_lock<std::mutex>& lock, std::uint64_t first, std::size_t most);

    Rc window(std::uint64_t number, Window& window);
    Rc readAlone(std::uint64_t at, std::span<std::uint8_t> room);
    void serveAhead();

    ServerLine& line_;
    std::uint64_t size_ = 0;
    DiskGeometry geometry_;
    std::map<std::pair<Megablock, JobNumber>, std::uint64_t> data_;  // ids of objects

    std::mutex mutex_;  // guards the rest
    std::map<Megablock, Table> tables_;
    std::list<Window> windows_;  // the one used last first
    std::set<std::uint64_t> underWay_;
    std::condition_variable_any changed_;
    std::optional<std::uint64_t> wanted_;  // to be read ahead
    std::map<std::uint64_t, std::list<Window>::iterator> known_;
    std::array<ManagedThread, readersAhead> ahead_;  // once somebody reads one after the other
};

}  // namespace zar
