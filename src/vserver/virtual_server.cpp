#include "vserver/virtual_server.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "session/session.h"
#include "vserver/repository/context.h"

namespace zar {
namespace {

void serve(CommObject& line, const VsSessionHandler& handler) {
    QzcVirtualServerSession session(line);
    if (session.sessInit().failed()) return;
    session.sessSetOpened();
    handler(session);
    (void)session.sessClose();
}

Rc listen(const VsMode& mode, std::unique_ptr<AcceptorObj>& acceptor) {
    auto created =
        std::make_unique<AcceptorObj>([handler = mode.handler](CommObject& line) { serve(line, handler); });
    Rc rc = created->acceptorInit(ListenInfo::inProcess(mode.listener));
    if (rc.ok()) rc = created->start(u"Virtual Server KRV Acceptor");
    if (rc.ok())
        acceptor = std::move(created);
    else
        (void)errorLogWrite(formatNarrow("Error %d starting %s accept thread.\n", rc, mode.title));
    return rc;
}

}  // namespace

PolicySetPtr QzcAnchorVS::cachePolicy() const {
    const std::lock_guard lock(mutex_);
    return cachePolicy_;
}

void QzcAnchorVS::setCachePolicy(PolicySetPtr set) {
    const std::lock_guard lock(mutex_);
    cachePolicy_.swap(set);
}

// Its place is known when the first client comes: options may say it.
VsSessionHandler VirtualServerHost::repositorySessions() {
    return [this](QzcVirtualServerSession& session) {
        std::shared_ptr<vsLqContext> context;
        {
            const std::lock_guard lock(mutex_);
            if (!repository_) repository_ = std::make_shared<vsLqContext>(vssGetStagingDir());
            context = repository_;
        }
        vsLqSessionHandler(*context, session);
    };
}

VirtualServerHost::VirtualServerHost() {
    theVirtualServer_.push_back({{u"VS_ObjectSetMode", "object set", vsObjectSetSessionHandler}, nullptr});
    theVirtualServer_.push_back(
        {{u"VS_LANFreeMode", "lanfree",
          [this](QzcVirtualServerSession& session) { vsLanFreeSessionHandler(anchor, session); }},
         nullptr});
    theVirtualServer_.push_back(
        {{u"VS_LQMode", "mirrix manager virtual server", repositorySessions()}, nullptr});
}

Rc VirtualServerHost::addMode(VsMode mode) {
    const std::lock_guard lock(mutex_);
    for (const Listening& present : theVirtualServer_)
        if (present.mode.listener == mode.listener) return rc::alreadyExists;
    theVirtualServer_.push_back({std::move(mode), nullptr});
    return {};
}

bool VirtualServerHost::ccCheckStartVirtualServer() {
    std::vector<std::unique_ptr<AcceptorObj>> started;  // ends outside the lock, as below
    const std::lock_guard lock(mutex_);
    for (const Listening& place : theVirtualServer_) {
        started.emplace_back();
        if (!place.acceptor && listen(place.mode, started.back()).failed()) return false;
    }
    for (std::size_t i = 0; i < started.size(); ++i)
        if (started[i]) theVirtualServer_[i].acceptor = std::move(started[i]);
    return true;
}

void VirtualServerHost::ccCheckStopVirtualServer() {
    // Outside the lock: sessions that end may still ask for a mode.
    std::vector<std::unique_ptr<AcceptorObj>> ending;
    {
        const std::lock_guard lock(mutex_);
        for (Listening& place : theVirtualServer_) {
            if (!place.acceptor) continue;
            place.acceptor->acceptorTerm();
            ending.push_back(std::move(place.acceptor));
        }
    }
    // All are broken off before the first is waited for.
    for (const auto& acceptor : ending) (void)acceptor->stop(std::chrono::milliseconds(0));
}

bool VirtualServerHost::ccIsVirtualServerRunning() const {
    const std::lock_guard lock(mutex_);
    return std::ranges::any_of(theVirtualServer_, [](const Listening& place) { return !!place.acceptor; });
}

}  // namespace zar
