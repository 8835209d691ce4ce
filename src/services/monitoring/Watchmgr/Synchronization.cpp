/*
 * Builds the requests for "mntControl", sends them and puts the answers into the store.
 * RequestFor() and RequestForChanges() give a root whose blocks say what is asked, and
 * RunRequest() passes it to a TSynchronization made for that run. Its Run() loops over exchange(),
 * which adds the stored CRC, sends the request, stores the answer and returns a new root with what
 * is still open; an empty one ends the loop. Results gather in m_result, and the stamp in m_stamp
 * is stored last.
 */
#include "Watchmgr/Synchronization.h"
#include "Sessionxml/Commands.h"
#include "Watchmgr/Store.h"
#include "platform/objects/Text.h"
#include "zqVaxoUtils/uzqTools.h"

using zqxml::TXmlDocument, zqxml::TXmlNode;

namespace Watchmgr {
namespace {

// Counts repeats, not exchanges: Run() sends at repeats 0, 1 and 2, and throws when the third
// answer still leaves something open.
constexpr int MostRepeats = 2;
enum ErrorCode { Applied = 0, AskAgain = 98 };

TmonObject emptyRequest()
{
    return TmonObject(TXmlDocument::CreateFromDoc("<data/>").GetRootNode());
}

TXmlNode siteBlock(TXmlNode request, const char *name, const QString &site)
{
    TXmlNode block = FindChild(request, name, "id_site", site);
    if (!block) {
        block = request.AppendElement(name);
        block.SetAttrValue("id_site", site);
    }
    return block;
}

void addServices(TXmlNode block, const TClientServices &services)
{
    for (const TmonObject &service : services) {
        // Off and without an id, there is nothing for the online service to delete.
        if (!service.IsOn("active") && service.GetValue("id_cntService").isEmpty())
            continue;
        TXmlNode item = block.AppendElement("item");
        for (const char *name : {"sv_id", "id_cntService", "cs_port", "cs_param"})
            item.SetAttrValue(name, service.GetValue(name));
        item.SetAttrValue("deleted", service.IsOn("active") ? "0" : "1");
    }
}

// Without "sync" an answer has only the contacts that have changed.
void mergeLabels(TXmlNode stored, TXmlNode changes)
{
    for (const TXmlNode label : changes.Elements("label")) {
        // The stored contact goes first, whether it was deleted or changed; else a changed one
        // would stand there twice under one id.
        FindChild(stored, "label", "id_cntLabel", label.GetAttrValue("id_cntLabel")).Free();
        if (label.GetAttrValue("deleted") != u"1")
            stored.AppendChild(label.Clone());
    }
}

class TSynchronization
{
public:
    TSynchronization(int project, std::stop_token stop) : m_project(project), m_stop(std::move(stop)) {}

    // A failure still returns m_result, so Succeeded can be false while ChangedSites names what
    // earlier rounds have stored.
    TSyncResult Run(TmonObject request)
    {
        try {
            for (int repeats = 0;; ++repeats) {
                request = exchange(request.GetNode());
                if (!request.GetNode().FirstElement())
                    break;
                if (repeats == MostRepeats)
                    throw Exception(tr("The Datacenter's answer is incomplete. Please try again later."));
            }
            WriteServerStamp(m_stamp); // only now, so that what has failed is repeated at the next log-on
            m_result.Answer.Succeeded = true;
        } catch (const Sessionxml::ESessionError &error) {
            Sessionxml::LogSessionError("Monitoring", m_project, error);
        } catch (const Exception &error) {
            logError(error.text());
        }
        return m_result;
    }

private:
    void logError(const QString &text) const { zqVaxoUtils::MessageToMeX("Monitoring", m_project, text, core::LogError); }

    // A block without errCode counts as applied. One whose errCode is no number gives -1, thus a
    // refusal: toInt() alone would give 0, which is Applied. Some callers need only the log entry
    // for 5 and 99.
    int errorCode(TXmlNode block) const
    {
        bool isNumber = true;
        const int code = block.AttributeExists("errCode") ? block.GetAttrValue("errCode").toInt(&isNumber) : Applied;
        if (code == 5 || code == 99)
            logError(block.GetAttrValue("errMessage"));
        return isNumber ? code : -1;
    }

