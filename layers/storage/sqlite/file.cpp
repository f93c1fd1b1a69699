#include "storage/sqlite/file.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <chrono>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <system_error>
#include <utility>
#include <vector>

#include <vorn/errors.h>

#include "core/sql/sql.h"
#include "framework/files/files.h"
#include "framework/text/utf8.h"
#include "platform/failure.h"
#include "storage/cursors/table_query.h"
#include "storage/schema/measure_fields.h"
#include "storage/schema/schema_tables.h"
#include "storage/sqlite/savepoint_memory.h"

namespace vorn::storage {
namespace {

constexpr int kApplicationId = 0x566F726E;

// After a cursor has kept a long log from being written back, the log shrinks to this size.
constexpr char kLimitLogSize[] = "PRAGMA journal_size_limit = 16777216";

struct Close {
  void operator()(sqlite3* database) const noexcept { sqlite3_close(database); }
};
using Database = std::unique_ptr<sqlite3, Close>;

// The header of a database file. It is checked before SQLite opens the database, because opening may run recovery
// and so change a file that is then rejected. Another process may be writing the file at that moment, so only the parts
// that never change may be used.
struct Header {
  std::array<unsigned char, 100> bytes{};

  uint32_t number(size_t offset) const {
    return uint32_t{bytes[offset]} << 24 | bytes[offset + 1] << 16 | bytes[offset + 2] << 8 | bytes[offset + 3];
  }
  int version() const { return static_cast<int>(number(60)); }
  bool isWorkspace() const { return !std::memcmp(bytes.data(), "SQLite format 3", 16) && number(68) == kApplicationId; }
};

// A file opened through SQLite's VFS. Closing an ordinary descriptor would release all POSIX locks that this
// process holds on the file, and other processes could then delete the log of a workspace that is still open.
class VfsFile {
 public:
  explicit VfsFile(const std::string& path)
      : name_(sqlite3_create_filename(path.c_str(), "", "", 0, nullptr), &sqlite3_free_filename) {
    sqlite3_vfs* system = sqlite3_vfs_find(nullptr);
    memory_.resize(system->szOsFile);
    if (!name_) throw std::bad_alloc();
    const int result = system->xOpen(system, name_.get(), file(), SQLITE_OPEN_READONLY | SQLITE_OPEN_MAIN_DB, nullptr);
    if (result == SQLITE_NOMEM) throw std::bad_alloc();
    if (result != SQLITE_OK) throwPathError(error::DatabaseError, "The file can't be opened", path);
  }
  ~VfsFile() { file()->pMethods->xClose(file()); }
  VfsFile(const VfsFile&) = delete;
  VfsFile& operator=(const VfsFile&) = delete;

  // Bytes past the end of the file are read as zeros.
  void readStart(std::span<unsigned char> bytes) {
    file()->pMethods->xRead(file(), bytes.data(), static_cast<int>(bytes.size()), 0);
  }

 private:
  sqlite3_file* file() noexcept { return reinterpret_cast<sqlite3_file*>(memory_.data()); }

