// Helpers that round-trip objects through streams, XML and JSON, intact and damaged.
#pragma once

#include <string>

#include <vorn/collections.h>

#include "framework/documents/document.h"
#include "framework/streams/stream.h"

namespace vorn {

// Document versions on both sides of every format change.
inline constexpr int32_t kDocumentVersions[] = {1, 2, 3, 4, 5, 7, 8, 208, 300, 310, kNewestDocumentVersion};

// Returns the description in the thread's error information, and clears that information.
inline std::u16string takeErrorText() {
  Ref<IErrorInfo> info;
  BString text;
  if (GetErrorInfo(0, info.out()) == S_OK) static_cast<void>(info->GetDescription(text.out()));
  return text.str();
}

// Compares with IClone::IsEqual, and checks that its HRESULT agrees with its out value.
bool equal(IUnknown* a, IUnknown* b);

// Saves the object to a new stream and rewinds the stream.
Ref<IStream> saved(IUnknown* object, int32_t documentVersion = kNewestDocumentVersion);
std::string savedXml(IUnknown* object, int32_t documentVersion = kNewestDocumentVersion);
std::u16string savedJson(IUnknown* object);

// Each saves the object and returns the loaded copy, or null if loading fails.
Ref<IUnknown> throughStream(IUnknown* object, int32_t documentVersion = kNewestDocumentVersion);
Ref<IUnknown> throughXml(IUnknown* object, int32_t documentVersion = kNewestDocumentVersion);
Ref<IUnknown> throughJson(IUnknown* object);

// Checks, for every form that the object supports, that a loaded copy saves the same data again.
void expectEveryFormReadsBack(IUnknown* object);

// Checks, for every form that the object supports, that nothing is missing if saving or loading succeeds although
// memory has run out.
void expectNothingIsMissingWithoutMemory(IUnknown* object);

// Checks that every truncated stream, XML document and JSON text fails, as does a stream of a newer version.
// Input with a changed byte or a huge count may load or fail, but must use little memory and time.
void expectDamageIsSurvived(IUnknown* object);

}  // namespace vorn
