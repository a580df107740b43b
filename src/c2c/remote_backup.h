// A backup or restore that the agent of another client does, as the client sees it that has asked for it.
//
//     if (Rc rc = askForBackup(agent.line(), backup); rc.failed()) return rc;
//     RemoteNews news;
//     while (news.kind != RemoteNews::Kind::ended) {
//         if (Rc rc = hearOfBackup(agent.line(), news); rc.failed()) return rc;
//         if (news.kind == RemoteNews::Kind::mayItGoOn) (void)letGoOn(agent.line(), !stopped);
//         ...
//     }
#pragma once

#include <cstdint>
#include <string>

#include "c2c/agent_work.h"

namespace zar {

struct RemoteNews {
    enum class Kind : std::uint8_t {
        mayItGoOn,  // waits for letGoOn
        progress,
        component,  // `figures` of what was backed up as a whole
        text,       // for people
        failed,     // an object: `result` says why
        ended,      // `result` and `exitStatus`; `text` may say why
    } kind = Kind::text;
    AgentProgress progress = {};
    ObjEnumRequest::Figures figures = {};
    std::string text = {};
    ObjectNames object = {};
    Rc result = {};
    int exitStatus = 0;
};

Rc askForBackup(CommObject& line, const AgentBackup& backup);
Rc askForRestore(CommObject& line, const AgentRestore& restore);
// rc::outOfSequence for what does not belong here; the line is closed then.
Rc hearOfBackup(CommObject& line, RemoteNews& news);
// The same for a verb that has come already.
Rc readNews(CommObject& line, const ReceivedVerb& received, RemoteNews& news);
Rc letGoOn(CommObject& line, bool yes);

}  // namespace zar
