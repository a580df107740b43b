// Providers that answer what they are told, and remember what they were asked.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "vss/instant_restore.h"

namespace zar {

struct ScriptedProviders : StorageProviders {
    struct Okv : OkvProvider {
        explicit Okv(ScriptedProviders& storage) : storage(storage) {}
        HRESULT init() override { return storage.begins; }
        HRESULT revertSnapshots(const std::vector<LunPair>& pairs) override {
            for (const LunPair& pair : pairs) storage.reverted.push_back(pair.target);
            return storage.answer;
        }
        HRESULT verifyMTMX(const std::vector<LunPair>&) override { return storage.answer; }
        ScriptedProviders& storage;
    };
    struct Zyl : ZylProvider {
        explicit Zyl(ScriptedProviders& storage) : storage(storage) {}
        HRESULT Init(bool& done) override {
            done = storage.begins == 0;
            return 0;
        }
        HRESULT RestoreSnapShot(std::u16string_view serial, bool& done) override {
            storage.reverted.emplace_back(serial);
            done = storage.answer == 0;
            return storage.answer;
        }
        ScriptedProviders& storage;
    };
    std::unique_ptr<OkvProvider> okv() override { return isThere ? std::make_unique<Okv>(*this) : nullptr; }
    std::unique_ptr<ZylProvider> zyl() override { return isThere ? std::make_unique<Zyl>(*this) : nullptr; }

    bool isThere = true;
    HRESULT begins = 0, answer = 0;
    std::vector<std::u16string> reverted;
};

}  // namespace zar
