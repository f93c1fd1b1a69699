// Streams on files. include/vorn/file_stream.h describes how they behave. The functions throw on a failure.
#pragma once

#include <filesystem>

#include <vorn/file_stream.h>
#include <vorn/ref.h>

namespace vorn {

Ref<IStream> openFileStream(const std::filesystem::path& path, FileStreamMode mode);

// Returns a stream for writing and reading on a private file in the temporary directory. The file has no name, so
// it disappears with the stream, even if the process is killed.
Ref<IStream> temporaryFileStream();

}  // namespace vorn
