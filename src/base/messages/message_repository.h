// The message repository: one binary file for each language, beside the
// programs. Start-up opens English first and the user's language once the
// options are read; what a language lacks is shown in English.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/current.h"
#include "base/messages/messages.h"

namespace zar {

using MessageOutput = std::function<void(std::u16string_view)>;

class MessageFile;
class MessageTemplate;
struct RepositorySettings;
struct RepositoryReport;

// The message layer of one engine.
class nlsObj : NoCopy {
public:
    nlsObj();
    ~nlsObj();

    // Where the messages of a severity go; the default is standard output.
    void setOutput(Severity severity, MessageOutput output);
    MessageOutput output(Severity severity) const;

    // Messages are logged, but not shown on the console.
    bool silent() const;

    Rc open(const RepositorySettings& settings, RepositoryReport& report);
    void close();
    bool isOpen() const;

    enum class Missing { report, ignore };
    // The message in the current language, else in English; null when neither has it.
    std::shared_ptr<const MessageTemplate> find(MessageNumber number, Missing missing = Missing::report);
    // The number that find answered last, 0 when there was none.
    std::uint32_t lastFound() const;

private:
    void report(Severity severity, std::u16string_view text) const;
    std::shared_ptr<const MessageTemplate> read(const MessageFile& file, std::uint16_t number,
                                                std::vector<std::u16string>& problems) const;

    mutable std::mutex mutex_;
    std::array<MessageOutput, severityCount> outputs_;
    std::shared_ptr<const MessageFile> language_;
    std::shared_ptr<const MessageFile> english_;
    std::list<std::shared_ptr<const MessageTemplate>> cache_;  // the latest first
    std::size_t cacheLimit_ = 10;
    bool silent_ = false;
};
nlsObj* nlsGetObj();

// Beside the program, or where an installation has them: "bin/zarc" and "share/zar/qveenu.txt".
std::u16string messagesDirectory();

struct RepositorySettings {
    std::u16string name;         // "qvedeu.txt", or with its path; empty opens English alone
    std::u16string englishName;  // empty: "qveenu.txt"
    std::u16string directory;    // empty: messagesDirectory()
    std::size_t cacheLimit = 10;
    bool silent = false;  // messages are logged, but not shown on the console

    // Codes of the options DATEFORMAT, TIMEFORMAT and NUMBERFORMAT; 0 takes the language's own.
    std::uint32_t dateFormat = 0;
    std::uint32_t timeFormat = 0;
    std::uint32_t numberFormat = 0;
};

// What opening found: start-up shows the error text when the outputs are not ready yet.
struct RepositoryReport {
    std::u16string name;
    std::u16string error;
    std::uint32_t dateFormat = 0;
    std::uint32_t timeFormat = 0;
    std::uint32_t numberFormat = 0;
};

// rc::repositoryMissing without English or with too long a name, rc::repositoryUnreadable, or
// rc::repositoryInvalid. A missing language is no error: English stands in, with KMQ0102W.
Rc nlOpenRepository(const RepositorySettings& settings, RepositoryReport* report = nullptr);

// The same for the user's language, and applies the date, time and number formats.
Rc nlInit(const RepositorySettings& settings, RepositoryReport* report = nullptr);
void nlTerm();

// The severity of a message, or nothing when there is no such message.
std::optional<Severity> nlGetMsgSeverity(MessageNumber number);

// The characters that a prompt accepts as answers; empty when the message names none.
std::string nlGetMsgResponse(MessageNumber number);

}  // namespace zar
