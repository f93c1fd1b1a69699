// Files that cannot be opened or written: the error gives the reason, and the file is left unchanged.
#include <dlfcn.h>
#include <sched.h>
#include <sqlite3.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <algorithm>
#include <fstream>
#include <functional>

#include <vorn/workspace_connections.h>

#include "storage/rows.h"
#include "support/disk_syncs.h"
#include "support/environment.h"
#include "support/failing_memory.h"
#include "support/file_content.h"
#include "support/other_process.h"

namespace {
// Zero stands for the real version. A test that sets either variable must reset it, since both
// last as long as the process.
int simulatedVersion = 0;
std::string simulatedOption;  // for this option, sqlite3_compileoption_used returns the opposite of the truth
}  // namespace

// The library calls these functions instead of SQLite's, as it would call those of a host's own copy of SQLite.
extern "C" int sqlite3_libversion_number() {
  // RTLD_NEXT finds the next definition in the search order after this one, which is SQLite's own.
  // Calling the function by its name would recurse without end.
  static const auto next = reinterpret_cast<int (*)()>(dlsym(RTLD_NEXT, "sqlite3_libversion_number"));
  return simulatedVersion ? simulatedVersion : next();
}
extern "C" int sqlite3_compileoption_used(const char* option) {
  static const auto next = reinterpret_cast<int (*)(const char*)>(dlsym(RTLD_NEXT, "sqlite3_compileoption_used"));
  // SQLite answers 0 or 1, and comparing with true inverts that: 0 != true is 1, and 1 != true is
  // 0. For any other option the comparison is with false, which keeps the answer.
  return next(option) != (option == simulatedOption);
}

namespace vorn {
namespace {

using namespace stored;

// Replaces what the file held. The stream is a temporary, so the file is closed and its content
// handed to the system when the statement ends. Errors are not reported, which the full disk test
// relies on.
void writeFile(const std::string& path, const std::string& bytes) {
  std::ofstream(path, std::ios::binary).write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
}
std::string listFolder(const Folder& folder) {
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(folder.file("")))
    names.push_back(entry.path().filename());
  // A directory is listed in no particular order, so the names are sorted to make the result
  // comparable. Each name is followed by a space: one file gives "test.db ", and an empty folder
  // gives "".
  std::ranges::sort(names);
  std::string list;
  for (const std::string& name : names) list += name + " ";
  return list;
}

// A workspace with a table of 500 rows.
void makeWorkspace(const std::string& path) {
  const auto notes = newTable(newWorkspace(path), u"Notes",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"Text", vornFieldTypeString)}));
  const auto rows = openInsert(notes);
  // One buffer serves for all the rows. Its ID is left empty, and the table numbers the rows from
  // 1 to 500. Other tests rely on these IDs, on the count and on the text of 100 letters.
  const auto buffer = newBuffer(notes, {{}, std::u16string(100, u'x')});
  for (int i = 0; i < 500; ++i) EXPECT_EQ(rows->InsertRow(buffer.get(), nullptr), S_OK);
}

TEST(FilesTest, AFailedOpenReportsTheReason) {
  const Folder folder;
  makeWorkspace(folder.file());
  const std::string whole = fileContent(folder.file());
  // Overwrites bytes in a copy of the file without changing its length, so that only the content
  // is wrong.
  const auto with = [&](size_t at, const std::string& bytes) {
    return std::string(whole).replace(at, bytes.size(), bytes);
  };
  // The header of an SQLite file takes 100 bytes. At offset 60 it holds the user version with the
  // highest byte first, so 0, 0, 0, 99 is read as 99, and at offset 68 the application ID. The
  // case "header" ends one byte before the header does, while "damaged" keeps it whole and spoils
  // what follows.
  const struct {
    const char* name;
    std::string bytes;
    HRESULT result;
    const char* text;
  } cases[] = {
      {"empty", "", error::WrongWorkspaceType, "The file is no workspace"},
      {"text", std::string(5000, '-'), error::WrongWorkspaceType, "The file is no workspace"},
      {"foreign", with(68, "abcd"), error::WrongWorkspaceType, "The file is no workspace"},
      {"newer", with(60, {0, 0, 0, 99}), error::DatasetUnknown,
       "written by a newer version (format 99, this one knows "},
      {"older", with(60, {0, 0, 0, 1}), error::DatasetUnknown, "written by an older version (format 1, this"},
      {"cut", whole.substr(0, whole.size() - 1), error::DatabaseError, "cut short"},
      {"half", whole.substr(0, whole.size() / 2), error::DatabaseError, "cut short"},
      {"header", whole.substr(0, 99), error::DatabaseError, "cut short"},
      {"damaged", with(100, std::string(3000, 'x')), error::DatabaseError, "damaged"},
  };
  for (const auto& [name, bytes, result, text] : cases) {
    SCOPED_TRACE(name);
    const std::string path = folder.file(name);
    writeFile(path, bytes);
    Ref<IWorkspace> workspace;
    EXPECT_EQ(create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)->OpenFromFile(wide(path), 0, workspace.out()),
              result);
    const std::string message = lastError();
    EXPECT_NE(message.find(text), std::string::npos) << message;
    EXPECT_NE(message.find(path), std::string::npos) << message;
    // A refused file must keep its bytes, even where SQLite could have repaired or initialized it.
    // An empty file, for example, has to stay empty.
    EXPECT_EQ(fileContent(path), bytes);
    std::filesystem::remove(path);
  }
  // Each case removed its own file, so anything else listed here would be a side file that a
  // failed open left behind.
  EXPECT_EQ(listFolder(folder), "test.db ");
}