  const std::unique_ptr<const char, decltype(&sqlite3_free_filename)> name_;
  std::vector<char> memory_;
};

Header readHeader(const std::string& path) {
  struct stat status {};
  if (stat(path.c_str(), &status) || access(path.c_str(), R_OK)) {
    if (errno == ENOENT || errno == ENOTDIR) throwPathError(error::DatasetNotFound, "There is no such file", path);
    if (errno == EACCES || errno == EPERM) throwPathError(error::NoPermission, "The file may not be read", path);
    throwPathError(error::DatabaseError, std::generic_category().message(errno), path);
  }
  Header header;
  if (S_ISREG(status.st_mode)) VfsFile(path).readStart(header.bytes);
  if (!header.isWorkspace()) throwPathError(error::WrongWorkspaceType, "The file is no workspace", path);
  return header;
}

bool hasLog(const std::string& path) {
  struct stat log {};
  return !stat((path + "-wal").c_str(), &log) && log.st_size > 0;
}

void require(int result, const Database& database, const std::string& path) {
  if (result == SQLITE_OK) return;
  const int cause = causeOf(database.get(), result);
  if (cause == SQLITE_NOMEM) throw std::bad_alloc();
  if (cause == SQLITE_FULL) throwPathError(error::DatabaseError, "The disk is full", path);
  if (cause == SQLITE_BUSY) throwPathError(error::LockRefused, "Another process has locked the file", path);
  if (cause == SQLITE_CORRUPT && hasLog(path))
    throwPathError(
        error::DatabaseError,
        "The workspace file is damaged, or it has replaced another one. In that case, close all programs that "
        "still use the old file, and delete its log",
        path + "-wal");
  if (cause == SQLITE_CORRUPT) throwPathError(error::DatabaseError, "The workspace file is damaged or cut short", path);
  throwPathError(error::DatabaseError, sqlite3_errmsg(database.get()), path);
}

void requireKnownFormat(int version, const std::string& path) {
  if (version < kFirstFormat || version > kFormatVersion)
    throwPathError(error::DatasetUnknown,
                   fmt::format("The workspace was written by {} version (format {}, this one knows {})",
                               version > kFormatVersion ? "a newer" : "an older", version, kFormatVersion),
                   path);
}

// Holds locks of the log's index while it exists, if they are free. Their places are part of SQLite's file format.
class LogLock {
 public:
  enum Place { Writer = 0, FirstReader = 4 };
  LogLock(sqlite3* database, Place first, int count) noexcept : first_(first), count_(count) {
    if (sqlite3_file_control(database, "main", SQLITE_FCNTL_FILE_POINTER, &file_)) file_ = nullptr;
    if (file_ && change(SQLITE_SHM_LOCK)) file_ = nullptr;
  }
  ~LogLock() {
    if (file_) change(SQLITE_SHM_UNLOCK);
  }
  LogLock(const LogLock&) = delete;
  LogLock& operator=(const LogLock&) = delete;
  explicit operator bool() const noexcept { return file_; }

 private:
  int change(int action) const noexcept {
    return file_->pMethods->xShmLock(file_, first_, count_, action | SQLITE_SHM_EXCLUSIVE);
  }
  const int first_, count_;
  sqlite3_file* file_ = nullptr;
};

// Writes the log back and waits until nobody reads from it, so that the next commit starts it anew. Nobody can write
// meanwhile, and other clients wait only five seconds for their turn (see waitForTurn), so this gives up after four.
// It gives up after two if readers of an older state still keep a part of the log from being written back, because
// writing that part can take seconds, too.
void finishLog(sqlite3* database) noexcept {
  using namespace std::chrono;
  constexpr int kReaders = 4;
  for (const auto start = steady_clock::now();; sqlite3_sleep(1)) {
    int pages = 0, written = 0;
    if (sqlite3_wal_checkpoint_v2(database, "main", SQLITE_CHECKPOINT_PASSIVE, &pages, &written)) return;
    const bool isWritten = written == pages;
    if (isWritten && LogLock(database, LogLock::FirstReader, kReaders)) return;
    if (steady_clock::now() > start + (isWritten ? 4s : 2s)) return;
  }
}

// SQLite calls this after each commit, with the length of the log. While searches overlap, somebody always reads from
// the log, so it would never start anew. The client whose commit makes it very long therefore waits for the readers. If
// that fails, the client whose commit doubles the log tries again. All others go on, because nobody can write during
// the wait.
int writeBackLongLog(void*, sqlite3* database, const char*, int pages) noexcept {
  constexpr int kLong = 1000, kVeryLong = 16'384;  // 4 and 64 MB
  int added = 0, unused = 0;
  sqlite3_db_status(database, SQLITE_DBSTATUS_CACHE_WRITE, &added, &unused, 1);  // since the last commit
  if (pages < kLong) return SQLITE_OK;
  // 0 below 64 MB, 1 below 128 MB, 2 below 256 MB, and so on.
  const auto doublings = [](int length) { return std::bit_width(static_cast<unsigned>(length / kVeryLong)); };
  if (doublings(pages) == doublings(std::max(pages - added, 0))) {
    writeBackLog(database, SQLITE_CHECKPOINT_PASSIVE);
  } else if (const LogLock writing{database, LogLock::Writer, 1}) {
    finishLog(database);
  }
  return SQLITE_OK;
}

// SQLite's interface to files, changed for users without write access.
class ReadersVfs : sqlite3_vfs {
 public:
  ReadersVfs() : sqlite3_vfs(*sqlite3_vfs_find("unix")) {
    zName = "vorn-reader";
    xOpen = [](sqlite3_vfs* self, const char* path, sqlite3_file* file, int flags, int* opened) {
      // A log that such a user created would lock out all writers.
      if (flags & SQLITE_OPEN_WAL) flags = SQLITE_OPEN_WAL | SQLITE_OPEN_READONLY;
      const int result = sqlite3_vfs_find("unix")->xOpen(self, path, file, flags, opened);
      if (result == SQLITE_OK && flags & SQLITE_OPEN_MAIN_DB) file->pMethods = withSharedLocks(file->pMethods);
      return result;
    };
    sqlite3_vfs_register(this, 0);
  }
  const char* name() const noexcept { return zName; }

