#pragma once
// Tables of rows with named values, kept as XML: what tools give to reports, exports and each other.
//
//     const auto data = core::manager<IjxDataFactory>("jxFactory")->NewData();
//     const auto row = data->Table("links")->AddRow();
//     row->SetValue("url", url);
#include "core/NamedValues.h"
#include "zqxml/Xml.h"

class QIODevice;

namespace jxFactory {

using core::InamedValues;

class IXmlObject : public virtual IInterface
{
public:
    static constexpr Iid<IXmlObject> iid{"{55A3A583-4451-411E-A9CB-50464582DD9E}"};
    virtual zqxml::TXmlNode GetNode() = 0; // lives as long as the object
};

class IjxRow : public virtual InamedValues
{
public:
    static constexpr Iid<IjxRow> iid{"{24707D01-CB3E-4FA6-812F-3FD0B8E5B748}"};
    virtual Ref<IjxRow> AddRow() = 0; // below this one
    virtual Ref<IjxRow> FirstRow() = 0;
    virtual Ref<IjxRow> NextRow() = 0; // beside this one
};

// Its own values are texts, ref_id (the table's id) among them.
class IjxTable : public virtual InamedValues
{
public:
    static constexpr Iid<IjxTable> iid{"{24707D02-CB3E-4FA6-812F-3FD0B8E5B748}"};
    virtual Ref<IjxRow> FirstRow() = 0;
    virtual Ref<IjxTable> NextTable() = 0;
    virtual Ref<IjxRow> AddRow() = 0;
};

class IjxData : public virtual IInterface
{
public:
    static constexpr Iid<IjxData> iid{"{24707D03-CB3E-4FA6-812F-3FD0B8E5B748}"};
    virtual Ref<InamedValues> Params() = 0;
    virtual Ref<IjxTable> FirstTable() = 0;
    virtual Ref<IjxTable> Table(const QString &id) = 0; // made when missing
    virtual Ref<IjxTable> FindTable(const QString &id) = 0;
};

// Tables and rows taken before loading belong to the former content. What can't be read leaves that in place.
class IjxPersistObject : public virtual IInterface
{
public:
    static constexpr Iid<IjxPersistObject> iid{"{DEF3ED41-28A1-431A-976C-D362FC2B267D}"};
    virtual void LoadFromStream(QIODevice &stream) = 0;
    virtual void SaveToStream(QIODevice &stream) = 0;
    virtual void LoadFromFile(const QString &fileName) = 0;
    virtual void SaveToFile(const QString &fileName) = 0;
};

class IjxDataMerge : public virtual IInterface
{
public:
    static constexpr Iid<IjxDataMerge> iid{"{24707E01-CB3E-4FA6-812F-3FD0B8E5B748}"};
    virtual void MergeFrom(const Ref<IInterface> &source) = 0; // takes the tables whose ids are new
};

class IjxDataFactory : public virtual IInterface
{
public:
    static constexpr Iid<IjxDataFactory> iid{"{DE91F6F2-71C3-4C3D-A11A-9B6674DC57CB}"};
    // With an element a copy of it, in which <table ref_id="…"><row name="value" …/></table> has become a table.
    virtual Ref<IjxData> NewData(zqxml::TXmlNode element = zqxml::TXmlNode()) = 0;
    // The values of an element of the owner's document, or of one of its own.
    virtual Ref<InamedValues> NewNamedValues(zqxml::TXmlNode element = zqxml::TXmlNode(), const Ref<IInterface> &owner = {}) = 0;
};

// Shows its text in a pop-up over the active window as long as it lives. Main thread.
class IjxSplash : public virtual IInterface
{
public:
    static constexpr Iid<IjxSplash> iid{"{9EC3FA38-5845-4933-80D4-5C09DE55CE03}"};
    virtual void SetText(const QString &text) = 0;
};

class IjxSplashFactory : public virtual IInterface
{
public:
    static constexpr Iid<IjxSplashFactory> iid{"{34453A10-445E-4F70-9F0E-FA1F05FB1D2B}"};
    virtual Ref<IjxSplash> NewSplash(const QString &text) = 0;
};

} // namespace jxFactory
