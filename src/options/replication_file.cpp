// Keeps the servers that take over in the user's options file: a block that the
// client looks after, and below it the user's own lines as they were.
//
//     *** The following replication server connection information is automatically updated
//     *** These options should not be changed manually
//     REPLSERVERNAME          SERVER2
//        REPLTCPSERVERADDRESS server2.example.com
//        REPLTCPPORT          1500
//        REPLSERVERGUID       91.0f.ef.90
//        REPLSSLPORT          1542
//
//     MYREPLICATIONServer SERVER2
//     MYPRIMARYServername SERVER1
//     *** end of automatically updated options
#include <algorithm>
#include <array>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/bytes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/files/option_lines.h"
#include "options/files/options_files.h"
#include "options/replication.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

constexpr std::string_view header =
    "*** The following replication server connection information is automatically updated";
constexpr std::string_view warning = "*** These options should not be changed manually";
constexpr std::string_view footer = "*** end of automatically updated options";
constexpr std::string_view olderWarning =
    "*** The MYREPLICATIONServer and MYPRIMARYServername options are automatically updated and should not be "
    "changed manually";

bool isMarker(std::string_view line) {
    return std::ranges::any_of(std::array{header, warning, footer, olderWarning},
                               [&](std::string_view marker) { return line.find(marker) != npos; });
}

bool isReplicationOption(std::string_view line) {
    const std::u16string wide = toUtf16(line);
    const OptionRow* name = optGetOptionName(optSplitLine(wide).name);
    using enum OptionId;
    constexpr OptionId ours[] = {
        myReplicationServer, myPrimaryServerName, replServerName, replTcpServerAddress,
        replTcpPort,         replSslPort,         replServerGuid,
    };
    return name && std::ranges::find(ours, name->id) != std::end(ours);
}

// The user's lines, byte for byte; an empty line behind one of ours goes with it.
std::string usersLines(std::string_view file) {
    std::string kept;
    bool removedLast = false;
    while (!file.empty()) {
        const std::size_t size = std::min(file.find('\n'), file.size() - 1) + 1;
        const std::string_view line = file.substr(0, size);
        file.remove_prefix(size);
        const bool empty = line == "\n" || line == "\r\n";
        if (removedLast && empty) {
            removedLast = false;
            continue;
        }
        removedLast = isReplicationOption(line);
        if (!removedLast && !isMarker(line)) kept += line;
    }
    return kept;
}

std::string serverBlock(const ReplServer& server) {
    std::string block = formatNarrow(
        "REPLSERVERNAME          %s\n   REPLTCPSERVERADDRESS %s\n   REPLTCPPORT          %d\n"
        "   REPLSERVERGUID       %s\n",
        server.name, server.address, server.tcpPort, server.guid);
    return block + (server.sslPort ? formatNarrow("   REPLSSLPORT          %d\n\n", server.sslPort) : "\n");
}

// What a server sent could hold more than a word; then it stays out of the file.
bool canBeWritten(const ReplServer& server) {
    return optIsPlainWord(server.name) && optIsPlainWord(server.address) && optIsPlainWord(server.guid);
}

std::string replicationBlock(const clientOptions& options) {
    std::string block;
    for (const ReplServer& server : options.replServers) {
        if (!server.used || !canBeWritten(server)) continue;
        if (block.empty()) block = std::string(header) + '\n' + std::string(warning) + '\n';
        block += serverBlock(server);
    }
    for (const std::u16string& name : options.myReplicationServers) {
        if (!optIsPlainWord(name)) continue;
        block += formatNarrow("MYREPLICATIONServer %s\n", name);
        if (optIsPlainWord(options.myPrimaryServerName))
            block += formatNarrow("MYPRIMARYServername %s\n", options.myPrimaryServerName);
    }
    if (!options.myReplicationServers.empty()) block += std::string(footer) + '\n';
    return block;
}

bool isKeptInFile(const clientOptions& options) {
    switch (options.appType) {
        case ProgramType::api:
            return !testFlag(TEST_REPLDISABLEAPIFAILOVER);
        case ProgramType::spaceManagement:
            return false;
        case ProgramType::admin:
            return testFlag(TEST_REPLENABLEADMINFAILOVER);
        default:
            return true;
    }
}

// A file that is UTF-16 stays UTF-16; its lines are worked on as UTF-8.
class TextFile {
public:
    Rc read(std::u16string_view path) {
        FileView view;
        if (psFileMap(view, path).failed()) return rc::readFailed;
        const ByteView bytes = view.bytes();
        const bool little = bytes.size() > 1 && bytes[0] == 0xFF && bytes[1] == 0xFE;
        const bool big = bytes.size() > 1 && bytes[0] == 0xFE && bytes[1] == 0xFF;
        if (!little && !big) {
            text.assign(reinterpret_cast<const char*>(bytes.data()), bytes.size());
            return rc::success;
        }
        wide_ = little ? ByteOrder::little : ByteOrder::big;
        ByteReader in(bytes.subspan(2), *wide_);
        std::u16string units;
        while (in.left() > 1) units += static_cast<char16_t>(in.u16());
        text = toUtf8(units);
        return rc::success;
    }

    Rc replace(std::u16string_view path, std::string_view content) const {
        if (!wide_) return replaceFile(path, content);
        const std::u16string units = u'\xFEFF' + toUtf16(content);
        std::vector<std::uint8_t> bytes(units.size() * 2);
        ByteWriter out(bytes, *wide_);
        for (const char16_t unit : units) out.u16(unit);
        return replaceFile(path, bytes);
    }

    std::string text;

private:
    std::optional<ByteOrder> wide_;
};

}  // namespace

Rc optSaveReplConnInfo(clientOptions& options) {
    Rc rc;
    const TraceScope scope("optSaveReplConnInfo", &rc);
    if (!isKeptInFile(options)) return rc;
    optMarkReplServers(options);

    const std::u16string path = optUserFilePath(options, options.optionsFilePath);
    OptionsFileLock lock;
    TextFile file;
    if (!lock.take(options, path) && options.lockOptFile) return rc = rc::readFailed;
    if (rc = file.read(path); rc.failed()) return rc;

    const std::string after = replicationBlock(options) + usersLines(file.text);
    if (after != file.text && file.replace(path, after).failed()) {
        (void)errorLogWrite(nlMsgTextW(14058, 0, "", path));
        rc = rc::writeFailed;
    }
    lock.release();

    std::erase_if(options.replServers, [](const ReplServer& server) { return !server.used; });
    options.replServerInHand = 0;
    return rc;
}

}  // namespace zar