 private:
  // Without the index of a log, SQLite asks for an exclusive lock, which needs write access.
  static const sqlite3_io_methods* withSharedLocks(const sqlite3_io_methods* original) {
    static const auto lock = original->xLock;
    static const sqlite3_io_methods methods = [&] {
      sqlite3_io_methods changed = *original;
      changed.xLock = [](sqlite3_file* file, int level) { return lock(file, std::min(level, SQLITE_LOCK_SHARED)); };
      return changed;
    }();
    return &methods;
  }
};

// With the environment variable VORN_SQL_LOG, every statement is appended to the file of that name when it ends, with
// the milliseconds that it took. For a cursor, these include what the host does between the rows.
//
// To see whether a statement uses an index, put EXPLAIN QUERY PLAN in front of it, and run it in the program sqlite3.
// SCAN means that it reads every row. That program lacks the functions whose names begin with vorn_, and vorn_ids,
// which is a list of ObjectIDs, such as those that the spatial index has found. Leave them out.
void logStatements(sqlite3* database) {
  static std::FILE* const log = [] {
    const char* path = std::getenv("VORN_SQL_LOG");
    return path ? std::fopen(path, "ae") : nullptr;
  }();
  if (!log) return;
  const auto write = [](unsigned, void*, void* statement, void* nanoseconds) {
    std::fprintf(log, "%9.3f  %s\n", static_cast<double>(*static_cast<sqlite3_int64*>(nanoseconds)) / 1e6,
                 sqlite3_sql(static_cast<sqlite3_stmt*>(statement)));
    std::fflush(log);
    return 0;
  };
  sqlite3_trace_v2(database, SQLITE_TRACE_PROFILE, write, nullptr);
}

// A host with its own copy of SQLite makes this library use it. Functions that the copy lacks would be those of the
// system's SQLite, which do nothing, or crash, with a database that the copy has opened.
void requireUsableSqlite() {
  constexpr int kOldestVersion = 3'038'000;
  const auto refuse = [](std::string_view fault) {
    throw Failure(error::DatabaseError, toUtf16(fmt::format("This program uses a copy of SQLite that {}", fault)));
  };
  if (sqlite3_libversion_number() < kOldestVersion) refuse("is older than version 3.38");
  for (const char* option : {"ENABLE_COLUMN_METADATA", "ENABLE_PREUPDATE_HOOK", "ENABLE_RTREE"})
    if (!sqlite3_compileoption_used(option)) refuse(fmt::format("was compiled without SQLITE_{}", option));
  for (const char* option : {"OMIT_PROGRESS_CALLBACK", "THREADSAFE=0"})
    if (sqlite3_compileoption_used(option)) refuse(fmt::format("was compiled with SQLITE_{}", option));
}

Database connect(const std::string& path, int flags, const char* vfs = vfsWithSavepointsInMemory(),
                 const char* firstSql = "") {
  requireUsableSqlite();
  sqlite3* opened = nullptr;
  const int result = sqlite3_open_v2(path.c_str(), &opened, flags | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_EXRESCODE, vfs);
  Database database(opened);
  if (!database) throw std::bad_alloc();
  require(result, database, path);
  sqlite3_busy_handler(opened, waitForTurn, nullptr);  // first, because the following statements read the file
  require(sqlite3_exec(opened, firstSql, nullptr, nullptr, nullptr), database, path);
  // Triggers maintain the spatial indexes, which SQLite allows only in a trusted schema. Unsafe functions are
  // registered as direct-only, so triggers still cannot call them. Defensive mode protects SQLite's internal
  // tables.
  require(sqlite3_db_config(opened, SQLITE_DBCONFIG_TRUSTED_SCHEMA, 1, nullptr), database, path);
  require(sqlite3_db_config(opened, SQLITE_DBCONFIG_DEFENSIVE, 1, nullptr), database, path);
  check(registerFileFunctions(opened));
  // Insertions into a large spatial index touch pages all over it. The default of 2 MB would write and read them again
  // and again. The memory is allocated as it is needed.
  require(sqlite3_exec(opened, "PRAGMA cache_size = -32768", nullptr, nullptr, nullptr), database, path);
  require(sqlite3_exec(opened, kLimitLogSize, nullptr, nullptr, nullptr), database, path);
  // Connections expect this at first (see Connection::setWaitsForDisk), but a host's SQLite may have another default.
  require(sqlite3_exec(opened, "PRAGMA synchronous = FULL", nullptr, nullptr, nullptr), database, path);
  sqlite3_wal_hook(opened, writeBackLongLog, nullptr);  // replaces SQLite's own, see writeBackLog
  logStatements(opened);
  registerMeasureFunctions(opened);
  registerSearchFunctions(opened);
  return database;
}

int64_t readNumber(const Database& database, const char* sql, const std::string& path) {
  sqlite3_stmt* prepared = nullptr;
  require(sqlite3_prepare_v2(database.get(), sql, -1, &prepared, nullptr), database, path);
  const std::unique_ptr<sqlite3_stmt, decltype(&sqlite3_finalize)> statement(prepared, &sqlite3_finalize);
  const int result = sqlite3_step(prepared);
  if (result != SQLITE_ROW) require(result, database, path);
  return sqlite3_column_int64(prepared, 0);
}

// Checks the format and the size through SQLite, which includes changes that are still in the log. During the
// transaction nobody writes a log back or deletes it.
void requireSound(const Database& database, const std::string& path) {
  require(sqlite3_exec(database.get(), "BEGIN", nullptr, nullptr, nullptr), database, path);
  requireKnownFormat(static_cast<int>(readNumber(database, "PRAGMA user_version", path)), path);
  const int64_t expected =
      readNumber(database, "SELECT page_count * page_size FROM pragma_page_count, pragma_page_size", path);
  sqlite3_file* file = nullptr;
  sqlite3_int64 size = 0;
  sqlite3_file_control(database.get(), "main", SQLITE_FCNTL_FILE_POINTER, &file);
  require(file->pMethods->xFileSize(file, &size), database, path);
  if (size < expected && !hasLog(path))  // the missing pages can be in the log
    throwPathError(error::DatabaseError,
                   fmt::format("The workspace file was cut short: {} of {} bytes are left", size, expected), path);
  require(sqlite3_exec(database.get(), "COMMIT", nullptr, nullptr, nullptr), database, path);
}

// Another client may do the same at this moment, so the format is read again under the lock.
void upgradeFormat(const Database& database, const std::string& path) {
  const auto format = [&] { return static_cast<int>(readNumber(database, "PRAGMA user_version", path)); };
  const auto run = [&](const std::string& sql) {
    require(sqlite3_exec(database.get(), sql.c_str(), nullptr, nullptr, nullptr), database, path);
  };
  if (format() == kFormatVersion) return;
  if (sqlite3_db_readonly(database.get(), "main"))
    throwPathError(error::ReadOnly,
                   "The workspace has an older format, and must first be opened by a user who may write it", path);
  run("BEGIN IMMEDIATE");
  const int current = format();
  requireKnownFormat(current, path);
  for (const std::string_view step : std::span(kUpgradeSteps).subspan(current - kFirstFormat)) run(std::string(step));
  run(fmt::format("PRAGMA user_version = {}; COMMIT", kFormatVersion));
}

// Percent-encodes a path for use in a URI.
std::string escaped(const std::string& path) {
  std::string result;
  for (const unsigned char c : path)
    result +=
        std::isalnum(c) || c == '/' || c == '.' || c == '-' || c == '_' ? std::string(1, c) : fmt::format("%{:02X}", c);
  return result;
}

bool exists(const std::string& path) noexcept { return !access(path.c_str(), F_OK); }

// Whether another client has the file open. Such clients always have both of these files.
bool isInUse(const std::string& path) { return exists(path + "-shm") && exists(path + "-wal"); }

// In WAL mode even a reader creates the -shm and -wal files. If a user without write access created them, they
// would lock out all writers. Such a user therefore uses the existing files read-only. If nobody else has the database
// open, it is opened as immutable, or, if it was copied with its log, with an index of the log in memory.
bool mayWrite(const std::string& path) {
  const std::string folder = path.substr(0, path.rfind('/') + 1);
  return !access(path.c_str(), W_OK) && (isInUse(path) || !access(folder.empty() ? "." : folder.c_str(), W_OK));
}
Database openToRead(const std::string& path, bool isInUse) {
  static const ReadersVfs vfs;
  if (!isInUse && hasLog(path))  // SQLite keeps the index in memory only in this mode
    return connect(path, SQLITE_OPEN_READONLY, vfs.name(), "PRAGMA locking_mode = EXCLUSIVE");
  const char* parameter = isInUse ? "readonly_shm" : "immutable";
  return connect(fmt::format("file:{}?{}=1", escaped(path), parameter), SQLITE_OPEN_READONLY | SQLITE_OPEN_URI,
                 vfs.name());
}

sqlite3_file* findFileWithSharedIndex(const Database& database, const std::string& path) {
  constexpr char kSharesIndex[] =
      "SELECT journal_mode = 'wal' AND locking_mode = 'normal' FROM pragma_journal_mode, pragma_locking_mode";
  sqlite3_file* file = nullptr;
  if (readNumber(database, kSharesIndex, path))
    sqlite3_file_control(database.get(), "main", SQLITE_FCNTL_FILE_POINTER, &file);
  return file;
}

}  // namespace

std::string buildEmptyFile(FileKind kind) {
  const std::string pathForErrors = "a new file";
  const Database database = connect(":memory:", SQLITE_OPEN_READWRITE);
  const std::string sql = fmt::format("PRAGMA application_id = {}; PRAGMA user_version = {}; BEGIN; {}; COMMIT",
                                      kApplicationId, kFormatVersion, schemaTablesSql(kind));
  require(sqlite3_exec(database.get(), sql.c_str(), nullptr, nullptr, nullptr), database, pathForErrors);
  sqlite3_int64 size = 0;
  const std::unique_ptr<unsigned char, decltype(&sqlite3_free)> pages(
      sqlite3_serialize(database.get(), "main", &size, 0), &sqlite3_free);
  if (!pages) throw std::bad_alloc();
  std::string bytes(pages.get(), pages.get() + size);
  bytes[18] = bytes[19] = 2;  // selects WAL mode, which a database in memory cannot be switched to
  return bytes;
}

// Copying the bytes is much faster than creating the system tables each time.
const std::string& emptyOlderFile() {
  static const std::string content = buildEmptyFile(FileKind::Older);
  return content;
}

namespace {

// Returns 0, or the errno of the failure.
int writeAndSync(const std::string& path, std::string_view bytes) noexcept {
  const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644);
  if (file < 0) return errno;
  int cause = 0;
  while (!bytes.empty() && !cause) {
    const ssize_t written = ::write(file, bytes.data(), bytes.size());
    if (written >= 0)
      bytes.remove_prefix(written);
    else if (errno != EINTR)
      cause = errno;
  }
  if (!cause && fsync(file)) cause = errno;
  close(file);
  return cause;
}

bool isLackOfSpace(int cause) noexcept { return cause == ENOSPC || cause == EDQUOT || cause == EFBIG; }

}  // namespace

