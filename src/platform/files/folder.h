// An open folder, handed on with a name. Whoever exchanges names meanwhile changes nothing for who holds it.
//
//     const FolderPtr data = Folder::open(u"C:\\data", Folder::Links::refuse, error);
//     const FolderPtr letters = data->enter(u"letters", seen, error);
//     CreateFileW(letters->nameOf(u"may").c_str(), ...);
//
// Any thread may use it; the last FolderPtr closes it.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "platform/files/descriptor.h"
#include "platform/files/posix_facts.h"
#include "platform/types.h"

namespace zar {

// So begin the names that Folder::nameOf() gives; the number of its descriptor follows.
inline constexpr std::u16string_view folderByNumber = u"\\\\?\\Folder\\";

struct Volume;
class Folder;
using FolderPtr = std::shared_ptr<const Folder>;

class Folder : NoCopy {
public:
    // As a list of the folder above has shown it. Without a number it may be any.
    struct Identity {
        std::uint64_t volume = 0, number = 0;
        PosixFacts posix{};  // of one that these protect alone
    };
    // Of its own name: none, one that only this user can have put there, or any. On the way there only
    // trusted ones lead on, unless it follows all.
    enum class Links : std::uint8_t { refuse, trusted, follow };

    // Null with a Win32 code: ERROR_PATH_NOT_FOUND for one that is missing, ERROR_DIRECTORY for another kind
    // of object.
    static FolderPtr open(std::u16string_view path, Links links, DWORD& error);
    // The one of this name in it, never a link. ERROR_FILE_INVALID: it is not the one that was seen, and
    // others may do other things with it.
    FolderPtr enter(std::u16string_view name, const Identity& seen, DWORD& error) const;

    // Whether no file has this name in it, also when many are asked for. In doubt one may have.
    bool lacksFile(std::u16string_view name) const;

    // Whether it is the one that was seen, or nobody can do other things with it.
    bool isStill(const Identity& seen) const;
    Identity identity() const;  // when it was opened

    // As it was opened, without a separator at its end: for people, and to compare names with.
    const std::u16string& path() const { return path_; }
    // By this name all calls find the object in it, as long as it is open; without one, the folder itself.
    std::u16string nameOf(std::u16string_view name = {}) const;

    // False when nothing is called so: a quick look, before others.
    bool mayHave(std::u16string_view name) const;

    // Who needs many, or one for long, keeps them closed once more are open than this part of all files that
    // the program may have open.
    static bool areMore(std::size_t percent);
    FolderPtr closed() const;
    // The same one, open: by its path where it was closed. Null when another one lies there by now.
    static FolderPtr opened(const FolderPtr& folder);
    bool isOpen() const { return directory_.open(); }

    // --- For this layer ---

    const Descriptor& directory() const { return directory_; }
    int number() const { return directory_.number(); }
    const struct statx& facts() const { return facts_; }       // when it was opened
    const std::string& spelled() const { return spelled_; }    // as the live one is; empty for the root
    const Volume* volume() const { return volume_; }           // null for a relative path
    const std::string& inVolume() const { return inVolume_; }  // its path there, for a SnapshotView
    // A program of an ordinary user serves what is mounted there: this is the folder below it.
    bool isLeftToUser() const { return isLeftToUser_; }

    ~Folder();

private:
    Folder() = default;
    void hold(int opened);
    DWORD look();

    Descriptor directory_;  // open for its names alone
    struct statx facts_ {};
    std::u16string path_;
    std::string spelled_, inVolume_;
    const Volume* volume_ = nullptr;
    bool isLeftToUser_ = false;
};

}  // namespace zar
