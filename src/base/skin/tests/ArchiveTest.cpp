/*
 * Checks the archive from the outside: what is put in must come back, and the bytes on disk must
 * keep their layout. That layout is packed objects first, then a header in XML, then four bytes
 * with the header's offset. Most tests write through one archive object and read through a second
 * one, so that nothing is answered from memory. The packer and the encrypted stream underneath are
 * also tested alone, with writes that fail and jobs that are broken off. Limits and filters that
 * concern the whole process or thread are kept inside the test that sets them.
 */
#include "errors.h"
#include "fixtures.h"
#include "jxFactory/Archive.h"
#include "jxFactory/uPackers.h"
#include "platform/system/Files.h"
#include "print.h"
#include "zqxml/Xml.h"
#include <QBuffer>
#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <QtEndian>
#include <csignal>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <thread>

using namespace jxFactory;
using platform::readFile;

namespace {

// The buffer lives only for this call, so the object must have taken all data when LoadFromStream
// returns. Outside BeginUpdate and EndUpdate the archive file is up to date afterwards, and the
// tests read it right away.
void put(const Ref<IzqArchiveObject> &object, QByteArray data)
{
    QBuffer buffer(&data);
    buffer.open(QIODevice::ReadOnly);
    object->LoadFromStream(buffer);
}

// An empty id finds the first object, and Next() gives null behind the last one. The text
// therefore shows the order of the objects as well as their data.
QByteArray contents(IzqArchivePart &archive) // "a=…;b=…;"
{
    QByteArray found;
    for (auto object = archive.FindObject({}); object; object = object->Next())
        found += object->GetAttrValue("storage_objid").toUtf8() + '=' + object->GetData() + ';';
    return found;
}

// Each test gets a fresh folder that is removed with the fixture, so the same file names can be
// used again.
class Archive : public testing::Test
{
protected:
    QString path(const char *name) const { return m_folder.filePath(QString::fromUtf8(name)); }
    QTemporaryDir m_folder;
};

TEST_F(Archive, ReadsStoredFiles)
{
    const auto plain = NewArchive(fixture("plain.dat"), ReadOnly);
    EXPECT_EQ(contents(*plain), "a=first;b=;none=;");
    EXPECT_EQ(plain->GetAttrValue("title"), QStringLiteral("\u0416"));
    const auto object = plain->SelectObject("FILE/I[@kind='x']");
    EXPECT_EQ(object->GetAttrCount(), 1);
    // An index past the end yields an empty text: "kind" + "x" + nothing. The count is 1 although
    // the object also has a storage_objid, so the archive's own attributes aren't counted.
    EXPECT_EQ(object->GetAttrName(0) + object->GetAttrValueByIndex(0) + object->GetAttrValueByIndex(1), "kindx");
    // An id made of quotes and a bracket must simply not be found, and not upset the search.
    EXPECT_FALSE(plain->FindObject("\"']"));
    EXPECT_EQ(errorOf([&] { plain->AddObject("x"); }), "The data file is open in read-only mode!");

    const auto encrypted = NewArchive(fixture("encrypted.dat"), ReadOnly);
    EXPECT_FALSE(encrypted->CheckPassword("a"));
    // A password can be replaced on an open archive. A wrong one is noticed by CheckPassword and,
    // when the data is read, by an exception.
    encrypted->SetPassword("wrong");
    EXPECT_FALSE(encrypted->CheckPassword("a"));
    EXPECT_THROW(encrypted->FindObject("a")->GetData(), Exception);
    encrypted->SetPassword("secret");
    EXPECT_TRUE(encrypted->CheckPassword("a"));
    EXPECT_EQ(encrypted->FindObject("a")->GetData(), readFile(fixture("encrypted.content")));
}

TEST_F(Archive, IsWrittenAsSpecified)
{
    const auto archive = NewArchive(path("a.dat"), ReadWrite);
    EXPECT_FALSE(archive->FindObject("a"));
    EXPECT_EQ(readFile(path("a.dat")), "");
    put(archive->AddObject("a"), "first");
    archive->SetAttrValue("title", "T");

    const QByteArray file = readFile(path("a.dat")), former = readFile(fixture("plain.dat"));
    // Byte 10 holds the low byte of the packed length, behind which the 14 bytes in front still
    // have to be added. This works for short data only: from 128 on, a signed char turns negative.
    const qsizetype length = 14 + former[10]; // the packed data of one object
    EXPECT_EQ(file.first(length), former.first(length));
    // With one object in front, the header begins right behind it, so its offset equals the
    // object's length. It is stored with the lowest byte first, hence three zeros after it.
    EXPECT_EQ(file.last(4), QByteArray(1, char(length)) + QByteArray(3, '\0'));
    const QByteArray header = file.sliced(length).chopped(4);
    // These two bytes begin every gzip stream; the XML of the header is compressed.
    EXPECT_TRUE(header.startsWith("\x1f\x8b"));
    EXPECT_EQ(zqxml::TXmlDocument::CreateFromDoc(header).SaveToDoc(),
              "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<STORAGE title=\"T\"><FILE storage_file=\"0\">"
              "<I storage_objid=\"a\" storage_file=\"0\" storage_pos=\"0\"/></FILE></STORAGE>\n");
}

TEST_F(Archive, ReplacedDataMovesToTheEnd)
{
    const auto archive = NewArchive(path("a.dat"), ReadWrite);
    // Until EndUpdate the new objects are held back, and the file stays empty.
    archive->BeginUpdate();
    for (const char *id : {"a", "b", "c"})
        put(archive->AddObject(id), id);
    EXPECT_EQ(readFile(path("a.dat")), "");
    archive->EndUpdate();
    const qint64 size = readFile(path("a.dat")).size();
    put(archive->FindObject("a"), "A");
    put(archive->FindObject("c"), "C");
    EXPECT_EQ(contents(*archive), "a=A;b=b;c=C;");
    // The header keeps the objects in their old order, although the data of "a" and "c" has moved
    // behind that of "b".
    EXPECT_EQ(contents(*NewArchive(path("a.dat"), ReadOnly)), "a=A;b=b;c=C;");
    // The room of the old "a" was closed, so "b" has moved up to the front.
    EXPECT_EQ(archive->FindObject("b")->GetAttrValue("storage_pos"), "0");
    // Only the compressed header may differ by some bytes. Had an old object been left in the
    // file, it would be at least 14 bytes longer.
    EXPECT_NEAR(readFile(path("a.dat")).size(), size, 5);
}

// The inner block ends the writing archive before the files are looked at and opened again.
TEST_F(Archive, PartsHaveTheirOwnFiles)
{
    {
        const auto archive = NewArchive(path("site.bak"), ReadWrite);
        put(archive->AddObject("main"), "0");
        put(archive->AddPart("p")->AddObject("x"), "a long text");
        // Adding a part that exists returns the same one, so "x" is found there and the count
        // stays at 2: the main part and "p".
        put(archive->AddPart("p")->FindObject("x"), "2");
        EXPECT_EQ(archive->GetPartCount(), 2);
    }
    const QByteArray part = readFile(path("site.1.bak"));
    EXPECT_TRUE(part.startsWith("7z"));
    // The part's file holds nothing but the one packed object: no header, and nothing left of the
    // longer text. What it contains is recorded in the main file.
    EXPECT_EQ(part.size(), 14 + part[10]); // the packed data of one object
    const auto archive = NewArchive(path("site.bak"), ReadOnly);
    // Running through the whole archive goes on from the main part into the others.
    EXPECT_EQ(contents(*archive), "main=0;x=2;");
    EXPECT_EQ(contents(*archive->GetPartById("p")), "x=2;");
    EXPECT_EQ(archive->GetPartId(0) + archive->GetPartId(1), "p");
    EXPECT_EQ(errorOf([&] { archive->GetPartById("q"); }), "The part with \"q\" identifier not found in the archive header!");
}

TEST_F(Archive, TellsThatItsFolderHasGone)
{
    QDir folder(path("gone"));
    ASSERT_TRUE(folder.mkpath("."));
    const auto archive = NewArchive(path("gone/a.dat"), ReadWrite);
    // The update delays writing until the folder has been removed, so the failure has to come out
    // of EndUpdate, with the path and the system's reason.
    archive->BeginUpdate();
    put(archive->AddObject("a"), "text");
    ASSERT_TRUE(folder.removeRecursively());
    EXPECT_THAT(errorOf([&] { archive->EndUpdate(); }).toStdString(), testing::StartsWith("Cannot write " + path("gone/a.dat").toStdString() + ": No such file"));
}

TEST_F(Archive, MayBeLargerThan4GB)
{
    put(NewArchive(path("a.dat"), ReadWrite)->AddObject("a"), "text");
    const QByteArray packed = readFile(path("a.dat"));
    // This is 4294967396, just past what 32 bits can hold, so both the object and the header lie
    // beyond that border.
    const qint64 start = (4LL << 30) + 100;
    QFile file(path("large.dat")); // a hole in front takes no room
    EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.seek(start));
    const qint64 header = start + file.write(packed.first(14 + packed[10]));
    // This header is plain XML without compression, which the reader has to accept too. The
    // position of the object is written in full.
    file.write("<STORAGE><FILE storage_file='0'><I storage_objid='a' storage_pos='" + QByteArray::number(start) + "'/></FILE></STORAGE>");
    // Only the lower 32 bits fit: of 4294967396 + n, 100 + n is left. The reader has to find the
    // missing 4 GB by itself.
    const auto offset = quint32_le(quint32(header));
    file.write(reinterpret_cast<const char *>(&offset), sizeof offset);
    file.close();
    EXPECT_EQ(contents(*NewArchive(path("large.dat"), ReadOnly)), "a=text;");
}

