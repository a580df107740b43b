// Files of machines may lie in a folder that belongs to somebody else than who works with them. What is
// opened, made and removed here is what has the name there: no link of others leads elsewhere.
#pragma once

#include <fcntl.h>

#include <cstdint>
#include <string>
#include <vector>

#include "base/rc.h"
#include "platform/files/descriptor.h"

namespace zar {

// To be written; with O_CREAT a new one that only its owner reads. Not open, with errno set, when it can't
// be.
Descriptor openToChange(const std::string& file, int flags = 0);
bool removeFile(const std::string& file);
Rc copyFile(const std::string& from, const std::string& to);  // in the place of what is there
// To be read. Not open for what is neither a file nor a disk: people may have put a pipe there, for root to
// wait for, or a link to a device that does something as soon as it is opened.
Descriptor openToRead(const std::string& file);

// A program that comes with QEMU, whose name is the first word. `refusal` when it fails.
Rc runQemu(const std::vector<std::string>& words, Rc refusal, std::string* said = nullptr);
// Shows an image to its readers, and until the last one leaves. The file that gets the number of the process
// needs locks, which not every home has. `bitmap`: one of the image that is shown with it.
struct ShownDisk {
    std::string file, format, target, socket, processFile = {}, bitmap = {};
};
Rc showDisk(const ShownDisk& disk);
// One that a killed command has left there, before it had read anything.
void endLeftDisk(const std::string& socket, const std::string& target);
// Whether QEMU or one of its tools works with the file, whoever runs it: they lock single bytes.
enum class QemuLock : std::uint8_t { any, toWrite };
bool isLocked(const Descriptor& file, QemuLock lock);

// So begin the names of files in which a backup keeps what its machine overwrites.
inline constexpr char scratchMark[] = ".zar-";

// For what libvirt makes by its name: the folder of this file, or the nearest one above it on the same file
// system, in which nobody else can put anything. Empty when there is none that we can write to.
std::string ownFolderNear(const std::string& file);
// Whether somebody else could put another file there while libvirt makes this one.
bool othersMayExchange(const std::string& file);

}  // namespace zar