// xShmMap returns the mapping that the connection already has. The file must not be opened here, because closing a
// descriptor would release all of this process's locks on it.
std::optional<CommitMark> readLatestCommit(sqlite3_file* file) noexcept {
  constexpr int kIndexPageSize = 32768;
  volatile void* page = nullptr;
  if (!file || file->pMethods->xShmMap(file, 0, kIndexPageSize, 0, &page) != SQLITE_OK || !page) return std::nullopt;
  CommitMark mark;
  for (size_t i = 0; i < mark.size(); ++i) mark[i] = static_cast<const volatile uint32_t*>(page)[i];
  return mark;
}

namespace {
thread_local bool mayWait = true;
}
WithoutWaiting::WithoutWaiting() noexcept : outer_(std::exchange(mayWait, false)) {}
WithoutWaiting::~WithoutWaiting() { mayWait = outer_; }

// SQLite's busy handler. SQLite's own one sleeps longer and longer, so that a client that has waited for some time
// loses every race against those that have just come.
int waitForTurn(void* withSharedIndex, int earlierCalls) noexcept {
  using namespace std::chrono;
  constexpr auto kWhileHeld = 5s, kInAll = 60s;
  struct Moment {
    steady_clock::time_point time;
    int calls;
  };
  static thread_local struct {
    Moment start, latestChange, latestCall;
    CommitMark commit;
  } wait;
  if (!mayWait) return 0;
  const CommitMark commit = readLatestCommit(static_cast<sqlite3_file*>(withSharedIndex)).value_or(CommitMark{});
  const Moment now{steady_clock::now(), earlierCalls};
  // Outside a statement, SQLite continues the count of an earlier wait.
  const bool isNew = earlierCalls == 0 || now.time > wait.latestCall.time + 1s;
  if (isNew) wait.start = now;
  if (isNew || commit != wait.commit) wait.latestChange = now;
  wait.latestCall = now;
  wait.commit = commit;
  // Each call has slept for a millisecond, or longer on a busy machine.
  const auto hasPassed = [&](seconds limit, const Moment& since) {
    return now.time >= since.time + limit || milliseconds(now.calls - since.calls) >= limit;
  };
  if (hasPassed(kWhileHeld, wait.latestChange) || hasPassed(kInAll, wait.start)) return 0;
  sqlite3_sleep(1);
  return 1;
}

