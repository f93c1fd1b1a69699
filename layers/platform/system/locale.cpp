/*
 * Formats and reads dates, compares texts and builds sort keys with ICU. `Locales` keeps one
 * Locale per name behind a mutex, and an atomic pointer to the user's choice. A Locale does not
 * change after construction. The ICU objects that do change during use sit in Tools, one set per
 * thread, so formatting and comparing need no lock of their own. The date methods call
 * prepareDates before they touch the formats, while a collator is made when it is first asked for.
 */
#include "platform/system/locale.h"

#include <unicode/coll.h>
#include <unicode/dcfmtsym.h>
#include <unicode/dtptngen.h>
#include <unicode/gregocal.h>
#include <unicode/smpdtfmt.h>
#include <unicode/uloc.h>

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "platform/failure.h"
#include "platform/system/this_thread.h"
#include "platform/values/date.h"

namespace vorn {
namespace {

// ICU's warnings, such as a fallback to a parent locale, are negative and pass. ICU calls do
// nothing if the status they get is already a failure, so one check can cover several calls in a
// row.
void require(UErrorCode status) {
  if (U_FAILURE(status)) throw Failure(status == U_MEMORY_ALLOCATION_ERROR ? E_OUTOFMEMORY : E_FAIL);
}

class Locales {
 public:
  static Locales& all() {
    static Locales locales;
    return locales;
  }
  const Locale& named(const std::string& name) {
    std::lock_guard locked(lock_);
    // Map nodes do not move, so the reference stays valid after the lock is released and while
    // other names are added.
    return known_.try_emplace(name, name).first->second;
  }
  const Locale& user() {
    const Locale* chosen = user_.load(std::memory_order_acquire);
    // The pointer is null until the first choice, so the first caller settles the default.
    return chosen ? *chosen : choose({});
  }
  const Locale& choose(std::string name) {
    if (name.empty()) name = uloc_getDefault();
    if (name.empty() || name == "en_US_POSIX") name = "en_US";  // the default if none is configured
    // `named` takes the mutex, which is not recursive, so `choose` must not hold it here.
    const Locale& chosen = named(name);
    user_.store(&chosen, std::memory_order_release);
    return chosen;
  }

 private:
  std::mutex lock_;
  std::map<std::string, Locale> known_;
  std::atomic<const Locale*> user_ = nullptr;
};

}  // namespace

// ICU's formatters and collators are slow to create and not thread-safe, so each thread caches its own.
struct Locale::Tools {
  explicit Tools(const std::string& name) : locale(name.c_str()) {}

  icu::Locale locale;
  std::unique_ptr<icu::Calendar> calendar;
  std::unique_ptr<icu::SimpleDateFormat> dates, times, typedDates;
  std::unique_ptr<icu::Collator> collators[2];  // indexed by ignoreCase

  const icu::Collator& collator(bool ignoreCase) {
    if (!collators[ignoreCase]) {
      UErrorCode status = U_ZERO_ERROR;
      std::unique_ptr<icu::Collator> made(icu::Collator::createInstance(locale, status));
      require(status);
      // Secondary strength ignores case but still tells accents apart: "a" equals "A" and differs
      // from "ä". Tertiary strength also separates "a" from "A".
      made->setAttribute(UCOL_STRENGTH, ignoreCase ? UCOL_SECONDARY : UCOL_TERTIARY, status);
      require(status);
      // Stored only once it is fully set up, so a failure above leaves the slot empty and the next
      // call tries again.
      collators[ignoreCase] = std::move(made);
    }
    return *collators[ignoreCase];
  }

  void prepareDates() {
    // `dates` is assigned last, at the end of this method. If a step before that throws, the next
    // call starts again instead of using a half-prepared set.
    if (dates) return;
    UErrorCode status = U_ZERO_ERROR;
    icu::Locale gregorian(locale);
    gregorian.setKeywordValue("calendar", "gregorian", status);
    auto era = std::make_unique<icu::GregorianCalendar>(*icu::TimeZone::getGMT(), gregorian, status);
    era->setGregorianChange(-1e18, status);  // use the Gregorian calendar for all dates
    require(status);
    calendar = std::move(era);

    const std::unique_ptr<icu::DateTimePatternGenerator> patterns(
        icu::DateTimePatternGenerator::createInstance(gregorian, status));
    require(status);
    const auto prepare = [&](const char16_t* skeleton) {
      icu::UnicodeString pattern = patterns->getBestPattern(skeleton, status);
      pattern.findAndReplace(u"\u202F", u" ");  // a narrow space, which few programs expect
      auto format = std::make_unique<icu::SimpleDateFormat>(pattern, gregorian, status);
      require(status);
      format->setCalendar(*calendar);
      return format;
    };
    times = prepare(u"jms");
    typedDates = prepare(u"yMd");
    icu::UnicodeString pattern;
    // A pattern such as "M/d/y" becomes "M/d/yyyy". Only the format for reading is changed;
    // `dates` gets the unmodified pattern below.
    typedDates->applyPattern(typedDates->toPattern(pattern).findAndReplace(u"y", u"yyyy"));  // does not guess a century
    typedDates->setCalendarLenient(false);
    typedDates->setBooleanAttribute(UDAT_PARSE_PARTIAL_LITERAL_MATCH, false, status);
    require(status);
    dates = prepare(u"yMd");
  }

