// One conversation with the plug-in for file servers (NAS). They back themselves up: the plug-in starts the
// work, and the server follows it. The engine fills its records and tells what was started.
//
//     Rc rc;
//     const auto nas = new_NasObject(session, rc);
//     if (nas) rc = nas->nasOpen();
//     std::vector<nasQueryResp> fileSystems;
//     if (rc.ok()) rc = nas->nasMakeNasList(fileSystems);
//
// It belongs to one thread at a time, which holds the session's lock.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/secret.h"
#include "base/text/ds_date.h"
#include "image/image_records.h"
#include "image/nas/nas_records.h"
#include "image/plugin_start.h"
#include "object/file_spec.h"
#include "system/codes.h"
#include "verbs/remote_operations.h"

namespace zar {

class SessionObject;

// What the plug-in and a server prove to each other.
struct nasVerifierRecord {
    SessionObject* session;  // that the sign-on is done for
    NasSecretIn challengeA, challengeB;
    NasSecretIn answerC, answerD;
    piNasSoAuthResultOut result;
    NasSecretIn verifierE, verifierF;
    bool firstOnly;  // one challenge and its answer are all
};

enum class NasQuestion : std::uint32_t { images = 1, allFileSystems = 7, ofOption = 8 };

class NasObject final {
public:
    NasObject(SessionObject& session, std::unique_ptr<PiObj> plugin);
    ~NasObject();  // closes what is open
    NasObject(const NasObject&) = delete;
    NasObject& operator=(const NasObject&) = delete;

    // --- Set by the caller ---
    fileSpec_t source, destination;
    nasQueryResp info{};  // of the image that is restored
    NasQuestion question = NasQuestion::images;
    std::u16string optionName;  // that names the file systems
    std::uint32_t queryValue = 0;
    std::uint8_t objectType = 0;  // with a value
    bool inactive = false;        // older images, too
    std::optional<dsDate> pitDate;
    std::uint32_t deleteType = 0;
    std::uint8_t repository = 0;
    std::uint16_t firstValue = 2, secondValue = 0;  // of a backup
    std::u16string admin;
    Secret adminPassword;
    Wiped<nasVerifierRecord> verifier;
    // Hears of the plug-in's work; a failure ends it.
    std::function<Rc(const piNasCallbackMsg&)> news;

    // --- Beginning and end ---
    Rc nasOpen();
    Rc nasClose();

    // --- Signing on as an administrator ---
    Rc nasSignOnAsAdmin();  // 52: it worked, and the password has expired
    Rc nasSignonAuthEx();
    Rc nasSoAuthResult();
    Rc nasBeginVerifierUpdate();
    Rc nasVerifierUpdate();

    // --- Upkeep ---
    Rc nasDelete();
    // A table of contents, so that files can be found in an image. The token is asked with again.
    struct TocLoading {
        std::uint8_t action = 0;
        std::uint64_t objectId = 0;
        std::uint32_t token = 0, value = 0;
        std::uint8_t status = 0, percentComplete = 0;
        std::uint16_t abortReason = 0, askAgainAfter = 0;
    };
    Rc nasLoadToc(TocLoading& loading);

    // --- Questions ---
    Rc nasBeginQuery();
    Rc nasGetNextResp(nasQueryResp& answer);  // 4123 while there are more, 4122 at the end
    Rc nasEndQuery();
    Rc nasGetNasInfo();  // the last answer there is, into `info`
    Rc nasMakeNasList(std::vector<nasQueryResp>& list);
    // rc::invalidFileSystem when the file server has none of this name.
    Rc nasIsFileSystemValid(std::u16string_view fsName, nasQueryResp& found);

    SessionObject& session() const { return session_; }
    std::uint32_t handle() const { return handle_; }
    const std::u16string& node() const { return node_; }
    template <class Entry, class... Records>
    Rc call(std::size_t slot, Records*... records) const {
        Entry* const entry = plugin_->function<Entry>(slot);
        return entry ? Rc(std::int32_t{entry(records...)}) : rc::functionMissing;
    }

    template <class In, class Out>
    Rc ask(std::size_t slot, const In& in, Out& out) const {
        return call<PluginCall<In, Out>>(slot, &in, &out);
    }

private:
    Rc begin(std::uint8_t state, bool withInfo);

    SessionObject& session_;
    const std::unique_ptr<PiObj> plugin_;
    const std::u16string node_;
    std::uint32_t handle_ = 0;
    bool open_ = false;
};

// Null with rc::serverTooOld when the server knows no file servers, rc::pluginMissing, or the plug-in's code.
std::unique_ptr<NasObject> new_NasObject(SessionObject& session, Rc& rc);
// Open, for who has signed on.
std::unique_ptr<NasObject> openNas(SessionObject& session, Rc& rc);

// The file systems of the session's file server, or those that an option names.
Rc nasGetAllLocal(SessionObject& session, std::vector<nasQueryResp>& list);
Rc nasGetOptionValue(SessionObject& session, std::vector<nasQueryResp>& list, std::u16string_view option);

}  // namespace zar