    // Reads the store anew in each round, since the round before may have changed it. The store
    // object ends here without a commit, so its transaction does not last through the exchange.
    static TXmlDocument completed(TXmlNode request)
    {
        TmonStore store;
        const auto crc = store.ReadManual("CRC"), hosts = store.ReadManual("mnHosts");
        const TXmlDocument document = DocumentOf(emptyRequest().GetNode());
        TXmlNode root = document.GetRootNode();
        root.AppendChild(crc ? crc->GetNode().Clone() : TXmlNode::Create("CRC"));
        for (const TXmlNode block : request.Elements())
            root.AppendChild(block.Clone());
        // Hosts that the stored catalogue lacks are not sent; without a catalogue none is. Only
        // the copy loses them, so a repeated mnSpeed is checked again in full, against a catalogue
        // that may have come in between.
        for (TXmlNode host : root.FirstElement("mnSpeed").Elements("host")) {
            if (!hosts || !FindChild(hosts->GetNode(), "item", "hs_id", host.GetAttrValue("id")))
                host.Free();
        }
        return document;
    }

    // Gives what is still to be asked.
    TmonObject exchange(TXmlNode request)
    {
        Sessionxml::TXmlBlocks blocks;
        blocks.Add("monData", completed(request));
        const auto answer = Sessionxml::Exchange("mntControl", blocks, {}, {.stop = m_stop});
        const TXmlDocument document = answer.blocks.Find("monData");
        const TXmlNode root = document.GetRootNode();
        m_stamp = answer.lines.Value("s_mntControl_crc");

        const TmonObject again = emptyRequest();
        if (root)
            storeAnswer(request, root, again.GetNode());
        // Asked but not answered, a block goes into the next round as it was. Answered with an
        // error, it gives neither a result nor a repeat.
        for (const auto &[name, result] : {std::pair("mnSpeed", &m_result.Answer.mnSpeed), {"mnFill", &m_result.Answer.mnFill}}) {
            const TXmlNode asked = request.FirstElement(name), given = root.FirstElement(name);
            if (asked && !given)
                again.GetNode().AppendChild(asked.Clone());
            else if (given && errorCode(given) == Applied)
                result->emplace(given);
        }
        // Never repeated: each time may mail somebody.
        if (const TXmlNode alert = root.FirstElement("mnAlert"))
            errorCode(alert);
        else if (request.FirstElement("mnAlert"))
            logError(tr("The Datacenter has not confirmed the simulated failure."));
        return again;
    }

    // Fills a copy of the result and takes it over only after the commit, so that after an
    // exception m_result tells of nothing that was not stored.
    void storeAnswer(TXmlNode request, TXmlNode answer, TXmlNode again)
    {
        TmonStore store;
        TSyncResult result = m_result;
        const TXmlNode crc = answer.FirstElement("CRC");
        for (const char *name : {"mnHosts", "mnService"}) {
            if (TXmlNode catalogue = answer.FirstElement(name)) {
                catalogue.SetAttrValue("crc", crc.FirstElement(name).GetAttrValue("value"));
                store.WriteManual(catalogue);
                result.CatalogueChanged = true;
            }
        }
        for (const auto &[kind, applied] : {std::pair(ServicesBlock, &result.Answer.ServicesApplied), {LabelsBlock, &result.Answer.LabelsApplied}}) {
            for (TXmlNode block : answer.Elements(kind.Element)) {
                const QString id = block.GetAttrValue("id_site");
                bool isNumber = false;
                const int site = id.toInt(&isNumber);
                // toInt() gives 0 for what is no number; without this check such a block would be
                // stored under site 0.
                if (!isNumber)
                    continue;
                // Part of crc, which is written after these loops, so a checksum cleared here
                // reaches the store and the next request. If site 12 answers cntService with 98,
                // its Service_crc becomes empty and the next round asks for 12 with a bare block.
                TXmlNode sums = FindChild(crc, "site", "id_site", id);
                if (const int code = errorCode(block); code != Applied) {
                    if (code == AskAgain)
                        siteBlock(again, kind.Element, id);
                    if (sums)
                        sums.SetAttrValue(kind.Crc, ""); // else the service would think that we have its state
                    continue;
                }
                block.SetAttrValue("crc", sums.GetAttrValue(kind.Crc));
                storeBlock(store, kind, site, block);
                // A stored block always marks its site as changed, but counts as applied only if
                // the request's block had "deleted". A block made for a repeat has none, so its
                // answer leaves the flag as it is.
                result.ChangedSites += site;
                *applied = *applied || FindChild(request, kind.Element, "id_site", id).AttributeExists("deleted");
            }
        }
        if (crc)
            store.WriteManual(crc);
        store.Commit();
        m_result = result;
    }

