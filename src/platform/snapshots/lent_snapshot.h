// One machine reads a folder of another one from its snapshot, on a disk that both can reach. The
// text says all that the reader has to know.
//
//     std::string text;
//     DWORD error = lendSnapshot(setId, "/srv/data", text);   // there, while the set lives
//
//     LentSnapshot snapshot(text);                            // here
//     if (!error) error = snapshot.open();
//     if (!error) read(snapshot.device() + u"\\srv\\data\\...");
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/types.h"

namespace zar {

// ERROR_NOT_SUPPORTED when some of the folder is not in the snapshot itself.
DWORD lendSnapshot(const std::string& setId, const std::string& folder, std::string& text);
// The copy of a whole device, "/dev/sda1", for who reads that itself.
DWORD lendDevice(const std::string& setId, const std::string& device, std::string& text);

class LentSnapshot : NoCopy {
public:
    explicit LentSnapshot(std::string_view text);
    ~LentSnapshot();

    // The devices, or files, of this machine that would be read. Its owner may not want that.
    std::vector<std::string> disks() const;

    // The block device, or file, that holds a lent device as it was; empty when this machine has none.
    std::string copyOfDevice() const;

    // ERROR_NOT_SUPPORTED for a text that no set could have given, or whose maker is not known here.
    DWORD open();
    // A volume of the path map while this object lives. Of what lies above the folder it has the
    // directories alone.
    const std::u16string& device() const { return device_; }
    // Whether a folder, "\srv\data", is there. A link on the way could lead to files of this machine.
    bool holds(std::u16string_view folder) const;

private:
    struct Contents;
    std::unique_ptr<Contents> contents_;
    std::u16string device_;
};

// A snapshot that somebody else made of a folder: its files are read under the names that they have in
// the folder itself.
class GivenSnapshot : NoCopy {
public:
    ~GivenSnapshot();

    // `copy` holds what `folder` held.
    DWORD open(const std::u16string& folder, const std::u16string& copy);
    // A volume of the path map while this object lives: that of the folder, with the copy in its place.
    const std::u16string& device() const { return device_; }

private:
    std::u16string device_;
};

}  // namespace zar
