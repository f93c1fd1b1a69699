#include <unistd.h>

#include <array>
#include <bit>
#include <cstdlib>
#include <optional>

#include "failures/changes.h"
#include "failures/content.h"
#include "support/failing_calls.h"
#include "support/other_process.h"

namespace vorn::failures {
namespace {

using namespace stored;

constexpr std::pair<Resource, const char*> kResources[] = {
    {Resource::Memory, "allocation"},
    {Resource::DatabaseMemory, "allocation of SQLite"},
    {Resource::Write, "write"},
    {Resource::Sync, "fsync"},
    {Resource::Rename, "rename"},
    {Resource::Unlink, "unlink"},
    {Resource::TextMemory, "allocation of ICU"},
};

using Uses = std::array<int32_t, std::size(kResources)>;

// One run of a change. It also fits into an integer, for the process that makes the run.
struct Disturbance {
  uint32_t resource : 3 = 0;     // an index into kResources
  uint32_t failsOnce : 1 = 0;    // otherwise, everything fails from this call on
  uint32_t repeatsCall : 1 = 0;  // after a failure; otherwise the caller gives up
  uint32_t position : 27 = 0;    // the number of calls that succeed before the failure

  std::string str() const {
    return (failsOnce ? "only " : "from ") + std::string(kResources[resource].second) + ' ' +
           std::to_string(position + 1) + (repeatsCall ? ", repeated" : "");
  }
};

// Building the arguments of a call can fail, too.
HRESULT make(const Call& call) {
  return guard([&] { return call.make(); });
}

class Trial {
 public:
  explicit Trial(const Change& change) : change_(change) {
    std::filesystem::create_directory(original_);
    {
      const std::string file = original_ + "/test.db";
      change.fill({original_, newWorkspace(file, *change.kind)});
    }
    before_ = contentOf(original_);
    lost_ = complete(nullptr);
    without_ = complete([](const Call&) { return S_OK; });
    with_ = complete(make);
  }

  // Returns how often the undisturbed call uses each of kResources. Also checks that it has the same result again.
  Uses countUses() {
    Uses uses{};
    const Lines again = complete([&](const Call& call) {
      std::optional<FailingCalls> counted[std::size(kResources)];
      for (size_t i = 0; i < uses.size(); ++i) counted[i].emplace(kResources[i].first, INT32_MAX);
      const HRESULT result = make(call);
      for (size_t i = 0; i < uses.size(); ++i) uses[i] = counted[i]->made();
      return result;
    });
    EXPECT_TRUE(again == with_) << "the results are random\n" << differences(again, with_);
    return uses;
  }

  void tryIt(const Disturbance& run) {
    HRESULT result = S_OK, repeated = S_OK;
    Lines found = complete([&](const Call& call) {
      {
        const FailingCalls failing(kResources[run.resource].first, run.position, run.failsOnce ? 1 : INT32_MAX);
        result = make(call);
      }
      if (failed(result) && run.repeatsCall) repeated = make(call);
      return S_OK;
    });
    // Combining stored selections still reports one failed allocation of SQLite as E_FAIL.
    const std::string_view resource = kResources[run.resource].second, name = change_.name;
    const bool isCombination = name == "CombineSelections";
    if (failed(result) && resource.starts_with("allocation")) {
      EXPECT_TRUE(result == E_OUTOFMEMORY || (isCombination && result == E_FAIL))
          << name << ": " << run.str() << ": reported as " << std::hex << result;
    }
    // A temporary file that cannot be deleted stays.
    if (kResources[run.resource].first == Resource::Unlink)
      std::erase_if(found, [](const std::string& line) {
        return line.find("draft") != line.npos || line.find(".new") < line.find(' ');
      });
    const std::string how = change_.name + (": " + run.str()) + ": ";
    if (found == with_ && failed(result) && !run.repeatsCall && with_ != without_)
      ADD_FAILURE() << how << "failed with " << std::hex << result << ", but made the change";
    if (found == with_ || (std::ranges::binary_search(found, kResult + std::string(kLost)) && found == lost_)) return;
    if (succeeded(result)) {
      ADD_FAILURE() << how << "succeeded with a wrong result\n" << differences(found, with_);
    } else if (run.repeatsCall) {
      // New rows can have other ids, because those of the failed call are not used again.
      Lines expected = with_;
      hideNumbers(found);
      hideNumbers(expected);
      if (found != expected)
        ADD_FAILURE() << how << "the next call gives " << std::hex << repeated << '\n' << differences(found, expected);
    } else if (found != without_) {
      ADD_FAILURE() << how << "failed, and left a part\n" << differences(found, without_);
    }
  }

