// What lives from the engine's start to its stop.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "base/current.h"
#include "options/table/option_engine.h"
#include "settings/client_options.h"

namespace zar {

struct EngineReport;
struct EngineSettings;
struct BackupKinds;
struct RestoreKinds;

// What the members share while they start.
struct StartUp {
    const EngineSettings& settings;
    EngineReport& report;
    clientOptions options = {};
    OptionInput input{options};
};

// Made when its turn comes, then started. Its end is its stop; members end in the
// opposite order, when no thread runs any more.
class EngineMember {
public:
    virtual ~EngineMember() = default;
    virtual Rc start(StartUp&) { return {}; }
};

// One object of a room, reached through current<T>(), or as the interface that it stands for.
template <class T, class Interface = T>
class Holds : public EngineMember {
protected:
    T object_;

private:
    Present<Interface> present_{object_};
};

// A room that has kinds of backup or restore, or steps in them. It gives a class with
// `void join(BackupKinds&, RestoreKinds&)`, whose object keeps them until the engine's end.
template <class Kinds>
class Joins : public Holds<Kinds> {
public:
    Joins() { this->object_.join(*current<BackupKinds>(), *current<RestoreKinds>()); }
};

// When a member starts. Those of one rank start in the order of the list.
enum class Rank : std::uint8_t {
    machine,   // where everything lies
    messages,  // people can be told what goes wrong
    facts,     // what kind of machine this is
    options,   // defaults and the command line
    threads,   // from here on threads may be started
    logs,      // traces, language and logs are as the options file wants them
    rooms,     // what the rooms keep for the process
    settled,   // all options are read
    ready,     // what works with the options in force
};

struct MemberRow {
    Rank rank;
    std::unique_ptr<EngineMember> (*make)();
};
std::span<const MemberRow> engineMembers();

}  // namespace zar
