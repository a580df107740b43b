/*
 * Tells which cluster service runs on this machine, and reads the name and mounted disks of the
 * other product's cluster from its text configuration. The two public functions share no state:
 * one asks the service manager, the other finds the file, maps it and walks it word by word. The
 * words are views into the mapped bytes, so the mapping has to outlast the loop, and what is kept
 * is copied into the result. Keywords count wherever they stand, since sections and nesting are
 * not followed.
 */
#include "cluster/identity.h"

#include "base/files/files.h"
#include "base/text/strings.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/processes/services.h"
#include "platform/system_info.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr std::size_t longestToken = 64;

bool runs(SC_HANDLE manager, const WCHAR* name) {
    constexpr DWORD queryStatus = 4;
    const SC_HANDLE service = OpenServiceW(manager, name, queryStatus);
    if (!service) return false;
    SERVICE_STATUS status;
    // The order matters: status is filled in only when the query succeeds. A service that is still
    // starting counts as not running.
    const bool running = QueryServiceStatus(service, &status) && status.dwCurrentState == SERVICE_RUNNING;
    CloseServiceHandle(service);
    return running;
}

// Words between separators; what is beyond their greatest length is dropped.
class VcsTokens {
public:
    explicit VcsTokens(std::string_view text) : rest_(text) {}

    bool next(std::string_view& token) {
        while (!rest_.empty() && separates(rest_.front())) rest_.remove_prefix(1);
        std::size_t end = 0;
        while (end < rest_.size() && !separates(rest_[end])) ++end;
        token = rest_.substr(0, std::min(end, longestToken));
        // The whole word goes, not just the 64 characters handed out. Of a word of 70, the last 6
        // would otherwise come back as a word of their own.
        rest_.remove_prefix(end);
        return !token.empty();
    }

    // What the word is given, whole: 'MountPoint @north = "/srv/old books"'. A folder's name may have
    // separators.
    std::string_view value() {
        const std::size_t equals = rest_.find('=');
        // Without an equals sign find() gives npos, which is at least any position, so this also
        // covers a missing sign. The text stays where it was and next() goes on from there.
        if (equals >= rest_.find('\n')) return {};
        rest_.remove_prefix(equals + 1);
        rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t"), rest_.size()));
        const bool isQuoted = rest_.starts_with('"');
        if (isQuoted) rest_.remove_prefix(1);
        const std::string_view value = rest_.substr(0, rest_.find_first_of(isQuoted ? "\"\n" : " \t\r\n"));
        rest_.remove_prefix(value.size());
        return value;
    }

private:
    static bool separates(char byte) {
        // As a signed char, a byte from 0x80 on is negative, so it separates words just as control
        // characters do, whether or not plain char is signed here.
        return static_cast<signed char>(byte) <= 31 || std::string_view(":(){}= \",").find(byte) != npos;
    }
    static constexpr std::size_t npos = std::string_view::npos;
    std::string_view rest_;
};

// Empty when there is none, or an outdated one.
std::u16string configurationFile() {
    const std::optional<std::u16string> home = environmentVariable(u"VCS_HOME");
    const std::u16string here = windowsPathOf("/etc/VRTSvcs/conf/config/");
    const bool isNamed = home && !home->empty();
    // A name in the current directory is answered without a look for ".stale" or for the file
    // itself.
    if (!isNamed && !psFileExists(here + u"main.cf")) return u"main.cf";
    const std::u16string directory = isNamed ? *home + u"\\conf\\config\\" : here;
    return psFileExists(directory + u".stale") ? std::u16string() : directory + u"main.cf";
}

}  // namespace

ClusterService psGetClusterServiceType() {
    constexpr DWORD genericRead = 0x80000000;
    const SC_HANDLE manager = OpenSCManagerW(nullptr, nullptr, genericRead);
    if (!manager) return ClusterService::none;
    const ClusterService service = runs(manager, u"clussvc") ? ClusterService::windows
                                   : runs(manager, u"had")   ? ClusterService::other
                                                             : ClusterService::none;
    CloseServiceHandle(manager);
    return service;
}

bool dsGetVcsClusterInfo(VcsCluster& cluster) {
    const std::u16string path = configurationFile();
    FileView file;
    if (path.empty() || psFileMap(file, path).failed()) return false;
    cluster = {};
    VcsTokens tokens({reinterpret_cast<const char*>(file.bytes().data()), file.bytes().size()});
    for (std::string_view token; tokens.next(token);) {
        if (cluster.name.empty() && StriCmp(token, "CLUSTER") == 0) {
            if (tokens.next(token)) cluster.name = toUtf16(token);
        } else if (StriCmp(token, "MOUNTPATH") == 0 && tokens.next(token) && token.size() == 1) {
            // "F:" arrives as "F", because the colon separates words. A longer word is no drive
            // letter.
            const char16_t letter = upperCase(static_cast<char16_t>(token[0]));
            if (cluster.drives.find(letter) == std::u16string::npos) cluster.drives += letter;
        } else if (StriCmp(token, "MOUNTPOINT") == 0) {
            const std::string place(tokens.value());
            if (std::u16string folder = place.starts_with('/') ? windowsPathOf(place) : u""; !folder.empty())
                cluster.folders.push_back(std::move(folder));
        }
    }
    return !cluster.name.empty();
}

}  // namespace zar
