// The agent of a Windows machine, for scripts: Wine does there what it is told. "windows_agent SOCKET PREFIX"
// Wine knows no logins. Here anna has "secret-1" and is an administrator; ben has it, too, and is none.
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <string>
#include <vector>

#include "base/text/base64.h"
#include "vm/host/libvirt/json_text.h"
#include "vm/host/machines/machine_text.h"

using namespace zar;

namespace {

std::filesystem::path prefix;

struct Ended {
    int exitCode = 0;
    std::string output = {};
};

std::string textOf(const std::string& json, const std::string& name) {
    const std::size_t at = json.find('"' + name + "\":\"");
    return at == json.npos ? "" : unquotedJson(std::string_view(json).substr(at + name.size() + 4));
}
int numberOf(const std::string& json, const std::string& name) {
    const std::size_t at = json.find('"' + name + "\":");
    return at == json.npos ? 0 : std::atoi(json.c_str() + at + name.size() + 3);
}
std::vector<std::string> wordsOf(const std::string& json) {
    std::vector<std::string> words{textOf(json, "path")};
    std::size_t at = json.find("\"arg\":[");
    if (at == json.npos) return words;
    for (at += 7; at < json.size() && json[at] != ']'; ++at) {
        if (json[at] != '"') continue;
        words.push_back(unquotedJson(std::string_view(json).substr(at + 1)));
        while (json[++at] != '"') at += json[at] == '\\';
    }
    return words;
}

std::filesystem::path fileOf(std::string path) {
    std::ranges::replace(path, '\\', '/');
    return prefix / "drive_c" / path.substr(3);
}

Ended run(std::vector<std::string> words, const std::string& input) {
    if (words.at(0).find("\\zar-") != std::string::npos) {
        std::string magic(2, '\0');
        std::ifstream(fileOf(words[0])).read(magic.data(), 2);
        if (magic != "MZ") return {.exitCode = 127};
        return {.exitCode = input != std::string("secret-1", 9) ? 1 : words.at(1) == "anna" ? 0 : 3};
    }
    words.insert(words.begin(), "/usr/lib/wine/wine64");
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    int ends[2];
    if (pipe(ends) != 0) return {.exitCode = 127};
    const pid_t child = fork();
    if (child == 0) {
        dup2(ends[1], STDOUT_FILENO);
        close(ends[0]);
        close(ends[1]);
        execv(arguments[0], arguments.data());
        _exit(127);
    }
    close(ends[1]);
    Ended ended;
    char bytes[4096];
    for (ssize_t count; (count = read(ends[0], bytes, sizeof bytes)) > 0;)
        ended.output.append(bytes, static_cast<std::size_t>(count));
    close(ends[0]);
    int status = 0;
    waitpid(child, &status, 0);
    ended.exitCode = WIFEXITED(status) ? WEXITSTATUS(status) : 127;
    return ended;
}

std::string answerTo(const std::string& json) {
    static std::map<int, Ended> programs;
    static std::map<int, std::fstream> files;
    static int next = 0;
    const std::string what = textOf(json, "execute");
    if (what == "guest-sync")
        return json.substr(json.find("\"id\":") + 5, json.find('}') - json.find("\"id\":") - 5);
    if (what == "guest-ping") return "{}";
    if (what == "guest-get-osinfo")
        return R"({"id":"mswindows","name":"Microsoft Windows","pretty-name":"Windows Server 2012 R2 Standard"})";
    if (what == "guest-get-host-name") return R"({"host-name":"shop"})";
    if (what == "guest-exec") {
        const std::vector<std::string> words = wordsOf(json);
        for (const std::string& word : words) std::cout << word << ' ';
        programs[++next] = run(words, fromBase64(textOf(json, "input-data")).value_or(""));
        std::cout << "-> " << programs[next].exitCode << std::endl;
        return "{\"pid\":" + std::to_string(next) + '}';
    }
    if (what == "guest-exec-status") {
        const auto found = programs.extract(numberOf(json, "pid"));
        if (found.empty()) return {};
        return "{\"exited\":true,\"exitcode\":" + std::to_string(found.mapped().exitCode) +
               ",\"out-data\":\"" + toBase64(found.mapped().output) + "\"}";
    }
    if (what == "guest-file-open") {
        const bool writes = textOf(json, "mode") == "w";
        std::fstream file(fileOf(textOf(json, "path")),
                          std::ios::binary | (writes ? std::ios::out : std::ios::in));
        if (!file) return {};
        files[++next] = std::move(file);
        return std::to_string(next);
    }
    const auto file = files.find(numberOf(json, "handle"));
    if (file == files.end()) return {};
    if (what == "guest-file-close") return files.erase(file), "{}";
    if (what == "guest-file-write") {
        const std::string bytes = fromBase64(textOf(json, "buf-b64")).value_or("");
        file->second << bytes;
        return "{\"count\":" + std::to_string(bytes.size()) + ",\"eof\":false}";
    }
    if (what != "guest-file-read") return {};
    std::string bytes(static_cast<std::size_t>(numberOf(json, "count")), '\0');
    file->second.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    bytes.resize(static_cast<std::size_t>(file->second.gcount()));
    return "{\"count\":" + std::to_string(bytes.size()) + ",\"buf-b64\":\"" + toBase64(bytes) +
           "\",\"eof\":" + (file->second.eof() ? "true}" : "false}");
}

}  // namespace

int main(int count, char** words) {
    if (count != 3) return 2;
    prefix = words[2];
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    std::strncpy(address.sun_path, words[1], sizeof address.sun_path - 1);
    const int line = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (connect(line, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) return 1;
    std::string text;
    char bytes[65536];
    for (ssize_t size; (size = read(line, bytes, sizeof bytes)) > 0;) {
        text.append(bytes, static_cast<std::size_t>(size));
        for (std::size_t end; (end = text.find('\n')) != text.npos; text.erase(0, end + 1)) {
            const std::string answer = answerTo(text.substr(0, end));
            const std::string all = answer.empty() ? R"({"error":{"class":"GenericError","desc":"no"}})"
                                                     "\n"
                                                   : "{\"return\":" + answer + "}\n";
            for (std::size_t sent = 0; sent < all.size();) {
                const ssize_t some = write(line, all.data() + sent, all.size() - sent);
                if (some <= 0) return 1;
                sent += static_cast<std::size_t>(some);
            }
        }
    }
}
