#include "platform/data/Json.h"
#include "platform/data/PropertyList.h"
#include "platform/data/TemporaryFiles.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/Testing.h"

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QPointF>
#include <QProcess>
#include <QTemporaryDir>
#include <algorithm>
#include <gtest/gtest.h>
#include <thread>

namespace vela {
namespace {

class Defaults : public ::testing::Test {
protected:
    const QTemporaryDir folder_;
    const QString path_ = folder_.filePath("settings/app.plist");
    Ref<UserDefaults> defaults_ = UserDefaults::atPath(path_);
};

TEST_F(Defaults, StoredValuesCoverRegisteredOnes) {
    defaults_->registerDefaults({{"delay", 1.5}, {"news", true}});
    defaults_->registerDefaults({{"delay", 2.5}});
    EXPECT_EQ(defaults_->doubleValue("delay"), 2.5);
    defaults_->setValue("delay", 0);
    defaults_->setValue("size", "{1, 2}");
    EXPECT_EQ(defaults_->doubleValue("delay"), 0);
    EXPECT_TRUE(defaults_->isStored("delay"));
    defaults_->removeAll();
    EXPECT_EQ(defaults_->doubleValue("delay"), 2.5);
    EXPECT_TRUE(defaults_->boolValue("news"));
    EXPECT_FALSE(defaults_->value("size").isValid());
    EXPECT_FALSE(defaults_->value("AppleLanguages").toStringList().isEmpty());
}

TEST_F(Defaults, AnEditBeginsWithTheRegisteredValue) {
    defaults_->registerDefaults({{"favorites", QStringList{"Logo", "Text"}}});
    for (const char* name : {"Clock", "Score"})
        defaults_->updateValue("favorites", [&](const QVariant& known) { return known.toStringList() << name; });
    EXPECT_EQ(defaults_->value("favorites").toStringList(), (QStringList{"Logo", "Text", "Clock", "Score"}));
}

TEST_F(Defaults, ReadNumbersFromText) {
    struct {
        const char* text;
        bool asBool;
        qint64 asInteger;
        double asDouble;
    } cases[] = {{"12.5x", true, 12, 12.5}, {" -3", true, -3, -3}, {"YES", true, 0, 0},  {"true", true, 0, 0},
                 {"no", false, 0, 0},       {"", false, 0, 0},     {"inf", false, 0, 0}, {"+7", true, 7, 7}};
    for (auto& [text, asBool, asInteger, asDouble] : cases) {
        defaults_->setValue("key", text);
        EXPECT_EQ(defaults_->boolValue("key"), asBool) << text;
        EXPECT_EQ(defaults_->integerValue("key"), asInteger) << text;
        EXPECT_EQ(defaults_->doubleValue("key"), asDouble) << text;
    }
}

TEST_F(Defaults, TellWhoObservesAKey) {
    QStringList heard;
    int notifications = 0;
    auto token = defaults_->observe("com.nemba.marbeck.RecordLocation", Old, [&](const Change& change) {
        heard << change.old<QString>() + '>' + change.value<QString>();
    });
    auto posted = NotificationCenter::shared().observe(nullptr, UserDefaultsDidChangeNotification, defaults_.get(),
                                                       [&](auto&) { ++notifications; });
    defaults_->registerDefaults({{"com.nemba.marbeck.RecordLocation", "Movies"}});
    defaults_->setValue("com.nemba.marbeck.RecordLocation", "/a");
    EXPECT_TRUE(defaults_->setValueForKey("com.nemba.marbeck.RecordLocation", "/b"));
    defaults_->setValue("other", 1);
    defaults_->remove("com.nemba.marbeck.RecordLocation");
    EXPECT_EQ(heard, (QStringList{">Movies", "Movies>/a", "/a>/b", "/b>Movies"}));
    EXPECT_EQ(notifications, 4);
}

TEST_F(Defaults, AreWrittenByThemselvesAndKeepTheirKinds) {
    const QVariantMap values{{"bool", true},
                             {"integer", 1ll},
                             {"real", 1.0},
                             {"data", QByteArray("x")},
                             {"null", QVariantMap{{"a", jsonNull()}}}};
    for (auto& key : values.keys()) defaults_->setValue(key, values[key]);
    defaults_->setValue("bool", QVariant::fromValue(QPointF())); // refused; it would keep all others from being written
    EXPECT_TRUE(testing::spinUntil([&] { return QFile::exists(path_); }));
    const auto again = UserDefaults::atPath(path_);
    EXPECT_EQ(again->storedValues(), values);
    EXPECT_EQ(again->value("bool").typeId(), QMetaType::Bool);
    EXPECT_EQ(again->value("real").typeId(), QMetaType::Double);
}

TEST_F(Defaults, AreWrittenWhenTheirDiskTakesThemAgain) {
    const QString folder = QFileInfo(path_).path();
    ASSERT_TRUE(QDir().rename(folder, folder + "-away"));
    ASSERT_TRUE(QFile(folder).open(QFile::WriteOnly)); // nothing can be written below
    defaults_->setValue("key", "value");
    EXPECT_FALSE(testing::spinUntil([&] { return QFileInfo(folder).isDir(); }, 1000));
    ASSERT_TRUE(QFile::remove(folder) && QDir().rename(folder + "-away", folder));
    EXPECT_TRUE(testing::spinUntil([&] { return QFileInfo::exists(path_); }));
}

TEST_F(Defaults, ThreadsMayEachChangeTheirPart) {
    constexpr int threadCount = 4, rounds = 300;
    std::atomic<int> calls = 0;
    auto token = defaults_->observe("sum", New, [&](const Change&) { ++calls; });
    std::vector<std::thread> threads;
    for (int thread = 0; thread < threadCount; ++thread)
        threads.emplace_back([&, key = QString::number(thread)] {
            for (int i = 1; i <= rounds; ++i) {
                defaults_->updateValue("sum", [](const QVariant& sum) { return sum.toInt() + 1; });
                defaults_->setValue(key, i);
                EXPECT_TRUE(i % 100 || defaults_->synchronize());
            }
        });
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(defaults_->integerValue("sum"), threadCount * rounds);
    EXPECT_EQ(calls, threadCount * rounds);
    ASSERT_TRUE(defaults_->synchronize());
    EXPECT_EQ(readDictionaryFile(path_).valueOr({}), defaults_->storedValues());
}

TEST_F(Defaults, TwoProcessesDoNotUndoEachOther) {
    const auto other = UserDefaults::atPath(path_);
    defaults_->setValue("mine", 1);
    defaults_->setValue("gone", 1);
    ASSERT_TRUE(defaults_->synchronize());
    QVariant heard;
    auto token = other->observe("mine", New, [&](const Change& change) { heard = change.newValue; });
    other->setValue("theirs", 2);
    ASSERT_TRUE(other->synchronize());
    EXPECT_EQ(heard, 1);
    other->remove("gone");
    defaults_->setValue("mine", 3);
    ASSERT_TRUE(other->synchronize());
    ASSERT_TRUE(defaults_->synchronize());
    EXPECT_EQ(defaults_->storedValues(), (QVariantMap{{"mine", 3}, {"theirs", 2}}));
}

// Run as a process of its own by the test below.
TEST(DefaultsWriter, DISABLED_StoresUntilKilled) {
    const auto defaults = UserDefaults::atPath(qEnvironmentVariable("VELA_TEST_PATH"));
    const QString key = qEnvironmentVariable("VELA_TEST_KEY");
    for (int i = defaults->integerValue(key);; ++i) {
        defaults->setValue(key, i);
        ASSERT_TRUE(defaults->synchronize());
    }
}

TEST_F(Defaults, SurviveKilledWriters) {
    const QStringList keys{"one", "two", "three"};
    QVariantMap before;
    for (int round = 0; round < 5; ++round) {
        std::vector<std::unique_ptr<QProcess>> writers;
        for (auto& key : keys) {
            auto environment = QProcessEnvironment::systemEnvironment();
            environment.insert("VELA_TEST_PATH", path_);
            environment.insert("VELA_TEST_KEY", key);
            auto& writer = writers.emplace_back(new QProcess);
            writer->setProcessEnvironment(environment);
            writer->start("/proc/self/exe", {"--gtest_also_run_disabled_tests", "--gtest_filter=DefaultsWriter.*"});
        }
        // Each has stored more than before it was killed, so nobody has undone another's work.
        EXPECT_TRUE(testing::spinUntil(
            [&] {
                const QVariantMap now = readDictionaryFile(path_).valueOr({});
                return std::ranges::all_of(keys, [&](auto& key) { return now[key].toInt() > before[key].toInt() + 3; });
            },
            20000));
        for (auto& writer : writers) {
            writer->kill();
            writer->waitForFinished();
            EXPECT_EQ(writer->exitStatus(), QProcess::CrashExit);
        }
        const auto values = readDictionaryFile(path_);
        ASSERT_TRUE(values) << qPrintable(values.error().localizedDescription());
        EXPECT_EQ(values->keys(), (QStringList{"one", "three", "two"}));
        before = *values;
    }
    const QDir folder = QFileInfo(path_).dir();
    QFile ofALivingWriter(nextTemporaryPath(folder.path()));
    ASSERT_TRUE(ofALivingWriter.open(QIODevice::WriteOnly));
    UserDefaults::atPath(path_);
    EXPECT_EQ(folder.entryList(QDir::Files | QDir::Hidden),
              (QStringList{QFileInfo(ofALivingWriter).fileName(), "app.plist"}));
}

TEST_F(Defaults, AValueOfAnotherKindIsAChange) {
    const std::pair<QVariant, QVariant> cases[] = {
        {1, true}, {"7", 7}, {2, 2.0}, {QVariantList{1}, QVariantList{true}}};
    const auto other = UserDefaults::atPath(path_);
    int heard = 0;
    const auto token = other->observe("key", New, [&](const Change&) { ++heard; });
    for (const auto& [before, after] : cases) {
        for (const QVariant& value : {before, after}) {
            defaults_->setValue("key", value);
            ASSERT_TRUE(defaults_->synchronize() && other->synchronize());
            EXPECT_EQ(*writePropertyList(other->value("key"), PropertyListFormat::Xml),
                      *writePropertyList(value, PropertyListFormat::Xml));
            EXPECT_EQ(std::exchange(heard, 0), 1);
        }
    }
}

TEST_F(Defaults, AreForTheirOwnerAlone) {
    const auto forOthers = QFile::ReadGroup | QFile::ReadOther;
    defaults_->setValue("key", 1);
    ASSERT_TRUE(defaults_->synchronize());
    EXPECT_FALSE(QFile::permissions(path_) & forOthers);
    ASSERT_TRUE(QFile::setPermissions(path_, QFile::permissions(path_) | forOthers));
    UserDefaults::atPath(path_);
    EXPECT_FALSE(QFile::permissions(path_) & forOthers);
}

TEST_F(Defaults, ADamagedFileIsKeptAside) {
    defaults_->setValue("a", 1);
    ASSERT_TRUE(defaults_->synchronize());
    ASSERT_TRUE(QFile::resize(path_, 20));
    const auto fresh = UserDefaults::atPath(path_);
    EXPECT_TRUE(fresh->storedValues().isEmpty());
    fresh->setValue("b", 2);
    EXPECT_TRUE(fresh->synchronize());
    EXPECT_EQ(readDictionaryFile(path_)->value("b"), 2);
    EXPECT_EQ(QFile(path_ + ".damaged").size(), 20);
}

} // namespace
} // namespace vela
