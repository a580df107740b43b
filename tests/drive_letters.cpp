// Writes the registry of a Windows machine that knows these drives, for scripts:
//     drive_letters FILE C:1234abcd-01@1048576...
#include <cstdlib>
#include <fstream>
#include <string>

#include "platform/registry/hives/hive_file.h"
#include "platform/registry/registry.h"
#include "vm/mount/guest_places.h"

using namespace zar;

int main(int count, char** words) {
    if (count < 3) return 2;
    Hive hive;
    const auto devices = std::make_shared<HiveKey>();
    devices->name = u"MountedDevices";
    for (int i = 2; i < count; ++i) {
        const std::string drive = words[i];
        const std::size_t at = drive.find('@');
        if (drive.find(':') != 1 || at == drive.npos) return 2;
        devices->values.push_back(
            {std::u16string(u"\\DosDevices\\") + char16_t(drive[0]) + u':', REG_BINARY,
             identificationOf(drive.substr(2, at - 2), std::strtoull(&drive[at + 1], nullptr, 10))});
    }
    hive.top->keys.push_back(devices);
    const std::vector<BYTE> file = writeHive(hive, HiveFormat::from51);
    std::ofstream(words[1], std::ios::binary)
        .write(reinterpret_cast<const char*>(file.data()), std::streamsize(file.size()));
}
