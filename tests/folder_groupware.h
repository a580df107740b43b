// A groupware server for tests, with its plug-in: the files in one folder are its databases. It saves them
// beside it and brings them back, and says what it does.
//
//     FolderGroupware groupware(machine.linuxPath("mail"));     live/NAME is the database "mail\NAME"
//     const LibraryInPlace library(u"mail.dll", groupware.functions());
#pragma once

#include <cstring>
#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "image/groupware/groupware_kinds.h"
#include "platform/processes/libraries.h"
#include "system/plugins/plugin_description.h"

namespace zar {

// Plays a groupware server by copying database files between two folders: a backup from live to
// saved, a restore back. The exported functions are static and find the server through one pointer
// that lasts from its constructor to its destructor, so one server can live at a time. begin has
// to run first, since it keeps the object that is passed along with the news to the engine. Both
// directions share move, which copies one database and reports through News.
class FolderGroupware {
public:
    explicit FolderGroupware(std::filesystem::path folder) : folder_(std::move(folder)) { groupware = this; }
    ~FolderGroupware() { groupware = nullptr; }
    FolderGroupware(const FolderGroupware&) = delete;
    FolderGroupware& operator=(const FolderGroupware&) = delete;

    std::int16_t refuses = 0;    // to begin
    // begin hands out the address of this text, so it must stay unchanged while the engine may
    // read it.
    std::string log;             // that tells why
    std::uint16_t newsForm = 2;  // with counters
    // The bare file name, without the part up to the backslash.
    std::string gone;            // a database that it has forgotten on purpose

    // What it got last
    piTqkInitBlock init{};
    piTqkSendIn send{};
    piTqkRecvIn receive{};
    std::string thirdName;
    int begun = 0, opened = 0;

    std::vector<LibraryFunction> functions() const {
        return {exported("piQueryApp", &describe),
                exported("piTqkInit", &begin),
                exported("piTqkTerm", &end),
                exported("piTqkOpen", &open),
                exported("piTqkClose", &close),
                exported("piTqkSend", &save),
                exported("piTqkRecv", &bringBack),
                exported("piTqkBeginQuery", &asks),
                exported("piTqkGetNextQObj", &answers),
                exported("piTqkEndQuery", &endsQuery)};
    }

private:
    static constexpr std::uint32_t handle = 8;
    static constexpr std::int16_t good = 0, failed = 104;
    inline static FolderGroupware* groupware = nullptr;

    // Tells the engine; false when it wants to stop.
    class News {
    public:
        News(tqkEntry::Callback* callback, std::uint32_t direction) : callback_(callback) {
            message.version = groupware->newsForm;
            message.direction = direction;
            message.tqkObject = groupware->init.tqkObject;
        }
        // The same message serves for each call, so what was set for an earlier one is still in it
        // at the next. The answer starts as zeros, so a callback that leaves it alone means to go
        // on.
        bool tell(std::uint32_t type) {
            message.type = type;
            piImgCallbackResp answer{};
            callback_(&message, &answer);
            return answer.action == 0;
        }
        piTqkCallbackMsg message{};

    private:
        tqkEntry::Callback* const callback_;
    };

    static void describe(const PiQueryAppIn*, PiQueryAppOut* out) {
        out->type = static_cast<std::uint8_t>(PluginType::groupware);
    }
    static std::int16_t begin(const piTqkInitBlock* in, piTqkInitAnswer* out) {
        groupware->init = *in;
        out->handle = handle;
        const auto log = reinterpret_cast<std::uintptr_t>(groupware->log.c_str());
        if (!groupware->log.empty()) out->logFile.set(log);
        // The handle and the log are given even on a refusal, but it does not count as begun and
        // so needs no end.
        groupware->begun += groupware->refuses == 0;
        return groupware->refuses;
    }
    static std::int16_t end(const piTqkHandleIn*, piTqkShortAnswer*) { return --groupware->begun, good; }
    static std::int16_t open(const piTqkOpenIn*, piTqkOpenOut*) { return ++groupware->opened, good; }
    static std::int16_t close(const piTqkHandleIn*, piTqkShortAnswer* out) {
        out->result = 0;
        return --groupware->opened, good;
    }

    // One database, from one folder to the other.
    static std::int16_t move(const char* database, const char* from, const char* to, News& news, char* said) {
        namespace fs = std::filesystem;
        // mail\NAME gives NAME. Without a backslash rfind gives npos, which plus one is 0, so the
        // whole name is taken.
        const std::string name = std::string(database).substr(std::string(database).rfind('\\') + 1);
        std::error_code error;
        const std::uint64_t size = fs::file_size(groupware->folder_ / from / name, error);
        news.message.database = database;
        // On an error file_size gives the largest number there is, which must not reach the
        // message; the loop below leaves early for the same reason.
        news.message.objectSize.set(error ? 0 : size);
        (void)news.tell(3);
        fs::create_directories(groupware->folder_ / to);
        if (!error)
            fs::copy_file(groupware->folder_ / from / name, groupware->folder_ / to / name,
                          fs::copy_options::overwrite_existing);
        // The file is already copied here; a size of 100 is told as 50 and then 100. When the
        // callback wants to stop, 101 is returned, the copy stays and the news of type 6 is left
        // out.
        for (const std::uint64_t part : {size / 2, size}) {
            if (error) break;
            news.message.total.set(part);
            news.message.sent.set(part);
            news.message.processed.set(part);
            if (!news.tell(0)) return 101;
        }
        // A missing database is told as 104 and fails with 104. The one in gone is told as 1319,
        // yet the call returns good, so the engine learns of it from the news alone.
        news.message.rc = name == groupware->gone ? 1319 : error ? failed : good;
        news.message.text = error ? "no such database" : nullptr;
        // Needs room for 17 bytes with the closing zero.
        if (error) std::strcpy(said, "no such database");
        (void)news.tell(6);
        return error && name != groupware->gone ? failed : good;
    }
    static std::int16_t save(const piTqkSendIn* in, piTqkShortAnswer*, tqkEntry::Callback* callback) {
        groupware->send = *in;
        News news(callback, 1);
        const std::int16_t rc = move(in->database, "live", "saved", news, in->message);
        // This closing news is sent however move ended, even after a stop.
        news.message.inspected = 1;
        (void)news.tell(1);
        return rc;
    }
    static std::int16_t bringBack(const piTqkRecvIn* in, piTqkRecvOut* out, tqkEntry::Callback* callback) {
        groupware->receive = *in;
        groupware->thirdName = in->names[2] ? in->names[2] : "";
        News news(callback, 2);
        if (in->operation != TqkReceiving::wholeDatabases)
            return move(in->database, "saved", "live", news, in->message);
        // Whole databases are brought back without news: this callback leaves the answer at zero,
        // so move cannot be stopped, and restored tells the outcome as 1 or 0.
        News silent([](piTqkCallbackMsg*, piImgCallbackResp*) {}, 2);
        const std::int16_t rc = move(in->database, "saved", "live", silent, in->message);
        out->restored = rc == good;
        return rc;
    }

    static std::int16_t asks(const piTqkBeginQueryIn* in, piTqkShortAnswer* out) {
        out->result = in->numbers[2];
        return good;
    }
    static std::int16_t answers(const piTqkQueryIn*, piTqkNextOut* out) {
        *static_cast<int*>(out->results[1]) = 1;
        *static_cast<int*>(out->last) = 6;
        return good;
    }
    static std::int16_t endsQuery(const piTqkQueryIn*, piTqkShortAnswer*) { return good; }

    const std::filesystem::path folder_;
};

}  // namespace zar
