// SessionObject is the client's conversation with one server. It owns the
// connection, the facts that both sides agreed on, the lock under which it is
// used, and the routines that sign it on.
//
//     std::shared_ptr<SessionObject> session = new_SessionObject();
//     SessionLock lock(*session);
//     if (Rc rc = send(*session, verb::Ping()); rc.failed()) return rc;
//
// States: sUninit -init-> sInit -open-> sSignedOn -close-> sInit -terminate-> sUninit. A call that its
// state does not allow answers rc::outOfSequence, closes the connection and parks the session in sTRANSERR,
// from which only init leads on. Every failed send or receive closes the session before its code is
// returned.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/threads/mutex.h"
#include "session/conversation/verb_party.h"
#include "session/session_lock.h"
#include "session/sign_on/session_attributes.h"
#include "settings/current_options.h"

namespace zar {

class CommObject;
class ConnectionProvider;
class Transport;
struct CommInfo;
struct clientOptions;
class SessionObject;
class SessionTable;
class psqHandle;
enum class KeyType : std::uint8_t;

enum class SessState : std::uint8_t { sUninit = 0, sInit = 1, sOpened = 2, sSignedOn = 3, sTRANSERR = 4 };
using enum SessState;

// What a session does by way of its creator. Empty ones are passed over.
struct SessionRoutines {
    using Routine = std::function<Rc(SessionObject&)>;
    using Cipher = std::function<Rc(SessionObject&, KeyType, ByteView clear, std::vector<std::uint8_t>& out)>;

    Routine afterReopen;  // of a scheduled session
    Routine password;     // puts the password into the attributes
    Cipher encipherWithPassword;
    Routine expiredPassword;
    Routine signOn;
    std::function<void(SessionObject&)> asksFirst;  // goes along with the questions about settings, once
};
// Gives a new session the engine's own routines; callers may replace any of them.
void installRoutines(SessionObject& session);

// Whether a session counts as one of the process's server sessions.
enum class Counted : bool { no, yes };

// What a session starts from, before init.
struct SessionStartUp {
    std::u16string_view serverAddress;
    std::int32_t port = 0;
    std::u16string_view nodeName;
    CommMethod method = CommMethod::tcpip;
    bool largeVerbs = false;
    std::u16string_view language;
    std::u16string_view namedPipe;
};

class SessionObject final : public VerbParty {
public:
    // Callers use new_SessionObject.
    SessionObject(std::shared_ptr<OptionSet> options, Counted counted);
    ~SessionObject();  // signs off and closes
    SessionObject(const SessionObject&) = delete;
    SessionObject& operator=(const SessionObject&) = delete;

    // The attributes belong to whoever holds the lock.
    SessionAttributes attr;
    SessionRoutines routines;

    std::shared_ptr<OptionSet> optionSet;  // never null
    Options options() const { return optionSet->read(); }
    Options optionsBeforeProxy;  // while it acts for another node

    std::shared_ptr<psqHandle> policy;  // never null: what binds the node's objects

    void fillStartUp(const SessionStartUp& startUp);  // sessFillSCBstartUp
    Rc init();                                        // chooses the method
    Rc open();                                        // connects; the sign-on verbs follow
    Rc close();                                       // says SignOff when the conversation is sound
    Rc terminate();                                   // refused while open

    BufferLease getBuffer() override;
    Rc sendVerb(BufferLease verb) override;
    Rc flushVerbs() override;
    Rc receiveVerb(ReceivedVerb& verb) override;
    // Asks what is surely asked next: all questions travel at once, and each has its answer on the way when
    // its turn comes. Those that nobody asks after all are read away. Does nothing with a server that takes
    // one at a time.
    void askAhead(const std::function<void()>& questions);
    TextRules textRules() const override;
    void breakOff() override;  // closes without a SignOff

    // From any thread: ends what the session waits for, with -58. Its owner then closes it.
    void abort();