TEST_F(Archive, LivesInAStreamToo)
{
    QByteArray bytes;
    auto *buffer = new QBuffer(&bytes);
    buffer->open(QIODevice::ReadWrite);
    // With true the archive takes over the buffer, which nobody deletes here. The copy below gets
    // false, as its buffer lives on the stack. The bytes are declared first and so outlive both.
    const auto archive = NewArchiveFromStream(buffer, ReadWrite, true);
    archive->SetPassword("x");
    put(archive->AddObject("a"), QByteArray(20000, 'a') + "b");
    // The new data is far shorter than the old, so the end of the archive moves forward and must
    // still be found there.
    put(archive->FindObject("a"), "short");
    EXPECT_TRUE(bytes.startsWith("XS"));
    EXPECT_EQ(archive->GetAttrValue("storage_Encrypted"), "-1");

    QBuffer again(&bytes);
    again.open(QIODevice::ReadOnly);
    const auto copy = NewArchiveFromStream(&again, ReadOnly, false);
    copy->SetPassword("x");
    QByteArray target(12, '.');
    QBuffer stream(&target);
    stream.open(QIODevice::ReadWrite);
    stream.seek(10);
    copy->FindObject("a")->SaveToStream(stream);
    // Data is written from the current position, and the stream is put back to it. "short" covers
    // the last two of the 12 dots and adds three bytes, which makes 15.
    EXPECT_EQ(stream.pos(), 10);
    EXPECT_EQ(target, "..........short");
    // Parts lie in files named after the archive's own, and a stream has no such name.
    EXPECT_THROW(archive->AddPart("p"), Exception);
}