TEST(FilesTest, NoFileIsOpenedWithAnUnsuitableSQLite) {
  const Folder folder;
  makeWorkspace(folder.file());
  // SQLite encodes a version as major * 1000000 + minor * 1000 + patch, so 3'037'002 is 3.37.2,
  // just below the required 3.38. The other two cases keep the real version and invert the answer
  // for one option.
  const struct {
    int version;
    const char *option, *fault;
  } cases[] = {{3'037'002, "", "older than version 3.38"},
               {0, "ENABLE_PREUPDATE_HOOK", "compiled without SQLITE_ENABLE_PREUPDATE_HOOK"},
               {0, "THREADSAFE=0", "compiled with SQLITE_THREADSAFE=0"}};
  for (const auto& [version, option, fault] : cases) {
    // Both variables are set in each round, so the fault of one case does not carry over into the
    // next.
    simulatedVersion = version;
    simulatedOption = option;
    EXPECT_EQ(create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)
                  ->OpenFromFile(wide(folder.file()), 0, Ref<IWorkspace>().out()),
              error::DatabaseError);
    EXPECT_NE(lastError().find(fault), std::string::npos) << fault;
  }
  // With the real answers restored, the same process must be able to open the file: a refusal is
  // not remembered.
  simulatedVersion = 0;
  simulatedOption = "";
  EXPECT_TRUE(openWorkspace(folder.file()));
}

// Runs the SQL in a process that is then killed, so the commit is only in the write-ahead log.
void killAfter(const std::string& path, const char* sql) {
  const OtherProcess writer([&](int) {
    sqlite3* database = nullptr;
    return sqlite3_open(path.c_str(), &database) | sqlite3_exec(database, sql, nullptr, nullptr, nullptr);
  });
  EXPECT_EQ(writer.ask(0), SQLITE_OK);
  // When its last connection closes, SQLite copies the log into the file and deletes it. Killing
  // the process while the connection is open prevents that.
  writer.kill();
}

TEST(FilesTest, AFileCanBeOpenedAgainAfterALackOfMemory) {
  const Folder folder;
  newWorkspace(folder.file());
  const auto factory = create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory);
  const BString path = wide(folder.file());
  // The iterator has a descriptor of its own open while it counts. It is included in both counts,
  // so they can still be compared.
  const auto countOpenFiles = [] {
    return std::ranges::distance(std::filesystem::directory_iterator("/proc/self/fd"));
  };
  const auto openBefore = countOpenFiles();
  for (const auto& [kind, step] : {std::pair(Resource::Memory, 1), std::pair(Resource::DatabaseMemory, 7)}) {
    bool wasRefused = true;
    // Each round allows a few more allocations than the one before, for database memory 0, 7, 14
    // and so on, until a round gets by without a refusal. The failure thus moves through the whole
    // course of opening a file.
    for (int32_t allowed = 0; wasRefused; allowed += step) {
      const FailingCalls memory(kind, allowed);
      VARIANT_BOOL isWorkspace = VARIANT_FALSE;
      const HRESULT recognized = factory->IsWorkspace(path, &isWorkspace);
      const HRESULT opened = factory->OpenFromFile(path, 0, Ref<IWorkspace>().out());
      // Both calls draw on the same allowance, so this is read after the second one.
      wasRefused = memory.refused();
      // A lack of memory must be reported as such. It must not look like the answer that the file
      // is no workspace.
      EXPECT_TRUE(isWorkspace || recognized == E_OUTOFMEMORY) << recognized;
      // Success is accepted even after a refusal, since a caller may manage without the memory.
      // E_OUTOFMEMORY is accepted only if something was refused.
      EXPECT_TRUE(opened == S_OK || (wasRefused && opened == E_OUTOFMEMORY)) << lastError();
    }
  }
  // An open that failed halfway must have closed each file it had opened.
  EXPECT_EQ(countOpenFiles(), openBefore);
}

TEST(FilesTest, ANewerVersionIsDetectedInTheWriteAheadLog) {
  const Folder folder;
  makeWorkspace(folder.file());
  // The file itself still carries the old version. Only a reader that takes the log into account
  // sees 99.
  killAfter(folder.file(), "PRAGMA user_version = 99");
  const std::string before = fileContent(folder.file()), log = fileContent(folder.file("test.db-wal"));
  Ref<IWorkspace> workspace;
  EXPECT_EQ(
      create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)->OpenFromFile(wide(folder.file()), 0, workspace.out()),
      error::DatasetUnknown);
  // Comparing inside EXPECT_TRUE keeps a failure from printing the whole binary content. The log
  // must be unchanged too, so the refused open may not merge or delete it.
  EXPECT_TRUE(fileContent(folder.file()) == before);
  EXPECT_TRUE(fileContent(folder.file("test.db-wal")) == log);
}

