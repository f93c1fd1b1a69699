// Compares adding and listing attachments with the same statements in SQLite, on tables with the same indexes.
#include <vector>

#include <vorn/attachment_manager.h>
#include <vorn/long_long_array.h>
#include <vorn/streams.h>

#include "pairs.h"
#include "platform/answer.h"
#include "workspace_file.h"

namespace vorn::bench {
namespace {

// Times the attachment manager against hand-written SQLite statements, once for adding and once
// for listing. Growing takes the inserts of both adding loops, and Listed is filled once and then
// only read. An album is built on first use, and the plain SQL functions ask for it before they
// prepare statements, since those name its tables. The setup stays outside the timed loops, and
// failed calls or unexpected counts are caught by must and mustBe.
constexpr int kFileSize = 1 << 20, kTrees = 50, kFilesPerTree = 4;
constexpr int kAddedBetweenCleanups = 100;  // keeps the file from growing without bound

// A class with GlobalIDs, whose attachments have keywords.
struct Album {
  // Later code addresses the rows as object ids 1 to kTrees, so it relies on a new table numbering
  // them from 1. The storage has to exist before the keyword and EXIF fields can be added to it.
  explicit Album(const char16_t* name)
      : trees(newTable(name, {newField(u"OBJECTID", vornFieldTypeOID), newField(u"Uid", vornFieldTypeGlobalID)})) {
    for (int i = 0; i < kTrees; ++i) must(ask(*trees, &ITable::CreateRow)->Store());
    must(query<IAttachmentStorageAdmin>(manager)->CreateAttachmentStorage(trees.get()));
    must(query<IAttachmentStorageAdminImpl>(manager)->AddKeywordsAndExifInfoFields());
    const auto data = create<IByteBufferStream>(CLSID_MemoryStream);
    must(data->ImportFromMemory(bytes.data(), kFileSize));
    must(photo->putref_Data(data.get()));
    must(photo->put_Name(BString(u"photo.jpeg")));
    must(photo->put_ContentType(BString(u"image/jpeg")));
    const Variant keywords(u"bark, leaf");
    must(query<IAttachmentImpl>(photo)->SetValue(vornAttachmentKeywords, &keywords));
  }

