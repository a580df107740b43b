// The plug-in of a space manager, which moves the data of seldom used files away and leaves stubs: whether
// one can be read, what the server knows of it, and how its data comes back. Without the plug-in, or with
// one of another version, every question has the answer for "there is none".
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/rc.h"
#include "system/plugins/plugins.h"

namespace zar {

class SpaceManager {
public:
    // Also one whose plug-in is missing: it still brings the data of stubs that are read.
    bool psIsWinHSMInstalled();
    // Loads it at the first question. What failed once is not tried again.
    bool psIsPiRarAraViLoaded();
    // So that the space manager knows who reads a stub. Once for the process.
    bool psRegisterForWinHSMRecalls();
    // At the end of a thread that has asked something.
    bool psCleanUpThreadContext();

    bool psIsStubReadable(const std::u16string& stub, const std::u16string& volume);
    std::optional<std::uint32_t> psCalcReparsePointCRC(const std::u16string& stub,
                                                       const std::u16string& volume);

    struct ServerObject {
        std::array<std::uint32_t, 5> words{};
        std::uint32_t last = 0;
    };
    // 4012: no data has to be fetched at once. -1 without the plug-in.
    Rc psQueryKRVInf(const std::u16string& stub, const std::u16string& fileSpace, ServerObject* object);
    Rc psRetrieveFile(const std::u16string& stub, const std::u16string& target, std::uint32_t flags);

    // The files whose data is to be fetched, in the order of its place on tape. The index becomes -1 with
    // the last one.
    Rc psGetFileFromTORList(const std::u16string& fileSpace, std::int64_t& index, std::u16string& name);
    Rc psRemoveFileFromTor(const std::u16string& name, const std::u16string& fileSpace);
    // rc::finished when there are no more.
    Rc psGetNextTapeMigrFile(const std::u16string& fileSpace, std::u16string& name);

private:
    enum class State { untried, good, failed };
    bool load();
    template <class Question, class Reply>
    std::optional<std::int16_t> ask(std::size_t slot, const Question& question, Reply& reply);

    std::mutex mutex_, registering_;  // the second guards `registered_`
    State loaded_ = State::untried, registered_ = State::untried, installed_ = State::untried;
    std::unique_ptr<PiObj> plugin_;  // as it is once it is loaded
};

}  // namespace zar
