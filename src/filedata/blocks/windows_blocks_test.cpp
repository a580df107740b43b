// What other file systems and networks know of an object, against stand-ins for their libraries. On a machine
// without them no object has such blocks.
#include <gtest/gtest.h>

#include <cerrno>
#include <map>

#include "base/codes.h"
#include "base/messages/test_messages.h"
#include "filedata/attributes/attribute_record.h"
#include "filedata/blocks/encrypted_files.h"
#include "filedata/blocks/shares.h"
#include "filedata/codes.h"
#include "filedata/test_objects.h"
#include "filedata/test_trees.h"
#include "platform/errors.h"
#include "platform/files/object_ref.h"
#include "platform/processes/libraries.h"
#include "platform/registry/registry.h"
#include "platform/security/security.h"
#include "platform/test_files.h"
#include "platform/volumes/volumes.h"
#include "system/machine/cluster_attributes.h"
#include "system/machine/file_subsystem.h"
#include "system/machine/test_network.h"

namespace zar {
namespace {

// Where the bytes of a block begin; 0: there is none.
std::size_t blockAt(const Stream& stream, BlockType type, std::uint64_t size) {
    // The header sought is the type in one byte and then the size in eight, the highest first:
    // 300'001 becomes 0, 0, 0, 0, 0, 4, 147, 225.
    Stream header{static_cast<std::uint8_t>(type)};
    for (int shift = 56; shift >= 0; shift -= 8) header.push_back(static_cast<std::uint8_t>(size >> shift));
    const auto found = std::ranges::search(stream, header);
    // The place is the one after these nine bytes, so a block that is found gives at least 9 and
    // cannot be mistaken for the 0 of none.
    return found.empty() ? 0 : static_cast<std::size_t>(found.end() - stream.begin());
}

// --- A file system that enciphers: the raw form of a file has other bytes, and comes in pieces ---

constexpr BYTE key = 0x5A;
// What openRaw answers: 0 lets it open, and any other value comes back as its error.
DWORD openAnswer = 0;
// Goes up with each raw file opened and down with each one closed. The fixture expects 0 at its
// end.
int openFiles = 0;

struct RawFile {
    std::u16string name;
    bool making;
};

DWORD openRaw(const WCHAR* name, DWORD flags, void** context) {
    // A refused open counts nothing and leaves the context alone, so it needs no closeRaw.
    if (openAnswer) return openAnswer;
    ++openFiles;
    *context = new RawFile{name, flags == 1};
    return 0;
}
std::string linuxName(const RawFile& file) {
    return LinuxPath(file.name).c_str();
}
// Pushes the file to the callback in pieces of up to 5000 bytes, enciphered on the way. An error
// from the callback ends the reading and is the result.
DWORD readRaw(DWORD (*take)(BYTE*, void*, DWORD), void* callbackContext, void* context) {
    std::ifstream in(linuxName(*static_cast<RawFile*>(context)), std::ios::binary);
    char piece[5000];
    // The last read comes up short and sets the stream's fail state although it brought bytes, so
    // the loop goes by gcount. 65536 bytes come as 13 pieces of 5000 and one of 536.
    while (in.read(piece, sizeof piece), in.gcount() > 0) {
        for (char& byte : piece) byte = static_cast<char>(byte ^ key);
        if (const DWORD error =
                take(reinterpret_cast<BYTE*>(piece), callbackContext, static_cast<DWORD>(in.gcount())))
            return error;
    }
    // A call with length 0 tells the callback that this was all, also for an empty file, where it
    // is the only call.
    return take(nullptr, callbackContext, 0);
}
// Pulls raw bytes from the callback until it gives none. The file is emptied at the start, so an
// error on the way leaves it with the pieces written so far.
DWORD writeRaw(DWORD (*give)(BYTE*, void*, DWORD*), void* callbackContext, void* context) {
    std::ofstream out(linuxName(*static_cast<RawFile*>(context)), std::ios::binary | std::ios::trunc);
    while (true) {
        char piece[3000];
        // Goes in as the room in the buffer and comes back as the number of bytes put there.
        DWORD length = sizeof piece;
        if (const DWORD error = give(reinterpret_cast<BYTE*>(piece), callbackContext, &length)) return error;
        if (length == 0) return 0;
        // The same XOR a second time gives the plain bytes back.
        for (char& byte : piece) byte = static_cast<char>(byte ^ key);
        out.write(piece, length);
    }
}
void closeRaw(void* context) {
    --openFiles;
    delete static_cast<RawFile*>(context);
}

const LibraryFunction encryption[] = {
    exported("OpenEncryptedFileRawW", openRaw),
    exported("ReadEncryptedFileRaw", readRaw),
    exported("WriteEncryptedFileRaw", writeRaw),
    exported("CloseEncryptedFileRaw", closeRaw),
};

// Puts the four functions above in place of the system library and marks the file system as one
// that can encipher. The library is declared before the subsystem, so it is there when init()
// looks for it and goes only after the subsystem has gone.
class EncryptedFiles : public StreamTest {
protected:
    EncryptedFiles() {
        // The variable outlives a test, and some tests leave an error in it.
        openAnswer = 0;
        FsType type;
        EXPECT_EQ(FioGetFsType(specOf(u"C:\\x"), type), Rc());
        type.flags |= FILE_SUPPORTS_ENCRYPTION;
        EXPECT_EQ(FioSetFsType(specOf(u"C:\\x"), type), Rc());
        EXPECT_EQ(subsystem_.init(), Rc());
    }
    ~EncryptedFiles() override { EXPECT_EQ(openFiles, 0); }