TEST_F(Archive, DamagedFilesAreRefused)
{
    const QByteArray whole = readFile(fixture("plain.dat"));
    const struct { const char *what; QByteArray bytes; } cases[] = {
        {"empty", ""},
        {"three bytes", "abc"},
        {"offset behind the end", whole.chopped(4) + QByteArray("\xff\xff\0\0", 4)},
        {"cut", whole.chopped(100)},
        {"no header", QByteArray(100, '\0')},
    };
    for (const auto &c : cases) {
        QFile file(path("x"));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(c.bytes) == c.bytes.size());
        file.close();
        EXPECT_EQ(errorOf([&] { NewArchive(path("x"), ReadOnly)->FindObject("a"); }), QString("The data file %1 is corrupt!").arg(path("x"))) << c.what;
    }
    QByteArray changed = whole;
    // The byte lies in the packed data of "a" and the header stays whole. The object is therefore
    // found, and only unpacking it fails; no half-written target may remain.
    changed[2] = char(changed[2] + 1);
    QBuffer buffer(&changed);
    buffer.open(QIODevice::ReadOnly);
    const auto archive = NewArchiveFromStream(&buffer, ReadOnly, false);
    EXPECT_THROW(archive->FindObject("a")->SaveToFile(path("a")), Exception);
    EXPECT_FALSE(QFile::exists(path("a")));
    // When reading, a missing file is an error, whereas an archive opened for writing begins
    // empty.
    EXPECT_THROW(NewArchive(path("missing"), ReadOnly)->FindObject("a"), Exception);
}

