// Files whose data a space manager has moved to other storage. It leaves a stub, which gets the data back
// when it is read. A backup sends the stub alone where the server has the data, and else asks the manager for
// them; those that lie on tape come after the walk, in the order in which they lie there.
//
// Without a space manager (system/plugins/space_manager.h) no file is a stub, and nothing here does anything.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "backup/transactions/producer_context.h"
#include "filedata/attributes/attribute_comparison.h"
#include "localdb/migration_cache.h"
#include "object/stubs.h"
#include "system/plugins/space_manager.h"

namespace zar {

struct SendContext;

// The server has the data of stubs by itself, and stores them without.
bool storesStubsAlone(SessionObject& session);

// What lists of backups have in front of a file's name: whether its data had been moved away. Nothing
// where there is no space manager.
std::string_view psParvexListMark(const attrib_t& attrib, bool isDelta);

// On the way of a walk.
class MigratedFiles {
public:
    MigratedFiles(SessionObject& session, const baSpec& spec, const clientOptions& options);
    ~MigratedFiles();

    // Stubs are to stay out of this backup. The audit log names them.
    bool leavesOut(const fileSpec_t& object, const attrib_t& attrib) const;

    // --- Each answers rc::comesLater for a stub whose turn is after the walk; failures are the object's ---

    Rc psParvexTor(const fileSpec_t& stub);  // it is to be sent in any case
    // The server has none of its name.
    Rc psParvexCmpIncTriggerRecall(const fileSpec_t& stub, attrib_t& attrib);
    // `change` is what both records say, and may become AttribChange::backup.
    Rc psParvexCmpIncRecallCheck(const fileSpec_t& stub, const attrib_t& stored, bool contentChanged,
                                 attrib_t& attrib, AttribChange& change);

    // Full names, in their order.
    Rc forEachAfterWalk(const std::function<Rc(const std::u16string& name)>& backUp);

private:
    using Place = std::array<std::uint32_t, 6>;  // of the data in the manager's storage

    SpaceManager* manager() const;
    Rc ask(const fileSpec_t& stub);
    Rc doInsRetrieveList(const std::u16string& name, const SpaceManager::ServerObject& object);

    SessionObject& session_;
    const baSpec& spec_;
    const clientOptions& options_;
    // Only with the server's inventory on disk; else the manager itself keeps the order.
    std::map<Place, std::u16string> order_;
    std::unique_ptr<baCacheMigr> names_;
    std::uint32_t serial_ = 0;
};

// On its way to the server. Does nothing for other files.
class StubToSend {
public:
    explicit StubToSend(TxnItem& item) : item_(item) {}
    ~StubToSend();  // its data goes, and the item is the stub again
    StubToSend(const StubToSend&) = delete;
    StubToSend& operator=(const StubToSend&) = delete;

    // Gets its data where they are to be sent.
    Rc psParvexSendItRecallCheck(const SendContext& context);
    bool goesAlone() const { return alone_; }  // the server has the rest

private:
    Rc psParvexRetrieveStubContent();
    Rc psParvexRecall();

    TxnItem& item_;
    std::uint32_t fileAttributes_ = 0;
    bool changed_ = false, alone_ = false;
    std::u16string data_;
};

// The server has no data for the stub that it got alone.
struct StubState {
    bool refused = false;
};

}  // namespace zar
