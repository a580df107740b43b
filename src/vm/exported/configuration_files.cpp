#include "vm/exported/configuration_files.h"

#include "base/codes.h"
#include "base/text/bytes.h"
#include "disks/vhdx/vhdx_guid.h"
#include "reduction/digest.h"
#include "vm/mover/server_groups.h"
#include "vm/restore/codes.h"

namespace zar {

Rc readDescription(vmAPISendData& api, const BackupContents& backup, MachineDescription& machine) {
    std::vector<std::uint8_t> text;
    if (const Rc rc = readObject(api, backup.configuration, text); rc.failed()) return rc;
    const std::string_view whole(reinterpret_cast<const char*>(text.data()), text.size());
    return readDescription(whole, machine) ? rc::success : rc::backupIncomplete;
}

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

void becomeAnother(MachineDescription& machine, std::vector<ConfigurationFile>& files,
                   std::u16string_view name) {
    const std::string old = machine.id, seed = old + '/' + toUtf8(name);
    Sha1Value digest{};
    (void)digestOf(DigestType::sha1, {reinterpret_cast<const std::uint8_t*>(seed.data()), seed.size()},
                   digest);
    ByteReader reader(digest);
    const std::string braced = toUtf8(VhdxGuid::read(reader).bracedText());
    machine.id = braced.substr(1, braced.size() - 2);
    const auto renamed = [&](std::string text) {
        for (std::size_t at = 0; !old.empty() && (at = text.find(old, at)) != text.npos; at += old.size())
            text.replace(at, old.size(), machine.id);
        return text;
    };
    machine.configuration = renamed(machine.configuration);
    for (ConfigurationFile& file : files) {
        file.name = toUtf16(renamed(toUtf8(file.name)));
        if (!file.name.ends_with(u".xml")) continue;
        const std::string text = renamed({file.bytes.begin(), file.bytes.end()});
        file.bytes.assign(text.begin(), text.end());
    }
}

Rc checkConfiguration(vmAPISendData& api, const BackupContents& backup) {
    MachineDescription machine;
    std::vector<ConfigurationFile> files;
    const Rc rc = readDescription(api, backup, machine);
    return rc.ok() ? readConfigurationFiles(api, backup, machine, files) : rc;
}

}  // namespace zar