void writeBackLog(sqlite3* database, int mode) noexcept {
  if (const LogLock writing{database, LogLock::Writer, 1})
    sqlite3_wal_checkpoint_v2(database, "main", mode, nullptr, nullptr);
}

int causeOf(sqlite3* database, int result) noexcept {
  const int code = result & 0xFF, system = sqlite3_system_errno(database);
  // A collation that runs out of memory interrupts the statement. So does a time limit, which Statement::stepWithLimit
  // reports itself.
  if (code == SQLITE_INTERRUPT) return SQLITE_NOMEM;
  const bool isOfFile = code == SQLITE_IOERR || code == SQLITE_CANTOPEN;
  return isOfFile && isLackOfSpace(system) ? SQLITE_FULL : code;
}

bool isWorkspaceFile(const std::string& path) {
  try {
    readHeader(path);
    return true;
  } catch (const Failure&) {
    return false;  // this is a result, not a failure, so it sets no error information
  }
}

OpenedFile openFile(const std::string& path) {
  requireKnownFormat(readHeader(path).version(), path);
  for (int attempts = 0;; ++attempts) {
    const bool canWrite = mayWrite(path), wasInUse = isInUse(path), hadLog = hasLog(path);
    try {
      Database database = canWrite ? connect(path, SQLITE_OPEN_READWRITE) : openToRead(path, wasInUse);
      // If the file is rejected, closing must not checkpoint the log into it.
      sqlite3_db_config(database.get(), SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, int{hasLog(path)}, nullptr);
      requireSound(database, path);
      upgradeFormat(database, path);
      sqlite3_db_config(database.get(), SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 0, nullptr);
      // A user without write access may have a private copy of the log's index.
      sqlite3_file* withSharedIndex = canWrite ? findFileWithSharedIndex(database, path) : nullptr;
      sqlite3_busy_handler(database.get(), waitForTurn, withSharedIndex);
      return {database.release(), withSharedIndex, !canWrite && !wasInUse};
    } catch (const Failure& failure) {
      // A user without write access cannot open the log while another client is creating or deleting it.
      const bool mayPass = !canWrite && failure.result == error::DatabaseError && (wasInUse || hadLog || isInUse(path));
      if (!mayPass || !waitForTurn(nullptr, attempts)) throw;
    }
  }
}

