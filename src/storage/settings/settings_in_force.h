// The settings of a running server: those that sessions get, and the owner's file that they come
// from. Who changes the file, by hand or as an administrator, need not start the server again.
#pragma once

#include <memory>
#include <mutex>
#include <set>
#include <string>

#include "base/rc.h"
#include "storage/object_store.h"
#include "storage/settings/storage_settings.h"

namespace zar {

class SettingsInForce {
public:
    SettingsInForce(ObjectStore& store, StorageSettings given)
        : store_(store), settings_(std::make_shared<const StorageSettings>(std::move(given))) {}

    // While the store is open its catalogue numbers the classes.
    void storeOpened();
    void storeClosed();

    std::shared_ptr<const StorageSettings> current() const;
    void set(StorageSettings settings);

    // The file may be missing: then nothing is set in it. `copy` always has what was taken up last.
    void follow(std::u16string file, std::u16string copy = {});
    // Takes up what has changed there and was the same at the last look: editors write in steps,
    // and half a policy would let backups go. A file with a mistake changes nothing, and is logged.
    void lookAtFile();
    // Its lines with PROXY alone, which give a right, or end one, as soon as they are written. True when they
    // were others than before.
    bool lookAtProxies();

    // Writes the lines of these classes, as the policy has them. They come into force with
    // takeUpWritten; undoWritten puts back what was there. rc::notFound when no file is followed,
    // rc::optionInvalid when it has a mistake: then it stays as it is.
    // Who does so within a change of the catalogue holds the file from before that change begins:
    // who takes the file up changes the catalogue, too.
    Rc writeClasses(const PolicySet& policy, const std::set<std::u16string>& classes);
    Rc takeUpWritten();
    Rc undoWritten();
    [[nodiscard]] std::unique_lock<std::recursive_mutex> holdFile() { return std::unique_lock(fileMutex_); }

private:
    std::shared_ptr<const StorageSettings> enacted(StorageSettings settings);
    Rc takeUp();
    bool endsWaiting();
    void keepCopy() const;

    ObjectStore& store_;
    mutable std::mutex mutex_;
    std::shared_ptr<const StorageSettings> settings_;
    bool storeIsOpen_ = false;
    Seconds classesWait_ = 0;  // until then; see waiting_classes.h

    std::recursive_mutex fileMutex_;  // taken before the other one
    std::u16string file_, copy_;
    std::string known_, seen_;          // what it held when it was taken up, and at the last look
    std::string proxiesOf_;             // and when its lines with PROXY were
    std::string before_;                // and before it was written
    std::set<std::u16string> decided_;  // whose lines were written
};

}  // namespace zar
