// Adding, reading, updating and deleting attachments.
#include <vorn/selections.h>

#include "attachments/trees.h"
#include "support/overlay.h"

namespace vorn::stored::attached {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using M = IAttachmentManager;

// A well-formed id that belongs to no tree and no attachment.
constexpr char16_t kUnknownGlobalId[] = u"{00000000-0000-4000-8000-000000000001}";

BString globalIdOf(const Ref<IAttachment>& file) { return ask(*file, &IAttachment::get_GlobalID); }

TEST(AttachmentManagerTest, AttachmentsAreFoundByParentAndById) {
  for (const Keys keys : kAllKeys) {
    const Trees t(keys);
    const int64_t a = t.manager.add(2, newFile(u"a", "first", u"text/plain"));
    const int64_t b = t.manager.add(1, newFile(u"b")), c = t.manager.add(2, newFile(u"c"));
    for (const bool infoOnly : {false, true}) {
      // Tree 3 has no attachments and tree 99 does not exist. Both add nothing to the result, and
      // neither makes the call fail.
      EXPECT_THAT(namesOf(t.manager.of({2, 3, 99}, infoOnly)), ElementsAre("a", "c"));
      // An empty list means no parents, not all of them.
      EXPECT_THAT(t.manager.of({}, infoOnly), IsEmpty());
      EXPECT_THAT(namesOf(t.manager.list(&M::GetAttachmentsByParentIDSet, idSetOf({1, 2}), infoOnly)),
                  UnorderedElementsAre("a", "b", "c"));
      // The ids are asked for as b, a, 99 but come back as a, b: the result does not follow the
      // order of the request, and the unknown id is skipped.
      EXPECT_THAT(namesOf(t.manager.list(&M::GetAttachmentsByAttachmentIDs, idArray({b, a, 99}), infoOnly)),
                  ElementsAre("a", "b"));
      EXPECT_THAT(t.manager.list(&M::GetAttachmentsByAttachmentIDs, idArray({}), infoOnly), IsEmpty());

      // Both ways of reaching the attachment must give the same values.
      for (const auto& file : {t.manager.get(a, infoOnly), t.manager.of({2}, infoOnly).at(0)}) {
        EXPECT_EQ(ask(*file, &IAttachment::get_AttachmentID), a);
        EXPECT_EQ(ask(*file, &IAttachment::get_ParentID), 2);
        // The length of "first". It is known even when the data itself is not read.
        EXPECT_EQ(ask(*file, &IAttachment::get_Size), 5);
        EXPECT_EQ(textOf(file, vornAttachmentContentType), "text/plain");
        EXPECT_EQ(textOf(file, vornAttachmentData), infoOnly ? "(no stream)" : "first");
      }
    }
    // A parent without attachments gives an empty selection, not an error.
    for (const auto& [parent, ids] : {std::pair(2, std::vector{a, c}), std::pair(3, std::vector<int64_t>())}) {
      Ref<ISelectionSet> selection;
      ASSERT_EQ(t.manager.service->SelectAttachmentsOfParents(idSetOf({parent}).get(), selection.out()), S_OK);
      Ref<ICursor> rows;
      check(selection->Search(nullptr, VARIANT_TRUE, rows.out()));
      EXPECT_EQ(oidsOf(rows), ids);
    }
  }
}

TEST(AttachmentManagerTest, DataBeyondALimitIsReadWhenItsTurnComes) {
  const Trees t;
  Oids ids;
  // The first attachment alone exceeds the 16 MB that the manager reads in advance, so the three
  // small ones are left for later.
  for (const size_t size : {17 << 20, 1, 2, 3}) ids.push_back(t.manager.add(1, newFile(u"a", std::string(size, 'x'))));
  Ref<IEnumAttachment> ofParent, listed;
  check(t.manager->GetAttachmentsByParentIDs(idArray({1}).get(), VARIANT_FALSE, ofParent.out()));
  check(t.manager->GetAttachmentsByAttachmentIDs(idArray(ids).get(), VARIANT_FALSE, listed.out()));
  // Deleted after both enumerators were made. The first attachment was already read and is still
  // delivered, while the third is missed when its turn comes.
  check(t.manager->DeleteAttachment(ids[0]));
  check(t.manager->DeleteAttachment(ids[2]));
  // The parent's enumerator comes twice, to show that Reset() brings back the same sequence,
  // including the data held for the deleted row.
  for (const auto& each : {ofParent, listed, ofParent}) {
    const auto next = [&] {
      Ref<IAttachment> file;
      const HRESULT result = each->Next(file.out());
      // The size stands for the data, and 0 for no attachment at all.
      return std::pair(result, file ? textOf(file, vornAttachmentData).size() : 0);
    };
    EXPECT_EQ(next(), std::pair(S_OK, size_t{17 << 20}));
    EXPECT_EQ(next(), std::pair(S_OK, size_t{1}));
    // One missing row fails this call alone. The next call goes on with the attachment after it,
    // and S_FALSE marks the real end.
    EXPECT_EQ(next(), std::pair(error::RowNotFound, size_t{0}));
    EXPECT_EQ(next(), std::pair(S_OK, size_t{3}));
    EXPECT_EQ(next(), std::pair(S_FALSE, size_t{0}));
    check(each->Reset());
  }
}

TEST(AttachmentManagerTest, GlobalIdsAddressParentsAndAttachmentsInAnyForm) {
  const Trees t;
  int64_t a = -1;
  ASSERT_EQ(t.manager->AddAttachmentByGlobalID(inLowerCase(t.globalIdOf(2)), newFile(u"a").get(), &a), S_OK);
  EXPECT_EQ(ask(*t.manager.get(a), &IAttachment::get_ParentID), 2);
  const BString first = globalIdOf(t.manager.get(a)),
                second = globalIdOf(t.manager.get(t.manager.add(1, newFile(u"b"))));
  t.manager.add(2, newFile(u"c"));
  t.manager.add(3, newFile(u"d"));
  for (const bool infoOnly : {false, true}) {
    // Mixes three forms in one request: lower case, no braces, and an id that matches nothing and
    // is skipped.
    const auto wanted = strings({inLowerCase(first), withoutBraces(second), kUnknownGlobalId});
    EXPECT_THAT(namesOf(t.manager.list(&M::GetAttachmentsByGlobalIDs, wanted, infoOnly)),
                UnorderedElementsAre("a", "b"));
    EXPECT_THAT(t.manager.list(&M::GetAttachmentsByGlobalIDs, strings({}), infoOnly), IsEmpty());
  }
  EXPECT_EQ(t.manager->DeleteAttachmentByGlobalID(second), S_OK);
  // Removes "a" and "c" from tree 2. With "b" deleted above, only "d" on tree 3 is left.
  EXPECT_EQ(t.manager->DeleteAttachmentsForObjectByGlobalID(withoutBraces(t.globalIdOf(2))), S_OK);
  EXPECT_THAT(namesOf(t.manager.of({1, 2, 3})), ElementsAre("d"));
}

TEST(AttachmentManagerTest, AClassMayGainItsGlobalIdsAfterItsAttachments) {
  const Trees t(Keys::ObjectIds);
  const BString id(kUnknownGlobalId);
  // The class has no global id field yet, so this fails before it matters whether the id exists.
  EXPECT_EQ(t.manager->AddAttachmentByGlobalID(id, newFile(u"a").get(), nullptr), error::NoGlobalIdField);
  // The field is added while the manager is in use, and the next call must notice it without
  // reopening anything.
  check(t.trees->AddField(newField(u"Uid", vornFieldTypeGlobalID).get()));
  EXPECT_EQ(t.manager->AddAttachmentByGlobalID(t.globalIdOf(3), newFile(u"a").get(), nullptr), S_OK);
  EXPECT_THAT(namesOf(t.manager.of({3})), ElementsAre("a"));
  // The new field belongs to Trees. The attachments still have no global ids, so addressing one of
  // them that way keeps failing.
  EXPECT_EQ(t.manager->DeleteAttachmentByGlobalID(id), error::NoGlobalIdField);
  EXPECT_EQ(t.manager->DeleteAttachmentsForObjectByGlobalID(t.globalIdOf(3)), S_OK);
  EXPECT_EQ(count(t.table()), 0);
}

TEST(AttachmentManagerTest, HostileGlobalIdsMatchNothing) {
  using namespace std::string_literals;
  const Trees t;
  // A real id, used below with a null character and a quote behind it. If the comparison stopped
  // at the null character, it would match.
  const std::u16string own = globalIdOf(t.manager.get(t.manager.add(1, newFile(u"a")))).str();
  // The `s` suffix keeps the characters after an embedded null, where a plain literal would end.
  // "Uid" is the name of a column and must be compared as text.
  const std::u16string kIds[] = {kUnknownGlobalId,
                                 u"",
                                 u"'",
                                 u"' OR '1'='1",
                                 u"') OR ('1'='1",
                                 u"%",
                                 u"Uid",
                                 u"'; DROP TABLE Trees; --",
                                 own + u"\0'"s,
                                 t.globalIdOf(1).str() + u"\0"s};
  for (const BString id : kIds) {
    SCOPED_TRACE(toUtf8(id.view()));
    EXPECT_EQ(t.manager->AddAttachmentByGlobalID(id, newFile(u"b").get(), nullptr), E_FAIL);
    EXPECT_EQ(t.manager->DeleteAttachmentByGlobalID(id), error::RowNotFound);
    EXPECT_EQ(t.manager->DeleteAttachmentsForObjectByGlobalID(id), error::RowNotFound);
    // The id is passed twice, so the list that is searched for has more than one element.
    for (const bool infoOnly : {false, true})
      EXPECT_THAT(t.manager.list(&M::GetAttachmentsByGlobalIDs, strings({id, id}), infoOnly), IsEmpty());
    EXPECT_THAT(t.manager.query({.parentGlobalIds = {id}}), IsEmpty());
  }
  // The attachment and its table have survived each of the ids.
  EXPECT_EQ(count(t.table()), 1);
}

TEST(AttachmentManagerTest, NamesThatCouldLeaveAFolderAreRefused) {
  const Trees t;
  // Quotes and semicolons are harmless in a file name, so this one is accepted and must be stored
  // literally.
  const int64_t id = t.manager.add(1, newFile(u"'); DROP TABLE Trees; --"));
  // Refused are both kinds of slash, the parent folder itself and a control character.
  for (const std::u16string_view name : {u"../passwd", u"/etc/passwd", u"a\\b", u"..", u"a\nb"}) {
    EXPECT_EQ(t.manager->AddAttachment(1, newFile(name).get(), nullptr), E_INVALIDARG);
    // Starts from the stored attachment and changes just its name, so the name is the reason for
    // the refusal.
    EXPECT_EQ(t.manager->UpdateAttachment(with(t.manager.get(id), vornAttachmentName, name).get()), E_INVALIDARG);
  }
  EXPECT_THAT(namesOf(t.manager.of({1})), ElementsAre("'); DROP TABLE Trees; --"));
}

TEST(AttachmentManagerTest, IncompleteAttachmentsAreRefused) {
  const Trees t;
  // Each lacks one of the mandatory values: the name, the content type or the data.
  for (const auto& file :
       {newFile(u""), newFile(u"a", "abc", u""), with(newFile(u"a"), vornAttachmentData, Ref<IUnknown>())}) {
    // Starts at a value that is neither valid here nor the expected -1, so an output left
    // untouched is noticed.
    int64_t id = 5;
    EXPECT_EQ(t.manager->AddAttachment(1, file.get(), &id), E_INVALIDARG);
    EXPECT_EQ(lastError(), "Missing mandatory field in attachment (contentType, name, data are mandatory)");
    EXPECT_EQ(id, -1);
  }
  EXPECT_EQ(t.manager->AddAttachment(1, nullptr, nullptr), E_INVALIDARG);
  // The attachment is complete here, so the error is about the missing parent.
  EXPECT_EQ(t.manager->AddAttachment(99, newFile(u"a").get(), nullptr), error::RowNotFound);
  EXPECT_EQ(count(t.table()), 0);
}

TEST(AttachmentManagerTest, AnUpdateClearsEmptyStringsButKeepsAbsentData) {
  const Trees t;
  check(t.manager.maintenance->AddKeywordsAndExifInfoFields());
  const int64_t id = t.manager.add(1, with(newFile(u"a"), vornAttachmentKeywords, u"bark"));
  // Carries nothing but the id. Such an update has nothing to write, which S_FALSE reports, and
  // the stored keywords stay.
  const auto change = with(made<IAttachment>(CLSID_Attachment), vornAttachmentID, id);
  EXPECT_EQ(t.manager->UpdateAttachment(change.get()), S_FALSE);
  EXPECT_EQ(textOf(t.manager.get(id), vornAttachmentKeywords), "bark");

  // with() changes the object it is given, so the results need not be kept.
  with(with(change, vornAttachmentName, u"A"), vornAttachmentExifInfo, u"f/8");
  EXPECT_EQ(t.manager->UpdateAttachment(change.get()), S_OK) << lastError();
  using testing::_;
  // The content type and the keywords were not set in `change` and are now empty, while the data
  // "abc" and its size 3 are kept.
  EXPECT_THAT(records::valuesOf(t.manager.get(id)), ElementsAre("A", "abc", "", "1", _, _, _, "3", "", "f/8"));
}

TEST(AttachmentManagerTest, AnUpdateCannotMoveOrInventAnAttachment) {
  for (const Keys keys : kAllKeys) {
    const Trees t(keys);
    const int64_t id = t.manager.add(1, newFile(u"a"));
    const auto update = [&](AttachmentFieldRole role, const Variant& value) {
      // The given role is set last, so it can also replace the id set just before.
      const auto change = with(with(newFile(u"b"), vornAttachmentID, id), role, value);
      const HRESULT result = t.manager->UpdateAttachment(change.get());
      return std::pair(result, failed(result) ? lastError() : "");
    };
    using Outcome = std::pair<HRESULT, std::string>;
    const Outcome moved(E_INVALIDARG, "Unable to re-assign attachment to a different object."), done(S_OK, "");
    // A negative id is refused as invalid, while 0 is looked up and not found. The messages tell
    // the two apart.
    EXPECT_EQ(update(vornAttachmentID, -1), Outcome(E_INVALIDARG, "Invalid attachmentID."));
    EXPECT_EQ(update(vornAttachmentID, 0), Outcome(E_INVALIDARG, "Unable to find attachment with given attachmentID."));
    // The parent is compared through the key that links the tables. Naming the present parent is
    // allowed, and its global id may be written in another form.
    if (keys == Keys::GlobalIds) {
      EXPECT_EQ(update(vornAttachmentParentGlobalID, t.globalIdOf(2)), moved);
      EXPECT_EQ(update(vornAttachmentParentGlobalID, withoutBraces(inLowerCase(t.globalIdOf(1)))), done);
    } else {
      EXPECT_EQ(update(vornAttachmentParentID, 2), moved);
      EXPECT_EQ(update(vornAttachmentParentID, 1), done);
    }
    // A parent ID of 0 counts as not given, so it is no attempt to move the attachment.
    EXPECT_EQ(update(vornAttachmentParentID, 0), done);
    EXPECT_THAT(namesOf(t.manager.of({1})), ElementsAre("b"));
    // Removes the data behind the manager's back. The update below brings new data, but is still
    // refused.
    t.run(u"UPDATE Trees__ATTACH SET Data = NULL");
    EXPECT_EQ(update(vornAttachmentID, id),
              Outcome(E_UNEXPECTED, "Attachment to update is corrupt in database (no data)."));
  }
}

TEST(AttachmentManagerTest, DeletingRemovesOnlyWhatWasNamed) {
  for (const Keys keys : kAllKeys) {
    const Trees t(keys);
    const Without<IStoredClassImpl> limited(t.table());  // as on a back end whose tables have no query definition
    // Tree 1 gets a, b and c, and tree 2 gets d and e. Tree 3 stays empty.
    const int64_t a = t.manager.add(1, newFile(u"a")), b = t.manager.add(1, newFile(u"b"));
    t.manager.add(1, newFile(u"c"));
    for (const char16_t* name : {u"d", u"e"}) t.manager.add(2, newFile(name));
    EXPECT_EQ(t.manager->DeleteAttachment(a), S_OK);
    EXPECT_EQ(t.manager->DeleteAttachment(a), error::RowNotFound);
    // The attachment belongs to tree 1, but the call names tree 3 and still deletes it: the parent
    // does not limit the deletion.
    EXPECT_EQ(t.manager->DeleteAttachmentOfObject(3, b), S_OK);
    EXPECT_EQ(t.manager->DeleteAttachmentsForObject(2), S_OK);
    // An existing tree without attachments is a success, while the unknown tree 99 is an error.
    EXPECT_EQ(t.manager->DeleteAttachmentsForObject(3), S_OK);
    EXPECT_EQ(t.manager->DeleteAttachmentsForObject(99), error::RowNotFound);
    // Only "c" is left, and the trees themselves are untouched.
    EXPECT_EQ(count(t.table()), 1);
    EXPECT_EQ(count(t.trees), 3);
    EXPECT_EQ(textOf(t.manager.of({1}).at(0), vornAttachmentData), "abc");
    EXPECT_EQ(textOf(t.manager.of({1}, true).at(0), vornAttachmentData), "(no stream)");
  }
}

TEST(AttachmentManagerTest, SinksSeeOneWriteAndWholeRows) {
  // Positions of the key to the parent and of the data among the columns of the attachment table.
  constexpr int32_t kParent = 1, kData = 5;
  const Trees t;
  const auto table = t.table();
  // Added before the listener exists, so it causes no event of its own.
  const int64_t bystander = t.manager.add(3, newFile(u"bystander", "x"));
  Names events;
  const RowListener listener(table, [&](char event, IObject& row) {
    const auto dataOf = [&](IRow& of) { return bytesOf(query<IByteBufferStream>(valueOf(Ref(&of), kData).punkVal)); };
    // The key must already be set when the sink is called. A row that was inserted first and
    // linked later would fail here.
    ASSERT_EQ(valueOf(Ref(&row), kParent).vt, VT_BSTR);
    ASSERT_EQ(valueOf(Ref(&row), kData).vt, VT_UNKNOWN);
    // Joins the kind of event, the data of the changed row and the data of the bystander, so the
    // first addition gives "+1x". Reading the bystander shows that other rows can be read during
    // an event.
    events.push_back(event + dataOf(row) + dataOf(*getRow(table, bystander)));
  });
  check(t.manager->DeleteAttachment(t.manager.add(1, newFile(u"a", "1"))));
  check(t.manager->DeleteAttachmentByGlobalID(globalIdOf(t.manager.get(t.manager.add(1, newFile(u"b", "2"))))));
  t.manager.add(1, newFile(u"c", "3"));
  check(t.manager->DeleteAttachmentsForObject(1));
  // Each addition gives a single "+" event. A second write to the same row would show up as a
  // further entry.
  EXPECT_THAT(events, ElementsAre("+1x", "-1x", "+2x", "-2x", "+3x", "-3x"));
}

}  // namespace
}  // namespace vorn::stored::attached
