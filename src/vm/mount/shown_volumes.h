// The volumes on disks of this computer's machines, each as a file. QEMU shows them,
// so they need neither loop devices nor partition nodes. The machine must be off.
//
//     ShownVolumes volumes(disks, "/var/lib/zar/machines/web/volumes");
//     if (Rc rc = volumes.show(); rc.failed()) return rc;
//     for (std::size_t i = 0; i < volumes.files().size(); ++i) …   // they are read
//     rc = volumes.showToWrite(i);                                 // now that one is the only file
#pragma once

#include <string>
#include <vector>

#include "base/rc.h"
#include "vm/mount/disk_volumes.h"

namespace zar {

class ShownVolumes {
public:
    // The folder is there.
    ShownVolumes(std::vector<std::string> disks, std::string folder);
    ~ShownVolumes();
    ShownVolumes(const ShownVolumes&) = delete;
    ShownVolumes& operator=(const ShownVolumes&) = delete;

    Rc show();
    Rc showToWrite(std::size_t volume);
    const std::vector<std::string>& files() const { return files_; }
    Rc end();  // all that was written is on the disks

private:
    enum class Access : bool { read, write };
    Rc start(const std::vector<VolumePart>& parts, Access access);

    const std::vector<std::string> disks_;
    const std::string folder_, process_;
    std::vector<VolumePart> volumes_;
    std::vector<std::string> files_;
};

}  // namespace zar
