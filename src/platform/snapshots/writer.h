// Writers know which files belong together and how to keep them still for a moment.
#pragma once

#include <chrono>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/snapshots/snapshot_maker.h"
#include "platform/snapshots/texts.h"

namespace zar {

enum class WriterUsage : std::uint8_t { bootableSystemState = 1, systemService, userData, other };

struct Component {
    std::string name;
    std::vector<std::string> files;  // live files and directories; the first one names it
    bool momentIsEnough = false;     // it is sound as it was at any moment, nobody need keep it still
    bool recovers = false;           // likewise, but it is better held
    std::string path = {};           // what it belongs to, in names with slashes between them
    std::string caption = {};        // for people, where the name is not enough
    bool isCopied = true;            // when its files are not kept as they were at one moment
    TextPart text = {};              // all that its writer's commands are given
    // What the writer calls each of the files, where links lead to some of them; else empty.
    std::vector<std::string> names = {};
};

// Files of a component that a snapshot shows in the place of the live ones.
struct Copied {
    std::string at;
    // None: there is nothing at that place. The same path: it is no part of the copy that it lies in.
    std::string copy;
    // The number of the folder that the live one lay in, which may have another name by now; 0: any.
    std::uint64_t folder = 0;
    // That folder, open, when the live one is read there.
    std::shared_ptr<const Descriptor> around = nullptr;
};

class Writer {
public:
    using Deadline = std::chrono::steady_clock::time_point;

    virtual ~Writer() = default;
    virtual std::string_view name() const = 0;
    virtual WriterUsage usage() const { return WriterUsage::userData; }
    // Those with something in what will be read; of an empty wish all.
    virtual std::vector<Component> components(const Wanted& wanted) = 0;

    // Whether they are listed while their programs run, and only then.
    virtual bool listsRunning() const { return false; }
    virtual bool isOneProgram() const { return false; }
    virtual bool startsPrograms() const { return false; }  // and they are no good without
    // Each belongs to whoever runs its program, and nothing else in its folders does.
    virtual bool isOfOwners() const { return false; }
    // Whether its components may have files that are worth nothing in a backup.
    virtual bool mayHaveWorthless() const { return false; }

    // Why not all of them could be told; 0 when they could.
    virtual DWORD error() const { return 0; }

    // The component is still while this lives. Null when it could not be had in time.
    struct Hold {
        virtual ~Hold() = default;
        // Asked once all is copied: it was still until now.
        virtual bool isStill() { return true; }
    };
    virtual std::unique_ptr<Hold> hold(const Component&, Deadline /*until*/) { return nullptr; }

    // Copies it into a directory, whole and sound, and says what stands for what. Answers 0 or a Win32
    // code: ERROR_BUSY when it could not be had in time.
    virtual DWORD copy(const Component&, const std::string& /*directory*/, Deadline /*until*/,
                       std::vector<Copied>& /*copies*/, const std::stop_token& = {}) {
        return ERROR_NOT_SUPPORTED;
    }

    // Whether a snapshot of it is good: 0, or why not. `files` are those of the component as the snapshot has
    // them, each a path that any program can read while this process lives.
    virtual DWORD check(const Component&, const std::vector<std::string>& /*files*/) { return 0; }

    // What else belongs to a file of a component, as the ends of its names: it is worth nothing to another
    // state of the file. What others have put there under such a name does not.
    virtual std::vector<std::string> endsOfCompanions(const std::string& /*file*/) const { return {}; }
    // A backup is over that these components were saved by.
    virtual DWORD saved(const std::vector<std::string>& /*components*/) { return 0; }
    // Around a restore of its files. ERROR_BUSY when nobody but its own programs can end the work with them.
    virtual DWORD stop(const Component&, const std::stop_token& = {}) { return ERROR_BUSY; }
    virtual DWORD start(const Component&) { return 0; }
    // Its files have come to other places: what leads from one to the other is to be set right.
    virtual DWORD moved(const std::vector<std::string>& /*from*/, const std::vector<std::string>& /*to*/) {
        return 0;
    }
};

// What the disk has to have room for when a component is copied, or what its files take there themselves:
// anybody can make a file that is as long as he likes.
enum class Size { copied, taken };
std::uintmax_t sizeOfFiles(const Component& component, Size which);

inline constexpr std::string_view fileSystemWriterName = "OKV Velmar Storage File System Writer";

// Those of this machine: ours, and what texts describe. Who knows only what there is, is no help to
// snapshots and left out `forSnapshots`.
std::vector<std::unique_ptr<Writer>> machineWriters(bool forSnapshots = false);

}  // namespace zar
