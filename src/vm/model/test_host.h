// A host of virtual machines for tests: each of its functions answers "nothing", and the test says what a few
// of them do. Objects are real.
//
//     FakeHost host;
//     host.functions.visdkLogin = [](VimBinding*, const std::u16string&, const Secret&) { return Rc(); };
//     host.begin();
#pragma once

#include <gtest/gtest.h>

#include <optional>
#include <vector>

#include "vm/model/host_functions.h"

namespace zar {

class FakeHost {
public:
    FakeHost() {
#define FUNCTION(name, ...) functions.name = silent<hostCall::name##_t>(nullptr);
#define FACTORY(type) functions.new##type = []() -> host::type* { return new host::type; };
#include "vm/model/host_functions_table.h"
#undef FUNCTION
#undef FACTORY
    }
    ~FakeHost() {
        if (inPlace_) library.unload();
    }

    visdkFunctionTable functions;
    HostLibrary library;

    // From now on the engine finds it.
    void begin() {
        std::vector<LibraryFunction> exports;
#define FUNCTION(name, ...) \
    if (functions.name) exports.push_back(exported(#name, functions.name));
#define FACTORY(type) FUNCTION(new##type)
#include "vm/model/host_functions_table.h"
#undef FUNCTION
#undef FACTORY
        inPlace_.emplace(u"krvvisdk.dll", exports);
        EXPECT_EQ(library.load(), HostLibrary::Problem::none);
    }

private:
    template <class Result, class... Arguments>
    static auto silent(Result (*)(Arguments...)) -> Result (*)(Arguments...) {
        return [](Arguments...) { return Result(); };
    }
    template <class Function>
    static Function* silent(std::nullptr_t) {
        return silent(static_cast<Function*>(nullptr));
    }

    Present<HostLibrary> present_{library};
    std::optional<LibraryInPlace> inPlace_;
};

}  // namespace zar
