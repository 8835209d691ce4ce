-- Links lie in packs of some hundreds (Crawldbstore/LinkPacks.h). What LINKS holds of a site moves here when the site is opened.
--ERR -607 GOTO DONE
CREATE TABLE LINKPACKS (FIRSTID INT NOT NULL PRIMARY KEY, SITE_ID INT, HEADS BLOB, TEXTS BLOB);
--SQL DONE