TEST(FilesTest, AFileThatDoesNotFitItsLogIsRefusedWithAdvice) {
  const Folder folder;
  makeWorkspace(folder.file());
  killAfter(folder.file(), "CREATE TABLE More (A)");
  // The log holds just the pages that its commits changed, so it cannot make up for those that are
  // cut off here.
  std::filesystem::resize_file(folder.file(), 4096);
  Ref<IWorkspace> workspace;
  EXPECT_EQ(
      create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)->OpenFromFile(wide(folder.file()), 0, workspace.out()),
      error::DatabaseError);
  EXPECT_NE(lastError().find("delete its log: " + folder.file("test.db-wal")), std::string::npos);
}

TEST(FilesTest, ANewFileInheritsNothingFromADeletedOne) {
  const Folder folder;
  makeWorkspace(folder.file());
  killAfter(folder.file(), "CREATE TABLE Old (A)");
  Ref<IWorkspace> former;
  // In the first round the deleted file leaves the log of a killed process behind. In the second,
  // the workspace of the first round is still open on the deleted file.
  for (const char* left : {"its log", "an open workspace"}) {
    SCOPED_TRACE(left);
    std::filesystem::remove(folder.file());
    const auto workspace = newWorkspace(folder.file());
    ASSERT_TRUE(workspace) << lastError();
    // In both rounds the former file had a table of this name. Creating it would fail if the new
    // file had taken over anything from the log or from the open workspace.
    EXPECT_TRUE(newTable(workspace, u"Old", newFields({newField(u"A", vornFieldTypeInteger)})));
    // Keeps this workspace open while the next round deletes its file.
    former = workspace;
  }
}

TEST(FilesTest, NoWorkspaceIsTakenForTheLogOfAnother) {
  const Folder folder;
  const auto factory = create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory);
  const auto createNamed = [&](const std::string& name) {
    return factory->Create(wide(folder.file("")), wide(name), nullptr, 0, nullptr);
  };
  // SQLite names its side files by adding these suffixes to the name of the database. A workspace
  // called "trips-wal" would therefore sit where the log of "trips" belongs.
  for (const char* suffix : {"-wal", "-shm", "-journal"}) {
    SCOPED_TRACE(suffix);
    const std::string name = std::string("trips") + suffix, path = folder.file(name.c_str());
    EXPECT_EQ(createNamed(name), error::InvalidName);
    makeWorkspace(folder.file("other"));
    // Such a name cannot be given to a new workspace, but renaming a file can still lead to it.
    // Creating "trips" must then be refused, and must not delete the other workspace as an old
    // log.
    ASSERT_EQ(rename(folder.file("other").c_str(), path.c_str()), 0);
    EXPECT_EQ(createNamed("trips"), error::DatasetExists);
    ASSERT_EQ(rename(path.c_str(), folder.file("other").c_str()), 0);
    // The workspace gets its former name back, and all its rows must still be there.
    EXPECT_EQ(count(openTable(openWorkspace(folder.file("other")), u"Notes")), 500);
    ASSERT_EQ(unlink(folder.file("other").c_str()), 0);
  }
}

TEST(FilesTest, CreatingFailsIfAnOldLogCannotBeRemoved) {
  const Folder folder;
  // A directory cannot be deleted like a file, so it stands in for a log that cannot be removed.
  // The listing below shows that no new file was left beside it.
  std::filesystem::create_directory(folder.file("test.db-wal"));
  EXPECT_EQ(create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)
                ->Create(wide(folder.file("")), BString(u"test.db"), nullptr, 0, nullptr),
            error::DatabaseError);
  EXPECT_EQ(listFolder(folder), "test.db-wal ");
}

TEST(FilesTest, ANameMustLeaveRoomForThoseOfTheLogs) {
  const Folder folder;
  const auto factory = create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory);
  const auto createNamed = [&](size_t length) {
    return factory->Create(wide(folder.file("")), wide(std::string(length, 'n')), nullptr, 0, nullptr);
  };
  // A file name may usually have 255 bytes, and the longest suffix, "-journal", takes 8 of them.
  // So 247 is the longest name that fits, 248 is one too many, and 255 would fit only without its
  // logs.
  for (const size_t length : {248, 255, 256}) {
    EXPECT_EQ(createNamed(length), error::InvalidName);
    EXPECT_NE(lastError().find("too long"), std::string::npos) << lastError();
  }
  EXPECT_EQ(listFolder(folder), "");
  ASSERT_EQ(createNamed(247), S_OK) << lastError();
  const auto notes = newTable(openWorkspace(folder.file(std::string(247, 'n').c_str())), u"Notes",
                              newFields({newField(u"ID", vornFieldTypeOID)}));
  // Locking a schema needs a side file as well, so this shows that its name also fits.
  EXPECT_EQ(query<ISchemaLock>(notes)->ChangeSchemaLock(vornExclusiveSchemaLock), S_OK) << lastError();
}

