// Threads of several processes work on one file at random, and some of the processes are killed. In the end the file
// holds exactly what the clients had stored successfully, and nobody was refused anything.
//
// The test takes some seconds. To run it for longer, or with other random numbers:
//
//   VORN_CLIENTS_SECONDS=600 VORN_CLIENTS_SEED=7 ./dev quick storage ManyClients
#include <fmt/format.h>

#include <chrono>
#include <fstream>
#include <iostream>
#include <map>
#include <random>
#include <thread>

#include "storage/rows.h"
#include "support/other_process.h"

namespace vorn {
namespace {

using namespace stored;
using std::chrono::milliseconds, std::chrono::seconds, std::chrono::steady_clock;

constexpr int kThreads = 2, kProcesses = 4;

// A variable that is set but doesn't start with a number counts as 0, as atoi returns that.
int32_t fromEnvironment(const char* name, int32_t otherwise) {
  const char* value = std::getenv(name);
  return value ? std::atoi(value) : otherwise;
}

// What one client has stored. A positive key is a row of the table "Shared" and its value. A negative key is a table of
// the client's own, and one more than its number of rows. A value of 0 means that there is no such row or table.
using Contents = std::map<int32_t, int32_t>;

void addTo(const Contents& changes, Contents& contents) {
  // The casts to void give both branches the same type, which the conditional operator needs.
  for (const auto& [key, value] : changes) value ? void(contents[key] = value) : void(contents.erase(key));
}

// Key -2 of client 5 is the table Own5_2.
std::u16string ownTable(int32_t client, int32_t key) { return toUtf16(fmt::format("Own{}_{}", client, -key)); }

// A client's record of its work, in a file that outlives it.
class Journal {
 public:
  explicit Journal(const std::string& path) : file_(path) {}
  // Writes the planned changes without ending the line, for example "12 40 -1 2 ". The flush hands
  // them to the system before the client touches the database, so they survive a kill. One of the
  // three methods below then ends the line.
  void plan(const Contents& changes) {
    for (const auto& [key, value] : changes) file_ << key << ' ' << value << ' ';
    file_ << std::flush;
  }
  void confirm() { file_ << "done" << std::endl; }
  void abandon() { file_ << "undone" << std::endl; }
  void fail() { file_ << "failed" << std::endl; }

  // What the file may hold after the client has ended: one of these.
  struct Outcome {
    Contents before, after;
  };
  // Replays the log. Lines that end in "done" change the contents, and those that end in "undone"
  // don't. A last line without its end leaves open whether the change took place, so both states
  // are returned.
  static Outcome read(const std::string& path) {
    Contents contents;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
      Contents changes;
      // Reads pairs until the closing word, which isn't a number and so ends the loop.
      std::istringstream words(line);
      for (int32_t key = 0, value = 0; words >> key >> value;) changes[key] = value;
      const bool hasFailed = line.ends_with("failed");
      EXPECT_FALSE(hasFailed) << path;
      if (file.eof() || hasFailed) {  // the client was killed before it could write how this change ended
        Contents after = contents;
        addTo(changes, after);
        return {contents, after};
      }
      // The space matters: without it, "undone" would match too.
      if (line.ends_with(" done")) addTo(changes, contents);
    }
    // Each change has a known end, so there is just one possible outcome.
    return {contents, contents};
  }

 private:
  std::ofstream file_;
};

// Works on one file and remembers in contents_ what it must hold. A client touches just the rows
// with its own number and tables of its own, so contents_ predicts what it reads even while others
// write to the same file.
class Client {
 public:
  Client(const Folder& folder, int32_t number, uint32_t seed)
      : folder_(folder),
        number_(number),
        journal_(folder.file(fmt::format("{}.log", number).c_str())),
        random_(seed + number) {}

