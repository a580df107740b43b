// Into a machine over the network, with the rights of a login.
#pragma once

#include <map>
#include <vector>

#include "vm/files_back/guest_shell.h"
#include "vm/files_back/guest_way.h"

namespace zar {

class SftpWay : public GuestWay {
public:
    explicit SftpWay(GuestShell& shell) : files_(shell.files()) {}
    ~SftpWay() override { end(); }

    Rc begin(std::span<const std::string> folders, std::size_t& found) override;
    Rc add(archive_entry* entry, archive* source) override;
    Rc settle(std::vector<UnsettledFile>& unsettled) override;
    Rc settleAs(std::span<const UnsettledFile> files, std::vector<UnsettledFile>& unsettled) override;
    void end() override;
    bool knowsHardLinks() const override { return false; }

private:
    struct Facts {
        unsigned long mode = 0, user = 0, group = 0, accessed = 0, changed = 0;
    };
    struct Item {
        std::string name;
        bool isFolder = false;
        Facts facts = {};
    };

    bool setFacts(const std::string& path, const Facts& facts);
    Rc send(const std::string& path, archive* source, std::int64_t size);
    bool exists(const std::string& path, bool* isFolder = nullptr);
    bool put(const Item& item, std::size_t index, const std::string& place);
    void removeAll(const std::string& path);

    _LIBSSH2_SFTP* const files_;
    std::string base_, folder_;  // where all belongs, with a slash at its end; and our own there
    bool givesOwners_ = true;
    std::vector<Item> items_;             // in the order of the walk
    std::vector<UnsettledFile> refused_;  // what this way can't make
};

}  // namespace zar