TEST(FilesTest, CreatingNamesATemporaryFolderThatIsMissing) {
  const Folder folder;
  // This folder is never created. Without a folder argument, Create falls back on the temporary
  // one, and its error has to name the path.
  const EnvironmentVariable temporary("TMPDIR", folder.file("missing"));
  EXPECT_TRUE(failed(create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)
                         ->Create(nullptr, BString(u"test.db"), nullptr, 0, nullptr)));
  EXPECT_NE(lastError().find(folder.file("missing")), std::string::npos) << lastError();
}

TEST(FilesTest, CreatingLeavesTheUsersFilesAlone) {
  const Folder folder;
  for (const char* name : {".draft", ".draft.db", ".draft-1.db"}) writeFile(folder.file(name), "mine");
  newWorkspace(folder.file("new.db"));
  // The three files are still there, and no temporary file of the creation is left. A hyphen sorts
  // before a dot, which puts ".draft-1.db" ahead of ".draft.db".
  EXPECT_EQ(listFolder(folder), ".draft .draft-1.db .draft.db new.db ");
}

TEST(FilesTest, ANewFileSurvivesAPowerFailure) {
  const Folder folder;
  // Earlier tests in this process may have synced as well, so only the difference counts.
  const int before = diskSyncs();
  check(create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)
            ->Create(wide(folder.file("")), BString(u"test.db"), withoutCatalog().get(), 0, nullptr));
  EXPECT_EQ(diskSyncs() - before, 2) << "one for its content, and one for its name in the folder";
}

TEST(FilesTest, AKilledCreatorLeavesNothingForGood) {
  const Folder folder;
  {
    const OtherProcess creator([&](int) {
      const rlimit limit{10'000, 10'000};
      EXPECT_EQ(setrlimit(RLIMIT_FSIZE, &limit), 0);  // the system kills a process that writes more
      newOlderWorkspace(folder.file());
      return 0;
    });
    // A killed process gives no answer, so the call is started without asking for its result. The
    // block ends the life of the creator before the folder is listed.
    creator.start(0);
  }
  // Without a remnant here, the rest of the test would prove nothing. The next creation in the
  // same folder has to clear it away.
  EXPECT_NE(listFolder(folder), "");
  newWorkspace(folder.file());
  EXPECT_EQ(listFolder(folder), "test.db ");
}

TEST(FilesTest, TheLogShrinksAfterALongSearch) {
  const Folder folder;
  makeWorkspace(folder.file());
  const auto notes = openTable(openWorkspace(folder.file()), u"Notes");
  auto running = search(openTable(openWorkspace(folder.file(), CLSID_ServerWorkspaceFactory), u"Notes"));
  // Fetching a row makes sure that the search has begun to read. SQLite cannot start its log over
  // while a reader still needs it, so the log grows with each insert that follows.
  next(running);
  constexpr size_t kRow = 1 << 20, kRows = 40;
  for (size_t i = 0; i < kRows; ++i) insert(notes, {{}, std::u16string(kRow, u'x')});
  const auto logSize = [&] { return std::filesystem::file_size(folder.file("test.db-wal")); };
  // Forty rows of 1 MiB each make at least 40 MiB of log.
  EXPECT_GT(logSize(), kRows * kRow);
  // Releasing the cursor ends the read. A few short writes must then be enough to bring the log
  // below 20 MiB.
  running = nullptr;
  for (int i = 0; i < 3; ++i) insert(notes, {{}, u"short"});
  EXPECT_LT(logSize(), kRows * kRow / 2);
}

TEST(FilesTest, ASearchFailsWhereTheFileIsDamaged) {
  const Folder folder;
  makeWorkspace(folder.file());
  std::string bytes = fileContent(folder.file());
  // Overwrites the last 4096 bytes with zeros. The length stays the same, so the file does not
  // count as cut short, and the damage shows only when a search reaches it.
  writeFile(folder.file(), bytes.replace(bytes.size() - 4096, 4096, 4096, '\0'));
  const auto rows = search(openTable(openWorkspace(folder.file()), u"Notes"));
  Ref<IRow> row;
  HRESULT result = S_OK;
  // The rows before the damage must still arrive complete and in order. The loop ends with the
  // first result that is not S_OK, which must be the error and not the regular end of the rows.
  for (int64_t oid = 1; (result = rows->NextRow(row.out())) == S_OK; ++oid) EXPECT_EQ(oidOf(row), oid);
  EXPECT_EQ(result, error::DatabaseError);
  EXPECT_NE(lastError().find("damaged"), std::string::npos);
  EXPECT_EQ(rows->NextRow(row.out()), error::DatabaseError) << "the cursor does not restart";
}