  // Stops at the first failure, which is reported by the helpers that the client calls.
  void workUntil(steady_clock::time_point end) {
    createFile();
    while (steady_clock::now() < end && !testing::Test::HasFailure()) {
      // Picks one of the two factories by chance for each session, so clients that use either of
      // them meet on the same file.
      workspace_ = openWorkspace(folder_.file(), below(2) ? CLSID_LocalWorkspaceFactory : CLSID_ServerWorkspaceFactory);
      if (!workspace_) break;
      shared_ = openTable(workspace_, u"Shared");
      // A session has 0 to 19 steps, and about three in four of them are changes.
      for (int steps = below(20); steps > 0 && !testing::Test::HasFailure(); --steps) below(4) ? change() : read();
      shared_ = nullptr;
      workspace_ = nullptr;
    }
    // The client runs in a child process, so the log carries the failure to the test, where
    // Journal::read reports it. If a planned change is still open, this word ends its line.
    if (testing::Test::HasFailure()) journal_.fail();
  }

 private:
  // Gives 0 to limit - 1. The limit must be positive, as it is a divisor.
  int32_t below(int32_t limit) { return static_cast<int32_t>(random_() % limit); }

  // Every client tries to be the first.
  void createFile() {
    const auto factory = create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory);
    // Losing the race is fine: the file then exists, and the client goes on with it. The same
    // holds for the table below, which another client may have added in the meantime.
    const HRESULT created = factory->Create(wide(folder_.file("")), BString(u"test.db"), nullptr, 0, nullptr);
    EXPECT_TRUE(created == S_OK || created == error::DatasetExists) << lastError();
    const auto fields =
        newFields({newField(u"ID", vornFieldTypeOID), newField(u"Client", vornFieldTypeInteger),
                   newField(u"Number", vornFieldTypeInteger), newField(u"Value", vornFieldTypeInteger)});
    const HRESULT added =
        query<IWorkspaceOpen>(openWorkspace(folder_.file()))
            ->CreateTable(BString(u"Shared"), fields.get(), nullptr, nullptr, nullptr, Ref<ITable>().out());
    EXPECT_TRUE(added == S_OK || added == error::TableExists) << lastError();
  }

  void read() {
    Contents rows;
    const auto cursor = search(shared_, where(toUtf16(fmt::format("Client = {}", number_))));
    while (const auto row = next(cursor)) rows[valueOf(row, 2).lVal] = valueOf(row, 3).lVal;
    // The keys are sorted, so the part after 0 holds the rows of Shared. The loop below handles
    // the negative keys, which come first, and stops at the first positive one.
    EXPECT_EQ(rows, Contents(contents_.upper_bound(0), contents_.end()));
    for (const auto& [key, value] : contents_) {
      if (key > 0) break;
      EXPECT_EQ(count(openTable(workspace_, ownTable(number_, key).c_str())), value - 1);
    }
  }

  void change() {
    enum { Alone, InTransaction, InEditSession, Undone, kWays };
    const int way = below(kWays);
    Contents changes;
    // Without a transaction each change is committed by itself. A plan of several could then be
    // half done after a kill, which neither outcome of the journal describes, so Alone makes just
    // one.
    for (int changed = way == Alone ? 1 : 1 + below(4); changed > 0; --changed) {
      // Four in five keys are rows 1 to 50, the others tables -1 to -3. If a key comes up twice,
      // the later value replaces the earlier one, so each key is changed once.
      const int32_t key = below(5) ? 1 + below(50) : -1 - below(3);
      const int32_t old = contents_.contains(key) ? contents_[key] : 0;
      // A row that exists gets 0 to 99, where 0 deletes it; a new one gets 1 to 99. A missing
      // table goes from 0 to 1, which creates it empty. An existing one mostly grows by a row, for
      // example from 3 to 4 for its third row, and is otherwise dropped.
      changes[key] = key > 0 ? (old ? below(100) : 1 + below(99)) : old == 0 || below(4) ? old + 1 : 0;
    }
    // Must come before the first change to the file. Otherwise a kill could leave changes that the
    // log doesn't know.
    journal_.plan(changes);
    const auto transactions = query<ITransactions>(workspace_);
    const auto edit = query<IWorkspaceEdit>(workspace_);
    if (way == InEditSession) {
      EXPECT_EQ(edit->StartEditing(), S_OK) << lastError();
      EXPECT_EQ(edit->StartEditOperation(), S_OK) << lastError();
    } else if (way != Alone) {
      EXPECT_EQ(transactions->StartTransaction(), S_OK) << lastError();
    }
    // store() looks up in contents_ what exists, so contents_ keeps the old state until the whole
    // change has succeeded.
    for (const auto& [key, value] : changes) store(key, value);
    if (way == InEditSession) {
      EXPECT_EQ(edit->StopEditOperation(), S_OK) << lastError();
      EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
    } else if (way != Alone) {
      EXPECT_EQ(way == Undone ? transactions->AbortTransaction() : transactions->CommitTransaction(), S_OK)
          << lastError();
    }
    // Leaves the line in the log open for workUntil, which ends it with "failed".
    if (testing::Test::HasFailure()) return;
    if (way == Undone) return journal_.abandon();
    journal_.confirm();
    addTo(changes, contents_);
  }

