#pragma once
// Named sets of engines with their locations, kept for all projects.
#include "Posiframe/uSeLocation.h"

namespace Posiframe {

struct TFavorite
{
    QString Name{};
    QList<int> Engines{};
    QMap<int, TEngineLocations> Locations{}; // of the engines for which they were set
};

class TFavorites
{
public:
    static TFavorites Load();
    void Save() const;

    TFavorite &operator[](const QString &name); // in any letter case; added when there is none
    void Remove(const QString &name);

    // The favourites as the list of engines has them: "Main=-1604,-1381". Favourites that the lines lack are removed.
    QStringList Lines() const;
    void SetLines(const QStringList &lines);

private:
    QList<TFavorite> m_all;
};

} // namespace Posiframe