TEST(FilesTest, AShapeOfUnknownTypeIsReportedAsDamaged) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto table = query<ITable>(
      newFeatureClass(workspace, u"Places",
                      newFields({newField(u"ID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint)})));
  insert(table, {});
  // SQL puts the bytes straight into the column, without a geometry object in between. Reading the
  // row is then the first time they are interpreted as a shape.
  ASSERT_EQ(workspace->ExecuteSQL(BString(u"UPDATE Places SET Shape = x'FFFFFFFFFFFFFFFF'")), S_OK) << lastError();
  Ref<IRow> row;
  EXPECT_EQ(table->GetRow(1, row.out()), error::DatabaseError);
  EXPECT_NE(lastError().find("damaged"), std::string::npos);
}

// File permissions do not apply to root. Any other user has no privileges to drop.
void dropPrivileges() {
  if (geteuid()) return;
  // For root, setuid changes the real, effective and saved user, so there is no way back. Call
  // this only in another process. Calling it again there does nothing, since the user is no longer
  // root.
  EXPECT_EQ(setuid(65534), 0);
}

// Runs first in a writable directory, then in a read-only one.
TEST(FilesTest, AReadOnlyFileRejectsEveryWrite) {
  const Folder folder;
  const OtherProcess reader([&](int) -> int64_t {
    dropPrivileges();
    const auto workspace = openWorkspace(folder.file());
    // No row count is negative, so -1 cannot pass for the expected 500.
    if (!workspace) return -1;
    const auto notes = openTable(workspace, u"Notes");
    // Starts with the wrong answer, so a call that leaves the variable alone fails the test.
    VARIANT_BOOL can = VARIANT_TRUE;
    EXPECT_EQ(query<IDataset>(notes)->CanDelete(&can), S_OK);
    EXPECT_FALSE(can);
    Variant oid;
    const auto buffer = newBuffer(notes, {{}, u"new"});
    // The writes are functions, so that each one runs in the loop below, right before its own
    // error message is read.
    const std::function<HRESULT()> writes[] = {
        [&] { return openInsert(notes, false)->InsertRow(buffer.get(), oid.out()); },
        [&] { return openInsert(notes)->InsertRow(buffer.get(), oid.out()); },
        [&] { return next(update(notes))->Delete(); },
        [&] { return notes->UpdateSearchedRows(nullptr, buffer.get()); },
        [&] { return notes->CreateRow(Ref<IRow>().out()); },
        [&] { return notes->DeleteSearchedRows(nullptr); },
        [&] { return notes->AddField(newField(u"More", vornFieldTypeInteger).get()); },
        [&] { return query<IDataset>(notes)->Delete(); },
        [&] { return workspace->ExecuteSQL(BString(u"DELETE FROM Notes")); },
        [&] { return query<ITransactions>(workspace)->StartTransaction(); },
    };
    for (const auto& write : writes) {
      // The difference of the pointers is the index of the write that failed.
      EXPECT_EQ(write(), error::ReadOnly) << &write - writes;
      EXPECT_NE(lastError().find("can only be read: " + folder.file()), std::string::npos);
    }
    return count(notes);
  });
  makeWorkspace(folder.file());
  const std::string before = fileContent(folder.file());
  chmod(folder.file().c_str(), 0444);
  // In the writable directory the reader could create side files but must not. In the read-only
  // one it has to manage without them.
  for (const int mode : {0777, 0555}) {
    chmod(folder.file("").c_str(), mode);
    EXPECT_EQ(reader.ask(0), 500) << mode;
    EXPECT_EQ(fileContent(folder.file()), before);
    EXPECT_EQ(listFolder(folder), "test.db ");
  }
  // In a directory without write permission, an ordinary user could not delete the files when the
  // test is over.
  chmod(folder.file("").c_str(), 0755);
}

TEST(FilesTest, EveryoneWhoMayWriteAFileCanLockItsSchemas) {
  const Folder folder;
  const OtherProcess colleague([&](int) {
    dropPrivileges();
    const auto notes = openTable(openWorkspace(folder.file()), u"Notes");
    return query<ISchemaLock>(notes)->ChangeSchemaLock(vornExclusiveSchemaLock);
  });
  makeWorkspace(folder.file());
  chmod(folder.file().c_str(), 0666);
  chmod(folder.file("").c_str(), 0777);
  const auto lock = query<ISchemaLock>(openTable(openWorkspace(folder.file()), u"Notes"));
  // The first locker runs as another user than the colleague if the test runs as root. Whatever
  // file records the lock must be usable by both.
  EXPECT_EQ(lock->ChangeSchemaLock(vornExclusiveSchemaLock), S_OK) << lastError();
  EXPECT_EQ(colleague.ask(0), error::LockRefused);
  // Going back to a shared lock must be enough for the colleague. The first process still has the
  // table open.
  EXPECT_EQ(lock->ChangeSchemaLock(vornSharedSchemaLock), S_OK) << lastError();
  EXPECT_EQ(colleague.ask(0), S_OK);
}

TEST(FilesTest, ALackOfFileDescriptorsIsNoLackOfPermission) {
  const Folder folder;
  makeWorkspace(folder.file());
  const auto notes = openTable(openWorkspace(folder.file()), u"Notes");
  const auto addField = [&] { return notes->AddField(newField(u"More", vornFieldTypeInteger).get()); };
  rlimit before{};
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
  // With a soft limit of zero, no further file can be opened, while those already open keep
  // working. The hard limit stays, because an ordinary user could not raise it again.
  const rlimit none{0, before.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  const HRESULT result = addField();
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &before), 0);  // the sanitizer's checks open files, too
  const std::string reason = lastError();
  EXPECT_EQ(result, error::DatabaseError);
  EXPECT_NE(reason.find("Too many open files"), std::string::npos) << reason;
  // The failed attempt must leave no trace: the same object adds the same field once files can be
  // opened again.
  EXPECT_EQ(addField(), S_OK) << lastError();
}

// FAT has no hard links, and over NFS a file cannot be renamed on condition that the new name is free.
TEST(FilesTest, NewFilesGetTheirNamesOnEachFileSystem) {
  // Each round refuses all calls of one kind, so that creating the workspace, its locks and a
  // connection file has to find another way.
  for (const Resource missing : {Resource::HardLink, Resource::ConditionalRename}) {
    const Folder folder;
    const FailingCalls unsupported(missing, 0);
    makeWorkspace(folder.file());
    const auto notes = openTable(openWorkspace(folder.file()), u"Notes");
    EXPECT_EQ(query<ISchemaLock>(notes)->ChangeSchemaLock(vornExclusiveSchemaLock), S_OK) << lastError();
    const auto writer = create<IConnectionFileWriter>(CLSID_LocalWorkspaceFactory);
    const auto properties = ask(*openWorkspace(folder.file()), &IWorkspace::get_ConnectionProperties);
    // The second attempt finds the name taken. It must be refused without overwriting the file,
    // even where the system offers no single call for that.
    for (const HRESULT result : {S_OK, error::DatasetExists})
      EXPECT_EQ(writer->WriteConnectionFile(properties.get(), wide(folder.file("a.xun")), VARIANT_FALSE, nullptr),
                result)
          << lastError();
    EXPECT_EQ(listFolder(folder), "a.xun test.db test.db-locks test.db-shm test.db-wal ");
  }
}

// Any side file that the reader created would lock out the database's owner.
TEST(FilesTest, AReadOnlyUserNeverBlocksAWriter) {
  if (geteuid()) GTEST_SKIP() << "Only root can become another user.";
  const Folder folder;
  // The reader keeps its workspace and table from one step to the next. Open replaces them and
  // then goes on to count the rows, so it returns a count as well.
  enum { Open, Count, Close };
  Ref<IWorkspace> workspace;
  Ref<ITable> notes;
  const OtherProcess reader([&](int step) -> int64_t {
    if (step == Open) {
      dropPrivileges();
      workspace = openWorkspace(folder.file());
      notes = openTable(workspace, u"Notes");
    }
    if (step == Close) {
      notes = nullptr;
      workspace = nullptr;
      return S_OK;
    }
    int64_t rows = 0;
    const HRESULT counted = notes->RowCount(nullptr, &rows);
    // Error codes are negative, so they cannot be confused with a number of rows.
    return failed(counted) ? counted : rows;
  });
  makeWorkspace(folder.file());
  chmod(folder.file("").c_str(), 0777);
  EXPECT_EQ(reader.ask(Open), 500);
  // Each write opens a workspace of its own and releases it again. It returns the ID of the new
  // row, which here equals the number of rows, as none is ever deleted.
  const auto write = [&] { return insert(openTable(openWorkspace(folder.file()), u"Notes"), {{}, u"new"}); };
  EXPECT_EQ(write(), 501);
  EXPECT_EQ(reader.ask(Count), error::DatabaseError) << "the file has changed since the reader opened it";
  EXPECT_EQ(reader.ask(Open), 501) << "the old objects prevent opening the new file";
  {
    // While this workspace stays open, the following write remains in the log and does not reach
    // the file itself.
    const auto writer = openWorkspace(folder.file());
    EXPECT_EQ(write(), 502);
    EXPECT_EQ(reader.ask(Count), error::DatabaseError) << "the change is only in the log";
    EXPECT_EQ(reader.ask(Open), 502);
    EXPECT_EQ(reader.ask(Close), S_OK);
  }

  // Now a workspace is open before the reader opens the file, so the log exists from the start.
  // The reader can follow it and counts 504 without opening the file again.
  const auto own = openWorkspace(folder.file());
  EXPECT_EQ(write(), 503);
  EXPECT_EQ(reader.ask(Open), 503);
  EXPECT_EQ(write(), 504);
  EXPECT_EQ(reader.ask(Count), 504);
  EXPECT_EQ(reader.ask(Close), S_OK);
  // With the reader gone, the owner must still be able to write.
  EXPECT_EQ(write(), 505);
}

// A writer that finds the header of the log's index half-written can write it again. Readers have to wait.
TEST(FilesTest, AReadOnlyUserWaitsWhileTheLogsIndexIsWritten) {
  const Folder folder;
  enum { Open, Read };
  Ref<ITable> notes;
  const OtherProcess reader([&](int step) {
    if (step == Open) {
      dropPrivileges();
      notes = openTable(openWorkspace(folder.file()), u"Notes");
    }
    return count(notes);
  });
  makeWorkspace(folder.file());
  chmod(folder.file("").c_str(), 0755);
  sqlite3* database = nullptr;
  EXPECT_EQ(sqlite3_open(folder.file().c_str(), &database), SQLITE_OK);
  // Reading the schema makes this connection open the log and its index, and keeps them in place
  // for the reader.
  EXPECT_EQ(sqlite3_exec(database, "SELECT 1 FROM sqlite_schema", nullptr, nullptr, nullptr), SQLITE_OK);
  EXPECT_EQ(reader.ask(Open), 500);
  sqlite3_file* file = nullptr;
  sqlite3_file_control(database, "main", SQLITE_FCNTL_FILE_POINTER, &file);
  void volatile* index = nullptr;
  // Maps the first 32768 bytes of the log's index, which begin with its header. The zero before
  // the last argument tells SQLite not to create the region if it is missing.
  ASSERT_EQ(file->pMethods->xShmMap(file, 0, 32768, 0, &index), SQLITE_OK);
  auto& firstWord = *static_cast<volatile uint32_t*>(index);
  // Inverting one word makes the header invalid, as if a writer had stopped in the middle of it.
  // The pointer is volatile because another process reads the same memory.
  firstWord = ~firstWord;
  // The reader is only started, since this process has to restore the header while the reader
  // waits for it.
  reader.start(Read);
  sqlite3_sleep(20);
  // Inverting the word a second time restores its exact value. The reader must then finish with
  // all 500 rows and no error.
  firstWord = ~firstWord;
  EXPECT_EQ(reader.finish(), 500);
  sqlite3_close(database);
}

// The file was copied with its log while it was in use, or a killed client has left only the log's index.
TEST(FilesTest, AReadOnlyUserReadsAFileWithOneOfItsLogs) {
  if (geteuid()) GTEST_SKIP() << "Only root can become another user.";
  const Folder folder;
  enum { Open, Count };
  Ref<ITable> notes;
  const OtherProcess reader([&](int step) -> int64_t {
    if (step == Open) {
      dropPrivileges();
      // The old table must be released before the file is opened again, or its connection would
      // still be in use.
      notes = nullptr;
      notes = openTable(openWorkspace(folder.file()), u"Notes");
    }
    int64_t rows = 0;
    const HRESULT counted = notes->RowCount(nullptr, &rows);
    return failed(counted) ? counted : rows;
  });
  makeWorkspace(folder.file());
  // The killed process has deleted 200 rows, but only in the log. Without the log they are back,
  // which gives 500 and also lets the second case start from 500. If only the index is missing,
  // the log still counts, which gives 300.
  const struct {
    const char *missing, *files;
    int64_t rows;
  } cases[] = {{"test.db-wal", "test.db test.db-shm ", 500}, {"test.db-shm", "test.db test.db-wal ", 300}};
  for (const auto& [missing, files, rows] : cases) {
    killAfter(folder.file(), "DELETE FROM Notes WHERE ID > 300");
    std::filesystem::remove(folder.file(missing));
    for (const int mode : {0777, 0555}) {
      chmod(folder.file("").c_str(), mode);
      EXPECT_EQ(reader.ask(Open), rows);
      EXPECT_EQ(listFolder(folder), files) << "a log that the reader creates locks out the owner";
    }
  }
  chmod(folder.file("").c_str(), 0755);
  const auto workspace = openWorkspace(folder.file());
  // The owner takes over the remaining log with its 300 rows and adds one, so the reader has to
  // find 301 after opening the file again.
  insert(openTable(workspace, u"Notes"), {{}, u"new"});
  EXPECT_EQ(reader.ask(Count), error::DatabaseError) << "the file has changed since the reader opened it";
  EXPECT_EQ(reader.ask(Open), 301);
}

TEST(FilesTest, AReadOnlyUserReadsCurrentRowsWhileOthersComeAndGo) {
  const Folder folder;
  constexpr int kWrites = 150;
  const OtherProcess writer([&](int) {
    // Each insert opens and releases its own workspace, so the logs may come and go 150 times
    // while the reader is at work.
    for (int i = 0; i < kWrites; ++i) insert(openTable(openWorkspace(folder.file()), u"Notes"), {{}, u"new"});
    return 0;
  });
  const OtherProcess reader([&](int) {
    dropPrivileges();
    int64_t rows = 500;
    // Ends when the reader has seen all 650 rows. A failed expectation ends it too, as the count
    // might otherwise never get there.
    for (int64_t last = 0; rows < 500 + kWrites && !testing::Test::HasFailure(); last = rows) {
      const auto workspace = openWorkspace(folder.file());
      if (!workspace) break;
      // Another client may write between these calls. They fail then, but never return old rows.
      Ref<ITable> notes;
      // After a failure the count is set back to the last good one, so the loop tries again and
      // the comparison below still holds.
      if (failed(query<IWorkspaceOpen>(workspace)->OpenTable(BString(u"Notes"), notes.out())) ||
          failed(notes->RowCount(nullptr, &rows)))
        rows = last;
      EXPECT_GE(rows, last);
    }
    return rows;
  });
  makeWorkspace(folder.file());
  chmod(folder.file("").c_str(), 0755);
  writer.start(0);
  reader.start(0);
  EXPECT_EQ(writer.finish(), 0);
  EXPECT_EQ(reader.finish(), 500 + kWrites);
}

// Mounts a file system of the given size on the directory, visible only to this process.
bool makeSmallDisk(const std::string& path, const char* size) {
  // The IDs are read before the new namespace exists. Inside it, they would appear as unmapped
  // until the maps are written.
  const uid_t user = geteuid();
  const gid_t group = getegid();
  // Mounting needs privileges. An ordinary user gets them by entering a user namespace of his own,
  // which some systems forbid.
  if (unshare(user ? CLONE_NEWUSER | CLONE_NEWNS : CLONE_NEWNS)) return false;
  if (user) {  // without a mapping, the user could not create files in the new namespace
    // The kernel lets an ordinary user write the group map only after setgroups has been denied. A
    // line such as "0 1000 1" maps the one ID 1000 outside to 0 inside.
    writeFile("/proc/self/setgroups", "deny");
    writeFile("/proc/self/uid_map", "0 " + std::to_string(user) + " 1");
    writeFile("/proc/self/gid_map", "0 " + std::to_string(group) + " 1");
  }
  // The first mount makes all mount points private, so that the second one does not spread to the
  // rest of the system.
  return !mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) && !mount("none", path.c_str(), "tmpfs", 0, size);
}

TEST(FilesTest, AFullDiskLeavesTheFileUnchanged) {
  const Folder folder;
  // Runs in another process, because the new namespace would otherwise affect the tests that
  // follow.
  const OtherProcess process([&](int) {
    if (!makeSmallDisk(folder.file(""), "size=1m")) return false;
    makeWorkspace(folder.file());
    const std::string before = fileContent(folder.file()), closed = folder.file("closed.db");
    // This copy is never open during the writes below. It shows later what happens when a file is
    // opened on a full disk.
    writeFile(closed, before);
    const auto workspace = openWorkspace(folder.file());
    const auto notes = openTable(workspace, u"Notes");
    const std::string ballast = folder.file("ballast");
    // The ballast is as large as the whole disk, so writing it stops when the last free block is
    // used.
    writeFile(ballast, std::string(1 << 20, ' '));

    const auto transactions = query<ITransactions>(workspace);
    const auto buffer = newBuffer(notes, {{}, std::u16string(100000, u'y')});
    const auto add = [&](bool buffered) { return openInsert(notes, buffered)->InsertRow(buffer.get(), nullptr); };
    Ref<ITable> table;
    const std::function<HRESULT()> writes[] = {
        [&] { return add(false); },
        [&] {
          const auto row = getRow(notes, 1);
          setValue(row, 1, u"changed");
          return row->Store();
        },
        [&] {
          // A buffered insert succeeds at first, and the lack of space shows only when the buffer
          // is flushed.
          const auto rows = openInsert(notes);
          EXPECT_EQ(rows->InsertRow(buffer.get(), nullptr), S_OK);
          return rows->Flush();
        },
        [&] { return workspace->ExecuteSQL(BString(u"UPDATE Notes SET Text = Text || 'more'")); },
        [&] { return notes->AddField(newField(u"More", vornFieldTypeInteger).get()); },
        [&] {
          return query<IWorkspaceOpen>(workspace)->CreateTable(BString(u"Letters"),
                                                               newFields({newField(u"ID", vornFieldTypeOID)}).get(),
                                                               nullptr, nullptr, nullptr, table.out());
        },
        [&] {
          // Within the transaction each step succeeds, and only the commit fails. It must then
          // bring back the 500 deleted rows and drop the new field.
          EXPECT_EQ(transactions->StartTransaction(), S_OK);
          EXPECT_EQ(notes->DeleteSearchedRows(nullptr), S_OK);
          EXPECT_EQ(notes->AddField(newField(u"More", vornFieldTypeInteger).get()), S_OK);
          return transactions->CommitTransaction();
        },
    };
    for (const auto& write : writes) {
      SCOPED_TRACE(&write - writes);
      EXPECT_EQ(write(), error::DatabaseError);
      const std::string message = lastError();
      EXPECT_NE(message.find("The disk is full. The change was undone."), std::string::npos) << message;
      EXPECT_FALSE(fieldOf(notes, u"More"));
      // The first count shows that no text was changed, and the second that no row was added or
      // lost.
      EXPECT_EQ(count(notes, where(u"Text = '" + std::u16string(100, u'x') + u"'")), 500);
      EXPECT_EQ(count(notes), 500);
    }
    const auto factory = create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory);
    EXPECT_EQ(factory->Create(wide(folder.file("")), BString(u"new.db"), nullptr, 0, nullptr), error::DatabaseError);
    EXPECT_NE(lastError().find("The disk is full"), std::string::npos);
    EXPECT_FALSE(std::filesystem::exists(folder.file("new.db")));
    // Opening needs space, too. The error must give the full disk as its reason, and the copy must
    // keep its content.
    EXPECT_EQ(factory->OpenFromFile(wide(closed), 0, Ref<IWorkspace>().out()), error::DatabaseError);
    EXPECT_NE(lastError().find("The disk is full"), std::string::npos);
    EXPECT_TRUE(fileContent(closed) == before);
    EXPECT_TRUE(fileContent(folder.file()) == before);

    std::filesystem::remove(ballast);
    // The same objects have to work again once there is space, without being opened anew. That the
    // table Letters can be created shows that its failed creation left nothing behind.
    EXPECT_EQ(add(false), S_OK) << lastError();
    EXPECT_TRUE(newTable(workspace, u"Letters", newFields({newField(u"ID", vornFieldTypeOID)})));
    EXPECT_EQ(count(notes), 501);
    return true;
  });
  if (!process.ask(0)) GTEST_SKIP() << "cannot mount a tmpfs here";
}

}  // namespace
}  // namespace vorn
