// The stored bytes come back unchanged, and are read only when they are asked for.
#include <vorn/selections.h>

#include "attachments/trees.h"

namespace vorn::stored::attached {
namespace {

// Nothing keeps the file open afterwards.
template <class Action>
void inSession(const Folder& folder, Action action) {
  // The manager is a temporary that lives until `action` returns. The next session therefore
  // starts from what is in the file, not from objects of this one.
  action(Manager(openTable(openWorkspace(folder.file()), u"Trees")));
}
void createStorageIn(const Folder& folder) {
  check(Manager().admin->CreateAttachmentStorage(newTrees(newWorkspace(folder.file()), Keys::GlobalIds).get()));
}

TEST(AttachmentBytesTest, SurviveReopeningAndAnUpdateOfTheSameSize) {
  // 17 << 20 is 17 MB, just above that limit, while 0 and 1 are the smallest cases below it.
  for (const size_t size : {0, 1, 17 << 20}) {  // the manager reads up to 16 MB in advance
    const Folder folder;
    createStorageIn(folder);
    std::string bytes = randomBytes(size);
    int64_t id = 0;
    const auto expectStored = [&](const Manager& manager) {
      const auto file = manager.get(id);
      EXPECT_TRUE(textOf(file, vornAttachmentData) == bytes) << size;
      EXPECT_EQ(ask(*file, &IAttachment::get_Size), std::ssize(bytes));
    };
    const auto update = [&](const Manager& manager) {
      EXPECT_EQ(manager->UpdateAttachment(with(newFile(u"a", bytes), vornAttachmentID, id).get()), S_OK);
    };
    inSession(folder, [&](const Manager& manager) { id = manager.add(1, newFile(u"a", bytes)); });
    inSession(folder, expectStored);
    // Flips one bit of the last byte: the size stays equal but the content differs, so an update
    // that compared sizes alone would be noticed. An empty string has no last byte and is written
    // again as it is.
    if (size) bytes.back() ^= 1;
    inSession(folder, update);
    inSession(folder, expectStored);
    // These 17 bytes are longer than the first two sizes and shorter than the third.
    bytes = "shorter or longer";
    inSession(folder, update);
    inSession(folder, expectStored);
  }
}

// Breaks the link of each page that is filled with `filler`, so that SQLite can neither read nor skip such data.
void damagePagesOf(const Folder& folder, char filler) {
  std::string file = fileContent(folder.file());
  // SQLite keeps the page size in bytes 16 and 17 of the file, high byte first: 0x10 0x00 gives
  // 4096. The casts keep a negative char from spoiling the sum.
  const size_t pageSize = static_cast<uint8_t>(file[16]) << 8 | static_cast<uint8_t>(file[17]);
  // An overflow page starts with the four-byte number of the next page in its chain. The search
  // below skips it, since it is not filler. Overwriting it with 0x7F leads the chain far beyond
  // the end of the file.
  constexpr size_t kLinkSize = 4;
  for (size_t page = 0; page < file.size(); page += pageSize)
    if (file.find_first_not_of(filler, page + kLinkSize) >= page + pageSize)
      file.replace(page, kLinkSize, kLinkSize, 0x7F);
  // The replacement keeps the length, so the other pages stay where they were.
  std::ofstream(folder.file(), std::ios::binary) << file;
}

TEST(AttachmentBytesTest, InfoIsReadWithoutTouchingThem) {
  using M = IAttachmentManager;
  enum Fields { kRequired, kAdded, kAddedAndRemoved, kAddedByTheHost };
  for (const Fields fields : {kRequired, kAdded, kAddedAndRemoved, kAddedByTheHost}) {
    SCOPED_TRACE(fields);
    const Folder folder;
    createStorageIn(folder);
    int64_t id = 0;
    BString globalId;
    inSession(folder, [&](const Manager& manager) {
      // A field that the manager did not create must not disturb the way it finds its own columns.
      if (fields == kAddedByTheHost) {
        const auto table = openTable(openWorkspace(folder.file()), u"Trees__ATTACH");
        check(table->AddField(newField(u"Author", vornFieldTypeString, 40).get()));
      } else if (fields != kRequired) {
        check(manager.maintenance->AddKeywordsAndExifInfoFields());
      }
      // The keywords are passed in each case, but are stored only where the table has a field for
      // them.
      id = manager.add(1, with(newFile(u"a", std::string(300'000, 'x')), vornAttachmentKeywords, u"bark"));
      if (fields == kAddedAndRemoved) check(manager.maintenance->RemoveKeywordsAndExifInfoFields());
      // Noted before the damage, to compare with what is read afterwards.
      globalId = ask(*manager.get(id), &IAttachment::get_GlobalID);
    });
    // Runs between two sessions, because the file is rewritten behind SQLite's back and must not
    // be open.
    damagePagesOf(folder, 'x');

    inSession(folder, [&](const Manager& manager) {
      const auto expectWhole = [&](const auto& found) {
        ASSERT_EQ(found.size(), 1u);
        EXPECT_EQ(textOf(found[0], vornAttachmentGlobalID), toUtf8(globalId.view()));
        // Only kAdded still has the field when it is read. The others must give an empty string,
        // not an error.
        EXPECT_EQ(textOf(found[0], vornAttachmentKeywords), fields == kAdded ? "bark" : "");
      };
      expectWhole(manager.of({1}, true));
      expectWhole(manager.list(&M::GetAttachmentsByParentIDSet, idSetOf({1, 2}), true));
      expectWhole(manager.list(&M::GetAttachmentsByAttachmentIDs, idArray({id}), true));
      expectWhole(manager.list(&M::GetAttachmentsByGlobalIDs, strings({globalId}), true));
      expectWhole(manager.query({}));
      // The filters are combined, and checking them must not need the data either.
      expectWhole(manager.query({.contentTypes = {u"image/png"}, .sizes = u"1", .globalIds = globalId}));
      EXPECT_EQ(manager.service->SelectAttachmentsOfParents(idSetOf({1}).get(), Ref<ISelectionSet>().out()), S_OK);
      // The damage is real.
      EXPECT_EQ(manager->GetAttachmentsByParentIDs(idArray({1}).get(), VARIANT_FALSE, Ref<IEnumAttachment>().out()),
                error::DatabaseError);
    });
  }
}

}  // namespace
}  // namespace vorn::stored::attached
