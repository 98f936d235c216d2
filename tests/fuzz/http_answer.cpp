// An HTTP answer is read the same however its bytes are cut, and never beyond its limits.
#include "api/http_response_reader.h"

using namespace vossik;

namespace {

constexpr qsizetype largestBody = 1000;

QByteArray read(QByteArrayView bytes, qsizetype pieceSize) {
    ReceivedBytes received;
    HttpResponseReader reader(largestBody);
    try {
        // A piece size above the whole length gives the reader everything at once, while 1 feeds
        // it byte by byte. Empty input skips the loop and goes straight to the end mark.
        for (qsizetype start = 0; start < bytes.size() && !reader.read(received); start += pieceSize)
            received.add(bytes.sliced(start, std::min(pieceSize, bytes.size() - start)).toByteArray());
        received.end();
        if (!reader.read(received) || reader.response().body.size() > largestBody)
            std::abort();
        return QByteArray::number(reader.response().status) + reader.response().body;
    } catch (const FormatError&) {
        // A refusal becomes a value too, so an input refused in one cutting and accepted in the
        // other counts as a difference.
        return "refused";
    }
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
    const QByteArrayView bytes(data, qsizetype(size));
    if (size < 8000 && read(bytes, 1) != read(bytes, qsizetype(size) + 1))
        std::abort();
    return 0;
}
