// Reads one volume of a backup set, a file or a tape, from its start to its end. Who reads on and on
// has a thread that reads ahead, so that a tape need not stop.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "base/codes.h"
#include "base/threads/fifo_queue.h"
#include "base/threads/thread_manager.h"
#include "vserver/sets/volume_devices.h"

namespace zar {

class QzcPvrObj {
public:
    ~QzcPvrObj() { resetBuffers(); }

    // rc::setNotOpened for what is no file that can be read.
    Rc pvrMountVolume(const pvrOpenRequest& request);
    // The next read brings the first bytes again.
    Rc pvrGoToHomePosition();
    // All that is asked for; rc::finished with what was left when the volume ends before.
    Rc pvrRead(std::span<std::uint8_t> room, std::size_t& got);
    // The same without reading what nobody wants.
    Rc pvrSkip(std::uint64_t size, std::uint64_t& skipped);

private:
    struct Block {
        std::vector<std::uint8_t> bytes;
        Rc end;  // why nothing comes behind it
    };

    Block readBlock();
    void pvrReadThread();
    void stopReading();  // what was read ahead stays
    void resetBuffers();
    Rc nextBlock();

    std::unique_ptr<QzcPvrDeviceObj> device_;
    std::size_t buffers_ = 0;
    Block current_;
    std::size_t taken_ = 0;
    bool readsOn_ = false;  // the last block was read to its end

    FifoQueue<Block> fullBuffs_, freeBuffs_;
    ManagedThread reader_;
};

}  // namespace zar
