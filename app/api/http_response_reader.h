// Reads an answer as HTTP/1.1 frames it, byte by byte as it comes.
#pragma once

#include "api/received_bytes.h"
#include "foundation/http_client.h"

namespace vossik {

class HttpResponseReader {
public:
    explicit HttpResponseReader(qsizetype largestBody)
        : m_largestBody(largestBody) {}

    // True when the whole answer is there. Fails with a FormatError for what is no proper answer.
    bool read(ReceivedBytes& received);

    const HttpResponse& response() const { return m_response; }
    // Whether a next request may go over the same connection.
    bool isKeptAlive() const { return m_isKeptAlive; }

private:
    enum class Next { head, chunkSize, chunk, chunkEnd, trailer, exactBody, bodyToEnd, nothing };

    bool readNext(ReceivedBytes& received);
    void readHead(QByteArray head);
    Next chooseBody();
    Next readChunkSize(QByteArray line);
    [[noreturn]] void refuseSize(const QString& message) const;

    const qsizetype m_largestBody;
    Next m_next = Next::head;
    qsizetype m_expected = 0; // bytes of the body or chunk that comes next
    int m_trailerLines = 0;
    bool m_isKeptAlive = false;
    HttpResponse m_response;
};

} // namespace vossik
