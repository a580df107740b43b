/*
 * Finds numbered messages in the current language, then in English, and keeps the latest templates
 * in a short list with the newest at the front. Opening reads the files first and then puts both
 * of them in place under the mutex, so that a failed open leaves the earlier pair in use. A lookup
 * tries the list, the language file and the English file in that order. One mutex guards files,
 * list, outputs and settings; it is released before a message goes to an output, because fetching
 * the output locks it again. The nl functions work on the current nlsObj and give a plain answer
 * when there is none.
 */
#include "base/messages/message_repository.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/messages/global_rc.h"
#include "base/messages/message_file.h"
#include "base/messages/print.h"
#include "base/text/national_formats.h"
#include "base/trace/trace.h"
#include "platform/system_info.h"
#include "platform/table.h"

namespace zar {
namespace {

constexpr std::u16string_view englishRepository = u"qveenu.txt";
constexpr std::size_t longestName = 6255;
constexpr std::size_t longestDirectory = 6000;

// A backslash anywhere in the name makes it a path of its own, and the directory is then ignored.
// With the directory ".", "qvedeu.txt" becomes ".\qvedeu.txt", while "de\qvedeu.txt" stays as it
// is.
std::u16string pathOf(const std::u16string& name, const std::u16string& directory) {
    return name.find(u'\\') != name.npos ? name : directory + u"\\" + name;
}

// "opened" changes only on success, so a caller's null pointer stays null after a failure and the
// code tells why.
Rc openFile(std::shared_ptr<const MessageFile>& opened, const std::u16string& name,
            const std::u16string& directory) {
    auto file = std::make_shared<MessageFile>();
    const Rc rc = file->open(pathOf(name, directory));
    if (rc.ok()) opened = std::move(file);
    return rc;
}

// The texts that explain a repository cannot come from it.
constexpr std::pair<std::int32_t, const char16_t*> whyNotOpened[] = {
    {rc::repositoryUnreadable.number(),
     u"KMQ0103E Error trying to read header record from message repository '%s'.\n"},
    {rc::repositoryInvalid.number(), u"KMQ0113E Message repository '%s' has an invalid control record.\n"}};
// Also the fallback for a code that the table above does not list.
constexpr const char16_t* notOpened = u"KMQ0101E Unable to open English message repository '%s'.\n";

using Fault = MessageFile::Fault;
// The inserts are passed in a fixed order, number and then file name, so a text may leave out the
// name, as KMQ0106E does, but cannot swap the two. Fault::noText has no row and gets the fallback
// below.
constexpr std::pair<Fault, const char16_t*> faults[] = {
    {Fault::noIndex, u"KMQ0105E Error trying to read index for message %u from repository '%s'.\n"},
    {Fault::noMessage, u"KMQ0106E Message index not found for message %u.\n"},
    {Fault::noHeader, u"KMQ0107E Error trying to read header for message %u from repository '%s'.\n"},
    {Fault::noAnswers,
     u"KMQ0119E Error trying to read response string for message %u from repository '%s'.\n"}};
constexpr const char16_t* noText =
    u"KMQ0108E Error trying to read text for message %u from repository '%s'.\n";

}  // namespace

// For "C:\zar\bin\zarc.exe" this tries "C:\zar\bin" and otherwise answers "C:\zar\share\zar". Only
// the default English file is looked for; the second directory is answered without a test. A
// program path without a backslash gives the current directory.
std::u16string messagesDirectory() {
    const std::u16string program = programFile();
    const std::size_t end = program.rfind(u'\\');
    if (end == program.npos) return u".";
    const std::u16string beside = program.substr(0, end);
    const std::u16string installed = beside.substr(0, beside.rfind(u'\\')) + u"\\share\\zar";
    return psFileExists(pathOf(std::u16string(englishRepository), beside)) ? beside : installed;
}

nlsObj::nlsObj() {
    // Flushed after each text, so that a message does not wait in the buffer of stdout.
    outputs_.fill([](std::u16string_view text) {
        psFputws(text, stdout);
        std::fflush(stdout);
    });
}
nlsObj::~nlsObj() = default;

nlsObj* nlsGetObj() {
    return current<nlsObj>();
}

// The function must not be empty: it is called without a test, and an empty std::function throws.
void nlsObj::setOutput(Severity severity, MessageOutput output) {
    std::lock_guard lock(mutex_);
    outputs_[static_cast<std::size_t>(severity)] = std::move(output);
}

// Answers a copy, so that the caller runs the output without the lock. An output may then use this
// object itself without a deadlock.
MessageOutput nlsObj::output(Severity severity) const {
    std::lock_guard lock(mutex_);
    return outputs_[static_cast<std::size_t>(severity)];
}

bool nlsObj::silent() const {
    std::lock_guard lock(mutex_);
    return silent_;
}

bool nlsObj::isOpen() const {
    std::lock_guard lock(mutex_);
    return language_ != nullptr;
}

// A successful find leaves its message at the front, whether it came from the list or from a file.
// A failed one leaves the front alone; close and a change of language empty the list and bring
// back 0.
std::uint32_t nlsObj::lastFound() const {
    std::lock_guard lock(mutex_);
    return cache_.empty() ? 0 : cache_.front()->number;
}

void nlsObj::report(Severity severity, std::u16string_view text) const {
    ZAR_TRACE(TR_NLS, "%s", text);
    output(severity)(text);
}

// English is opened only when it is not open yet, so a later call keeps the first English file
// whatever name it passes. A missing language file falls back to English with a warning and
// success; an unreadable or invalid one fails.
Rc nlsObj::open(const RepositorySettings& settings, RepositoryReport& report) {
    report = {.name = settings.name, .error = {}};
    if (settings.name.size() > longestName || settings.directory.size() > longestDirectory)
        return rc::repositoryMissing;
    const std::u16string directory = settings.directory.empty() ? messagesDirectory() : settings.directory;
    // Without a language name the default English file is used, even if englishName is set.
    const std::u16string englishName = settings.name.empty() || settings.englishName.empty()
                                           ? std::u16string(englishRepository)
                                           : settings.englishName;

    std::shared_ptr<const MessageFile> english, language;
    {
        std::lock_guard lock(mutex_);
        english = english_;
        // At least 1: with a limit of 0 the loop in find that makes room would go on after the
        // list is empty. The limit and the silent setting stay changed even if the opening fails
        // below.
        cacheLimit_ = std::max<std::size_t>(settings.cacheLimit, 1);
        silent_ = settings.silent;
    }
    const auto fail = [&](Rc rc, const std::u16string& name) {
        report.error = formatText(valueIn(whyNotOpened, rc.number(), notOpened), name);
        // "this" is needed because the parameter "report" hides the method of that name.
        this->report(Severity::E, report.error);
        return rc;
    };
    if (!english)
        if (const Rc rc = openFile(english, englishName, directory); rc.failed())
            return fail(rc, englishName);
    // When the language is English itself, both pointers share one file, and find sees from their
    // equality that a second search is useless.
    if (settings.name.empty() || pathOf(settings.name, directory) == english->name()) {
        language = english;
    } else if (const Rc rc = openFile(language, settings.name, directory); rc == rc::repositoryMissing) {
        language = english;
        report.name = u"en_US";
        report.error = formatText(
            u"KMQ0102W Unable to open the message repository %s. The American English repository will be "
            u"used "
            u"instead.\n",
            settings.name);
        this->report(Severity::W, report.error);
    } else if (rc.failed()) {
        return fail(rc, settings.name);
    }
    report.dateFormat = language->dateFormat();
    report.timeFormat = language->timeFormat();
    report.numberFormat = language->numberFormat();

    std::lock_guard lock(mutex_);
    // Compares the objects, not the names: opening the same language file again makes a new object
    // and empties the list. Callers that still hold a template keep it alive through their own
    // pointer.
    if (language_ != language) cache_.clear();  // it holds the texts of the language before
    english_ = std::move(english);
    language_ = std::move(language);
    return {};
}

void nlsObj::close() {
    std::lock_guard lock(mutex_);
    language_ = english_ = nullptr;
    cache_.clear();
}

// Runs while find holds the mutex. Problems are therefore collected for the caller instead of
// being reported here, where fetching the output would lock the mutex a second time.
std::shared_ptr<const MessageTemplate> nlsObj::read(const MessageFile& file, std::uint16_t number,
                                                    std::vector<std::u16string>& problems) const {
    auto result = file.read(number);
    if (auto* message = std::get_if<MessageTemplate>(&result))
        return std::make_shared<const MessageTemplate>(std::move(*message));
    problems.push_back(formatText(valueIn(faults, std::get<Fault>(result), noText), number, file.name()));
    return nullptr;
}

std::shared_ptr<const MessageTemplate> nlsObj::find(MessageNumber wanted, Missing missing) {
    const std::uint32_t number = wanted.number();
    // Repositories have 16-bit numbers. Without this test the casts below would turn 65537 into 1
    // and find another message.
    if (number > 0xFFFF) return nullptr;
    std::vector<std::u16string> problems;
    std::shared_ptr<const MessageTemplate> message;
    {
        std::lock_guard lock(mutex_);
        if (!language_) return nullptr;
        ZAR_TRACE(TR_NLS, "Searching for message number: %d", number);
        const auto cached =
            std::ranges::find(cache_, number, [](const auto& entry) { return entry->number; });
        if (cached != cache_.end()) {
            ZAR_TRACE(TR_NLS, "Found message: %d in cache.", number);
            // Moves the entry to the front without copying it, which keeps the list in order of
            // use and the least used at the back.
            cache_.splice(cache_.begin(), cache_, cached);
            return cache_.front();
        }
        message = read(*language_, static_cast<std::uint16_t>(number), problems);
        // The problem of the language file stays in the list even if English has the message, so
        // it is still reported below.
        if (!message && english_ != language_)
            message = read(*english_, static_cast<std::uint16_t>(number), problems);
        if (message) {
            // Makes room for one: with a limit of 10 and 10 entries, one goes. It is a loop
            // because a later open may have lowered the limit. Messages that were not found are
            // not remembered, so asking again reads the files again.
            while (cache_.size() >= cacheLimit_) {
                ZAR_TRACE(TR_NLS, "Deleting message: %d from the cache.", cache_.back()->number);
                cache_.pop_back();
            }
            ZAR_TRACE(TR_NLS, "Adding message: %d to the cache.", number);
            cache_.push_front(message);
        }
    }
    if (missing == Missing::ignore) return message;
    for (const std::u16string& problem : problems) {
        report(Severity::E, problem);
        static_cast<void>(errorLogWrite(problem));
        // A number without a message is not the user's trouble; a damaged repository is.
        if (!problem.starts_with(u"KMQ0106E")) raiseGlobalRC(9999);
    }
    return message;
}

Rc nlOpenRepository(const RepositorySettings& settings, RepositoryReport* report) {
    RepositoryReport ignored;
    nlsObj* messages = nlsGetObj();
    return messages ? messages->open(settings, report ? *report : ignored) : rc::repositoryMissing;
}

// An empty name is refused before anything is opened or set. Otherwise the formats are set and
// applied even when opening fails; those that the options leave at 0 are then 0. The report
// carries the formats in effect, with the options already counted in.
Rc nlInit(const RepositorySettings& settings, RepositoryReport* report) {
    if (settings.name.empty()) return rc::repositoryMissing;
    RepositoryReport found;
    const Rc rc = nlOpenRepository(settings, &found);

    // The options win over the language's own formats.
    if (settings.dateFormat != 0) found.dateFormat = settings.dateFormat;
    if (settings.timeFormat != 0) found.timeFormat = settings.timeFormat;
    if (settings.numberFormat != 0) found.numberFormat = settings.numberFormat;
    nlSetDateFormat(found.dateFormat);
    nlSetTimeFormat(found.timeFormat);
    nlSetNumberFormat(found.numberFormat);
    nlApplyDateFormat();
    nlApplyTimeFormat();
    nlApplyNumberFormat();
    if (report) *report = found;
    return rc;
}

void nlTerm() {
    if (nlsObj* messages = nlsGetObj()) messages->close();
}

// Tells two cases apart: E when no repository is open, nothing when one is open but lacks the
// message. The lookup reports no problem and raises no return code, but it does count as the
// latest use in the cache.
std::optional<Severity> nlGetMsgSeverity(MessageNumber number) {
    nlsObj* messages = nlsGetObj();
    if (!messages || !messages->isOpen()) return Severity::E;
    const auto message = messages->find(number, nlsObj::Missing::ignore);
    if (!message) return std::nullopt;
    return message->severity;
}

std::string nlGetMsgResponse(MessageNumber number) {
    nlsObj* messages = nlsGetObj();
    const auto message = messages ? messages->find(number, nlsObj::Missing::ignore) : nullptr;
    return message ? message->answers : std::string();
}

}  // namespace zar
