/*
 * Tests the way into a Windows machine without having one. A local folder plays the drive as
 * FolderShare, and WindowsNetwork answers for the network, with one machine called "pc". copy()
 * goes the whole way from a typed path over the connection to bringFilesBack, and the tests then
 * read the folder "drive" to see what has arrived. Through `room` and `made` they set the free
 * space and see which share exists.
 */
#include "vm/files_back/share_way.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "base/codes.h"
#include "platform/errors.h"
#include "platform/network/network.h"
#include "platform/test_files.h"
#include "platform/test_machine.h"
#include "session/sign_on/password_utilities.h"
#include "system/codes.h"
#include "vm/files_back/codes.h"
#include "vm/files_back/files_back.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// Binary, so that the zero bytes of the database below arrive unchanged.
void write(const fs::path& file, std::string_view text) {
    fs::create_directories(file.parent_path());
    std::ofstream(file, std::ios::binary) << text;
}
std::string read(const fs::path& file) {
    std::ifstream in(file, std::ios::binary);
    return {std::istreambuf_iterator(in), {}};
}

// A folder is the drive of a Windows machine.
class FolderShare final : public RemoteShare {
public:
    // `room` is how many bytes all writes through this object may take together.
    FolderShare(fs::path top, std::size_t room) : top_(std::move(top)), room_(room) {}

    Kind kindOf(const std::string& name) override {
        const fs::path path = top_ / name;
        return !fs::exists(path) ? Kind::missing : fs::is_directory(path) ? Kind::folder : Kind::file;
    }
    DWORD look(const std::string&, Facts&) override { return ERROR_NOT_SUPPORTED; }
    DWORD list(const std::string& folder, std::vector<Entry>& entries) override {
        if (kindOf(folder) != Kind::folder) return ERROR_PATH_NOT_FOUND;
        for (const auto& entry : fs::directory_iterator(top_ / folder))
            entries.push_back({entry.path().filename(), entry.is_directory() ? Kind::folder : Kind::file});
        return ERROR_SUCCESS;
    }
    // Every failure is told as a name that is there, whatever the file system says.
    DWORD makeFolder(const std::string& name) override {
        std::error_code error;
        return fs::create_directory(top_ / name, error) ? ERROR_SUCCESS : ERROR_ALREADY_EXISTS;
    }
    // There is one open file; write and close take no name and mean this one.
    DWORD create(const std::string& name) override {
        if (kindOf(name) != Kind::missing) return ERROR_ALREADY_EXISTS;
        file_.open(top_ / name, std::ios::binary);
        return ERROR_SUCCESS;
    }
    DWORD write(std::uint64_t at, std::string_view bytes) override {
        // A piece that does not fit is refused whole. With 3 bytes of room "old" goes in and
        // leaves 0, while "list" fails at once.
        if (bytes.size() > room_) return ERROR_DISK_FULL;
        room_ -= bytes.size();
        file_.seekp(static_cast<std::streamoff>(at));
        file_ << bytes;
        return ERROR_SUCCESS;
    }
    DWORD close(std::uint64_t) override {
        file_.close();
        return ERROR_SUCCESS;
    }
    DWORD setFacts(const std::string& name, const NtfsFacts& facts) override {
        if (name.ends_with("secret")) return ERROR_NOT_SUPPORTED;  // its protection can't be kept
        // A time of 0 is refused, so the test notices if ShareWay leaves the times of a file from
        // another file system unset.
        return facts.written != 0 && kindOf(name) != Kind::missing ? ERROR_SUCCESS : ERROR_INVALID_PARAMETER;
    }
    DWORD move(const std::string& from, const std::string& to, Kind) override {
        // Has to be asked first, because a rename on POSIX systems would replace a file silently.
        if (kindOf(to) != Kind::missing) return ERROR_ALREADY_EXISTS;
        fs::rename(top_ / from, top_ / to);
        return ERROR_SUCCESS;
    }
    DWORD remove(const std::string& name, Kind) override {
        // fs::remove throws for a folder that is not empty, so a wrong order of removal shows in
        // the test.
        return fs::remove(top_ / name) ? ERROR_SUCCESS : ERROR_PATH_NOT_FOUND;
    }

private:
    const fs::path top_;
    std::size_t room_;
    std::ofstream file_;
};

// Every share of "pc" leads to the same folder, whatever its letter, apart from D$, which can't be
// reached.
class WindowsNetwork : public NetworkTable {
public:
    explicit WindowsNetwork(fs::path drive) : drive_(std::move(drive)) {}

