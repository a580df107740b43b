/*
 * Finds a free loop device, opens it and binds the given file to it in one request, starting over
 * when another process takes the device in between.
 */
#include "platform/volumes/disks/loop_device.h"

#include <fcntl.h>
#include <linux/loop.h>
#include <sys/ioctl.h>

#include <cerrno>

namespace zar {

Descriptor attachLoop(int file, const std::string& name, LoopUse use, std::string& device) {
    const Descriptor control(::open("/dev/loop-control", O_RDWR | O_CLOEXEC));
    // The free number is not reserved: two processes may both get 7, and the slower one's
    // LOOP_CONFIGURE fails with EBUSY, so it asks again, at most 100 times.
    for (int tries = 0; control.open() && tries < 100; ++tries) {
        const int number = ioctl(control.number(), LOOP_CTL_GET_FREE);
        if (number < 0) return {};
        device = "/dev/loop" + std::to_string(number);
        Descriptor loop(::open(device.c_str(), (use == LoopUse::readOnly ? O_RDONLY : O_RDWR) | O_CLOEXEC));
        if (!loop.open()) return {};
        loop_config config = {};
        config.fd = static_cast<__u32>(file);
        config.info.lo_flags = LO_FLAGS_AUTOCLEAR;
        if (use == LoopUse::readOnly) config.info.lo_flags |= LO_FLAGS_READ_ONLY;
        name.copy(reinterpret_cast<char*>(config.info.lo_file_name), LO_NAME_SIZE - 1);
        if (ioctl(loop.number(), LOOP_CONFIGURE, &config) == 0) return loop;
        if (errno != EBUSY) return {};  // else somebody was faster
    }
    return {};
}

}  // namespace zar
