// Images of a volume stay together, whatever the system calls its device after the next start: under the name
// that the device had when the first one was made. This machine remembers which volume that was.
#pragma once

#include <string>

#include "object/file_spec.h"

namespace zar {

// The name by which a server has, or gets, the images of what is on a device; `isNew` notes it for the first
// one. A file is known by its path, and so is a volume that no file system tells apart from others.
std::string imageNameOf(const std::string& device, bool isNew = false);

// What to tell of a device whose file system has the number of another disk's, of which there are images: it
// is a copy, or somebody has made it so. Else empty.
std::string namesakeText(const std::string& device);

// The device that has the volume of such a name now; empty when this machine doesn't know the volume, or it
// is not there.
std::string deviceOfVolume(const std::string& name);
// The same, or the name itself.
std::string deviceOfImages(const std::string& name);
std::string deviceOfImages(const fileSpec_t& volume);

}  // namespace zar
