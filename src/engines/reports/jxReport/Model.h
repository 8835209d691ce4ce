#pragma once
// A report's tables, as the renderers read them: thin views of XML elements, made when asked for. One thread at a time.
//
//     for (auto row = tree->FirstRow(); row; row = row->Next())
//         for (auto cell = row->FirstObject(); cell; cell = cell->Next())
//             write(cell->ByName("ref_id"), cell->Value());
//
// <rows ref_id="links">
//     <header><object ref_id="url" width="auto"/></header>
//     <row><object ref_id="url" value="…"><text value="…"/><rows>…</rows></object></row>
// </rows>
#include "jxFactory/Data.h"
#include <functional>

namespace jxReport {

class IreportAttributes : public virtual jxFactory::IXmlObject
{
public:
    static constexpr Iid<IreportAttributes> iid{"{3A5BC300-56CC-452E-BA81-38DE9986FE33}"};
    virtual QString ByName(QAnyStringView name) = 0; // empty when there is none
    virtual QString NodeName() = 0;
    virtual QList<Ref<IreportAttributes>> Children() = 0; // all elements inside
};

class IreportTree;

class IreportObject : public virtual IreportAttributes // a cell
{
public:
    static constexpr Iid<IreportObject> iid{"{3A5BC301-56CC-452E-BA81-38DE9986FE33}"};
    virtual Ref<IreportObject> Next() = 0;
    virtual QString Value() = 0;
    virtual QList<Ref<IreportAttributes>> Items() = 0; // what stands in the cell: <text>, <image>, <link> …
    virtual QList<Ref<IreportTree>> Trees() = 0; // tables below the cell
};

class IreportRow : public virtual IreportAttributes
{
public:
    static constexpr Iid<IreportRow> iid{"{3A5BC302-56CC-452E-BA81-38DE9986FE33}"};
    virtual Ref<IreportRow> Next() = 0;
    virtual Ref<IreportObject> FirstObject() = 0;
    virtual Ref<IreportObject> ObjectByRef(QAnyStringView refId) = 0; // none when the row lacks that column
    virtual Ref<IreportTree> Rows() = 0; // the table below the row
};

class IreportTree : public virtual IreportAttributes // a table
{
public:
    static constexpr Iid<IreportTree> iid{"{3A5BC303-56CC-452E-BA81-38DE9986FE33}"};
    virtual Ref<IreportRow> Header() = 0; // made from the first row when missing; none when there is no row either
    virtual Ref<IreportRow> FirstRow() = 0;
    using Check = std::function<void()>; // made in each row; what it throws ends the work
    virtual void AppendTo(zqxml::TXmlNode node, const Check &check = {}) = 0; // a copy, with its header
    // A copy in which the rows below cells have moved up, behind the row that they stood in, until `depth` levels are one.
    virtual Ref<IreportTree> SubTree(int depth, const Check &check = {}) = 0;
};

} // namespace jxReport
