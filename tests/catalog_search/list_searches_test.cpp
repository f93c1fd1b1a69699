// The searches of a catalog that return lists, whole and in pages.
#include <limits>
#include <random>

#include <vorn/collections.h>
#include <vorn/data_elements.h>

#include "catalog_search/catalog_searches.h"
#include "geometry/shapes.h"
#include "spatial/classes.h"
#include "storage/rows.h"

namespace vorn::stored {
namespace {

// The text of a Guid has no quote in it, so it needs no escaping.
std::string sqlOf(const Guid& id) { return "'" + textOf(id) + "'"; }

// Gives every search the same shape: the page to read, or null for the whole result, and the place
// for what was found. The lambdas of the tests bind the other arguments.
template <class Portion>
using ListSearch = std::function<HRESULT(IResultPortionInfo*, Portion**)>;

// Checks a search in two steps. expectFinds compares the whole result with a plain SELECT, and
// joinedPages then reads it again in pieces, which must add up to the same list.
class CatalogLists : public CatalogSearch {
 protected:
  // Reads the whole result in pages of this size.
  template <class Portion>
  Texts joinedPages(const ListSearch<Portion>& search, int32_t size) {
    Texts joined;
    // One object serves all pages. The first search leaves its query ID in it, by which
    // GetNextItemsPortion finds the search again, so a new object for each page would lose the
    // thread.
    const auto info = newPage(0, size);
    for (bool isFirst = true;; isFirst = false) {
      Ref<Portion> found;
      HRESULT result = S_OK;
      if constexpr (std::is_same_v<Portion, ICatalogItemsResultPortion>)
        result = isFirst ? search(info.get(), found.out()) : search_->GetNextItemsPortion(info.get(), found.out());
      else
        result = search(info.get(), found.out());  // only searches for items can be continued
      EXPECT_EQ(result, S_OK) << lastError();
      const Texts uuids = uuidsIn(found);
      EXPECT_LE(uuids.size(), static_cast<size_t>(size));
      // An empty page ends the loop, not a short one: five results in pages of two are read from
      // 0, 2, 4 and 5. A page that is too long has failed above already, and stopping there keeps
      // a search that ignores the page from looping on.
      if (uuids.empty() || uuids.size() > static_cast<size_t>(size)) return joined;
      joined.insert(joined.end(), uuids.begin(), uuids.end());
      EXPECT_EQ(info->put_Start(static_cast<int32_t>(joined.size())), S_OK);
    }
  }

