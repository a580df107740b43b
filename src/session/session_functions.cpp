#include "session/session_functions.h"

#include <atomic>
#include <utility>

#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/table/option_display.h"
#include "session/session.h"
#include "session/transport/comm_object.h"

namespace zar {
namespace {

constexpr std::uint32_t firstEvent = 14000;
constexpr std::size_t eventVectorSize = 125;  // bytes

// Whether both have it, and what to remember of the answer.
FunctionSupport supportOf(const SessionAttributes& attr, ServerFunction function, bool agentCounts) {
    const bool server = attr.serverFunctions.has(function);
    if (attr.mode != SessionMode::lanFree || !agentCounts)
        return server ? FunctionSupport::server : FunctionSupport::notServer;
    const bool agent = attr.agentFunctions.has(function);
    if (server) return agent ? FunctionSupport::both : FunctionSupport::notAgent;
    return agent ? FunctionSupport::notServer : FunctionSupport::neither;
}

bool supports(SessionObject& session, ServerFunction function, bool agentCounts) {
    const FunctionSupport support = supportOf(session.attr, function, agentCounts);
    // Threads that share a session ask at any time; each reads what was asked last.
    std::atomic_ref(session.attr.functionSupport).store(support, std::memory_order_relaxed);
    return support == FunctionSupport::server || support == FunctionSupport::both;
}

template <class Function>
void list(std::string& out, const FunctionMap<Function>& functions) {
    for (unsigned n = 0; n < FunctionMap<Function>::size; ++n)
        if (const auto function = static_cast<Function>(n); functions.has(function))
            out += formatNarrow("   %2.2d - %s\n", n, functionName(function));
}

}  // namespace

bool takesQuestionsAhead(SessionObject& session) {
    return session.connection().packs;
}

bool sessTestFuncMap(SessionObject& session, ServerFunction function) {
    const bool agentCounts =
        function != ServerFunction::mainframeNames && function != ServerFunction::archiveRetention;
    return supports(session, function, agentCounts);
}

bool sessIsUnicodeEnabled(SessionObject& session) {
    return supports(session, ServerFunction::utf8Names, true);
}

bool sessTestAgentFuncMap(const SessionObject& session, ServerFunction function) {
    return session.attr.agentFunctions.has(function);
}

bool sessTestClientFuncMap(const SessionObject& session, ClientFunction function) {
    return session.attr.clientFunctions.has(function);
}

bool sessHasAgentFuncMap(const SessionObject& session) {
    return session.attr.agentFunctions != ServerFunctions();
}

Rc sessFuncNotSupportedRc(const SessionObject& session, ServerFunction function) {
    const SessionAttributes& attr = session.attr;
    const auto report = [&](MessageNumber number) {
        ZAR_TRACE(TR_SESSION, "%s\n", nlMsgText(number));
        (void)errorLogWrite(formatNarrow("FUNCTION : %s\n", functionName(function)));
        const FourPartVersion &server = attr.serverVersion, &agent = attr.agentVersion;
        nlPrintf(1981, server.version, server.release, server.level, server.sublevel, agent.version,
                 agent.release, agent.level, agent.sublevel);
    };
    switch (
        std::atomic_ref(const_cast<FunctionSupport&>(attr.functionSupport)).load(std::memory_order_relaxed)) {
        case FunctionSupport::server:
            return 994;
        case FunctionSupport::both:
            return 995;
        case FunctionSupport::notServer:
            report(1978);
            return 996;
        case FunctionSupport::notAgent:
            report(1979);
            return 997;
        case FunctionSupport::neither:
            report(1980);
            return 998;
    }
    return {};
}

std::string sessPrintFuncMaps(const SessionObject& session) {
    std::string out = "Current Server Connection Supports:\n";
    list(out, session.attr.serverFunctions);
    if (session.attr.mode == SessionMode::lanFree) {
        out += "\nCurrent Storage Agent Connection Supports:\n";
        list(out, session.attr.agentFunctions);
    }
    out += "\nClient Supports:\n";
    list(out, session.attr.clientFunctions);
    return out + "\n";
}

void sessShowOptionsOnce(SessionObject& session) {
    if (session.attr.child || std::exchange(session.attr.optionsShown, true)) return;
    optShowOptions(*session.options());
}

std::u16string upperNode(std::u16string_view node) {
    std::u16string upper(node);
    StrUprAscii(upper);
    return upper;
}

void sessSetEventVector(SessionObject& session, ByteView vector) {
    session.attr.eventVector.clear();
    if (vector.size() == eventVectorSize)
        session.attr.eventVector.assign(vector.begin(), vector.end());
    else
        ZAR_TRACE(TR_SESSION,
                  "Unable to set event vector, vector size %d does not agree with passed size %d\n",
                  eventVectorSize, vector.size());
}

bool sessTestEventVector(const SessionObject& session, std::uint32_t message) {
    const std::vector<std::uint8_t>& vector = session.attr.eventVector;
    const std::size_t bit = message - std::size_t{firstEvent};
    return message >= firstEvent && bit / 8 < vector.size() && vector[bit / 8] & (0x80 >> bit % 8);
}

SessionOpenInfo sessGetOpenInfo(const SessionObject& session) {
    const SessionNames& names = session.attr.names;
    return {session.attr, names.asNode(), names.proxy};
}

void sessSetOpenInfo(SessionObject& session, const SessionOpenInfo& info) {
    SessionAttributes& attr = session.attr;
    const Secret generatedBefore = attr.generatedKeyPassword;
    static_cast<SignOnFacts&>(attr) = info.facts;
    if (attr.generatedKeyPassword.empty()) attr.generatedKeyPassword = generatedBefore;
    attr.names.setAsNode(info.asNode);
    attr.names.asNodePending = info.proxy;  // the twin begins it anew
}

}  // namespace zar