    SessState state() const { return state_; }
    bool isSignedOn() const { return state_ == sSignedOn; }
    // A send or receive has failed since the last open.
    bool commError() const { return commError_; }
    void setCommError(bool failed) { commError_ = failed; }

    // For other threads that show what the session does: since when it waits
    // for the server, in seconds since 1970, and 0 while it does not.
    std::int64_t waitingSince() const { return waitingSince_; }

    const CommObject& connection() const { return connection_; }
    CommObject& connection() { return connection_; }
    pkMutex& mutex() const { return mutex_; }

    // From any thread: an event that can't be sent now waits here. Those that the server wants
    // are sent in their order, at the latest before the session closes.
    void cacheEvent(std::uint16_t message, ByteView verb);
    void sendCachedEvents();

private:
    enum class Operation : std::uint8_t;
    class Waiting;

    Rc enter(Operation operation, const char* name);
    void moveTo(SessState next, const char* name);
    Rc fail(Rc rc);
    Rc connect();
    Rc connectByServer(ConnectionProvider& provider);
    bool isCopyManager(const clientOptions& options) const;
    Rc commInfo(const clientOptions& options, CommInfo& info);
    void traceProxy() const;
    Rc findAhead(const VerbView& verb, bool& isOnItsWay);
    Rc addAhead(const VerbView& verb, bool inTransaction, bool& isOnItsWay);
    Rc sendBegin();
    Rc readUnwanted();
    void noteAnswer(const VerbView& verb);

    const std::unique_ptr<CommObject> ownConnection_;
    CommObject& connection_;
    const bool counted_;
    SessionTable* const table_;
    std::atomic<SessState> state_{sUninit};
    std::atomic<bool> commError_{false};
    std::atomic<std::int64_t> waitingSince_{0};
    struct CachedEvent {
        std::uint16_t message;
        std::vector<std::uint8_t> verb;
    };
    struct Question {
        bool inTransaction;  // which ends behind the answers; else there is one
        std::vector<std::uint8_t> verb;
        enum class State : std::uint8_t { waits, isAsked, unwanted } state = State::waits;

        bool isThis(const VerbView& other, bool isInTransaction) const {
            return inTransaction == isInTransaction && std::ranges::equal(verb, other.bytes());
        }
    };
    std::deque<Question> ahead_;
    bool asksAhead_ = false, begunAhead_ = false;
    std::mutex eventsMutex_;
    std::vector<CachedEvent> events_;
    mutable pkMutex mutex_;
};

// The sessions of the process; it outlives them. Those made while none is Present
// are not counted.
class SessionTable {
public:
    static constexpr std::size_t most = 32768;

    std::uint32_t serverSessions() const { return serverSessions_; }
    void resetServerSessions() { serverSessions_ = 0; }

    // How many sessions the backup controller opens at most.
    std::uint32_t threshold() const { return threshold_; }
    void setThreshold(std::uint32_t sessions) { threshold_ = sessions; }

private:
    friend class SessionObject;
    friend std::shared_ptr<SessionObject> new_SessionObject(std::shared_ptr<OptionSet>, Counted);

    std::atomic<std::size_t> live_{0};
    std::atomic<std::uint32_t> serverSessions_{0};
    std::atomic<std::uint32_t> threshold_{5};
};

// Shared by copying the pointer; the last one signs off and closes. Null when
// the process has 32768 sessions. Without a set it works with the caller's options.
std::shared_ptr<SessionObject> new_SessionObject(std::shared_ptr<OptionSet> options = nullptr,
                                                 Counted counted = Counted::yes);

// A program that lets the server open its connections installs one (Present).
class ConnectionProvider {
public:
    virtual ~ConnectionProvider() = default;
    virtual bool serverInitiated() const = 0;
    // Waits for the server's next connection.
    virtual Rc getConnection(CommMethod& method, std::unique_ptr<Transport>& connection) = 0;
};

}  // namespace zar
