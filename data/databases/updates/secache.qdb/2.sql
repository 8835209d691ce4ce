-- The projects whose rankings may show a page again. It goes with the last of them.
CREATE TABLE ASKERS (ASKED CHAR(32) CHARACTER SET ASCII NOT NULL, PROJECT INT NOT NULL, PRIMARY KEY (ASKED, PROJECT));
-- Nobody knows whose the older pages are: they stay until the cache is full.
INSERT INTO ASKERS SELECT DISTINCT ASKED, -1 FROM PAGES;
