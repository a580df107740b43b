// Into a Windows machine by the share of one of its drives, with the rights of a login. What NTFS keeps of a
// file goes with it: its protection, attributes, times and further streams.
#pragma once

#include <memory>
#include <set>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "platform/network/remote_share.h"
#include "session/sign_on/password_file.h"
#include "vm/files_back/guest_way.h"
#include "vm/mount/mount_records.h"

namespace zar {

class ShareWay final : public NetworkWay {
public:
    explicit ShareWay(RemoteShare& drive) : drive_(drive) {}
    ~ShareWay() override { end(); }

protected:
    Kind kindOf(const std::string& path, bool follows = false) override;
    bool makeFolder(const std::string& path) override;
    bool makeLink(const std::string& path, const std::string& to) override;
    Rc makeFile(const std::string& path, archive* source, std::int64_t size) override;
    bool setFacts(const std::string& path, const Facts& facts) override;
    bool move(const std::string& from, const std::string& to, bool isFolder) override;
    std::vector<std::string> namesIn(const std::string& folder) override;
    void removeAll(const std::string& path) override;
    bool canMake(archive_entry* entry) const override;

private:
    RemoteShare& drive_;
};

// Shares of a Windows machine's drives, each for one account that has no right to the drive's own. They are
// made with the login of an administrator of the domain ('zarc set password -type=domain LOCALHOST USER'),
// and go with this object.
class vmNetworkShareUtils {
public:
    explicit vmNetworkShareUtils(std::string host) : host_(std::move(host)) {}
    ~vmNetworkShareUtils();
    vmNetworkShareUtils(const vmNetworkShareUtils&) = delete;
    vmNetworkShareUtils& operator=(const vmNetworkShareUtils&) = delete;

    // One that is there already is not made again. rc::noDomainLogin without a login for it.
    Rc createShare(const std::string& name, const std::string& path, std::u16string_view account);

private:
    const std::string host_;
    std::set<std::string> names_;
};

// A drive of a machine, by its administrative share: rc::authenticationFailure for a login that may not,
// rc::guestNotConnected without an answer. ERROR_NOT_SUPPORTED means that Samba's library is missing here.
// With `shares` also who is no administrator there comes in, by a share that lasts as long as these.
Rc connectVmGuestWindows(const std::string& host, char drive, const StoredLogin& login,
                         std::unique_ptr<RemoteShare>& share, DWORD& error,
                         vmNetworkShareUtils* shares = nullptr);

// The same for the machine that a backup is of: rc::outsideOfMount when another one answers to its name. What
// failed stands in `said`, for people.
Rc connectDriveOf(const vmFileLevelRestoreDataSet& dataSet, const std::string& host, char drive,
                  const StoredLogin& login, std::unique_ptr<RemoteShare>& share, std::string& said,
                  vmNetworkShareUtils* shares = nullptr);

std::string tellOtherMachine(const std::string& host);

// "C:\Users\anna" or "C:/Users/anna" is '/Users/anna' on 'C'; false for other texts.
bool splitDrivePath(const std::string& typed, char& drive, std::string& path);

}  // namespace zar
