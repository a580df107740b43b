// Into a machine over the network, with the rights of a login.
#pragma once

#include "vm/files_back/guest_shell.h"
#include "vm/files_back/guest_way.h"

namespace zar {

// Puts files into a machine over the SFTP channel of a GuestShell, by filling in the steps that
// NetworkWay leaves open. The channel is borrowed, so the shell has to outlive this object.
class SftpWay final : public NetworkWay {
public:
    explicit SftpWay(GuestShell& shell) : files_(shell.files()) {}
    // Called here because the base's destructor could no longer reach the overrides of this class.
    ~SftpWay() override { end(); }

protected:
    Kind kindOf(const std::string& path, bool follows = false) override;
    bool makeFolder(const std::string& path) override;
    bool makeLink(const std::string& path, const std::string& to) override;
    Rc makeFile(const std::string& path, archive* source, std::int64_t size) override;
    bool setFacts(const std::string& path, const Facts& facts) override;
    bool move(const std::string& from, const std::string& to, bool isFolder) override;
    std::vector<std::string> namesIn(const std::string& folder) override;
    void removeAll(const std::string& path) override;
    bool knowsAttributes() const override { return false; }
    bool canMake(archive_entry* entry) const override;

private:
    _LIBSSH2_SFTP* const files_;
    // False from the first refusal in setFacts on.
    bool givesOwners_ = true;
};

}  // namespace zar