    DWORD use(std::u16string_view remoteName, std::u16string_view user, std::string_view password,
              std::unique_ptr<RemoteShare>& share) override {
        constexpr std::u16string_view pc = u"\\\\pc\\";
        if (!remoteName.starts_with(pc) || remoteName == u"\\\\pc\\D$") return ERROR_BAD_NETPATH;
        // The password is checked before the rights, so a wrong one gives a logon failure for
        // everybody.
        if (password != "right") return ERROR_LOGON_FAILURE;
        // Name and account both have to fit the share that was made last.
        const bool isOwn = made.name == remoteName.substr(pc.size()) && made.allowed == user;
        // Berta is the one without an administrator's rights: C$ is denied to her, and a share
        // made for her is not.
        if (user == u"SALES\\berta" && !isOwn) return ERROR_ACCESS_DENIED;
        // Each connection starts with the room as it is set at that moment, so a test has to
        // change it before it connects.
        share = std::make_unique<FolderShare>(drive_, room);
        return ERROR_SUCCESS;
    }
    DWORD addShare(std::u16string_view server, const Share& share) override {
        if (server != u"pc") return ERROR_NOT_SUPPORTED;
        // Only the latest share is remembered, which is enough for one drive.
        made = share;
        return NERR_Success;
    }
    DWORD deleteShare(std::u16string_view server, std::u16string_view name) override {
        if (server != u"pc" || name != made.name) return NERR_NetNameNotFound;
        // Emptied, so that a test can see that the share is gone.
        made = {};
        return NERR_Success;
    }
    // 1048576 bytes, more than the tests write unless they lower it.
    std::size_t room = 1 << 20;
    Share made;

private:
    const fs::path drive_;
};

class IntoWindows : public testing::Test {
protected:
    fs::path folder() const { return machine_.folder(); }
    // Always connects to "pc" as Anna with the right password. A path that is not on a drive or a
    // failed connection comes back before anything is copied.
    Rc copy(const std::string& source, const std::string& typed, FilesBackResult& result,
            FilesThere there = FilesThere::stayBeside) {
        char drive = 0;
        std::string place;
        if (!splitDrivePath(typed, drive, place)) return rc::invalidParameter;
        std::unique_ptr<RemoteShare> share;
        DWORD error = 0;
        const StoredLogin login{u"SALES\\anna", Secret(std::string_view("right"))};
        if (const Rc rc = connectVmGuestWindows("pc", drive, login, share, error); rc.failed()) return rc;
        ShareWay way(*share);
        return bringFilesBack(way, {.source = folder() / source, .destination = place, .there = there}, {},
                              result);
    }

    // The order counts: network_ takes its folder from machine_, and present_ refers to network_,
    // so they are made in this order and destroyed in reverse.
    TestMachine machine_;
    WindowsNetwork network_{folder() / "drive"};
    const Present<NetworkTable> present_{network_};
};

TEST_F(IntoWindows, whatIsThereGivesWayOrStaysWhenSomebodyAsksForIt) {
    write(folder() / "backup/anna/letter.doc", "old");
    write(folder() / "backup/anna/list", "list");
    // 15 characters and 497 zero bytes make 512, with the beginning by which SQLite's files are
    // known.
    const std::string database = "SQLite format 3" + std::string(497, '\0');
    write(folder() / "backup/anna/shop.db", database);
    write(folder() / "backup/anna/shop.db-wal", "\x37\x7f\x06\x82 old");
    const fs::path there = folder() / "drive/Users/anna";
    const auto files = [&] { return std::distance(fs::directory_iterator(there), fs::directory_iterator()); };
    for (const FilesThere how : {FilesThere::stay, FilesThere::giveWay}) {
        // Both rounds begin with the same two files, whatever the round before has left.
        fs::remove_all(there);
        write(there / "letter.doc", "new");
        write(there / "shop.db", "in use");
        FilesBackResult result;
        ASSERT_EQ(copy("backup/anna", "C:\\Users\\anna", result, how), Rc());
        const bool stays = how == FilesThere::stay;
        EXPECT_EQ(read(there / "letter.doc"), stays ? "new" : "old");
        EXPECT_EQ(read(there / "list"), "list");
        EXPECT_EQ(read(there / "shop.db"), "in use");
        EXPECT_FALSE(fs::exists(there / "shop.db-wal"));  // it would be played into the one that is there
        // Staying keeps letter.doc and shop.db, which are there already; list is new and goes in.
        EXPECT_EQ(result.kept.size(), stays ? 2u : 0u);
        // Three are letter.doc, list and shop.db. When files give way, the database from the
        // backup and its log come in addition under other names.
        EXPECT_EQ(files(), stays ? 3 : 5);  // a database that may be open has a neighbour, with its log
    }
}

