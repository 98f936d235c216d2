// The two functions of the core that serve requests to the service.
#pragma once

#include "core_bridge/rust_ffi_bindings.h"
#include "foundation/http_client.h"

namespace vossik {

class CoreApiTransport {
public:
    struct Answer {
        std::optional<HttpResponse> response;
        bool wasSurelyNotSent = false; // tells of an answer without a response
    };

    virtual ~CoreApiTransport() = default;

    // Whether the signature is right: an object of "key", "payload" and "signature".
    virtual Task<bool> verify(Json signedPayload) = 0;
    // None when the core cannot carry requests. After any failure the request may have been sent.
    virtual Task<std::optional<Answer>> request(Json request, QByteArray body) = 0;
};

// Loads the core when it is first needed. Its calls run on workers.
class NativeApiTransport final : public CoreApiTransport {
public:
    explicit NativeApiTransport(RustFfiBindings& bindings)
        : m_bindings(bindings) {}

    Task<bool> verify(Json signedPayload) override;
    Task<std::optional<Answer>> request(Json request, QByteArray body) override;

    // What the core says about a request. Fails with a FormatError.
    static Answer readAnswer(QByteArrayView text);

private:
    RustFfiBindings& m_bindings;
};

} // namespace vossik
