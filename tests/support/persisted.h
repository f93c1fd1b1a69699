// Objects on their way through streams, XML and JSON, whole and damaged.
#pragma once

#include <string>

#include <vorn/collections.h>

#include "framework/documents/document.h"
#include "framework/streams/stream.h"

namespace vorn {

// Document versions on both sides of every change that a class has made.
inline constexpr int32_t kDocumentVersions[] = {1, 2, 3, 4, 5, 7, 8, 208, 300, 310, kNewestDocumentVersion};

// What the thread's error information says; it is gone then.
std::u16string takeErrorText();

// By the object's own judgement, which must agree with its result.
bool equal(IUnknown* a, IUnknown* b);

// The object's stream, standing at its start.
Ref<IStream> saved(IUnknown* object, int32_t documentVersion = kNewestDocumentVersion);
std::string savedXml(IUnknown* object, int32_t documentVersion = kNewestDocumentVersion);
std::u16string savedJson(IUnknown* object);

// What comes back; null when it can't be read.
Ref<IUnknown> throughStream(IUnknown* object, int32_t documentVersion = kNewestDocumentVersion);
Ref<IUnknown> throughXml(IUnknown* object, int32_t documentVersion = kNewestDocumentVersion);
Ref<IUnknown> throughJson(IUnknown* object);

// In every form that the object has, what was read writes the same again.
void expectEveryFormReadsBack(IUnknown* object);

// Every shorter stream, XML document and JSON text fails, and so does a stream of a newer version. What
// has another byte in it, or a count of two thousand million, is read or refused, but does no harm.
void expectDamageIsSurvived(IUnknown* object);

}  // namespace vorn
