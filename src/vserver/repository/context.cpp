#include "vserver/repository/context.h"

#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "localdb/codes.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/text/letters.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {
namespace {

// Two names never share a file, and none leads out of the directory.
std::u16string fileNameOf(std::u16string_view node) {
    std::u16string name;
    for (const char16_t unit : node) {
        const bool isPlain = isAsciiCapital(unit) || isAsciiDigit(unit) || unit == u'-';
        name += isPlain ? std::u16string(1, unit) : formatText(u"=%04X", static_cast<unsigned>(unit));
    }
    return name;
}

}  // namespace

std::u16string vssGetStagingDir() {
    constexpr std::u16string_view name = u"\\vss_staging";
    const std::u16string wanted = optGetCurrentOptions()->vssAltStagingDir;
    if (!wanted.empty() && utBuildPath(wanted + std::u16string(name)).ok())
        return wanted + std::u16string(name);
    return windowsPathOf(homeDirectory()) + std::u16string(name);
}

vsLqContext::Node::Node(const std::u16string& path, const std::u16string& name)
    : fileSpaces(path + u".FilespacesDB.KrvLqDb", name),
      objects(path + u"_0000.ObjectsDB.KrvLqDb", name, fileSpaces) {}

Rc vsLqContext::Node::open() {
    if (const Rc rc = fileSpaces.open(); rc.failed()) return rc;
    const bool wasOpen = objects.dbIsOpen();
    Rc rc = objects.open();
    if (rc.failed() || wasOpen) return rc;
    if (fileSpaces.wasReplaced()) rc = objects.adoptFileSpaces();
    return rc.ok() ? objects.markFileSpaces() : rc;
}

Rc vsLqContext::Node::change(const std::function<Rc()>& work) {
    LqDatabase* const both[] = {&fileSpaces, &objects};
    for (LqDatabase* const database : both) database->beginChanges();
    const Rc rc = work();
    for (LqDatabase* const database : both) {
        if (rc.ok())
            database->keepChanges();
        else if (const Rc undone = database->undoChanges(); undone.failed())
            (void)errorLogWrite(formatText(u"A transaction can't be undone whole, rc = %d.\n", undone));
    }
    return rc;
}

vsLqContext::~vsLqContext() {
    for (auto& [name, node] : nodes_) {
        (void)node->objects.close();
        (void)node->fileSpaces.close();
    }
}

void vsLqContext::sessionBegins() {
    const std::lock_guard lock(mutex_), policyLock(policyMutex_);
    ++sessions_;
    policy_.reset();
}

void vsLqContext::sessionEnds() {
    const std::lock_guard lock(mutex_);
    if (--sessions_ > 0) return;
    for (auto& [name, node] : nodes_) {
        (void)node->objects.close();
        (void)node->fileSpaces.close();
    }
}

bool vsLqContext::isNodeName(std::u16string_view name) {
    constexpr std::size_t longest = 63;
    return !name.empty() && name.size() <= longest && name.find(u"::") == std::u16string::npos;
}

vsLqContext::Node& vsLqContext::nodeOf(std::u16string_view name) {
    auto found = nodes_.find(name);
    if (found == nodes_.end()) {
        const std::u16string path = directory() + u"\\KrvLq__" + fileNameOf(name);
        found = nodes_.emplace(name, std::make_unique<Node>(path, std::u16string(name))).first;
    }
    return *found->second;
}

void vsLqContext::withEach(std::u16string_view name, const std::function<void(LqDatabase&)>& work) {
    if (!isNodeName(name)) return;
    const std::lock_guard lock(mutex_);
    Node& node = nodeOf(name);
    for (LqDatabase* const database :
         {static_cast<LqDatabase*>(&node.fileSpaces), static_cast<LqDatabase*>(&node.objects)}) {
        const bool wasOpen = database->dbIsOpen();
        if (database->open().failed()) continue;
        work(*database);
        if (!wasOpen) (void)database->close();  // who wants both prepares them
    }
}

Rc vsLqContext::withNode(std::u16string_view name, const std::function<Rc(Node&)>& work) {
    if (!isNodeName(name)) return rc::invalidParameter;
    const std::lock_guard lock(mutex_);
    Node& node = nodeOf(name);
    Rc rc = utBuildPath(directory());
    if (rc.ok()) rc = node.open();
    if (rc.ok()) rc = work(node);
    if (rc == rc::dbCorrupt) {  // the next one gets the copies
        nlPrintf(26454, name);
        (void)node.objects.dbClose();
        (void)node.fileSpaces.dbClose();
    }
    return rc;
}

Rc vsLqContext::withPolicy(const std::function<Rc(lqDbNodeProxyDatabase&)>& work) {
    const std::lock_guard lock(policyMutex_);
    if (!policyDatabase_)
        policyDatabase_ =
            std::make_unique<lqDbNodeProxyDatabase>(directory() + u"\\KrvLq__NodePolicyProxyDB.KrvLqDb");
    Rc rc = utBuildPath(directory());
    if (rc.ok()) rc = policyDatabase_->open();
    if (rc.failed()) return rc;
    FirstFailure failure;
    failure.note(work(*policyDatabase_));
    policy_.reset();
    failure.note(policyDatabase_->close());
    return failure.result();
}

void vsLqContext::beginPolicyChanges() {
    (void)withPolicy([this](lqDbNodeProxyDatabase& policy) {
        if (!std::exchange(changesPolicy_, true)) policy.beginChanges();
        return rc::success;
    });
}

Rc vsLqContext::endPolicyChanges(bool keeps) {
    return withPolicy([&](lqDbNodeProxyDatabase& policy) {
        if (!std::exchange(changesPolicy_, false)) return rc::success;
        if (!keeps) return policy.undoChanges();
        policy.keepChanges();
        return rc::success;
    });
}

Rc vsLqContext::policy(Policy& entries) {
    {
        const std::lock_guard lock(policyMutex_);
        if ((entries = policy_)) return {};
    }
    auto read = std::make_shared<std::vector<PolicyEntry>>();
    const Rc rc = withPolicy([&](lqDbNodeProxyDatabase& policy) { return policy.listPolicy(*read); });
    if (rc.failed()) return rc;
    entries = std::move(read);
    const std::lock_guard lock(policyMutex_);
    policy_ = entries;
    return {};
}

}  // namespace zar