  // Brings one key to its new value. For a table, a missing key means create, a value other than 0
  // means add one row, and 0 means delete the table.
  void store(int32_t key, int32_t value) {
    const bool exists = contents_.contains(key);
    if (key < 0) {
      const std::u16string name = ownTable(number_, key);
      if (!exists)
        newTable(workspace_, name.c_str(), newFields({newField(u"ID", vornFieldTypeOID)}));
      else if (value)
        insert(openTable(workspace_, name.c_str()), {});
      else
        EXPECT_EQ(query<IDataset>(openTable(workspace_, name.c_str()))->Delete(), S_OK) << lastError();
    } else if (!exists) {
      insert(shared_, {{}, number_, key, value});
    } else {
      const auto found = where(toUtf16(fmt::format("Client = {} AND Number = {}", number_, key)));
      const auto row = next(search(shared_, found, false));
      ASSERT_TRUE(row) << "a stored row is missing";
      // Field 3 is Value. For 0 the row is deleted instead and needs no new value.
      if (value) setValue(row, 3, value);
      EXPECT_EQ(value ? row->Store() : row->Delete(), S_OK) << lastError();
    }
  }

  const Folder& folder_;
  const int32_t number_;
  Journal journal_;
  std::mt19937 random_;
  Contents contents_;
  Ref<IWorkspace> workspace_;
  Ref<ITable> shared_;
};

TEST(ManyClientsTest, OneOfSeveralCreatesTheFileAndAllUseIt) {
  constexpr int kCreators = 6, kRounds = 20;
  const Folder folder;
  const auto properties = withoutCatalog();  // each round then takes a quarter of the time
  const auto fileOf = [](int round) { return fmt::format("{}.db", round); };
  const auto tableOf = [](int creator) { return toUtf16(fmt::format("Own{}", creator)); };
  std::vector<std::unique_ptr<OtherProcess>> processes;
  // The processes serve all rounds, and start() passes the number of the round. `creator` is
  // captured by value because the loop variable changes before the function runs.
  for (int creator = 0; creator < kCreators; ++creator)
    processes.push_back(std::make_unique<OtherProcess>([&, creator](int round) {
      const HRESULT created = create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)
                                  ->Create(wide(folder.file("")), wide(fileOf(round)), properties.get(), 0, nullptr);
      EXPECT_TRUE(created == S_OK || created == error::DatasetExists) << lastError();
      const auto workspace = openWorkspace(folder.file(fileOf(round).c_str()));
      // Winner and losers alike add a table with a row right away, so the file must be usable for
      // those who found it existing.
      insert(newTable(workspace, tableOf(creator).c_str(), newFields({newField(u"ID", vornFieldTypeOID)})), {});
      return created == S_OK;
    }));
  for (int round = 0; round < kRounds; ++round) {
    SCOPED_TRACE(round);
    // Starts all of them before waiting for any, so that they compete for the same new file.
    for (const auto& process : processes) process->start(round);
    int64_t successes = 0;
    // finish() gives what the function returned, 1 for the process that created the file and 0 for
    // the others. The sum must therefore be 1.
    for (const auto& process : processes) successes += process->finish();
    EXPECT_EQ(successes, 1);
    const auto workspace = openWorkspace(folder.file(fileOf(round).c_str()));
    for (int creator = 0; creator < kCreators; ++creator)
      EXPECT_EQ(count(openTable(workspace, tableOf(creator).c_str())), 1) << creator;
  }
  while (!processes.empty()) processes.pop_back();  // the later ones hold the pipes of the earlier ones open
}

