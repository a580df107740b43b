#include "vm/exported/configuration_files.h"

#include "base/codes.h"
#include "platform/text/text.h"
#include "vm/mover/server_groups.h"
#include "vm/restore/codes.h"

namespace zar {

Rc readConfigurationFiles(vmAPISendData& api, const BackupContents& backup, const MachineDescription& machine,
                          std::vector<ConfigurationFile>& files) {
    files.clear();
    if (machine.configuration.empty()) return {};
    const std::u16string whole = toUtf16(machine.configuration), stem = whole.substr(0, whole.rfind(u'.'));
    const std::size_t name = whole.rfind(u'\\') + 1;
    std::vector<vmQueryEntry> members;
    if (const Rc rc = vmMembersOf(api, backup.fs, backup.leader, members); rc.failed()) return rc;
    bool found = false;
    for (const vmQueryEntry& member : members)
        for (const std::u16string& file : {whole, stem + u".vmrs"}) {
            if (member.ll != u'\\' + file.substr(name)) continue;
            ConfigurationFile& one = files.emplace_back(file);
            if (const Rc rc = readObject(api, member.objId, one.bytes); rc.failed()) return rc;
            found = found || file == whole;
        }
    return found ? rc::success : rc::backupIncomplete;
}

Rc checkConfiguration(vmAPISendData& api, const BackupContents& backup) {
    std::vector<std::uint8_t> text;
    MachineDescription machine;
    std::vector<ConfigurationFile> files;
    if (const Rc rc = readObject(api, backup.configuration, text); rc.failed()) return rc;
    const std::string_view whole(reinterpret_cast<const char*>(text.data()), text.size());
    return readDescription(whole, machine) ? readConfigurationFiles(api, backup, machine, files)
                                           : rc::backupIncomplete;
}

}  // namespace zar