    static void storeBlock(TmonStore &store, const TSiteBlock &kind, int site, TXmlNode block)
    {
        if (block.GetAttrValue("deleted") == u"1")
            return store.DeleteSite(kind, site);
        // Services come whole, contacts only with sync="yes". Partial contacts are merged into the
        // stored block; if there is none, they are written as they came.
        const bool isPartial = block.IsElement(LabelsBlock.Element) && block.GetAttrValue("sync").compare(u"yes", Qt::CaseInsensitive) != 0;
        const auto stored = isPartial ? store.ReadSite(kind, site) : std::nullopt;
        if (stored) {
            mergeLabels(stored->GetNode(), block);
            KeepForDebugging(QString("newLabels_%1").arg(site), stored->GetNode());
        }
        store.WriteSite(kind, site, stored ? stored->GetNode() : block);
    }

    const int m_project;
    const std::stop_token m_stop;
    TSyncResult m_result;
    QString m_stamp;
};

} // namespace

TmonObject RequestFor(const ImonProject &project, const TmonRequest &request)
{
    const TmonObject made = emptyRequest();
    TXmlNode root = made.GetNode();
    const QString site = QString::number(project.GetSite()->GetServerId());
    if (!request.mnSpeed.isEmpty()) {
        TXmlNode block = root.AppendElement("mnSpeed");
        block.SetAttrValue("site_url", project.GetSite()->GetUrl());
        for (const QString &host : request.mnSpeed)
            block.AppendElement("host").SetAttrValue("id", host);
    }
    if (request.mnFill) {
        TXmlNode block = siteBlock(root, "mnFill", site);
        for (const TmonObject &service : project.GetServices())
            block.AppendElement("port").SetAttrValue("value", service.GetValue("cs_port"));
    }
    // With "deleted" a block tells our state; without it, it only asks for the service's.
    const auto stateBlock = [&](const TSiteBlock &kind, bool hasChanges) {
        // Edits count as our state even while HasData() is false; only an empty list without data
        // leaves the block bare.
        TXmlNode block = siteBlock(root, kind.Element, site);
        if (hasChanges || project.HasData())
            block.SetAttrValue("deleted", "0");
        return block;
    };
    if (request.cntService) {
        const TXmlNode block = stateBlock(ServicesBlock, !request.cntService->isEmpty());
        if (project.GetServicesStatus() == 0)
            addServices(block, *request.cntService);
    }
    if (request.cntLabel) {
        TXmlNode block = stateBlock(LabelsBlock, !request.cntLabel->isEmpty());
        for (const TmonObject &label : *request.cntLabel) {
            if (label.IsOn("modified"))
                block.AppendChild(label.GetNode().Clone());
        }
    }
    if (!request.mnAlert.isEmpty())
        siteBlock(root, "mnAlert", site).AppendElement("label").SetAttrValue("id_cntLabel", request.mnAlert);
    return made;
}

// Splitting at the closing bracket leaves "[cntService=s12:1,s13:2", whose part before = is
// compared with the bracket and the element's name. Of "s12:1" the part before the colon, less its
// first letter, gives 12; the rest is not used. "sync" fits neither kind and gives a bare root.
TmonObject RequestForChanges(const QString &changes)
{
    const TmonObject made = emptyRequest();
    for (const QString &item : changes.split(u']')) {
        for (const TSiteBlock &kind : {ServicesBlock, LabelsBlock}) {
            if (item.section(u'=', 0, 0).trimmed().compare(u'[' + QString(kind.Element), Qt::CaseInsensitive) != 0)
                continue;
            for (const QString &entry : item.section(u'=', 1).split(u',')) {
                if (const int site = entry.section(u':', 0, 0).trimmed().mid(1).toInt(); site > 0)
                    siteBlock(made.GetNode(), kind.Element, QString::number(site));
            }
        }
    }
    return made;
}

// Each run has its own object, so no result or stamp passes to the next. Even a bare root makes
// one exchange, with the CRC.
TSyncResult RunRequest(const TmonObject &request, int project, std::stop_token stop)
{
    return TSynchronization(project, std::move(stop)).Run(request);
}

} // namespace Watchmgr
