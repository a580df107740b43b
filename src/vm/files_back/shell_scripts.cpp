#include "vm/files_back/shell_scripts.h"

#include <libssh2_sftp.h>

#include <array>
#include <chrono>
#include <fstream>
#include <memory>

#include "base/codes.h"
#include "base/text/words.h"
#include "platform/names/path_map.h"

namespace zar {
namespace {

using Channel =
    std::unique_ptr<LIBSSH2_CHANNEL, decltype([](LIBSSH2_CHANNEL* one) { libssh2_channel_free(one); })>;
using RemoteFile =
    std::unique_ptr<LIBSSH2_SFTP_HANDLE,
                    decltype([](LIBSSH2_SFTP_HANDLE* one) { libssh2_sftp_close_handle(one); })>;

constexpr std::chrono::hours longest(1);  // of one script: as a machine's agent may take

std::string argument(std::string_view word) {
    return word.empty() ? " ''" : ' ' + forShell(std::string(word));
}

RemoteFile openFile(_LIBSSH2_SFTP* files, const std::string& name, unsigned long flags) {
    constexpr long own = 0600;
    return RemoteFile(libssh2_sftp_open_ex(files, name.c_str(), static_cast<unsigned>(name.size()), flags,
                                           own, LIBSSH2_SFTP_OPENFILE));
}

}  // namespace

bool ShellScripts::canBringFiles() {
    constexpr std::int32_t yes = 42;  // a server of files alone ends with 0
    std::int32_t exitCode = 0;
    return runScript(
               "for p in tar find xargs truncate; do command -v $p >/dev/null || exit 1; done\n"
               "[ -d /proc/self/fd ] && stat -c %d:%i / >/dev/null && exit 42",
               {}, exitCode)
               .ok() &&
           exitCode == yes;
}

Rc ShellScripts::runScript(std::string_view script, std::vector<std::string_view> words,
                           std::int32_t& exitCode) {
    std::string command = "exec /bin/sh -c" + argument(script) + " sh";
    for (const std::string_view word : words) command += argument(word);
    const Channel channel(libssh2_channel_open_session(shell_.session()));
    if (!channel || libssh2_channel_exec(channel.get(), command.c_str()) != 0) return rc::systemError;
    (void)libssh2_channel_send_eof(channel.get());
    (void)libssh2_channel_handle_extended_data2(channel.get(), LIBSSH2_CHANNEL_EXTENDED_DATA_IGNORE);
    const auto until = std::chrono::steady_clock::now() + longest;
    std::array<char, 4096> unread;
    while (libssh2_channel_eof(channel.get()) == 0) {
        const ssize_t count = libssh2_channel_read(channel.get(), unread.data(), unread.size());
        if (count < 0 && count != LIBSSH2_ERROR_TIMEOUT) return rc::systemError;
        if (std::chrono::steady_clock::now() >= until) return rc::timedOut;
    }
    if (libssh2_channel_close(channel.get()) != 0 || libssh2_channel_wait_closed(channel.get()) != 0)
        return rc::systemError;
    exitCode = libssh2_channel_get_exit_status(channel.get());
    return {};
}

Rc ShellScripts::CopyFileTo(std::u16string_view localSource, const std::string& guestDestination) {
    std::ifstream in(typedPathOf(localSource), std::ios::binary);
    const RemoteFile file =
        openFile(shell_.files(), guestDestination, LIBSSH2_FXF_WRITE | LIBSSH2_FXF_CREAT | LIBSSH2_FXF_TRUNC);
    if (!in) return rc::notFound;
    if (!file) return rc::writeFailed;
    std::string piece(1 << 20, '\0');
    while (in) {
        in.read(piece.data(), static_cast<std::streamsize>(piece.size()));
        const auto size = static_cast<std::size_t>(in.gcount());
        for (std::size_t done = 0; done < size;) {
            const ssize_t count = libssh2_sftp_write(file.get(), piece.data() + done, size - done);
            if (count <= 0) return rc::writeFailed;
            done += static_cast<std::size_t>(count);
        }
    }
    return in.bad() ? rc::readFailed : rc::success;
}

Rc ShellScripts::CopyFileFrom(const std::string& guestSource, std::u16string_view localDestination) {
    const RemoteFile file = openFile(shell_.files(), guestSource, LIBSSH2_FXF_READ);
    std::ofstream out(typedPathOf(localDestination), std::ios::binary | std::ios::trunc);
    if (!file) return rc::notFound;
    std::string piece(1 << 20, '\0');
    std::uint64_t room = mostGuestBytes;
    ssize_t count = 0;
    while ((count = libssh2_sftp_read(file.get(), piece.data(), piece.size())) > 0) {
        if (static_cast<std::uint64_t>(count) > room) return rc::limitReached;
        room -= static_cast<std::uint64_t>(count);
        out.write(piece.data(), count);
    }
    out.close();
    if (count < 0) return rc::readFailed;
    return out ? rc::success : rc::diskFull;
}

}  // namespace zar
