// A machine in a temporary folder with a network around it, for this room's tests.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/errors.h"
#include "platform/network/network.h"
#include "platform/test_machine.h"
#include "settings/current_options.h"

namespace zar {

class TestNetwork : public NetworkTable {
public:
    std::vector<Share> shares(std::u16string_view server) override {
        std::vector<Share> all = NetworkTable::shares(server);
        all.insert(all.end(), extraShares.begin(), extraShares.end());
        return all;
    }
    DWORD addShare(std::u16string_view, const Share& share) override {
        extraShares.push_back(share);
        return NERR_Success;
    }
    DWORD deleteShare(std::u16string_view, std::u16string_view name) override {
        const auto gone = std::erase_if(extraShares, [&](const Share& share) { return share.name == name; });
        return gone ? NERR_Success : NERR_NetNameNotFound;
    }
    DWORD use(std::u16string_view, std::u16string_view, std::string_view,
              std::unique_ptr<RemoteShare>&) override {
        return ERROR_BAD_NETPATH;  // no test asks the real network
    }
    std::vector<Connection> connections() override { return connected; }
    std::vector<DfsEntry> dfsEntries() override { return dfs; }

    void makeShare(std::u16string_view name, bool dfsRoot = false) {
        Share& share = extraShares.emplace_back();
        share.name = name;
        share.dfsRoot = dfsRoot;
    }
    void addDfsEntry(std::u16string_view path) { dfs.emplace_back().path = path; }

    std::vector<Share> extraShares;
    std::vector<Connection> connected;
    std::vector<DfsEntry> dfs;
};

// Computer PC1 with drive C:.
struct TestComputer : TestMachine {
    TestComputer() { EXPECT_TRUE(machine().setComputerName(u"PC1")); }

    void setOptions(const std::function<void(clientOptions&)>& edit) {
        const auto change = [&](clientOptions& options) { return edit(options), Rc(); };
        EXPECT_TRUE(options_.change(change).ok());
    }
    void mapDrive(char16_t letter, const std::string& name) {
        std::filesystem::create_directory(folder() + "/" + name);
        machine().paths().mapDrive(letter, folder() + "/" + name);
    }

    TestNetwork network;

private:
    OptionSet options_;
    Present<OptionSet> optionsPresent_{options_};
    Present<NetworkTable> networkPresent_{network};
};

}  // namespace zar
