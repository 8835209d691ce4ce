-- The projects whose rankings may show a page again. It goes with the last of them.
CREATE TABLE ASKERS (ASKED CHAR(32) CHARACTER SET ASCII NOT NULL, PROJECT INT NOT NULL, PRIMARY KEY (ASKED, PROJECT));