// What a full disk does: writing fails from some size on.
TEST_F(Archive, AFullDiskLeavesTheOldOneWhole)
{
    const auto archive = NewArchive(path("a.dat"), ReadWrite);
    put(archive->AddObject("a"), "old");
    const QByteArray before = readFile(path("a.dat"));
    const QByteArray large = readFile(fixture("encrypted.content"));

    // By default this signal ends the process. Once it is ignored, a write beyond the limit
    // returns the error "File too large" instead.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit former;
    getrlimit(RLIMIT_FSIZE, &former);
    // The limit holds for any file this process writes, a temporary one included. Only the soft
    // limit is lowered; the hard one stays, or it couldn't be raised again below.
    const rlimit small{rlim_t(before.size() + 1000), former.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    for (const char *password : {"secret", ""}) {
        archive->SetPassword(password);
        // The last section is the system's reason, without the path and the words in front of it.
        EXPECT_EQ(errorOf([&] { put(archive->FindObject("a"), large); }).section(": ", -1), "File too large") << password;
    }
    EXPECT_EQ(readFile(path("a.dat")), before);
    // The object in memory must have gone back to its old data as well, not just the file.
    EXPECT_EQ(archive->FindObject("a")->GetData(), "old");
    // The limit would hit all later tests too, so the checks before it are EXPECT, which go on
    // after a failure and always reach this line.
    setrlimit(RLIMIT_FSIZE, &former);

    put(archive->FindObject("a"), large);
    EXPECT_EQ(NewArchive(path("a.dat"), ReadOnly)->FindObject("a")->GetData(), large);
    // No temporary file may be left beside the archive, neither from the failed attempts nor from
    // the last one.
    EXPECT_EQ(QDir(m_folder.path()).entryList(QDir::Files), QStringList("a.dat"));
}

TEST_F(Archive, HasOneWriterAtATime)
{
    auto first = NewArchive(path("a.dat"), ReadWrite);
    put(first->AddObject("a"), "1");
    EXPECT_THROW(NewArchive(path("a.dat"), ReadWrite)->FindObject("a"), Exception);
    // Letting go of the first archive frees the file for the next writer.
    first.reset();
    EXPECT_EQ(NewArchive(path("a.dat"), ReadWrite)->FindObject("a")->GetData(), "1");
}

TEST_F(Archive, NamesStayInTheFolder)
{
    // Backslashes count as separators and the path is cleaned: image/UI/../a.png becomes
    // image/a.png. Going up is allowed as long as the result stays inside, which "a/../../b" does
    // not.
    EXPECT_EQ(PathInFolder("/f", "image\\UI/../a.png"), "/f/image/a.png");
    for (const char *name : {"../a", "a/../../b", "/etc/passwd", "\\\\host\\a", "C:\\a", "..", ""})
        EXPECT_THROW(PathInFolder("/f", name), Exception) << name;
}

TEST(Packer, PacksAtEachLevel)
{
    QByteArray data = readFile(fixture("encrypted.content")).repeated(30);
    for (int level : {0, 1, 2}) {
        QBuffer source(&data), packed, target;
        source.open(QIODevice::ReadOnly);
        packed.open(QIODevice::ReadWrite);
        target.open(QIODevice::ReadWrite);
        Pack(source, packed, level);
        EXPECT_LT(packed.size(), 15000);
        // The five bytes behind the first 14 depend on the level, and each level has to keep its
        // own.
        EXPECT_EQ(packed.data().mid(14, 5).toHex(), level == 0 ? "5d00800000" : level == 1 ? "5d00002000" : "5d00000002");
        packed.seek(0);
        Unpack(packed, target);
        EXPECT_TRUE(target.data() == data);
        packed.seek(0);
        source.seek(0);
        // Returning false stops the work: of 100 bytes it goes on at 49 and ends at 50. Both
        // streams were set back to the start, since the round before had read them to the end.
        const auto half = [](qint64 done, qint64 total) { return done < total / 2; };
        EXPECT_EQ(errorOf([&] { Unpack(packed, target, half); }), "Aborted by user");
        EXPECT_EQ(errorOf([&] { Pack(source, packed, 0, half); }), "Aborted by user");
    }
    // The first two bytes name the method, and the message repeats them when it is unknown.
    QByteArray other = "ZZ";
    QBuffer source(&other), target;
    source.open(QIODevice::ReadOnly);
    EXPECT_EQ(errorOf([&] { Unpack(source, target); }), "Compression method \"ZZ\" not supported");
}

// As on a disk that is full for a moment.
TEST(Packer, TellsOfEachWriteThatFails)
{
    struct Disk : QBuffer
    {
        // Fails exactly one write and lets the later ones through. With left = 2 the first call
        // leaves 1, the second reaches 0 and fails, the third goes to -1 and works. So an error
        // that is overlooked isn't covered by the next one.
        qint64 writeData(const char *data, qint64 size) override { return --left == 0 ? -1 : QBuffer::writeData(data, size); }
        int left = 0;
    };
    for (const bool encrypted : {false, true}) {
        bool failed = true;
        // Lets the first write fail, then the second, and so on, until Pack needs fewer writes
        // than that. Then left is still positive, no error may come, and the loop ends. The number
        // of writes needn't be known.
        for (int write = 1; failed; ++write) {
            QByteArray data = "rankings";
            QBuffer source(&data);
            source.open(QIODevice::ReadOnly);
            Disk disk;
            disk.open(QIODevice::ReadWrite);
            // Set before the adapter is made, so that anything it writes itself is counted as
            // well.
            disk.left = write;
            TzqEncryptedStreamAdapter region(disk, "sésame", TzqEncryptedStreamAdapter::New);
            const QString error = errorOf([&] { Pack(source, encrypted ? static_cast<QIODevice &>(region) : disk); });
            failed = disk.left <= 0;
            EXPECT_EQ(error.startsWith("Cannot write the packed data"), failed) << write;
        }
    }
}

TEST(EncryptedStream, ChangesOnlyWhatIsWritten)
{
    QBuffer stream;
    stream.open(QIODevice::ReadWrite);
    TzqEncryptedStreamAdapter region(stream, "secret", TzqEncryptedStreamAdapter::New);
    region.write(QByteArray(20000, 'a'));
    const QByteArray before = stream.data();
    EXPECT_EQ(before.first(12).toHex(), "5853204e0000204e00000020");
    // The region adds 12 bytes in front, and the data keeps its length of 20000.
    EXPECT_EQ(before.size(), 20012);
    region.seek(0);
    region.write(QByteArray(12, 'b'));
    // The 12 new bytes lie at 12 to 23 of the stream, behind the bytes in front. From 24 on
    // nothing may change, so a small write doesn't touch the rest.
    EXPECT_NE(stream.data().first(24), before.first(24));
    EXPECT_EQ(stream.data().sliced(24), before.sliced(24));
    // The encryption starts anew every 16384 bytes. Of 20000 equal bytes 3616 fall into the second
    // block, and they must look like the first 3616 of the first.
    EXPECT_EQ(before.sliced(12, 3616), before.sliced(12 + 16384));
}

} // namespace

