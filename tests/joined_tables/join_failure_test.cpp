// No failure of memory or of a table makes a joined table return too few rows.
#include "joined_tables/joins.h"
#include "platform/values/variant.h"
#include "support/failing_memory.h"

namespace vorn::stored {
namespace {

// The filter and the ids that the readings pass on. They are built together with the fixture, so
// before the tests start to refuse memory or calls.
struct Arguments {
  Ref<IQueryFilter> filter = where(u"Species.Family IS NULL");
  Variant ids = makeArray(VT_I4, 2);
};

// Reads the table in one way, and puts what it returns into `rows`, which has enough capacity.
struct Reading {
  const char* name;
  HRESULT (*read)(ITable& joined, const Arguments& arguments, Oids& rows);
};
// NextRow ends the loop with S_FALSE after the last row, which becomes S_OK here, while a failure
// keeps its code. So a cursor that breaks off early cannot pass for one that came to its end.
HRESULT readAll(ICursor& cursor, Oids& rows) {
  rows.clear();
  HRESULT result;
  for (Ref<IRow> row; (result = cursor.NextRow(row.out())) == S_OK;)
    RETURN_IF_FAILED(row->get_OID(&rows.emplace_back()));
  return result == S_FALSE ? S_OK : result;
}
// GoogleTest uses this for the parameter in its messages; without it the bytes of the struct would
// be printed.
void PrintTo(const Reading& reading, std::ostream* out) { *out << reading.name; }
const Reading kReadings[] = {
    {"Search",
     [](ITable& joined, const Arguments& arguments, Oids& rows) {
       Ref<ICursor> cursor;
       RETURN_IF_FAILED(joined.Search(arguments.filter.get(), VARIANT_TRUE, cursor.out()));
       return readAll(*cursor, rows);
     }},
    {"RowCount",
     [](ITable& joined, const Arguments& arguments, Oids& rows) {
       // The count takes the place of the ids, so that the tests can compare this reading just as
       // they compare the others.
       rows.resize(1);
       return joined.RowCount(arguments.filter.get(), rows.data());
     }},
    {"GetRow",
     [](ITable& joined, const Arguments&, Oids& rows) {
       rows.resize(1);
       Ref<IRow> row;
       RETURN_IF_FAILED(joined.GetRow(4, row.out()));
       Variant code;
       RETURN_IF_FAILED(row->get_Value(6, code.out()));
       // Keeps the variant's type and not its value, which is enough to tell a null from a value.
       rows[0] = code.vt;
       return S_OK;
     }},
    {"GetRows",
     [](ITable& joined, const Arguments& arguments, Oids& rows) {
       Ref<ICursor> cursor;
       RETURN_IF_FAILED(joined.GetRows(arguments.ids, VARIANT_TRUE, cursor.out()));
       return readAll(*cursor, rows);
     }},
};

class FailingJoin : public OneFile, public testing::WithParamInterface<Reading> {
 protected:
  FailingJoin() {
    elementsOf<int32_t>(arguments.ids)[0] = 1;
    elementsOf<int32_t>(arguments.ids)[1] = 4;
    // Reserved up front because reads run while memory is refused: growing this vector would then
    // fail in the test and not in the join. Clearing or resizing it later keeps the capacity.
    rows.reserve(10);
  }
  HRESULT read(const Ref<ITable>& joined) { return GetParam().read(*joined, arguments, rows); }
  // Returns a copy, since the next read overwrites the member.
  Oids rowsFrom(const Ref<ITable>& joined) {
    EXPECT_EQ(read(joined), S_OK) << lastError();
    return rows;
  }

  Arguments arguments;
  Oids rows;  // that were read last
};
INSTANTIATE_TEST_SUITE_P(, FailingJoin, testing::ValuesIn(kReadings),
                         [](const auto& tested) { return std::string(tested.param.name); });

// Lets the first call to a table fail, then the second, and so on. If a reading needs three calls,
// rounds 1 to 3 fail and round 4 finds `hasFailed` false, which ends the loop.
TEST_P(FailingJoin, ReturnsEveryFailureOfItsTables) {
  const WatchedJoin watched(*this);
  const auto joined = openJoin(watched.join.relationshipClass, {.isLeftOuter = true, .staysInMemory = true});
  const Oids expected = rowsFrom(joined);
  // Compared with an empty result, a reading that lost its rows would go unnoticed.
  EXPECT_FALSE(expected.empty());
  for (WrappedTable* const failing : {&watched.source(), &watched.destination()})
    for (int call = 1;; ++call) {
      failing->failCall(call);
      const HRESULT result = read(joined);
      if (!failing->hasFailed()) {
        // Takes the failure back, so that the other table is tested alone and the last comparison
        // reads undisturbed tables.
        failing->failCall(0);
        break;
      }
      EXPECT_TRUE(failed(result) || rows == expected) << call;
    }
  // The same object must still give its full result, so a failed reading may leave nothing half
  // filled behind.
  EXPECT_EQ(rowsFrom(joined), expected);
}

TEST_P(FailingJoin, ReportsThatMemoryRanOut) {
  for (const bool staysInMemory : {false, true}) {
    const auto joined = openJoin(relationship, {.isLeftOuter = true, .staysInMemory = staysInMemory});
    const Oids expected = rowsFrom(joined);
    bool wasRefused = true;
    // Raises the allowance from 0 to 3, 6 and so on until nothing is refused.
    for (int32_t allowed = 0; wasRefused; allowed += 3) {
      HRESULT result = S_OK;
      {
        // The limit ends with this scope, before the expectation below, whose message may need
        // memory itself. `refused` has to be asked while the object lives.
        const FailingMemory memory(allowed);
        result = read(joined);
        wasRefused = memory.refused();
      }
      EXPECT_TRUE(failed(result) || rows == expected) << allowed;
    }
    EXPECT_EQ(rowsFrom(joined), expected);
  }
}

TEST_F(OneFile, AreOpenedWholeOrNotAtAll) {
  for (const bool staysInMemory : {false, true}) {
    const auto factory = create<IRelQueryTableFactory>(CLSID_RelQueryTableFactory);
    Ref<IRelQueryTable> table;
    EXPECT_EQ(withFailingMemory([&] {
                return factory->Open(relationship.get(), VARIANT_FALSE, nullptr, nullptr, nullptr, flag(staysInMemory),
                                     VARIANT_TRUE, table.out());
              }),
              S_OK);
    const auto joined = query<ITable>(table);
    EXPECT_EQ(pathOf(joined), staysInMemory ? JoinPath::Pairs : JoinPath::Database);
    // As an outer join it keeps the trees without a species, hence all five.
    EXPECT_EQ(count(joined), 5);
  }
}

}  // namespace
}  // namespace vorn::stored
