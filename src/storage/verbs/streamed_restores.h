// Restores that the server works through by itself. What is still to be sent of one lies here in
// parts. The sessions that the restore goes over take them, and the catalogue keeps them: an
// interrupted restore goes on later, also in another process.
//
//     RestoreSender sender(restore, questions);
//     RestorePart part;
//     while (sender.take(*catalogue, part, versions).ok() && !versions.empty()) {
//         send the versions
//         sender.heard();  once the client has them, in the order in which they were taken
//     }
#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "storage/catalogue/catalogue.h"
#include "storage/catalogue/object_query.h"
#include "storage/catalogue/restore_moments.h"
#include "storage/verbs/restore_questions.h"

namespace zar {

// What one of the restore's questions finds behind a version, up to another.
struct RestorePart {
    std::size_t question = 0;
    std::optional<ObjectPosition> after, until;
};

class RestoreSender;

class StreamedRestore {
public:
    StreamedRestore(std::int64_t node, const RestoreMoment& beginning, ByteView request,
                    std::deque<RestorePart> parts)
        : node(node),
          beginning(beginning),
          started(beginning.name),
          request(copied(request)),
          waiting_(std::move(parts)) {}

    const std::int64_t node;
    const RestoreMoment beginning;
    const Seconds started;                    // names it: a node begins one restore a second
    const std::vector<std::uint8_t> request;  // the verb that asked for it

    // All questions once more from the beginning, as far as they are among the first.
    void repeat(std::size_t questions);
    // Those who send it are gone: what they had is to be sent again.
    void takeOver();

    bool isBeingSent() const;  // to clients that are still there
    bool foundAny() const;
    // Less than everything behind the question: worth another session.
    bool hasMoreBehind(std::size_t question) const;

    // For a restart. Now and then, unless it must be.
    enum class When : bool { nowAndThen, now };
    void save(ObjectCatalogue& catalogue, When when);

private:
    friend class RestoreSender;

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<RestorePart> waiting_;
    std::vector<std::pair<const void*, RestorePart>> taken_;  // by whom
    std::vector<const RestoreSender*> senders_;
    bool found_ = false;
    Seconds saved_ = 0;
};

// One session's share.
class RestoreSender {
public:
    RestoreSender(std::shared_ptr<StreamedRestore> restore, const RestoreQuestions& questions,
                  std::function<bool()> clientIsGone = {});
    ~RestoreSender();  // what the client did not get goes to others
    RestoreSender(const RestoreSender&) = delete;
    RestoreSender& operator=(const RestoreSender&) = delete;

    // The next versions, about so many bytes of data; good until the next call. None after a failure, and
    // when nothing is left but what this session has sent; while others may still fail, this waits.
    Rc take(ObjectCatalogue& catalogue, std::uint64_t bytes, std::vector<StoredVersion>& versions);
    void heard();
    std::size_t unheard() const;
    // The question that the last versions answer.
    std::size_t question() const { return question_; }

private:
    friend class StreamedRestore;

    bool next(RestorePart& part);
    Rc read(ObjectCatalogue& catalogue, const RestorePart& part, std::uint64_t bytes,
            std::vector<StoredVersion>& versions);
    void keep(const RestorePart& part, const std::vector<StoredVersion>& versions);
    void giveBackLast();

    const std::shared_ptr<StreamedRestore> restore_;
    const RestoreQuestions& questions_;
    const std::function<bool()> clientIsGone_;
    std::optional<ObjectQuery> query_;  // holds the versions' texts
    std::size_t question_ = 0;
};

class StreamedRestores {
public:
    // Takes the place of an interrupted one that was asked for in the same way.
    std::shared_ptr<StreamedRestore> begin(ObjectCatalogue& catalogue, std::int64_t node,
                                           std::uint32_t fileSpace, ByteView request, std::size_t questions);
    // Null when there is none.
    std::shared_ptr<StreamedRestore> find(ObjectCatalogue& catalogue, std::int64_t node, Seconds started);
    // Those that nobody sends.
    struct Interrupted {
        Seconds started = 0;
        std::vector<std::uint8_t> request;
    };
    Rc list(ObjectCatalogue& catalogue, std::int64_t node, std::vector<Interrupted>& restores);
    Rc end(ObjectCatalogue& catalogue, std::int64_t node, Seconds started);

private:
    Rc makeRoom(SqlDatabase& sql, std::int64_t node);

    std::mutex mutex_;
    std::map<std::pair<std::int64_t, Seconds>, std::shared_ptr<StreamedRestore>> restores_;
};

}  // namespace zar