// A share that was opened in GNOME's file manager lets nobody change a part of a file.
TEST_F(Archive, IsWrittenWhereFilesAreTakenOnlyWhole)
{
    // The file has to be there before the filter is, so that the archive meets an existing one
    // that it can't open for changing.
    platform::writeFile(path("backup"), {});
    // A seccomp filter can't be taken off again, so it is put on a thread of its own. The file is
    // read back after join(), on a thread without it.
    std::thread([&] { // the filter ends with it
        // Refuses openat() for reading and writing unless O_EXCL is given, so new files can still
        // be created. The jumps count the instructions to skip: another system call skips 4 and
        // other flags skip 1, both landing on the last line, which allows the call.
        sock_filter refuse[] = {
            BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
            BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_openat, 0, 4),
            BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[2])),
            BPF_STMT(BPF_ALU | BPF_AND | BPF_K, O_RDWR | O_EXCL),
            BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, O_RDWR, 0, 1),
            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EOPNOTSUPP),
            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
        };
        const sock_fprog filter{std::size(refuse), refuse};
        // The first call is needed for a process without privileges to install a filter. A failure
        // leaves only the lambda, not the test.
        ASSERT_TRUE(!prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) && !prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter));
        const auto archive = NewArchive(path("backup"), ReadWrite);
        EXPECT_NO_THROW(put(archive->AddObject("a"), "first"));
        // The second object is added to a file that already holds data, so the first one has to
        // survive the rewriting.
        EXPECT_NO_THROW(put(archive->AddObject("b"), "second"));
    }).join();
    EXPECT_EQ(contents(*NewArchive(path("backup"), ReadOnly)), "a=first;b=second;");
}