  // Compares the result with that of plain SQL, and with its pages of every size. The cache returns whole results.
  template <class Portion>
  void expectFinds(const std::string& model, const ListSearch<Portion>& search) {
    SCOPED_TRACE(model);
    const Texts expected = sql(model);
    // Two empty lists would be equal and prove nothing, so each model must find something in the
    // data of the test.
    EXPECT_FALSE(expected.empty());
    for (const bool isCached : {false, true}) {
      enableCache(isCached);
      Ref<Portion> found;
      EXPECT_EQ(search(nullptr, found.out()), S_OK) << lastError();
      const Texts whole = uuidsIn(found);
      // Neither side promises an order here, as the SELECT has no ORDER BY. The pages below are
      // compared in order, because they must continue one another without gaps or repeats.
      EXPECT_THAT(whole, testing::UnorderedElementsAreArray(expected)) << isCached;
      if (isCached || std::is_same_v<Portion, ICatalogItemTypesResultPortion>) continue;  // types are always cached
      // The last size is one more than the result, so the first page holds everything and the
      // second is empty.
      for (const int32_t size : {1, 2, 5, static_cast<int32_t>(whole.size()) + 1})
        EXPECT_EQ(joinedPages(search, size), whole) << size;
    }
    // The loop ends with the cache on, and the searches that follow expect it off.
    enableCache(false);
  }
};

TEST_F(CatalogLists, AreThoseOfPlainSqlAndOfTheirPages) {
  using Items = ICatalogItemsResultPortion;
  using Relationships = ICatalogRelationshipsResultPortion;
  // The fixed seed gives the same numbers on every run. The code takes remainders because the
  // distributions of the standard library may give other values on another platform.
  std::mt19937 random(19);
  const Guid types[] = {kFeatureClassItemType, kTableItemType, kCodedValueDomainItemType, kRelationshipClassItemType};
  const Guid town = folder(u"Town");
  std::vector<Guid> items;
  // About a third of the items are hidden, so that the visible and the complete lists differ.
  for (int i = 0; i < 30; ++i)
    items.push_back(addItem(types[random() % 4], u"Item " + toUtf16(std::to_string(i)), town, random() % 3 > 0));
  // All origins are among the first four items, which gives each of them many relationships, about
  // 37 of the 150. A draw may repeat an earlier pair and type, hence the second accepted result.
  for (int i = 0; i < 150; ++i) {
    const HRESULT result = relate(items[random() % 4], items[random() % items.size()],
                                  random() % 3 ? kDomainInDataset : kDatasetsRelatedThrough);
    EXPECT_TRUE(result == S_OK || result == error::ItemRelationshipExists) << lastError();
  }

  // The hub is one of those four origins, and as destinations are drawn from all items it can be
  // found at either end.
  const Guid hub = items[1];
  // Builds the condition for items at one end of a relationship whose other end is given. With
  // "DestID" and "OriginID" it selects what the given item points to, and with the two swapped
  // what points to it.
  const auto related = [&](const char* end, const char* given, const Guid& item, const Guid& type) {
    return fmt::format("UUID IN (SELECT {} FROM Test_ItemRelationships WHERE {} = {} AND Type = {})", end, given,
                       sqlOf(item), sqlOf(type));
  };
  const std::string fromHub = related("DestID", "OriginID", hub, kDomainInDataset),
                    toHub = related("OriginID", "DestID", hub, kDomainInDataset),
                    isDomain = " AND Type = " + sqlOf(kCodedValueDomainItemType);
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  // The clause has an OR at its top level. Joined to the test for visibility without parentheses,
  // AND would bind more tightly and hidden items such as "Item 10" could slip through, so the
  // model below sets them.
  ASSERT_EQ(filter->put_WhereClause(BString(u"Name LIKE '%1%' OR Name = 'Item 2'")), S_OK);

  // Runs the same searches on both interfaces. They differ in what they show: search_ leaves out
  // hidden items and relationships, while catalog_ returns them too. The second argument is
  // appended to each model, which is why every model must be a complete condition.
  const auto expectAll = [&](auto& catalog, const std::string& shown) {
    const std::string select = "SELECT UUID FROM Test_Items WHERE ";
    // The abstract type stands for its subtypes. Of the four types drawn above, feature classes
    // and tables belong to it, domains and relationship classes do not.
    expectFinds<Items>(select + fmt::format("Type IN ({}, {})", sqlOf(types[0]), sqlOf(types[1])) + shown,
                       [&](auto info, auto out) { return catalog.GetItemsOfType(kAbstractTableItemType, info, out); });
    expectFinds<Items>(select + related("DestID", "OriginID", town, kDatasetInFolder) + shown,
                       [&](auto info, auto out) { return catalog.GetChildItems(town, info, out); });
    expectFinds<Items>(select + "(Name LIKE '%1%' OR Name = 'Item 2')" + shown,
                       [&](auto info, auto out) { return catalog.SearchItems(filter.get(), info, out); });
    // A null filter finds everything, so the model needs a condition that is true for each row and
    // can still be followed by AND.
    expectFinds<Items>(select + "1" + shown,
                       [&](auto info, auto out) { return catalog.SearchItems(nullptr, info, out); });
    const std::pair<vornRelationshipDirection, std::string> relatedItems[] = {
        {vornFromOrigin, fromHub}, {vornFromEitherEnd, "(" + fromHub + " OR " + toHub + ")"}};
    for (const auto& [direction, model] : relatedItems)
      expectFinds<Items>(select + model + isDomain + shown, [&](auto info, auto out) {
        return catalog.GetRelatedItemsOfType(hub, direction, kDomainInDataset, kCodedValueDomainItemType, info, out);
      });
    const std::string isOrigin = "OriginID = " + sqlOf(town), isDestination = "DestID = " + sqlOf(town);
    // Town is the origin of the links to its items and the destination of the link from its own
    // container, so neither direction is empty.
    const std::pair<vornRelationshipDirection, std::string> links[] = {
        {vornFromOrigin, isOrigin},
        {vornFromDestination, isDestination},
        {vornFromEitherEnd, "(" + isOrigin + " OR " + isDestination + ")"}};
    for (const auto& [direction, model] : links)
      expectFinds<Relationships>(
          "SELECT UUID FROM Test_ItemRelationships WHERE " + model + shown,
          [&](auto info, auto out) { return catalog.GetRelationshipsOfItem(town, direction, info, out); });
  };
  const std::string isVisible = " AND Properties = 1";
  expectAll(*search_, isVisible);
  expectAll(*catalog_, "");
  expectFinds<Items>("SELECT UUID FROM Test_Items WHERE " + fromHub + isVisible, [&](auto info, auto out) {
    return search_->GetRelatedItems(hub, vornFromOrigin, kDomainInDataset, info, out);
  });
  expectFinds<Relationships>(
      "SELECT UUID FROM Test_ItemRelationships WHERE Type = " + sqlOf(kDomainInDataset) + isVisible,
      [&](auto info, auto out) { return search_->GetRelationshipsOfType(kDomainInDataset, info, out); });
  expectFinds<ICatalogItemTypesResultPortion>(
      "SELECT UUID FROM Test_ItemTypes WHERE ParentTypeID = " + sqlOf(kDatasetItemType),
      [&](auto info, auto out) { return search_->GetChildItemTypes(kDatasetItemType, info, out); });
  // Without a type for the related items, this search works from one end only.
  // GetRelatedItemsOfType above accepts either end.
  EXPECT_EQ(search_->GetRelatedItems(hub, vornFromEitherEnd, kDomainInDataset, nullptr, Ref<Items>().out()), E_NOTIMPL);

  withAndWithoutCache([&] {
    // These lists of object IDs hold visible items only, even though they come from catalog_,
    // whose lists of items include the hidden ones.
    const auto expectIds = [&](HRESULT result, const Ref<ILongArray>& found, const std::string& condition) {
      EXPECT_EQ(result, S_OK) << lastError();
      Texts ids;
      for (const int32_t id : numbersIn(found)) ids.push_back(std::to_string(id));
      EXPECT_THAT(ids, testing::UnorderedElementsAreArray(
                           sql("SELECT ObjectID FROM Test_Items WHERE " + condition + isVisible)));
    };
    Ref<ILongArray> ids;
    HRESULT result =
        catalog_->GetRelatedObjectIDs(hub, vornFromOrigin, kDomainInDataset, kCodedValueDomainItemType, ids.out());
    expectIds(result, ids, fromHub + isDomain);
    result = catalog_->GetVisibleObjectIDsOfType(kCodedValueDomainItemType, ids.out());
    expectIds(result, ids, "1" + isDomain);
  });
}

TEST_F(CatalogLists, APagedSearchRemembersWhatItReads) {
  const Guid town = folder(u"Town");
  std::vector<Guid> items;
  for (const char16_t* name : {u"A", u"B", u"C", u"D"})
    items.push_back(addItem(kTableItemType, name, town, name[0] != u'B'));

  Ref<ICatalogItemsResultPortion> found;
  const auto unknown = newPage(0, 1);
  ASSERT_EQ(unknown->put_QueryID(BString(u"none")), S_OK);
  // No paged search is open yet, and in that state an unknown query ID gives S_OK without a
  // portion. Once one is open, the same call fails with ItemNotFound, so this check has to come
  // first.
  EXPECT_EQ(search_->GetNextItemsPortion(unknown.get(), found.out()), S_OK);
  EXPECT_FALSE(found);

  const auto info = newPage(0, 2);
  // Only two columns are asked for. The later pages keep this choice, as the empty path below
  // shows.
  ASSERT_EQ(catalog_->GetChildItemsWithFields(town, BString(u"UUID,Name"), VARIANT_FALSE, info.get(), found.out()),
            S_OK)
      << lastError();
  EXPECT_EQ(uuidsIn(found), (Texts{textOf(items[0]), textOf(items[1])}));  // B is hidden
  EXPECT_EQ(search_->GetNextItemsPortion(unknown.get(), found.out()), error::ItemNotFound);

  // An item that was deleted between two pages is missing, and moves no other.
  EXPECT_EQ(edit_->DeleteItem(items[0]), S_OK);
  // Positions are those of the list as first read: A 0, B 1, C 2, D 3. Start 1 therefore still
  // means B after A is gone. A search that ran again would have B at 0 and begin this page with C.
  EXPECT_EQ(info->put_Start(1), S_OK);
  // Start plus count would exceed 32 bits here. The page must simply hold all that is left.
  EXPECT_EQ(info->put_Count(std::numeric_limits<int32_t>::max()), S_OK);
  ASSERT_EQ(search_->GetNextItemsPortion(info.get(), found.out()), S_OK) << lastError();
  EXPECT_EQ(uuidsIn(found), (Texts{textOf(items[1]), textOf(items[2]), textOf(items[3])}));
  Ref<ICatalogItem> first;
  ASSERT_EQ(ask(*found, &ICatalogItemsResultPortion::get_CatalogItems)->get_Element(0, first.out()), S_OK);
  EXPECT_TRUE(ask(*first, &ICatalogItem::get_Path).empty());  // a column that was not asked for

  EXPECT_EQ(info->put_Start(-1), S_OK);
  EXPECT_EQ(search_->GetNextItemsPortion(info.get(), found.out()), E_INVALIDARG);
  const auto links = newPage(0, 1);
  ASSERT_EQ(search_->GetRelationshipsOfItem(town, vornFromOrigin, links.get(),
                                            Ref<ICatalogRelationshipsResultPortion>().out()),
            S_OK);
  EXPECT_EQ(search_->GetNextItemsPortion(links.get(), found.out()), E_INVALIDARG);  // it does not find items

  // The cache returns the whole list, and nothing after it.
  enableCache(true);
  EXPECT_EQ(info->put_Start(0), S_OK);
  EXPECT_EQ(info->put_Count(1), S_OK);
  // The ID of the open search is kept aside, because the cached searches below use the same info
  // object. It is put back before the last check.
  const BString queryId = ask(*info, &IResultPortionInfo::get_QueryID);
  ASSERT_EQ(search_->GetChildItems(town, info.get(), found.out()), S_OK) << lastError();
  // C and D are returned although the count is 1: A was deleted and search_ does not show B.
  EXPECT_EQ(uuidsIn(found).size(), 2u);
  EXPECT_EQ(search_->GetNextItemsPortion(info.get(), found.out()), S_OK) << lastError();
  EXPECT_FALSE(found);
  // The cache ignores the count but respects the start, so it skips 1 of the 2 items. A start at
  // the end or far behind it gives an empty result and no error.
  for (const auto& [start, count] : {std::pair(1, 1u), {2, 0u}, {9, 0u}}) {
    EXPECT_EQ(info->put_Start(start), S_OK);
    ASSERT_EQ(search_->GetChildItems(town, info.get(), found.out()), S_OK) << lastError();
    EXPECT_EQ(uuidsIn(found).size(), count) << start;
  }
  EXPECT_EQ(info->put_QueryID(queryId), S_OK);

  // An open search does not keep the workspace open.
  EXPECT_EQ(info->put_Start(0), S_OK);
  // The query ID is valid again at this point, so the failure below comes from the closed
  // workspace and not from an unknown search.
  workspace_ = nullptr;
  EXPECT_EQ(search_->GetNextItemsPortion(info.get(), found.out()), E_UNEXPECTED);
}

TEST_F(CatalogLists, SearchItemsFindsFootprints) {
  // Adds a class whose extent is one degree wide, from x to x + 1, between 50 and 51 degrees
  // north. It returns its UUID as text, or an empty text if it could not be added, which then
  // fails the comparisons.
  const auto addAt = [&](const char16_t* name, double x, bool isVisible = true) {
    const auto element = create<IGeoDatasetElement>(CLSID_FeatureClassDataElement);
    EXPECT_EQ(element->putref_Extent(query<IEnvelope>(in(4326, envelope(x, 50, x + 1, 51))).get()), S_OK);
    const auto item = newItem(kFeatureClassItemType, name);
    EXPECT_EQ(item->putref_DataElement(element.get()), S_OK) << lastError();
    EXPECT_EQ(item->put_Visible(flag(isVisible)), S_OK);
    Ref<ICatalogItem> added;
    EXPECT_EQ(edit_->AddItem(item.get(), {}, added.out()), S_OK) << lastError();
    return added ? textOf(ask(*added, &ICatalogItem::get_UUID)) : "";
  };
  const std::string west = addAt(u"West", 1), middle = addAt(u"Middle", 2.5);
  Ref<ICatalogItem> copied;
  ASSERT_EQ(search_->GetItemByName(kFeatureClassItemType, BString(u"West"), copied.out()), S_OK);
  ASSERT_EQ(copied->put_Name(BString(u"Copy")), S_OK);
  ASSERT_EQ(edit_->AddItem(copied.get(), {}, Ref<ICatalogItem>().out()), S_OK) << lastError();
  // Read after AddItem, which gives the copy a UUID of its own. No extent was set on it, so the
  // copy is found below only if the footprint came along with the stored item.
  const std::string copy = textOf(ask(*copied, &ICatalogItem::get_UUID));
  addAt(u"Hidden", 2.5, false);
  addAt(u"East", 8);
  withAndWithoutCache([&] {
    for (const auto& info : {Ref<IResultPortionInfo>(), newPage(0, 10)}) {
      Ref<ICatalogItemsResultPortion> found;
      // The area from 1.5 to 3 overlaps West (1 to 2) and Middle (2.5 to 3.5), but not East (8 to
      // 9). Hidden lies exactly where Middle does, so only its visibility keeps it out.
      const auto filter = lying(vornSpatialRelIntersects, in(4326, envelope(1.5, 50, 3, 51)));
      ASSERT_EQ(search_->SearchItems(filter.get(), info.get(), found.out()), S_OK) << lastError();
      EXPECT_THAT(uuidsIn(found), testing::UnorderedElementsAre(west, copy, middle));
    }
  });
}

// The sides of an extent are curves in the catalog's system, and may cross the date line or surround a pole.
TEST_F(CatalogLists, SearchItemsFindsAClassWhereverItHasAFeature) {
  // Each entry has a coordinate system and places in degrees, longitude first. Several lists have
  // longitudes on both sides of 180, and one contains the South Pole itself, where a plain minimum
  // and maximum of the longitudes would describe the wrong area.
  const std::pair<int32_t, Points> classes[] = {
      {2193, {{174.76, -36.85}, {-176.5, -44}, {168, -46.9}}},
      {3338, {{-149.9, 61.2}, {173, 52.8}, {-131, 55.3}, {-156.8, 71.3}}},
      {3035, {{18.95, 69.65}, {31.1, 70.4}, {-9.1, 38.7}, {33, 35}, {-21.9, 64.1}}},
      {3031, {{0, -90}, {166.7, -77.85}, {-64, -64.8}, {77.97, -68.6}, {-179, -78}, {39.6, -69}}},
      {32701, {{179.5, -17}, {-179, -16}}},
      {3413, {{-51, 64}, {-40, 83}, {170, 75}}},
      // a straight line in its own system
      {5070, {{-90.369280060, 36.414696624}, {-90.161990396, 39.086787203}, {-89.938876527, 41.759893988}}},
  };
  std::vector<std::string> ids;
  for (const auto& [system, places] : classes) {
    const auto features = in(4326, multipoint(places));
    // The places are projected before the extent is taken. Its sides are then straight in the
    // system of the class, as they would be for a stored class, and not in degrees.
    ASSERT_EQ(features->Project(reference(system).get()), S_OK);
    const auto element = create<IGeoDatasetElement>(CLSID_FeatureClassDataElement);
    EXPECT_EQ(element->putref_Extent(ask(*features, &IGeometry::get_Envelope).get()), S_OK);
    const auto item = newItem(kFeatureClassItemType, toUtf16("Class" + std::to_string(system)));
    EXPECT_EQ(item->putref_DataElement(element.get()), S_OK) << lastError();
    Ref<ICatalogItem> added;
    ASSERT_EQ(edit_->AddItem(item.get(), {}, added.out()), S_OK) << lastError();
    ids.push_back(textOf(ask(*added, &ICatalogItem::get_UUID)));
  }
  const auto found = [&](WKSPoint place) {
    Ref<ICatalogItemsResultPortion> items;
    const auto filter = lying(vornSpatialRelIntersects, in(4326, point(place.X, place.Y)));
    EXPECT_EQ(search_->SearchItems(filter.get(), nullptr, items.out()), S_OK) << lastError();
    return uuidsIn(items);
  };
  // ids and classes run in parallel, since the loop above adds one id for each class or ends the
  // test. Other classes may cover the same place, so the id only has to be among those found.
  for (size_t i = 0; i < ids.size(); ++i)
    for (const WKSPoint place : classes[i].second)
      EXPECT_THAT(found(place), testing::Contains(ids[i])) << classes[i].first << ": " << place.X << " " << place.Y;
  // This place is far from all classes and guards against footprints that grow around the whole
  // world.
  EXPECT_THAT(found({20, 0}), testing::IsEmpty());
}

// Replaces the workspace of the base class with a personal database. The catalog and its edit
// interface must be replaced along with it, or items would still be added to the former workspace.
class PersonalCatalog : public CatalogTest {
 protected:
  PersonalCatalog() {
    workspace_ = newWorkspace(folder_.file("personal.db"), CLSID_PersonalWorkspaceFactory);
    catalog_ = newCatalog(workspace_);
    edit_ = query<ICatalogEdit>(catalog_);
  }
};

// While it is being edited, a personal database joins tables in memory, and only in one direction.
TEST_F(PersonalCatalog, RelatedItemsAreFoundDuringAnEditSession) {
  const Guid table = add(kTableItemType, u"Trees");
  for (int i = 0; i < 45; ++i)  // more than one list of ids holds
    EXPECT_EQ(relate(table, add(kRangeDomainItemType, u"Domain " + toUtf16(std::to_string(i))), kDomainInDataset), S_OK)
        << lastError();
  // The expected code is a parameter, so that the same call can also check a direction that is
  // refused.
  const auto related = [&](vornRelationshipDirection direction, HRESULT expected = S_OK) {
    Ref<ILongArray> ids;
    EXPECT_EQ(catalog_->GetRelatedObjectIDs(table, direction, kDomainInDataset, kDomainItemType, ids.out()), expected)
        << lastError();
    return numbersIn(ids);
  };
  const std::vector<int32_t> before = related(vornFromOrigin);
  EXPECT_EQ(before.size(), 45u);
  // The table is not the destination of any such relationship, so looking from both ends adds
  // nothing, and even the order stays the same.
  EXPECT_EQ(related(vornFromEitherEnd), before);
  ASSERT_EQ(query<IWorkspaceEdit>(workspace_)->StartEditing(), S_OK) << lastError();
  EXPECT_EQ(related(vornFromOrigin), before);
  // The search that worked before the session is refused within it, and says so instead of
  // returning half of the result.
  related(vornFromEitherEnd, E_NOTIMPL);
  EXPECT_EQ(query<IWorkspaceEdit>(workspace_)->StopEditing(VARIANT_FALSE), S_OK);
}

}  // namespace
}  // namespace vorn::stored
