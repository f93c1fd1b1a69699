// Fuzzes every reader for a few seconds.
//
//   fuzz                     runs all readers in parallel; fails if one crashes, hangs, leaks or uses too much
//                            memory, and prints where the input is saved
//   fuzz NAME [OPTION...]    runs one reader and keeps its corpus in corpus/NAME; the options are those of libFuzzer,
//                            such as -max_total_time=300
//   fuzz NAME FILE           replays a saved input; "odd-calls" then prints each method before it calls it
#include <fcntl.h>
#include <sanitizer/lsan_interface.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <span>

#include "fuzz/readers.h"
#include "platform/failure.h"
#include "support/live_objects.h"

using namespace vorn;

static const Reader* chosen = nullptr;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const int32_t before = liveObjects();
  static_cast<void>(guard([&] { chosen->read({reinterpret_cast<const char*>(data), size}); }));
  if (chosen->mayLeak || liveObjects() == before) return 0;
  std::cerr << "objects leaked\n";
  std::abort();
}

static std::filesystem::path home() { return std::filesystem::read_symlink("/proc/self/exe").parent_path(); }

// Runs each reader in its own process, and prints its log only if it fails.
static int runAll() {
  std::vector<std::pair<std::string, pid_t>> running;
  for (const Reader& reader : readers()) {
    const std::string log = home() / (std::string(reader.name) + ".log");
    posix_spawn_file_actions_t output;
    posix_spawn_file_actions_init(&output);
    posix_spawn_file_actions_addopen(&output, STDERR_FILENO, log.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0644);
    std::string program = "fuzz", name = reader.name;
    char* const arguments[] = {program.data(), name.data(), nullptr};
    pid_t process = 0;
    if (posix_spawn(&process, "/proc/self/exe", &output, nullptr, arguments, environ) != 0) return 1;
    posix_spawn_file_actions_destroy(&output);
    running.emplace_back(reader.name, process);
  }
  int result = 0;
  for (const auto& [name, process] : running) {
    int status = 0;
    waitpid(process, &status, 0);
    if (status == 0) {
      std::cout << name << ": passed\n";
      continue;
    }
    std::cout << std::ifstream(home() / (name + ".log")).rdbuf() << name << ": FAILED\n";
    result = 1;
  }
  return result;
}

// libFuzzer supplies main, which calls this function first.
extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
  const std::string program = (*arguments)[0];
  if (*count < 2) std::exit(runAll());
  for (const Reader& reader : readers())
    if ((*arguments)[1] == std::string_view(reader.name)) chosen = &reader;
  if (!chosen) {
    std::cerr << "There is no reader \"" << (*arguments)[1] << "\".\n";
    std::exit(2);
  }

  const auto corpus = home() / "corpus" / chosen->name;
  setenv("VORN_REGISTRY", (home() / "registry.json").c_str(), 1);
  const auto scratch = home() / (std::string(chosen->name) + ".tmp");
  std::filesystem::remove_all(scratch);
  std::filesystem::create_directories(scratch);
  for (const char* name : {"TMPDIR", "XDG_DATA_HOME"}) setenv(name, scratch.c_str(), 1);
  static std::vector<std::string> all{program,
                                      "-max_total_time=10",
                                      "-timeout=10",
                                      "-malloc_limit_mb=32",
                                      "-rss_limit_mb=1024",
                                      "-max_len=4096",
                                      "-verbosity=0",
                                      "-print_final_stats=0",
                                      "-artifact_prefix=" + (home() / chosen->name).string() + '-'};
  if (chosen->mayLeak) {
    all.push_back("-detect_leaks=0");
    __lsan_disable();
  }
  const std::span given(*arguments + 2, *arguments + *count);
  all.insert(all.end(), given.begin(), given.end());
  if (std::ranges::all_of(given, [](const char* argument) { return *argument == '-'; })) {
    std::filesystem::create_directories(corpus);
    int number = 0;
    for (const std::string& seed : chosen->seeds())
      std::ofstream(corpus / ("seed-" + std::to_string(number++)), std::ios::binary) << seed;
    all.push_back(corpus);
  } else {
    setenv("PRINT_CALLS", "1", 1);
  }
  static std::vector<char*> texts;
  for (std::string& each : all) texts.push_back(each.data());
  texts.push_back(nullptr);
  *count = static_cast<int>(all.size());
  *arguments = texts.data();
  return 0;
}
