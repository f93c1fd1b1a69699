#include "framework/files/file_stream.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdio>

#include "framework/documents/document.h"
#include "framework/files/files.h"
#include "framework/files/private_files.h"
#include "framework/streams/stream.h"
#include "framework/streams/stream_statistics.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class FileStream final
    : public Implements<FileStream, IStream, Also<ISequentialStream, IStream>, IFileStream, IVersionedStream> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FileStream, .name = u"FileStream"};

  ~FileStream() override {
    if (file_) std::fclose(file_);
  }

  void open(const std::filesystem::path& path, FileStreamMode mode) {
    if (file_) throw Failure(E_UNEXPECTED, u"The stream is open already.");
    if (path.native().find('\0') != std::string::npos) throw Failure(E_INVALIDARG);  // the system would cut it there
    path_ = path;
    if (mode == FileStreamMode::Create)
      adopt(::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600), "w+", STG_E_WRITEFAULT);
    else if (mode == FileStreamMode::Read)  // without O_NONBLOCK, opening a named pipe would wait for a writer
      adopt(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC), "r", STG_E_FILENOTFOUND);
    else
      throw Failure(E_INVALIDARG);
  }
  void openTemporary() {
    std::string name = temporaryDirectory() / "vorn-XXXXXX";
    path_ = name;  // for messages
    const int descriptor = mkostemp(name.data(), O_CLOEXEC);
    if (descriptor >= 0) unlink(name.c_str());
    adopt(descriptor, "w+", STG_E_WRITEFAULT);
  }

  HRESULT Open(BSTR path, FileStreamMode mode) noexcept override {
    return attempt<IFileStream>([&] { open(nativePath(view(path)), mode); });
  }

  HRESULT Read(void* data, uint32_t size, uint32_t* read) noexcept override {
    if (read) *read = 0;
    if (!data) return E_POINTER;
    return attempt<IStream>([&] {
      const size_t count = fread_unlocked(data, 1, size, fileFor(Transfer::Read));
      if (read) *read = count;
      if (count < size && !std::feof(file_)) fail(STG_E_READFAULT);
    });
  }
  HRESULT Write(const void* data, uint32_t size, uint32_t* written) noexcept override {
    if (written) *written = 0;
    if (!size) return S_OK;
    if (!data) return E_POINTER;
    return attempt<IStream>([&] {
      if (fwrite_unlocked(data, 1, size, fileFor(Transfer::Write)) < size) failWriting();
      if (written) *written = size;
    });
  }
  HRESULT Seek(int64_t move, SeekFrom from, uint64_t* position) noexcept override {
    return attempt<IStream>([&] {
      // Asking for the position is frequent, and must not discard the buffer.
      if (move || from != SeekFrom::Current) {
        flush();
        const int origin = from == SeekFrom::Start ? SEEK_SET : from == SeekFrom::Current ? SEEK_CUR : SEEK_END;
        if (fseeko(file_, move, origin) != 0) fail(E_INVALIDARG);
      }
      if (position) *position = ftello(file());
    });
  }
  HRESULT SetSize(uint64_t size) noexcept override {
    return attempt<IStream>([&] {
      flush();
      if (std::fflush(file_) != 0 || ftruncate(fileno(file_), static_cast<off_t>(size)) != 0) fail(STG_E_WRITEFAULT);
    });
  }
  HRESULT CopyTo(IStream* target, uint64_t size, uint64_t* read, uint64_t* written) noexcept override {
    if (!target) return E_POINTER;
    uint64_t taken = 0, copied = 0;
    const HRESULT result = attempt<IStream>([&] {
      std::array<char, 16384> block;
      for (uint32_t count = 1; count && copied < size; copied += count) {
        check(Read(block.data(), std::min<uint64_t>(block.size(), size - copied), &count));
        taken += count;
        check(QxStreamWrite(target, block.data(), count));
      }
    });
    if (read) *read = taken;
    if (written) *written = copied;
    return result;
  }
  HRESULT Commit(uint32_t) noexcept override {
    return attempt<IStream>([&] { flush(); });
  }
  HRESULT Revert() noexcept override { return E_NOTIMPL; }
  HRESULT LockRegion(uint64_t, uint64_t, uint32_t) noexcept override { return E_NOTIMPL; }
  HRESULT UnlockRegion(uint64_t, uint64_t, uint32_t) noexcept override { return E_NOTIMPL; }
  HRESULT Stat(StreamStatistics* statistics, uint32_t) noexcept override {
    if (!statistics) return E_POINTER;
    return attempt<IStream>([&] {
      flush();
      struct stat status {};
      if (fstat(fileno(file_), &status) != 0) fail(STG_E_READFAULT);
      *statistics = statisticsOfStream(status.st_size);
    });
  }
  HRESULT Clone(IStream**) noexcept override { return E_NOTIMPL; }

  HRESULT get_DocumentVersion(int32_t* version) noexcept override { return answer(version, documentVersion_); }
  HRESULT put_DocumentVersion(int32_t version) noexcept override { return store(documentVersion_, version); }

 private:
  enum class Transfer { Read, Write };

  // Takes over the result of an open call.
  void adopt(int descriptor, const char* mode, HRESULT failure) {
    if (descriptor < 0) fail(failure);
    struct stat status {};
    if (fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode)) file_ = fdopen(descriptor, mode);
    if (file_) return;
    close(descriptor);
    throwPathError(failure, "Cannot open as a regular file", path_);
  }

  std::FILE* file() const {
    if (!file_) throw Failure(E_UNEXPECTED, u"The stream is not open.");
    return file_;
  }
  // The C library requires a seek between reading and writing.
  std::FILE* fileFor(Transfer transfer) {
    if (transfer != lastTransfer_) {
      flush();
      if (fseeko(file_, 0, SEEK_CUR) != 0) fail(STG_E_READFAULT);
      lastTransfer_ = transfer;
    }
    return file();
  }
  // Once buffered bytes are lost, every later flush fails too, so that Commit cannot report a damaged file as whole.
  void flush() {
    std::FILE* const open = file();
    if (writeError_) throwPathError(STG_E_WRITEFAULT, std::generic_category().message(writeError_), path_);
    if (lastTransfer_ == Transfer::Write && std::fflush(open) != 0) failWriting();
  }

  [[noreturn]] void failWriting() {
    if (errno != EBADF) writeError_ = errno;  // a write to a file that is open for reading loses nothing
    fail(STG_E_WRITEFAULT);
  }
  [[noreturn]] void fail(HRESULT result) const {
    throwPathError(result, std::generic_category().message(errno), path_);
  }

  std::filesystem::path path_;
  std::FILE* file_ = nullptr;
  Transfer lastTransfer_ = Transfer::Read;
  int writeError_ = 0;
  int32_t documentVersion_ = kNewestDocumentVersion;
};

Ref<IStream> openFileStream(const std::filesystem::path& path, FileStreamMode mode) {
  Ref<IStream> stream = make<FileStream, IStream>();
  static_cast<FileStream&>(*stream).open(path, mode);
  return stream;
}

Ref<IStream> temporaryFileStream() {
  Ref<IStream> stream = make<FileStream, IStream>();
  static_cast<FileStream&>(*stream).openTemporary();
  return stream;
}

}  // namespace vorn
