#include "vss/requestor.h"

#include <limits>

#include "base/codes.h"
#include "base/text/format.h"
#include "system/paths/file_removal.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr auto longestAnswer = 100s;  // of all writers together; each has its own limit below it
constexpr std::size_t mostRequests = 256;

}  // namespace

VssRequestor::VssRequestor() : longestWait_(longestAnswer) {}

VssRequestor::~VssRequestor() {
    if (!ownRoot_.empty()) static_cast<void>(psFileRemoveDirEx(ownRoot_));
}

Rc VssRequestor::addRequest(VssRequest request, std::uint32_t& handle) {
    if (requests_.size() == mostRequests)
        return vssFailed("VssRequestor::addRequest", u"Invalid parameter passed.", rc::invalidParameter);
    requests_.push_back(std::make_unique<VssRequest>(std::move(request)));
    ++requestsNotTaken_;
    handle = static_cast<std::uint32_t>(requests_.size() - 1);
    return {};
}

VssRequest* VssRequestor::findRequest(std::uint32_t handle) {
    return handle < requests_.size() ? requests_[handle].get() : nullptr;
}

Rc VssRequestor::getRequest(std::uint32_t handle, VssRequest*& request, bool& last) {
    request = findRequest(handle);
    if (!request)
        return vssFailed("VssRequestor::getRequest", formatText(u"Invalid request handle '%d'", handle),
                         rc::invalidParameter);
    if (requestsNotTaken_ > 0) --requestsNotTaken_;
    last = requestsNotTaken_ == 0;
    return {};
}

Rc VssRequestor::QueryStatus(const VssAsyncPtr& async, std::string_view caller) {
    const auto failed = [&](const char16_t* text, const std::u16string& why) {
        return vssFailed("VssRequestor::QueryStatus", formatText(text, caller, why), rc::refused);
    };
    const auto longest =
        std::min<std::int64_t>(longestWait_.count(), std::numeric_limits<std::int32_t>::max());
    if (const HRESULT hr = async->Wait(static_cast<DWORD>(longest)); hr != S_OK)
        return failed(u"%s: %s", vssHrName(hr));
    HRESULT status = S_OK;
    const HRESULT hr = async->QueryStatus(status);
    if (hr != S_OK || status < 0) return failed(u"%s: %s", vssHrName(hr != S_OK ? hr : status));
    if (status != VSS_S_ASYNC_PENDING) return {};
    static_cast<void>(async->Cancel());
    return failed(u"%s: %s", vssHrName(VSS_E_WRITERERROR_TIMEOUT));
}

}  // namespace zar