// Three fates in one copy: letter.doc is taken and goes beside under another name, more/list is
// new, and more/secret is refused by setFacts of the share and has to disappear again.
TEST_F(IntoWindows, nothingIsOverwrittenAndNothingWaitsThere) {
    write(folder() / "backup/anna/letter.doc", "old");
    write(folder() / "backup/anna/more/list", "list");
    write(folder() / "backup/anna/more/secret", "secret");
    write(folder() / "drive/Users/anna/letter.doc", "new");
    FilesBackResult result;
    ASSERT_EQ(copy("backup/anna", "C:\\Users\\anna", result), Rc());
    EXPECT_EQ(read(folder() / "drive/Users/anna/letter.doc"), "new");
    EXPECT_EQ(read(folder() / "drive/Users/anna/more/list"), "list");
    ASSERT_EQ(result.beside.size(), 1u);
    EXPECT_EQ(read(folder() / "drive/Users/anna" / result.beside[0].second), "old");
    // The backup holds three files, though one of them does not arrive.
    EXPECT_EQ(result.files, 3u);
    EXPECT_FALSE(fs::exists(folder() / "drive/Users/anna/more/secret"));
    // The path is the one on the drive, without its letter.
    EXPECT_EQ(result.failed, std::vector<std::string>{"/Users/anna/more/secret"});

    // "old" would fit and "list" with its four bytes does not, so the disk is full in whatever
    // order they come.
    network_.room = 3;
    ASSERT_EQ(copy("backup/anna", "C:/then/", result), rc::diskFull);
    // Only "Users" from the first copy is left: neither "then" nor anything half-made stays.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder() / "drive"), {}), 1);
}

TEST_F(IntoWindows, nobodyComesInWithoutTheRightLogin) {
    struct {
        const char *host, *password;
        char drive;
        Rc rc;
    } const cases[] = {{"pc", "right", 'C', Rc()},
                       {"pc", "wrong", 'C', rc::authenticationFailure},
                       {"pc", "right", 'D', rc::guestNotConnected},
                       {"other", "right", 'C', rc::guestNotConnected}};
    for (const auto& c : cases) {
        std::unique_ptr<RemoteShare> share;
        DWORD error = 0;
        EXPECT_EQ(connectVmGuestWindows(c.host, c.drive,
                                        {u"SALES\\anna", Secret(std::string_view(c.password))}, share, error),
                  c.rc)
            << c.host << c.password << c.drive;
        // A failed connection must leave the pointer empty, since callers go on to use what is in
        // it.
        EXPECT_EQ(share != nullptr, c.rc.ok());
    }
}

// Who is no administrator there gets a share of the drive, made by one who is.
TEST_F(IntoWindows, othersComeByAShareOfTheirOwn) {
    PasswordFile passwords(u"C:\\");
    const Present<PasswordFile> present(passwords);
    const Secret right(std::string_view("right"));
    // The connection ends with each call, so none is open when the shares are deleted.
    const auto connect = [&](vmNetworkShareUtils* shares) {
        std::unique_ptr<RemoteShare> share;
        DWORD error = 0;
        return connectVmGuestWindows("pc", 'C', {u"SALES\\berta", right}, share, error, shares);
    };
    {
        // The block bounds the life of `shares`, whose destructor has to delete the share before
        // the last check.
        vmNetworkShareUtils shares("pc");
        // Nothing is noted for the failed attempt, so the same object can make the share once the
        // login is stored.
        EXPECT_EQ(connect(&shares), rc::noDomainLogin);  // nobody may make one
        ASSERT_EQ(pswdFSetOtherPswd(StoredKind::domain, u"LOCALHOST", {u"SALES\\admin", right}), Rc());
        // A stored login alone opens nothing; without `shares` the denied access stays.
        EXPECT_EQ(connect(nullptr), rc::authenticationFailure);
        EXPECT_EQ(connect(&shares), Rc());
        EXPECT_EQ(network_.made.path, u"C:\\");
        EXPECT_EQ(network_.made.allowed, u"SALES\\berta");
    }
    EXPECT_TRUE(network_.made.name.empty());
}

}  // namespace
}  // namespace zar
