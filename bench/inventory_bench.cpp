
// The inventory of a million files: asked of a server in this process and put into the tree.
// The measure is `find` printing the same attributes of such a folder from a warm cache.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include "base/codes.h"
#include "base/threads/thread_manager.h"
#include "platform/test_machine.h"
#include "session/session.h"
#include "session/transport/acceptor.h"
#include "session/transport/in_process.h"
#include "settings/client_options.h"
#include "verbs/backup_queries.h"
#include "verbs/directory_tree.h"
#include "verbs/network_attributes.h"
#include "wire/query_verbs.h"
#include "wire/transaction_verbs.h"

namespace {

using namespace zar;

constexpr int directories = 10000, files = 100;

void serve(CommObject& client) {
    std::vector<std::uint8_t> attributes;
    AttribToNet(attrib_t(), attributes);
    ReceivedVerb question;
    while (client.receiveVerb(question).ok()) {
        if (!question.is<verb::BackActiveQry>()) continue;
        verb::BackQryRespEnhanced3 answer;
        answer.objInfo = attributes;
        for (int directory = 0; directory < directories; ++directory)
            for (int file = 0; file < files; ++file) {
                const std::string path =
                    "\\home\\frida\\projects\\" + std::to_string(100000 + directory) + "\\";
                const std::string name = "document" + std::to_string(1000 + file) + ".txt";
                answer.hl = path;
                answer.ll = name;
                answer.versId = 1;
                if (send(client, answer).failed()) return;
            }
        verb::EndTxn end;
        end.vote = Vote::commit;
        (void)send(client, end);
    }
}

void inventoryIntoTree(benchmark::State& state) {
    TestMachine machine;
    thrdMgr threads;
    InProcessListeners listeners;
    const Present<thrdMgr> threadsPresent(threads);
    const Present<InProcessListeners> listenersPresent(listeners);
    AcceptorObj acceptor(serve);
    (void)acceptor.acceptorInit(ListenInfo::inProcess(u""));
    (void)acceptor.start(u"Server");

    clientOptions options;
    options.commMethod = CommMethod::tsMem;
    const auto session = new_SessionObject(std::make_shared<OptionSet>(options));
    SessionStartUp startUp;
    startUp.method = CommMethod::tsMem;
    session->fillStartUp(startUp);
    if (session->init().failed() || session->open().failed()) return state.SkipWithError("no session");

    for (auto _ : state) {
        const std::size_t before = mallinfo2().uordblks;
        DirTree tree{NameOrder(fileSpec_t())};
        if (cuBackActiveQry(*session, 1, ObjType::file).failed()) return state.SkipWithError("no query");
        BackupAnswers answers(*session);
        BackupObject object;
        Rc rc;
        while ((rc = cuGetBackQryResp(answers, object)).ok())
            if (tree.dtAddEntry(object.hl, object.ll, object.attrib, object.record.objId).failed()) break;
        if (rc != rc::finished || tree.dtCountDirs() != directories + 4)
            return state.SkipWithError("not all came");
        state.counters["bytesPerFile"] =
            static_cast<double>(mallinfo2().uordblks - before) / (directories * files);
    }
    state.SetItemsProcessed(state.iterations() * directories * files);
}
BENCHMARK(inventoryIntoTree)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
