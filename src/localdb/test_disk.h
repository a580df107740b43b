// A disk in memory for the tests of databases. It can be full, damage bytes,
// and stop for good at any write, as the end of the process would: what was
// written until then stays.
#pragma once

#include <algorithm>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/codes.h"
#include "localdb/codes.h"
#include "localdb/db_disk.h"

namespace zar {

class UnsafeDisk : public DbDisk {
public:
    struct Content {
        std::vector<std::uint8_t> bytes;
        std::uint64_t reserved = 0;
        bool locked = false;
    };

    std::map<std::u16string, std::shared_ptr<Content>, std::less<>> files;
    std::uint64_t capacity = ~std::uint64_t{0};
    // Calls that change something until the process ends; the last one only does half of its work.
    long changesLeft = -1;
    long changes = 0;
    long reads = 0;
    std::uint64_t largestRead = 0;

    // What the next process finds.
    void restart() {
        changesLeft = -1;
        for (auto& [name, content] : files) content->locked = false;
    }
    UnsafeDisk copy() const {
        UnsafeDisk other;
        for (const auto& [name, content] : files) other.files[name] = std::make_shared<Content>(*content);
        return other;
    }

    Rc open(std::u16string_view name, Open how, std::unique_ptr<DbFile>& file) override {
        auto at = files.find(name);
        if (at == files.end()) {
            if (how == Open::existing) return rc::notFound;
            if (!change()) return rc::dbCannotOpen;
            at = files.emplace(name, std::make_shared<Content>()).first;
        }
        file = std::make_unique<File>(*this, std::u16string(name), at->second);
        return {};
    }
    Rc remove(std::u16string_view name) override {
        if (!change()) return rc::ioFailure;
        if (const auto at = files.find(name); at != files.end()) files.erase(at);
        return {};
    }
    Rc rename(std::u16string_view from, std::u16string_view to) override {
        const auto at = files.find(from);
        if (at == files.end() || !change()) return rc::ioFailure;
        const std::shared_ptr<Content> content = at->second;
        files.erase(at);
        files[std::u16string(to)] = content;
        return {};
    }
    Rc makePath(std::u16string_view) override { return {}; }

private:
    class File : public DbFile {
    public:
        File(UnsafeDisk& disk, std::u16string name, std::shared_ptr<Content> content)
            : disk_(disk), name_(std::move(name)), content_(std::move(content)) {}
        ~File() override {
            if (locked_) content_->locked = false;
        }

        Rc read(std::uint64_t position, std::span<std::uint8_t> bytes) override {
            ++disk_.reads;
            disk_.largestRead = std::max<std::uint64_t>(disk_.largestRead, bytes.size());
            const std::vector<std::uint8_t>& from = content_->bytes;
            if (position > from.size() || bytes.size() > from.size() - position) return rc::finished;
            std::copy_n(from.begin() + static_cast<std::ptrdiff_t>(position), bytes.size(), bytes.begin());
            return {};
        }
        Rc write(std::uint64_t position, ByteView bytes) override {
            const bool last = disk_.changesLeft == 1;
            if (!disk_.change()) return rc::ioFailure;
            if (last) bytes = bytes.first(bytes.size() / 2);
            const std::uint64_t end = position + bytes.size();
            if (end > std::max<std::uint64_t>(content_->reserved, content_->bytes.size()) &&
                !disk_.grow(*content_, end))
                return rc::diskFull;
            if (end > content_->bytes.size()) content_->bytes.resize(end);
            std::copy(bytes.begin(), bytes.end(),
                      content_->bytes.begin() + static_cast<std::ptrdiff_t>(position));
            return last ? rc::ioFailure : Rc{};
        }
        Rc size(std::uint64_t& bytes) override {
            bytes = content_->bytes.size();
            return {};
        }
        Rc resize(std::uint64_t bytes) override {
            if (!disk_.change()) return rc::ioFailure;
            if (bytes > content_->bytes.size() && !disk_.grow(*content_, bytes)) return rc::diskFull;
            content_->bytes.resize(bytes);
            content_->reserved = bytes;
            return {};
        }
        Rc reserve(std::uint64_t bytes) override {
            if (!disk_.change()) return rc::ioFailure;
            if (!disk_.grow(*content_, bytes)) return rc::diskFull;
            content_->reserved = std::max(content_->reserved, bytes);
            return {};
        }
        Rc sync() override { return disk_.change() ? Rc{} : rc::ioFailure; }
        Rc lock() override {
            const auto at = disk_.files.find(name_);
            if (content_->locked || at == disk_.files.end() || at->second != content_) return rc::dbLocked;
            locked_ = content_->locked = true;
            return {};
        }

    private:
        UnsafeDisk& disk_;
        const std::u16string name_;
        const std::shared_ptr<Content> content_;
        bool locked_ = false;
    };

    bool change() {
        if (changesLeft == 0) return false;
        if (changesLeft > 0) --changesLeft;
        ++changes;
        return true;
    }
    bool grow(const Content& file, std::uint64_t to) const {
        std::uint64_t used = 0;
        for (const auto& [name, content] : files)
            if (content.get() != &file)
                used += std::max<std::uint64_t>(content->reserved, content->bytes.size());
        return used + to <= capacity;
    }
};

}  // namespace zar
