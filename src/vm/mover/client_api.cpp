#include "vm/mover/client_api.h"

#include "base/trace/trace.h"
#include "vm/mover/codes.h"

namespace zar {
namespace {

constexpr std::uint32_t multithread = 1;

}  // namespace

bool zarApiFunctionTable::load() {
    module_ = LoadLibraryW(std::u16string(libraryName).c_str());
    if (!module_) return false;
#define ZAR_SLOT(name, ...)                                                  \
    name = reinterpret_cast<decltype(name)>(GetProcAddress(module_, #name)); \
    if (!name) return false;
    ZAR_API_FUNCTIONS(ZAR_SLOT)
#undef ZAR_SLOT
    return true;
}

LoadedClientApi::~LoadedClientApi() {
    if (table_) clear();
}

void LoadedClientApi::clear() {
    (void)table_->zarCleanUp(multithread);
    table_.reset();
    users_ = 0;
}

Rc LoadedClientApi::use(const ApiSetUp& setUp) {
    const std::lock_guard lock(mutex_);
    if (table_) {
        ZAR_TRACE(TR_VMGEN,
                  "vmAPISendData::initDataMoverAPI(): KRV API Already initialized; Returning RC_OK.\n");
    } else if (const Rc rc = load(setUp); rc.failed()) {
        table_.reset();
        return rc;
    }
    ++users_;
    return {};
}

Rc LoadedClientApi::load(const ApiSetUp& setUp) {
    table_ = std::make_unique<zarApiFunctionTable>();
    if (!table_->load()) {
        ZAR_TRACE(TR_VMGEN, "vmAPISendData::initDataMoverAPI(): Error loading KRV API DLL.\n");
        return rc::libraryMissing;
    }
    ApiVersion its{};
    its.recordVersion = 2;
    (void)table_->zarQueryApiVersionEx(&its);
    const std::uint32_t value = ((its.version * 10u + its.release) * 10u + its.level) * 100u + its.subLevel;
    ZAR_TRACE(TR_VMGEN, "vmAPISendData::initDataMoverAPI(): API Library Version = %d.%d.%d.%d \n",
              its.version, its.release, its.level, its.subLevel);
    if (value < lowestApiVersion) {
        ZAR_TRACE(TR_VMGEN, "vmAPISendData::initDataMoverAPI(): Please upgrade the API accordingly.\n");
        return rc::apiTooOld;
    }
    const Rc rc(table_->zarSetUp(multithread, &setUp));
    if (rc.ok()) return rc;
    char text[mostMessageText] = {};
    (void)table_->zarRCMsg(0, static_cast<std::int16_t>(rc.number()), text);
    ZAR_TRACE(TR_VMGEN, "vmAPISendData::initDataMoverAPI(): Error in zarSetUp rcMsg=%s\n", text);
    (void)table_->zarCleanUp(multithread);
    return rc;
}

void LoadedClientApi::endUse() {
    const std::lock_guard lock(mutex_);
    if (users_ == 0 || --users_ > 0) return;
    clear();
}

}  // namespace zar