    // Only the attributes handed back carry the flag; the file on the disk stays an ordinary one.
    attrib_t encrypted(std::string_view file) const {
        attrib_t attrib = attribOf(name(file));
        attrib.dep.dwFileAttributes |= FILE_ATTRIBUTE_ENCRYPTED;
        return attrib;
    }

    const LibraryInPlace library_{u"advapi32.dll", encryption};
    FileSubsystem subsystem_;
    Present<FileSubsystem> presentSubsystem_{subsystem_};
};

TEST_F(EncryptedFiles, travelInTheirRawForm) {
    // No piece, a tiny one, exactly one full piece of readRaw, and many with and without a rest.
    for (const std::size_t size : {0, 1, 5000, 65536, 300'000}) {
        std::string content(size, 'x');
        // Every seventh byte differs from its neighbours, so pieces that are lost or exchanged
        // show. Byte 0 is 0, which is 0x5A in the raw form.
        for (std::size_t i = 0; i < size; i += 7) content[i] = static_cast<char>(i);
        machine_.write("secret", content);
        attribute("secret", "user.stream", "in the raw form, too");
        const attrib_t attrib = encrypted("secret");
        for (const std::size_t piece : {10, 4096, 1 << 20}) {
            const Stream stream = streamOf(specOf(name("secret")), attrib, piece);
            // One byte, a 1, stands before the raw content within the block. An empty file
            // therefore still has a block, of size 1.
            const std::size_t data = blockAt(stream, BlockType::rawEncrypted, 1 + size);
            ASSERT_EQ(stream.size(), data + 1 + size);  // nothing follows it
            EXPECT_EQ(stream[data], 1);
            if (size) {
                EXPECT_EQ(stream[data + 1], static_cast<std::uint8_t>(content[0] ^ key));
            }
            // From the second turn on, "back" is already there and is replaced.
            ASSERT_EQ(writeStream(name("back"), attrib, stream, piece), Rc());
            EXPECT_EQ(machine_.read("back"), content);
            EXPECT_EQ(attribOf(name("back")).dep.ftLastWriteTime, attrib.dep.ftLastWriteTime);
        }
    }
    // A damaged stream leaves the file that is there.
    const attrib_t attrib = encrypted("secret");
    Stream stream = streamOf(specOf(name("secret")), attrib);
    // The loop ended with 300'000 bytes in the file, hence this size. The byte changed is the 1 at
    // the start of the block.
    stream[blockAt(stream, BlockType::rawEncrypted, 300'001)] = 2;
    const std::string before = machine_.read("back");
    EXPECT_EQ(writeStream(name("back"), attrib, stream), rc::attributesUnreadable);
    stream.resize(1000);
    EXPECT_TRUE(writeStream(name("back"), attrib, stream).failed());
    EXPECT_EQ(machine_.read("back"), before);
    // They are "secret", "back" and "Temp"; a hidden file left over from a failed restore would be
    // a fourth.
    EXPECT_EQ(std::distance(fs::directory_iterator(linux("")), {}), 3);  // both, and an empty one for
    EXPECT_TRUE(fs::is_empty(linux("Temp")));                            // temporary files
}

TEST_F(EncryptedFiles, failWithAReason) {
    machine_.write("secret", "text");
    struct {
        DWORD error;
        Rc rc;
    } const cases[] = {
        {126, rc::encryptionMissing}, {1717, rc::accessDenied}, {6015, rc::accessDenied}, {1723, rc::busy}};
    const attrib_t attrib = encrypted("secret");
    // Opening the object succeeds in each case, as the raw file is opened only when the stream is
    // read; the reason appears there.
    for (const auto& row : cases) {
        openAnswer = row.error;
        fioHandlePtr file;
        Stream stream;
        ASSERT_EQ(fioOpen(specOf(name("secret")), &attrib, OpenMode::read, file), Rc());
        EXPECT_EQ(readStream(*file, stream), row.rc) << row.error;
    }
    const FileSubsystem without;  // its libraries were never looked for
    const Present<FileSubsystem> present(const_cast<FileSubsystem&>(without));
    RawEncryptedFile file;
    EXPECT_EQ(file.open(name("secret"), RawEncryptedFile::For::reading), rc::encryptionMissing);
}

TEST_F(EncryptedFiles, areCopiedUntilSomebodyEndsIt) {
    machine_.write("secret", std::string(20'000, 's'));
    std::uint64_t size = 0;
    // Asked after a piece has been copied; what it returns ends the copy and becomes its result.
    const RawCopyNews end = [](std::size_t) { return rc::abortedByUser; };
    EXPECT_EQ(copyRawEfsToFile(name("secret"), name("raw"), size, end), rc::abortedByUser);
    EXPECT_EQ(machine_.read("raw").size(), 5000u);  // one piece
    // Starts anew over the 5000 bytes that the ended copy left.
    EXPECT_EQ(copyRawEfsToFile(name("secret"), name("raw"), size), Rc());
    EXPECT_EQ(size, 20'000u);
    EXPECT_EQ(recreateEfsFileFromRaw(name("raw"), name("back"), end), rc::abortedByUser);
    // Unlike the copy to "raw", an ended one in this direction leaves no file behind.
    EXPECT_FALSE(machine_.exists("back"));
    EXPECT_EQ(recreateEfsFileFromRaw(name("raw"), name("back")), Rc());
    EXPECT_EQ(machine_.read("back"), machine_.read("secret"));

    // A file in that form stands in for the object, in either direction.
    fileSpec_t spec = specOf(name("secret"));
    spec.extras.edit().efsTempFile = name("raw");
    spec.extras.edit().rawEfsSize = size;
    const attrib_t attrib = encrypted("secret");
    // With this answer any raw open would end in rc::accessDenied, so a stream that comes out
    // whole was read from "raw".
    openAnswer = 6015;  // nobody asks the system
    const Stream stream = streamOf(spec, attrib);
    // For writing, the name says where the raw form goes. It is kept there as it is, not
    // deciphered into "secret".
    spec.extras.edit().efsTempFile = name("kept");
    fioHandlePtr file;
    ASSERT_EQ(fioOpen(spec, &attrib, OpenMode::write, file), Rc());
    EXPECT_EQ(fioWrite(*file, stream), Rc());
    EXPECT_EQ(fioClose(file), Rc());
    EXPECT_EQ(machine_.read("kept"), machine_.read("raw"));
}

// --- Shared folders and distributed file systems ---

class Neighbours : public TestNetwork {
public:
    // Takes the old share away and adds the new one. Without an old one nothing is added.
    DWORD changeShare(std::u16string_view server, const Share& share) override {
        if (deleteShare(server, share.name) != NERR_Success) return NERR_NetNameNotFound;
        return addShare(server, share);
    }
    DWORD addDfs(DfsAddition what, std::u16string_view entry, const DfsStorage& storage,
                 std::u16string_view) override {
        // Indexed by the value of the enumeration, so the names must stand in its order.
        const char* const kinds[] = {"link", "root", "domain"};
        // Noted before the answer is given, so refused additions are in the list as well. An entry
        // without a name leaves two spaces in a row.
        added.push_back(kinds[static_cast<int>(what)] + std::string(" ") + toUtf8(entry) + " " +
                        toUtf8(storage.server) + " " + toUtf8(storage.share));
        return answer;
    }

    std::vector<std::string> added;
    DWORD answer = NERR_Success;
};

class NetworkBlocks : public StreamTest {
protected:
    TestMessages messages_;
    Neighbours network_;
    Present<NetworkTable> presentNetwork_{network_};
};

TEST_F(NetworkBlocks, aLinkOfADistributedFileSystemLeadsAgainWhereItDid) {
    run("mkdir link");
    attrib_t attrib = attribOf(name("link"));
    EXPECT_EQ(streamOf(specOf(name("link")), attrib)[1], 41);  // nothing but protection
    // Set by hand, as the folder made here is no link. A size other than 0 is what makes the
    // stream ask the network for the link's folders.
    attrib.dep.MSDfsSDBSize = 196;
    network_.dfs = {{.path = name("link"),
                     .comment = u"both",
                     .state = 0x201,
                     .timeout = 0,
                     .storages = {{0, u"server1", u"share1"}, {0, u"server2", u"share2"}}}};
    Stream stream = streamOf(specOf(name("link")), attrib);
    EXPECT_EQ(Stream(stream.begin(), stream.begin() + 13), (Stream{5, 34, 0, 0, 0, 0, 0, 0, 8, 6, 2, 8, 3}));
    const std::string entry = toUtf8(name("link"));
    ASSERT_EQ(writeStream(name("link"), attrib, stream), Rc());
    // One addition for each folder behind the link, in the order of the network's answer.
    EXPECT_EQ(network_.added,
              (std::vector{"link " + entry + " server1 share1", "link " + entry + " server2 share2"}));

    // The first three answers bring a message and let the restore go on; only the last one makes
    // it fail.
    struct {
        DWORD answer;
        const char* said;
        Rc rc;
    } const cases[] = {
        {183, "Dfs Root ", {}},
        {2663, "exists, metadata not restored", {}},
        {2662, "DfsRoot does not exist", {}},
        {5, "", rc::accessDenied},
    };
    for (const auto& row : cases) {
        network_.answer = row.answer;
        // Otherwise the message of an earlier row could pass for this one's.
        messages_.forget();
        EXPECT_EQ(writeStream(name("link"), attrib, stream), row.rc) << row.answer;
        EXPECT_TRUE(messages_.shows(row.said)) << row.said;
    }
    network_.answer = 0;

    // Its first folder is a root: of the domain, or of the server alone.
    network_.added.clear();
    network_.makeShare(u"share1", true);
    stream = streamOf(specOf(name("link")), attrib);
    ASSERT_EQ(writeStream(name("link"), attrib, stream), Rc());
    // A root is added under the name of its share, not under the path of the link.
    EXPECT_EQ(network_.added[0], "domain share1 server1 share1");
    stream[19] = 1;  // of the state
    ASSERT_EQ(writeStream(name("link"), attrib, stream), Rc());
    // The write before this one added two entries, so index 2 is the first of this write.
    EXPECT_EQ(network_.added[2], "root  server1 share1");
    stream[16] = 200;  // more folders than the block has
    EXPECT_EQ(writeStream(name("link"), attrib, stream), rc::attributesUnreadable);

    DirectoryEntry found;
    found.attributes = FILE_ATTRIBUTE_DIRECTORY;
    found.plain = found.plainSecurity = true;
    network_.dfs[0].path = u"\\\\server\\root\\link";
    RecordMaker maker;
    ASSERT_EQ(maker.begin(specOf(name("link"))), Rc());
    ASSERT_EQ(maker.make(network_.dfs[0].path, found, attrib), Rc());
    EXPECT_EQ(attrib.dep.MSDfsSDBSize, 196);
    // The attributes still hold 196 from the call before, so the 0 shows that the value is reset
    // and not just left unset.
    ASSERT_EQ(maker.make(u"\\\\server\\root\\other", found, attrib), Rc());
    EXPECT_EQ(attrib.dep.MSDfsSDBSize, 0);
}

TEST_F(NetworkBlocks, aShareOfThisMachineReturnsToItsPlaceOnly) {
    run("mkdir top");
    fileSpec_t spec = specOf(name("top"));
    spec.volume = u"data";
    spec.space.edit().serverName = u"";
    depAttrib_t dep;
    // Must come before the registry value is made: without a definition the checksum stays 0.
    readShareFacts(spec, dep);
    EXPECT_EQ(dep.shareCRC, 0u);

    HKEY shares = nullptr;
    DWORD error = 0;
    ASSERT_TRUE(RegCreatePathEx(HKEY_LOCAL_MACHINE,
                                u"SYSTEM\\CurrentControlSet\\Services\\LanmanServer\\Shares", shares, error));
    const std::u16string definition = u"Path=C:\\data";
    // In bytes, two for each UTF-16 unit: 12 characters make 24.
    const auto size = static_cast<DWORD>(2 * definition.size());
    ASSERT_TRUE(setRegValue(shares, u"data", definition.data(), REG_MULTI_SZ, size, error));
    // The size of the definition in bytes, or 0 when there is none.
    const auto defined = [&] {
        RegValueNode value;
        const bool found = RegGetSingleValue(
            HKEY_LOCAL_MACHINE, u"SYSTEM\\CurrentControlSet\\Services\\LanmanServer\\Shares\\data", value);
        return found ? value.data.size() : 0;
    };
    attrib_t attrib = attribOf(name("top"));
    readShareFacts(spec, attrib.dep);
    EXPECT_NE(attrib.dep.shareCRC, 0u);
    const Stream stream = streamOf(spec, attrib);
    ASSERT_EQ(stream[1], 26);

    enum { elsewhere, ofOthers, here };
    // Each turn removes the definition, restores, and looks whether it has come back: only for the
    // same volume and with full rights. The writing itself succeeds in all three.
    for (const int way : {elsewhere, ofOthers, here}) {
        ASSERT_TRUE(deleteRegValue(shares, u"data", error));
        fileSpec_t target = spec;
        if (way == elsewhere) target.volume = u"other";
        // Lives to the end of the turn, so the next one has the rights again.
        std::optional<WithoutSpecialRights> doubtful;
        if (way == ofOthers) doubtful.emplace();
        fioHandlePtr file;
        ASSERT_EQ(fioOpen(target, &attrib, OpenMode::write, file), Rc());
        EXPECT_EQ(fioWrite(*file, stream), Rc());
        EXPECT_EQ(fioClose(file), Rc());
        EXPECT_EQ(defined(), way == here ? size : 0) << way;
        // The next turn begins by deleting the value and expects to find it.
        ASSERT_TRUE(setRegValue(shares, u"data", definition.data(), REG_MULTI_SZ, size, error));
    }
    RegCloseKey(shares);
}

TEST_F(NetworkBlocks, aShareOfAServerIsOfferedAgain) {
    run("mkdir top");
    fileSpec_t spec = specOf(name("top"));
    spec.volume = u"data";
    FileSpaceFacts& space = spec.space.edit();
    space.serverName = u"server";
    space.isUncFs = true;
    network_.makeShare(u"data");
    std::vector<BYTE> security;
    ASSERT_EQ(readFileSecurity(openPath(name("top"), READ_CONTROL), security), 0u);
    network_.extraShares[0].security = security;
    network_.extraShares[0].path = u"D:\\data";
    attrib_t attrib = attribOf(name("top"));
    readShareFacts(spec, attrib.dep);
    EXPECT_EQ(attrib.dep.ShrSizes.dwMachNameLen, serversShare);
    Stream stream = streamOf(spec, attrib);
    ASSERT_EQ(stream[1], 40);

    // Empties the list of shares first, so what stands there afterwards came from the restore. It
    // uses the stream by reference, and so sees the damage done to it below.
    const auto restore = [&](const fileSpec_t& target) {
        network_.extraShares.clear();
        fioHandlePtr file;
        EXPECT_EQ(fioOpen(target, &attrib, OpenMode::write, file), Rc());
        EXPECT_EQ(fioWrite(*file, stream), Rc());
        EXPECT_EQ(fioClose(file), Rc());
    };
    restore(spec);
    ASSERT_EQ(network_.extraShares.size(), 1u);
    EXPECT_EQ(network_.extraShares[0].path, u"D:\\data");
    EXPECT_EQ(network_.extraShares[0].security, security);
    fileSpec_t elsewhere = spec;
    elsewhere.space.edit().serverName = u"other";
    restore(elsewhere);
    EXPECT_TRUE(network_.extraShares.empty());
    {
        // The braces end the time without rights before the last case.
        const WithoutSpecialRights ofOthers;
        restore(spec);
        EXPECT_TRUE(network_.extraShares.empty());
    }
    stream[80] ^= 1;  // damaged: the folder comes back all the same
    restore(spec);
    EXPECT_TRUE(network_.extraShares.empty());
}

// --- The cluster file system: its library keeps what it is given ---

std::map<std::string, std::string> kept;
std::string asked = "pool=fast";

// Always tells the size needed. With too little room it answers 28 and copies nothing, so a caller
// can come again with a larger buffer; 10 bytes asked for with room for 0 go that way.
std::int32_t getAttributes(HANDLE, std::int32_t, void* buffer, std::int32_t size, std::int32_t* needed) {
    *needed = static_cast<std::int32_t>(asked.size());
    if (asked.empty()) return 0;
    if (size < *needed) return 28;
    std::ranges::copy(asked, static_cast<char*>(buffer));
    return 0;
}
std::int32_t putAttributes(HANDLE, std::int32_t, void* buffer, const char* name) {
    // Reads the buffer up to its first zero, so the bytes handed in must contain one.
    kept[name] = static_cast<const char*>(buffer);
    return 0;
}

TEST_F(StreamTest, clusterFileSystemsKeepTheirAttributes) {
    machine_.write("file", "data");
    ClusterAttributes without;
    EXPECT_FALSE(without.loadVorrelFunctions());
    const LibraryFunction functions[] = {exported("vorrel_fgetattrs", getAttributes),
                                         exported("vorrel_fputattrswithpathname", putAttributes)};
    const LibraryInPlace library(u"vorrel.dll", functions);
    ClusterAttributes cluster;
    const Present<ClusterAttributes> present(cluster);
    // The length is given because the constructor would otherwise stop at the zero: nine
    // characters and the zero make the 10 bytes that the block has below.
    asked = std::string("pool=fast\0", 10);
    // The library is there, but the file system is not yet marked as its own, which happens next.
    EXPECT_NE(streamOf(name("file"))[1], 44);  // another file system

    FsType type;
    ASSERT_EQ(FioGetFsType(specOf(name("file")), type), Rc());
    type.code = FsCode::vorrel;
    ASSERT_EQ(FioSetFsType(specOf(name("file")), type), Rc());
    const attrib_t attrib = attribOf(name("file"));
    EXPECT_NE(attrib.dep.vorrelChangeTime, 0u);
    const Stream stream = streamOf(specOf(name("file")), attrib);
    EXPECT_NE(blockAt(stream, BlockType::vorrelAttributes, 10), 0u);
    ASSERT_EQ(writeStream(name("back"), attrib, stream), Rc());
    EXPECT_EQ(machine_.read("back"), "data");
    ASSERT_EQ(kept.size(), 1u);
    // The zero at the end came back with the block and ended the string here.
    EXPECT_EQ(kept.begin()->second, "pool=fast");
    // The size needed is now 0, and no block is written for that, not even an empty one.
    asked.clear();
    EXPECT_EQ(blockAt(streamOf(specOf(name("file")), attrib), BlockType::vorrelAttributes, 10), 0u);
}

}  // namespace
}  // namespace zar
