// The descriptor of a large machine, written and read, beside libxml2 that only parses the same text.
#include <benchmark/benchmark.h>
#include <libxml/parser.h>

#include "base/trace/trace.h"
#include "vm/machine/descriptor.h"

namespace {

using namespace zar;

const visdkVmDeviceOptions& machine() {
    static const visdkVmDeviceOptions& options = *[] {
        auto* const made = new visdkVmDeviceOptions;
        made->name = "large";
        for (int i = 0; i < 60; ++i) {
            visdkVirtualDevice* const disk = made->devices.add(DeviceKind::flatDisk);
            if (!disk) continue;
            if (auto* const backing = host::as<host::VirtualDeviceFileBackingInfo>(disk->device->backing))
                backing->fileName = "[ssd] large/disk" + std::to_string(i) + ".qcow2";
            disk->datastoreName = "ssd";
        }
        host::ObjectStore& store = made->devices.store;
        for (int i = 0; i < 2000; ++i) {
            auto* const entry = made->settings.extraConfig.emplace_back(store.make<host::OptionValue>());
            entry->key = "setting" + std::to_string(i);
            entry->value = store.text("value of " + std::to_string(i));
        }
        return made;
    }();
    return options;
}

std::string textOfMachine() {
    std::string text;
    return ovfPutConfiguration(machine(), text).ok() ? text : "";
}

void writeAndRead(benchmark::State& state) {
    for ([[maybe_unused]] auto _ : state) {
        visdkVmDeviceOptions back;
        if (ovfGetConfiguration(textOfMachine(), back).failed() || back.settings.extraConfig.size() != 2000)
            return state.SkipWithError("read");
    }
}
BENCHMARK(writeAndRead);

void libxml2Parses(benchmark::State& state) {
    const std::string text = textOfMachine();
    for ([[maybe_unused]] auto _ : state) {
        xmlDoc* const document = xmlReadMemory(text.data(), static_cast<int>(text.size()), "", nullptr,
                                               XML_PARSE_NOERROR | XML_PARSE_NOWARNING);
        if (!document) return state.SkipWithError("parse");
        xmlFreeDoc(document);
    }
}
BENCHMARK(libxml2Parses);

}  // namespace
