// The plug-in for the copy services of storage systems, which take snapshots of whole volumes in the
// hardware. Here is only the way there and back: what an action and its operands mean is between the
// plug-in and who asks.
//
//     Rc rc;
//     auto storage = pnew_HdwObject(rc, traceFile, nullptr, 0);
//     if (storage && (rc = storage->hdwOpen()).ok()) ...
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "base/rc.h"
#include "base/secret.h"
#include "system/plugins/plugins.h"

namespace zar {

class HdwObject {
public:
    // To sign on with.
    std::uint16_t storageType = 0;
    std::u16string userName, firstText, secondText;
    Secret password;
    std::u16string primaryServer, secondaryServer, serverPort;
    std::u16string copyServicesDirectory, javaDirectory;
    std::uint32_t serverTimeout = 0, backgroundCopyRate = 0;

    // Operands, and afterwards results, of an action: by their places in the plug-in's records.
    std::int32_t action = 0;
    std::map<std::size_t, std::uint64_t> operands, results;

    // What the last call has left.
    std::uint32_t returnCode = 0;
    std::u16string message;
    std::uint16_t openResults[2] = {};
    std::array<std::uint16_t, 4> version{};

    // Each answers the plug-in's code.
    Rc hdwOpen();
    Rc hdwClose();
    Rc hdwStatus(const std::u16string& volume, std::uint64_t& changedObjects);
    // These are warnings, with results: rc::copiesListedWithWarning, ...WithNotice, rc::copyDoneWithWarning.
    Rc hdwPerformAction();

private:
    friend std::unique_ptr<HdwObject> pnew_HdwObject(Rc&, std::string_view, const void*, std::uint32_t);

    std::unique_ptr<PiObj> plugin_;
    std::uint32_t handle_ = 0;
    const void* services_ = nullptr;
};

// rc::pluginMissing without such a plug-in, and message 1583 in the log.
std::unique_ptr<HdwObject> pnew_HdwObject(Rc& rc, std::string_view traceFile, const void* services,
                                          std::uint32_t flags);

}  // namespace zar
