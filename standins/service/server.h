// Takes connections and hands their requests to the backend.
#pragma once

#include "backend.h"
#include "certificate.h"

namespace standin {

Async<> serveClients(Backend& backend, tcp::acceptor acceptor, Certificates certificates);
// Takes one JSON command a request, in clear.
Async<> serveControl(Backend& backend, tcp::acceptor acceptor);

} // namespace standin
