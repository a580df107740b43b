#include "system/paths/restore_source.h"

#include <utility>

#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/security/people.h"
#include "platform/system_info.h"
#include "platform/text/letters.h"
#include "platform/volumes/volumes.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/machine/cluster.h"
#include "system/machine/machine_names.h"
#include "system/paths/path_parsing.h"
#include "system/paths/system_state_names.h"
#include "system/paths/unc_names.h"
#include "system/paths/volume_paths.h"
#include "system/volumes/file_systems.h"

namespace zar {
namespace {

// "{name}rest" and "{name}:rest"; the name may stand in quotes, and hold some.
Rc parseBraces(std::u16string_view specification, KnownFileSpaces& server, RestoreSource& source) {
    std::u16string text(specification);
    const bool quoted = text.size() > 1 && (text[1] == u'\'' || text[1] == u'"');
    std::size_t end = quoted ? text.find(std::u16string{text[1], u'}'}, 2) : npos;
    std::size_t rest = end + 2;
    if (end == npos) {
        end = text.find(u'}');
        rest = end + 1;
    }
    if (end == npos) return rc::refused;
    // Labels are upper case where case means nothing.
    if (!quoted && !testFlag(TEST_CASESENSITIVE) && text.compare(1, 2, u"\\\\") != 0) StrUpr(text);
    const std::size_t begin = quoted ? 2 : 1;
    source.fsName = text.substr(begin, end - begin);
    source.remainder = text.substr(rest + (text.compare(rest, 1, u":") == 0));
    source.localName = server.localForm(source.fsName).value_or(source.fsName);
    return {};
}

bool isSystemState(std::u16string_view name) {
    return name == u"SYSTEM OBJECT" || name == u"SystemState" ||
           (name.find(u"SystemState") != npos && name == psGetSystemStateFsName());
}

std::u16string lowerServerAndShare(const std::u16string& name) {
    const auto parts = splitUncName(name);
    if (!parts) return name;
    return lowered(name.substr(0, name.size() - parts->rest.size())).append(parts->rest);
}

// A cluster's shared volume whose file space still goes by the name of this computer.
bool parseOlderVolume(std::u16string_view path, KnownFileSpaces& server, RestoreSource& source) {
    LocalName local;
    if (psGetNonUncName(path, local).failed()) return false;
    const auto volume = mountedVolumeOf(local.path);
    if (!volume) return false;
    const std::u16string fs = u"\\\\" + lowerComputerName() + u"\\" + volume->share;
    if (!server.localForm(fs)) return false;
    source.fsName = source.localName = fs;
    source.remainder = local.path.substr(volume->length);
    source.record.serverName = lowerComputerName();
    source.record.volume = volume->share;
    source.record.isUncFs = source.record.useDriveLetter = source.record.useVolumeName = true;
    return true;
}

Rc parseDrivePath(std::u16string_view path, AsNode asNode, RestoreSource& source) {
    const std::u16string drive(path.substr(0, 2));
    source.remainder = path.substr(2);
    fmFsNameRec& record = source.record;
    record.driveLetter = CharToUpper(path[0]);
    record.serverName = lowerComputerName();
    const UINT type = GetDriveTypeW((drive + u'\\').c_str());
    record.useDriveLetter = type != DRIVE_REMOTE;
    record.isUncFs = true;
    switch (type) {
        case DRIVE_REMOTE:
            if (auto remote = universalNameOf(drive)) {
                source.fsName = source.localName = *remote;
                takeServerAndShare(*remote, record);
                return {};
            }
            break;
        case DRIVE_REMOVABLE:
        case DRIVE_CDROM:
        case DRIVE_RAMDISK:
            break;
        default:  // a fixed drive, or one that was: its file space is still on the server
            record.volume = {CharToLower(path[0]), u'$'};
            const Rc rc = psGetUncName(drive, source.fsName, asNode);
            source.localName = source.fsName;
            return rc;
    }
    record.isUncFs = false;
    source.localName = drive;
    if (fsGetVolumeLabel(drive, source.fsName).failed()) source.fsName.clear();
    return {};
}

// What is stored for another node has that one's name, but its own drives have that of its computer.
AsNode nameOfDrives(KnownFileSpaces& server, std::u16string_view path) {
    if (isAnotherComputer()) return AsNode::ignore;  // which somebody has chosen
    const auto isKnown = [&](AsNode asNode) {
        std::u16string drive;
        return psGetUncName(path.substr(0, 2), drive, asNode).ok() && server.localForm(drive).has_value();
    };
    const bool isDrive = path.size() >= 2 && path[1] == u':';
    return isDrive && !isKnown(AsNode::use) && isKnown(AsNode::ignore) ? AsNode::ignore : AsNode::use;
}

// Another machine may have had the name that this host has now, while this one keeps its own.
bool isOwnShare(std::u16string_view server, const KnownPrefix& known) {
    return StriCmp(server, computerName()) == 0 || (!known.length && namesThisComputer(server));
}

// A share of another machine: the server's list knows where the file space's name ends.
void parseForeignShare(const std::u16string& path, const KnownPrefix& known, RestoreSource& source) {
    const auto parts = splitUncName(path);
    const std::size_t share = parts ? path.size() - parts->rest.size() : path.size();
    const std::size_t length = known.length ? known.length : share;
    source.fsName = source.localName = path.substr(0, length);
    source.remainder = path.substr(length);
    takeServerAndShare(source.fsName, source.record);
    source.record.isUncFs = true;
}

}  // namespace

Rc psParseFileSpecPattern(std::u16string_view specification, KnownFileSpaces& server, RestoreSource& source) {
    source = {};
    if (isSystemState(specification)) {
        source.fsName = source.localName = specification;
        source.remainder = u"\\*";
        return {};
    }
    if (const Rc rc = server.load(); rc.failed()) return rc;
    if (specification.starts_with(u'{')) return parseBraces(specification, server, source);

    const bool isDrive = specification.size() >= 2 && specification[1] == u':';
    if (!isDrive && !specification.starts_with(u"\\\\")) {
        source.remainder = specification;
        source.record.isUncFs = source.record.useDriveLetter = true;
        return {};
    }

    std::u16string name;
    const AsNode asNode = nameOfDrives(server, specification);
    if (const Rc rc = psGetUncName(specification, name, asNode); rc.failed()) return rc;
    name = lowerServerAndShare(name);
    const KnownPrefix known = longestKnownPrefix(server, name);
    if (known.length && name[known.length - 1] != u'$') {
        source.fsName = source.localName = name.substr(0, known.length);
        source.remainder = name.substr(known.length);
        return {};
    }
    if (parseOlderVolume(specification, server, source)) return {};

    Rc rc;
    if (isDrive) {
        rc = parseDrivePath(specification, asNode, source);
    } else if (const auto parts = splitUncName(specification);
               psUseClusterNodeName() || (parts && isOwnShare(parts->server, known))) {
        ParsedPath parsed = psParseLocalFS(specification);
        source.fsName = source.localName = std::move(parsed.fs);
        source.remainder = std::move(parsed.remainder);
        source.record = std::move(parsed.record);
    } else {
        parseForeignShare(name, known, source);
    }
    // Who acts for another node says where things go.
    if (!optGetCurrentOptions()->asNodeName.empty()) source.record = {};
    ZAR_TRACE(TR_FS, "psParseFileSpecPattern(%s): '%s' ('%s') and '%s'\n", specification, source.fsName,
              source.localName, source.remainder);
    return rc;
}

}  // namespace zar
