// Deletes one object at the server, for scripts that damage backups: lose_object ID
#include <cstdio>
#include <cstdlib>

#include "programs/client.h"
#include "programs/commands/commands.h"
#include "vm/mover/backup_queries.h"

using namespace zar;

int main(int count, char** words) {
    if (count != 2) return 2;
    constexpr Command losing{"lose", "", "", "", nullptr};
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
    if (rc.ok()) rc = api->deleteObject(std::strtoull(words[1], nullptr, 10));
    if (rc.ok()) rc = api->endTxn();
    if (api) (void)vmVddkQueryVMTerm(std::move(api));
    if (rc.failed()) std::printf("rc = %d\n", rc.number());
    return rc.failed();
}