std::map<int32_t, Contents> contentsOfClients(const std::string& path) {
  std::map<int32_t, Contents> clients;
  const auto workspace = openWorkspace(path);
  const auto rows = search(openTable(workspace, u"Shared"));
  while (const auto row = next(rows)) clients[valueOf(row, 1).lVal][valueOf(row, 2).lVal] = valueOf(row, 3).lVal;
  // A table without rows counts too, so the tables are taken from the schema.
  for (const std::string& name : rowsIn(path, "SELECT name FROM sqlite_schema WHERE name LIKE 'Own%'")) {
    int32_t client = 0, table = 0;
    // Own5_2 becomes key -2 of client 5, with one more than its number of rows as the value. That
    // matches the journals, so both can be compared directly.
    std::sscanf(name.c_str(), "Own%d_%d", &client, &table);
    clients[client][-table] = 1 + static_cast<int32_t>(count(openTable(workspace, toUtf16(name).c_str())));
  }
  return clients;
}

TEST(ManyClientsTest, EverythingStoredIsFoundAndNobodyIsRefused) {
  const uint32_t seed = fromEnvironment("VORN_CLIENTS_SEED", 1);
  const auto end = steady_clock::now() + seconds(fromEnvironment("VORN_CLIENTS_SECONDS", 4));
  const Folder folder;
  newWorkspace(folder.file("first.db"));  // prepares what the processes then need not prepare again
  std::mt19937 random(seed);
  int32_t clients = 0;
  const auto start = [&] {
    auto process = std::make_unique<OtherProcess>([&](int first) {
      std::vector<std::thread> threads;
      for (int i = 0; i < kThreads; ++i)
        threads.emplace_back([&, i] { Client(folder, first + i, seed).workUntil(end); });
      for (std::thread& thread : threads) thread.join();
      return 0;
    });
    // With two threads, the first process runs clients 1 and 2, the next 3 and 4. A replacement
    // gets new numbers as well, so the log of a killed client stays as the kill left it.
    process->start(clients + 1);
    clients += kThreads;
    return process;
  };
  std::vector<std::unique_ptr<OtherProcess>> processes(kProcesses);
  for (auto& process : processes) process = start();
  // Sleeps for 200 to 1199 ms and then looks at the clock, so no process is killed once the time
  // is up.
  while (std::this_thread::sleep_for(milliseconds(200 + random() % 1000)), steady_clock::now() < end) {
    auto& process = processes[random() % kProcesses];
    process->kill();
    process = start();
  }
  for (const auto& process : processes) {
    // Waits for the clients of the last processes, which stop by themselves when the time is up.
    process->finish();
    process->kill();  // it would wait for the next step
  }

  std::map<int32_t, Contents> found = contentsOfClients(folder.file());
  int64_t changes = 0;
  for (int32_t client = 1; client <= clients; ++client) {
    const std::string log = folder.file(fmt::format("{}.log", client).c_str());
    // This includes the killed clients. One that was killed before it opened its log has none,
    // which reads as empty contents, and found[client] is then empty as well.
    const auto [before, after] = Journal::read(log);
    EXPECT_TRUE(found[client] == before || found[client] == after)
        << "client " << client << " has " << testing::PrintToString(found[client]) << ", expected "
        << testing::PrintToString(before) << " or " << testing::PrintToString(after);
    std::ifstream lines(log);
    // Counts the finished lines, so changes that were undone are included.
    changes += std::count(std::istreambuf_iterator<char>(lines), {}, '\n');
  }
  EXPECT_EQ(rowsIn(folder.file(), "PRAGMA integrity_check"), std::vector<std::string>{"ok"});
  std::cout << clients << " clients, " << changes << " changes\n";
}

}  // namespace
}  // namespace vorn