  // Needs prepareDates first, because it sets the time on the shared `calendar`, which is null
  // until then. The range check comes before the conversion.
  std::u16string format(const icu::SimpleDateFormat& format, double date) {
    if (!isDate(date)) throw Failure(DISP_E_OVERFLOW);
    UErrorCode status = U_ZERO_ERROR;
    calendar->setTime(UDate(toUnixTime(date)), status);
    icu::UnicodeString text;
    icu::FieldPosition unused;
    format.format(*calendar, text, unused);
    require(status);
    return {text.getBuffer(), size_t(text.length())};
  }
};

Locale::Tools& Locale::tools() const {
  // The address serves as the key, which works because the cached Locales neither move nor
  // disappear. References into the map survive later insertions.
  return ofThisThread<std::unordered_map<const Locale*, Tools>>().try_emplace(this, name_).first->second;
}

Locale::Locale(std::string name) : name_(std::move(name)) {
  UErrorCode status = U_ZERO_ERROR;
  const icu::DecimalFormatSymbols symbols(icu::Locale(name_.c_str()), status);
  require(status);
  decimalSign_ = symbols.getConstSymbol(icu::DecimalFormatSymbols::kDecimalSeparatorSymbol).charAt(0);
}

const Locale& Locale::of(uint32_t id) {
  if (id == LOCALE_ENGLISH_US) {
    // Looked up once, so later requests for this common id skip the mutex and the conversion of
    // the id.
    static const Locale& english = Locales::all().named("en_US");
    return english;
  }
  char name[ULOC_FULLNAME_CAPACITY];
  UErrorCode status = U_ZERO_ERROR;
  if (id == LOCALE_USER_DEFAULT || uloc_getLocaleForLCID(id, name, sizeof name, &status) <= 0 || U_FAILURE(status))
    return Locales::all().user();
  return Locales::all().named(name);
}

void setUserLocale(std::string_view name) { Locales::all().choose(std::string(name)); }

std::string Locale::isoLanguage() const { return uloc_getISO3Language(name_.c_str()); }

std::string Locale::isoCountry() const {
  icu::Locale locale(name_.c_str());
  UErrorCode status = U_ZERO_ERROR;
  // Fills in the missing parts: "de" becomes "de_Latn_DE", which gives "DEU".
  locale.addLikelySubtags(status);
  require(status);
  return locale.getISO3Country();
}

std::u16string Locale::formatDate(double date) const {
  Tools& tools = this->tools();
  tools.prepareDates();
  return tools.format(*tools.dates, date);
}

std::u16string Locale::formatTime(double date) const {
  Tools& tools = this->tools();
  tools.prepareDates();
  return tools.format(*tools.times, date);
}

std::optional<double> Locale::readDate(std::u16string_view text) const {
  Tools& tools = this->tools();
  tools.prepareDates();
  icu::ParsePosition end;
  // The `false` says that the text has no terminating zero. ICU reads the caller's characters in
  // place, so `text` must outlive the call.
  const UDate time = tools.typedDates->parse({false, text.data(), int32_t(text.size())}, end);
  // A failed parse returns 0, which is also the start of 1970, so the position has to tell them
  // apart: it stays 0 on failure. After the date only spaces may follow, so "3/4/2024 " is read
  // and "3/4/2024x" is not.
  if (end.getIndex() == 0 || text.find_first_not_of(u' ', end.getIndex()) != text.npos) return {};
  const double date = fromUnixTime(int64_t(time));
  return isDate(date) ? std::optional(date) : std::nullopt;
}

int Locale::compare(std::u16string_view a, std::u16string_view b, bool ignoreCase) const {
  const icu::Collator& collator = tools().collator(ignoreCase);
  UErrorCode status = U_ZERO_ERROR;
  const int order = collator.compare(a.data(), int32_t(a.size()), b.data(), int32_t(b.size()), status);
  require(status);
  return order;
}

void Locale::appendSortKey(std::string& key, std::u16string_view text, bool ignoreCase) const {
  const icu::Collator& collator = tools().collator(ignoreCase);
  const size_t start = key.size();
  // Returns the size that the key needs, which may exceed `room`.
  const auto write = [&](size_t room) {
    key.resize(start + room);
    return size_t(collator.getSortKey(text.data(), int32_t(text.size()), reinterpret_cast<uint8_t*>(key.data() + start),
                                      int32_t(room)));
  };
  // For 5 characters the guess is 26 bytes. If ICU needs 30, nothing usable was written, and the
  // second call gets exactly 30. What `key` held before `start` is kept either way.
  const size_t guess = 2 * text.size() + 16;
  size_t size = write(guess);
  if (size > guess) size = write(size);
  if (size == 0) throw Failure(E_FAIL);
  // Cuts off the unused room. ICU's size includes the final zero byte, which thus stays in the
  // key.
  key.resize(start + size);
}

}  // namespace vorn
