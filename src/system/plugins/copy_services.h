// The plug-in for the copy services of storage systems, which take snapshots of whole volumes in the
// hardware. Here is only the way there and back: what an action and its operands mean is between the
// plug-in and who asks.
//
//     Rc rc;
//     auto storage = pnew_HdwObject(rc, traceFile, nullptr, 0);
//     if (storage && (rc = storage->hdwOpen()).ok()) ...
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>

#include "base/rc.h"
#include "system/plugins/plugins.h"

namespace zar {

// Other plug-ins are built separately, and fill and read this record by its places: none ever changes. Texts
// end with a zero or are null; those that end with the object come from dsMalloc, as SharedUtil's StrDup
// does.
struct HdwObject {
    PiObj* plugin = nullptr;  // ends with the object
    std::uint32_t handle = 0;

    // What the last call has left.
    std::uint32_t returnCode = 0;
    char16_t* message = nullptr;  // ends with the object

    std::uint16_t version[4] = {};
    const void* services = nullptr;
    std::uint16_t openResults[2] = {};

    // Operands and results of an action lie as in the plug-in's records, from bytes 16 and 8208 on.
    std::int32_t action = 0;
    alignas(8) std::uint8_t operands[256] = {};
    std::uint8_t results[256] = {};

    const char16_t* volume = nullptr;  // for hdwStatus, which tells
    std::uint64_t changedObjects = 0;

    // To sign on with. All texts but the two end with the object.
    std::uint16_t storageType = 0;
    char16_t *primaryServer = nullptr, *secondaryServer = nullptr;
    const char16_t* furtherTexts[2] = {};
    char16_t* serverPort = nullptr;
    std::uint32_t serverTimeout = 0, backgroundCopyRate = 0;
    char16_t *userName = nullptr, *password = nullptr;
    char16_t *copyServicesDirectory = nullptr, *javaDirectory = nullptr;

    HdwObject() = default;
    HdwObject(const HdwObject&) = delete;
    HdwObject& operator=(const HdwObject&) = delete;
    ~HdwObject();

    // By their places in the plug-in's records, in the width that they have there.
    void setOperand(std::size_t at, std::uint64_t value);
    std::uint64_t operand(std::size_t at) const;
    std::uint64_t result(std::size_t at) const;

    // Each answers the plug-in's code.
    Rc hdwOpen();
    Rc hdwClose();
    Rc hdwStatus();
    // These are warnings, with results: rc::copiesListedWithWarning, ...WithNotice, rc::copyDoneWithWarning.
    Rc hdwPerformAction();
};

// rc::pluginMissing without such a plug-in, and message 1583 in the log.
std::unique_ptr<HdwObject> pnew_HdwObject(Rc& rc, std::string_view traceFile, const void* services,
                                          std::uint32_t flags);

}  // namespace zar
