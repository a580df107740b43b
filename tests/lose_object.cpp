// Deletes one object at the server, or takes several out of a group, for scripts that damage backups:
//     lose_object ID
//     lose_object -from=LEADER ID...
#include <cstdio>
#include <cstdlib>

#include "programs/client.h"
#include "programs/commands/commands.h"
#include "vm/mover/backup_queries.h"

using namespace zar;

int main(int count, char** words) {
    if (count < 2) return 2;
    const std::string_view first = words[1], from = "-from=";
    const auto number = [](const char* word) { return std::strtoull(word, nullptr, 10); };
    constexpr Command losing{"lose", "", optionIn::checkVm, "", nullptr};
    CommandLine line = readCommandLine({"check", "vm"});
    line.command = &losing;
    Console console;
    Client client(console);
    std::shared_ptr<SessionObject> session;
    std::unique_ptr<vmAPISendData> api;
    Rc rc = client.start(line, {words[0]});
    if (rc.ok()) rc = client.openSession(session);
    if (rc.ok()) rc = vmVddkQueryVMInit(session, api);
    if (rc.ok()) rc = api->beginTxn();
    if (rc.ok() && !first.starts_with(from)) rc = api->deleteObject(number(words[1]));
    const VmObjectName name{u"\\VMFULL-web", u"\\FULL", u"\\web"};
    for (int i = 2; i < count && rc.ok(); ++i)
        rc = api->openGroup({.step = vmAPISendData::GroupStep::remove,
                             .name = name,
                             .kind = VmObjectKind::file,
                             .leader = number(words[1] + from.size()),
                             .member = number(words[i])});
    if (rc.ok()) rc = api->endTxn();
    if (api) (void)vmVddkQueryVMTerm(std::move(api));
    if (rc.failed()) std::printf("rc = %d\n", rc.number());
    return rc.failed();
}