  const Ref<ITable> trees;
  const Ref<IAttachmentManager> manager = create<IAttachmentManager>(CLSID_AttachmentManager);
  const Ref<IAttachment> photo = create<IAttachment>(CLSID_Attachment);
  // The plain insert binds this buffer with SQLITE_STATIC, so SQLite reads it in place and it must
  // stay unchanged while the album is in use.
  const std::string bytes = std::string(kFileSize, 'x');
};

// --- Adding ------------------------------------------------------------------------------------------

// Both sides write to the same table.
template <class Add>
void timeAdding(benchmark::State& state, const Album& album, Add add) {
  int added = 0;
  for (auto _ : state) {
    add();
    // Only multiples of 100 get past this line: after 99 additions the remainder is 99 and the
    // loop goes on, after 100 it is 0 and the cleanup runs with the clock stopped.
    if (++added % kAddedBetweenCleanups) continue;
    state.PauseTiming();
    must(album.manager->DeleteAttachmentsForObject(1));
    state.ResumeTiming();
  }
  // Removes what the last partial batch left, such as 50 attachments after 250 iterations, so the
  // next run on this shared table starts with none for tree 1.
  must(album.manager->DeleteAttachmentsForObject(1));
}

const Album& growingAlbum() {
  static const Album album(u"Growing");
  return album;
}

void addAttachment(benchmark::State& state) {
  const Album& album = growingAlbum();
  timeAdding(state, album, [&] { must(album.manager->AddAttachment(1, album.photo.get(), nullptr)); });
}

void bareAddAttachment(benchmark::State& state) {
  const Album& album = growingAlbum();
  const Database database(openDatabase(), sqlite3_close);
  const Statement insert = prepared(database,
                                    "INSERT INTO Growing__ATTACH (ParentGlobalID, ContentType, Name, Size, Data, "
                                    "GlobalID, Keywords, ExifInfo) VALUES (?, ?, ?, ?, ?, ?, ?, ?)");
  // Taking the parent from tree 1 puts the inserted rows where timeAdding's
  // DeleteAttachmentsForObject(1) finds them.
  const Statement parents = prepared(database, "SELECT Uid FROM Growing WHERE OBJECTID = 1");
  mustBe(sqlite3_step(parents.get()), SQLITE_ROW);
  const std::string parent = text(parents.get(), 0);
  // The text was copied into parent first, because a reset ends the life of SQLite's column
  // pointers.
  mustBe(sqlite3_reset(parents.get()));
  timeAdding(state, album, [&] {
    // The parent's GlobalID also serves as the attachment's, since its value does not affect the timing.
    for (int i = 0; const char* value : {parent.c_str(), "image/jpeg", "photo.jpeg"})
      mustBe(sqlite3_bind_text(insert.get(), ++i, value, -1, SQLITE_STATIC));
    // The loop above increments i before use and so fills parameters 1 to 3. Size and data take 4
    // and 5, and the next loop starts from 5 to fill 6 to 8.
    mustBe(sqlite3_bind_int(insert.get(), 4, kFileSize));
    mustBe(sqlite3_bind_blob(insert.get(), 5, album.bytes.data(), kFileSize, SQLITE_STATIC));
    for (int i = 5; const char* value : {parent.c_str(), "bark, leaf", ""})
      mustBe(sqlite3_bind_text(insert.get(), ++i, value, -1, SQLITE_STATIC));
    mustBe(sqlite3_step(insert.get()), SQLITE_DONE);
    // A statement that has been stepped refuses new bindings until it is reset.
    mustBe(sqlite3_reset(insert.get()));
  });
}

const Pair adding("add-attachment", addAttachment, bareAddAttachment);

// --- Listing -----------------------------------------------------------------------------------------

const Album& fullAlbum() {
  static const Album album = [] {
    const Album made(u"Listed");
    // The remainder cycles through the trees: i = 0, 50, 100 and 150 go to tree 1, which gives
    // each tree four files and 200 in total.
    for (int i = 0; i < kTrees * kFilesPerTree; ++i)
      must(made.manager->AddAttachment(1 + i % kTrees, made.photo.get(), nullptr));
    return made;
  }();
  return album;
}

void listAttachments(benchmark::State& state) {
  const Album& album = fullAlbum();
  const auto trees = create<ILongLongArray>(CLSID_LongLongArray);
  for (int i = 1; i <= kTrees; ++i) must(trees->Add(i));
  for (auto _ : state) {
    Ref<IEnumAttachment> files;
    must(album.manager->GetAttachmentsByParentIDs(trees.get(), VARIANT_TRUE, files.out()));
    int count = 0;
    for (Ref<IAttachment> file; fetched(files->Next(file.out()));) ++count;
    // Both listing loops must reach 200, which shows that neither skipped rows.
    mustBe(count, kTrees * kFilesPerTree);
  }
}

// Collects the same values, as the manager does in its attachments.
void bareListAttachments(benchmark::State& state) {
  struct Info {
    int64_t id;
    int size;
    std::string parent, contentType, name, globalId, keywords, exif;
  };
  // Called only for its effect: the Listed tables must exist before the SELECT is prepared.
  fullAlbum();
  const Database database(openDatabase(), sqlite3_close);
  std::string sql =
      "SELECT AttachmentID, Size, ParentGlobalID, ContentType, Name, GlobalID, Keywords, ExifInfo FROM Listed__ATTACH "
      "WHERE ParentGlobalID IN (SELECT Uid FROM Listed WHERE OBJECTID IN (1";
  // The text already ends in "(1", so each further id can bring its own comma. The two parentheses
  // added below close the id list and the subquery.
  for (int i = 2; i <= kTrees; ++i) sql.append(",").append(std::to_string(i));
  const Statement select = prepared(database, (sql + "))").c_str());
  sqlite3_stmt* row = select.get();
  for (auto _ : state) {
    std::vector<Info> files;
    while (stepped(row))
      files.push_back({sqlite3_column_int64(row, 0), sqlite3_column_int(row, 1), text(row, 2), text(row, 3),
                       text(row, 4), text(row, 5), text(row, 6), text(row, 7)});
    mustBe(sqlite3_reset(row));
    mustBe(static_cast<int>(files.size()), kTrees * kFilesPerTree);
    benchmark::DoNotOptimize(files);
  }
}

const Pair listing("list-attachments", listAttachments, bareListAttachments);

}  // namespace
}  // namespace vorn::bench