namespace {

// Clients that lock the same file or folder take turns. It must not be a file on which SQLite has locks, because
// closing the descriptor would release them.
class Turn {
 public:
  // Takes over the descriptor, which is -1 if the file could not be opened.
  explicit Turn(int descriptor) noexcept : descriptor_(descriptor) {
    const auto lock = [&] { return TEMP_FAILURE_RETRY(flock(descriptor_, LOCK_EX | LOCK_NB)) ? errno : 0; };
    for (int waits = 0; (problem_ = lock()) == EWOULDBLOCK && waitForTurn(nullptr, waits);) ++waits;
  }
  ~Turn() {
    if (isHeld()) flock(descriptor_, LOCK_UN);  // a process that was forked meanwhile has the descriptor, too
    if (descriptor_ >= 0) close(descriptor_);
  }
  Turn(const Turn&) = delete;
  Turn& operator=(const Turn&) = delete;

  // Both are false if there is no descriptor, or if the file system has no such locks.
  bool isHeld() const noexcept { return !problem_; }
  bool isHeldByAnother() const noexcept { return problem_ == EWOULDBLOCK; }

 private:
  const int descriptor_;
  int problem_;  // an errno value
};

}  // namespace

void closeFile(sqlite3* database) noexcept {
  if (!database) return;
  // The turn is a lock on the log, which exists until the last client has closed the file. SQLite releases its own
  // locks too early. Users without write access cannot open the log here, and do not wait: they could not write it
  // back.
  const Turn turn(open(sqlite3_filename_wal(sqlite3_db_filename(database, "main")), O_RDWR | O_CLOEXEC));
  sqlite3_close_v2(database);
}

