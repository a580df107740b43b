// The values of options that are one of several words. The numbers are those
// that the server, stored statistics and other components know.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace zar {

// Who means a certain option includes option_ids.h; most only pass them on, or read fields of clientOptions.
enum class OptionId : std::uint16_t;
inline constexpr std::size_t optionIdLimit = 999;

// clang-format off
enum class AuditLogging : std::int32_t { off = 0, basic = 1, full = 4 };
enum class AutoFsRename : std::int32_t { no = 0, yes = 1, prompt = 2 };
enum class ClientView : std::int32_t { standard = 0, express = 1 };
enum class CommMethod : std::int32_t { tcpip = 1, namedPipes = 2, sharedMem = 3, tsMem = 5, v6Tcpip = 6 };
enum class EncryptKey : std::int32_t { prompt = 0, save = 1, generate = 2, none = 3 };
enum class EncryptionType : std::int32_t { des56 = 0, aes128 = 1, aes256 = 2 };
enum class PasswordAccess : std::int32_t { prompt = 0, generate = 1 };
enum class Replace : std::int32_t { prompt = 1, yes = 2, no = 3, all = 4 };
enum class ScheduledMethod : std::int32_t { none = 0, incremental = 1, selective = 2, image = 3 };
enum class SnapshotProvider : std::int32_t { none = 0, ruru = 1, vss = 2, linuxLvm = 3, jfs2 = 4 };
enum class SslRequired : std::int32_t { byDefault = 1, yes = 2, no = 3, serverOnly = 4 };
enum class SystemStateBackupMethod : std::int32_t { progressive = 0, full = 1, opportunistic = 2 };
enum class VmBackupType : std::int32_t { fullVm = 1, file = 2, hyperVFull = 3, hyperVIncr = 4 };
enum class VmDiskProvision : std::int32_t { thick = 1, thin = 2 };
enum class VmFullType : std::int32_t { vstor = 2 };
enum class VmRestoreType : std::int32_t {
    nonInstant = 1, instantRestore = 2, instantAccess = 3, vmCleanup = 4, vmFullCleanup = 5, allType = 6,
    mount = 8, mountCleanup = 9, mountCleanupAll = 10, mountRestoreFile = 11, mountSearchFile = 12,
};
enum class VmStorageType : std::int32_t { disk = 0, tape = 1, vtl = 2 };
enum class VmTransport : std::int32_t { san = 1, lan = 2, hotAdd = 3, nbd = 4, nbdSsl = 5, retry = 6 };
enum class VmVerifyIfAction : std::int32_t { failBackup = 0, forceFull = 1, preview = 2 };

// How a size or a time was written, to show it the same way.
enum class OptionUnit : std::uint8_t { none = 0, kilobytes = 1, megabytes = 2, gigabytes = 3, seconds = 4, milliseconds = 5 };

namespace domainKeyword {
inline constexpr std::uint32_t allLocal = 1;
inline constexpr std::uint32_t allNfs = 2;
inline constexpr std::uint32_t allAutoNfs = 4;
inline constexpr std::uint32_t allLofs = 8;
inline constexpr std::uint32_t allAutoLofs = 16;
inline constexpr std::uint32_t allNas = 32;
}

// Who has set an option: bits of clientOptions::setBy.
namespace optionSource {
inline constexpr std::uint16_t file = 1;
inline constexpr std::uint16_t server = 2;
inline constexpr std::uint16_t serverForced = 4;
inline constexpr std::uint16_t application = 8;  // command line, caller, prescan
inline constexpr std::uint16_t editor = 16;
inline constexpr std::uint16_t userUpdate = 32;
inline constexpr std::uint16_t systemUpdate = 64;
inline constexpr std::uint16_t byName = 128;     // no source was given
}
// clang-format on

// How long a log keeps its lines.
struct LogRetention {
    static constexpr std::uint16_t forever = 10000;
    std::uint16_t days = forever;
    bool savePruned = false;  // pruned lines go to another file
};

// A snapshot waits until the file system has been idle this long; it settles
// for less, down to the minimum, when that does not happen.
struct SnapshotFsIdleWait {
    std::uint32_t wait = 2000;  // milliseconds
    OptionUnit unit = OptionUnit::seconds;
    std::uint32_t minimum = 50;  // milliseconds
    OptionUnit minimumUnit = OptionUnit::milliseconds;
    bool minimumGiven = true;
};

// A server that takes over when the node's own does not answer.
struct ReplServer {
    std::u16string name;
    std::u16string address;
    std::int32_t tcpPort = 1500;
    std::int32_t sslPort = 1500;
    std::u16string guid;
    bool used = false;  // myReplicationServers names it
};

}  // namespace zar