 private:
  static constexpr char kResult[] = "result ";

  // Prepares the call on a copy of the file, passes it to `act`, and returns what the folder holds in the end. Without
  // an `act`, there is no call, and the result is that of a lost session.
  template <class Act>
  Lines complete(Act&& act) {
    Site site{folder_.file("copy")};
    std::filesystem::remove_all(site.folder);
    std::filesystem::copy(original_, site.folder, std::filesystem::copy_options::recursive);
    Lines lines;
    {
      site.workspace = openWorkspace(site.file(), *change_.kind);
      if constexpr (std::is_null_pointer_v<Act>) {
        lines.push_back(std::string(kResult) + kLost);
      } else {
        const Call call = change_.prepare(site);
        EXPECT_EQ(act(call), S_OK) << change_.name << ": " << lastError();
        lines.push_back(kResult + call.finish());
      }
      for (std::string& line : shownBy(site.workspace)) lines.push_back("shown " + line);
    }
    site.workspace = nullptr;
    for (std::string& line : contentOf(site.folder)) lines.push_back(std::move(line));
    hideRandomValues(lines, before_);
    return lines;
  }
  // Lists the lines that only one of them has, from shortly before the first character that is in no other line.
  static std::string differences(const Lines& found, const Lines& expected) {
    std::string text;
    const auto add = [&](const char* sign, const Lines& a, const Lines& b) {
      Lines only;
      std::ranges::set_difference(a, b, std::back_inserter(only));
      only.resize(std::min<size_t>(only.size(), 8));
      for (const std::string& line : only) {
        ptrdiff_t common = 0;
        for (const std::string& other : b)
          common = std::max(common, std::ranges::mismatch(line, other).in1 - line.begin());
        const std::string start = line.substr(0, 40);
        text += sign + start + (common > 80 ? "..." + line.substr(common - 40, 200) : line.substr(start.size(), 200)) +
                '\n';
      }
    };
    add("  + ", found, expected);
    add("  - ", expected, found);
    for (char& c : text)
      if (static_cast<uint8_t>(c) < ' ' && c != '\n') c = '~';
    return text;
  }

  const Change& change_;
  const Folder folder_;
  const std::string original_ = folder_.file("original");
  Lines before_, lost_, without_, with_;  // `without_` is the content if the call is never made
};

}  // namespace

TEST_P(FailureTest, LeavesTheOldStateOrTheNewOne) {
  const char* setting = std::getenv("VORN_FAILURES");
  const int32_t most = setting ? std::atoi(setting) : 2;
  Trial trial(GetParam());
  // A run can end the process, which must not hide the runs after it.
  std::optional<OtherProcess> process;
  int runs = 0;
  const auto tryIt = [&](const Disturbance& run) {
    if (!process)
      process.emplace([&](int step) {
        alarm(60);
        trial.tryIt(std::bit_cast<Disturbance>(step));
        return 0;
      });
    ++runs;
    if (process->ask(std::bit_cast<int>(run)) == 0) return;
    ADD_FAILURE() << GetParam().name << ": " << run.str() << " ended the process";
    process.reset();
  };
  const Uses uses = trial.countUses();
  for (uint32_t resource = 0; resource < uses.size(); ++resource) {
    // Evenly spaced, and different from change to change.
    const size_t step = std::max(1, uses[resource] / most);
    for (size_t position = std::hash<std::string_view>()(GetParam().name) % step; position < size_t(uses[resource]);
         position += step)
      tryIt({.resource = resource,
             .failsOnce = runs % 2u,
             .repeatsCall = runs / 2 % 2u,
             .position = static_cast<uint32_t>(position)});
  }
  RecordProperty("failures", runs);
}

}  // namespace vorn::failures