namespace {

constexpr const char* kLogSuffixes[] = {"-wal", "-shm", "-journal"};

// A log left by a deleted file of the same name would be applied to the new file. Only the creator whose turn it is may
// remove it, and only while there is no file: otherwise it can be the log of a file that is in use.
void removeOldLogs(const std::string& path, const Turn& turn) {
  for (const char* suffix : kLogSuffixes) {
    const std::string log = path + suffix;
    if (isWorkspaceFile(log))
      throwPathError(error::DatasetExists, "Another workspace has the name that this one's log needs", log);
    const bool isGone = turn.isHeld() ? !unlink(log.c_str()) || errno == ENOENT : !exists(log);
    if (!isGone) throwPathError(error::DatabaseError, "The log of a deleted workspace can't be removed", log);
  }
}

}  // namespace

void createFile(const std::string& path, std::string_view content) {
  if (std::ranges::any_of(kLogSuffixes, [&](const char* suffix) { return path.ends_with(suffix); }))
    throwPathError(error::InvalidName, "A workspace cannot have the name of another one's log", path);
  // The longest name that SQLite needs beside the file.
  if (struct stat journal{}; lstat((path + "-journal").c_str(), &journal) && errno == ENAMETOOLONG)
    throwPathError(error::InvalidName, "The name of the file is too long", path);
  const std::filesystem::path parent = std::filesystem::path(path).parent_path();
  const std::filesystem::path folder = parent.empty() ? "." : parent;
  const auto requireNone = [&](int cause) {
    if (!cause) return;
    if (cause == EEXIST) throwPathError(error::DatasetExists, "A file with this name already exists", path);
    throwPathError(error::DatabaseError,
                   isLackOfSpace(cause) ? "The disk is full" : std::generic_category().message(cause), path);
  };
  const int folderDescriptor = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  const Turn turn(folderDescriptor);
  if (turn.isHeldByAnother())
    throwPathError(error::LockRefused, "Another process is creating a file in the folder", folder);
  if (struct stat existing{}; !lstat(path.c_str(), &existing)) requireNone(EEXIST);
  // The file is built under another name, so that an incomplete file never appears at the path. Only the creator whose
  // turn it is uses the first name, which no user would choose. A file that has it was left by a creator that was
  // killed.
  std::string draft = folder / ".vorn-draft-5e0b3c9a47d14f7e8a62.db";
  const bool isFree = turn.isHeld() && (!unlink(draft.c_str()) || errno == ENOENT);
  if (!isFree) draft = GenerateFileName(folder, ".vorn-draft-", "db");
  const auto remove = [](const std::string* name) { unlink(name->c_str()); };
  const std::unique_ptr<const std::string, decltype(remove)> cleanup(&draft, remove);
  requireNone(writeAndSync(draft, content));
  removeOldLogs(path, turn);
  requireNone(publishNewFile(draft, path));
  // Makes the new name survive a power failure. Not every file system can do this, so a failure is ignored.
  fsync(folderDescriptor);
}

}  // namespace vorn::storage
