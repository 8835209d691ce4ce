-- The PPC tool. SE, URLS, SE_LOGININFO and the lookups ship; the user's are SETREE (the chosen engines), ACCOUNTS, NOTES and SE_SESSIONS.
CREATE EXCEPTION IDENT '{00000000-0000-0000-0000-000000000000}';
SET TERM ^ ;
CREATE PROCEDURE GETSVXREVISION RETURNS (SVXREVISION INTEGER) AS BEGIN SVXREVISION = 1; SUSPEND; END^
SET TERM ; ^

CREATE SEQUENCE GEN_SETREE_ID; CREATE SEQUENCE GEN_ACCOUNTS_ID; CREATE SEQUENCE GEN_NOTES_ID;

CREATE TABLE LANGUAGES (ID INT NOT NULL PRIMARY KEY, LANGUAGE VARCHAR(100));
CREATE TABLE COUNTRIES (ID INT NOT NULL PRIMARY KEY, COUNTRY VARCHAR(100));
CREATE TABLE PICTURES (ID INT NOT NULL PRIMARY KEY, PICTURE_DATA BLOB); -- SVG
CREATE TABLE NOTES (ID INT NOT NULL PRIMARY KEY, NOTE_DATA BLOB SUB_TYPE TEXT);
-- Engines from 0 down to -100 are the major ones. SE_INFO is HTML, SE_LOGO_NAME a file in Templates/Adcampaigns.
CREATE TABLE SE (ID INT NOT NULL PRIMARY KEY, NAME VARCHAR(100) NOT NULL, "RANK" DOUBLE PRECISION, COUNTRY_ID INT, LANGUAGE_ID INT, PICTURE_ID INT,
  NOTE_ID INT, SE_INFO BLOB SUB_TYPE TEXT, SE_LOGO_NAME VARCHAR(255));
CREATE TABLE SETREE (ID INT NOT NULL PRIMARY KEY, SE_ID INT NOT NULL UNIQUE);
-- In the order of their ids: the log-in form itself (only its host gets the password), signing up, help.
CREATE TABLE URLS (ID INT NOT NULL PRIMARY KEY, SE_ID INT NOT NULL, DESCRIPTION VARCHAR(255), URL VARCHAR(1024) NOT NULL);
CREATE TABLE SE_LOGININFO (ID INT NOT NULL PRIMARY KEY, SE_ID INT NOT NULL UNIQUE, LOGIN_FIELD_NAME VARCHAR(100), PASSWORD_FIELD_NAME VARCHAR(100),
  SECURITY_CODE_FIELD VARCHAR(100), NEED_CODE SMALLINT DEFAULT 0 NOT NULL);
CREATE TABLE SE_SESSIONS (SE_ID INT NOT NULL PRIMARY KEY, URL VARCHAR(1024), TITLE BLOB SUB_TYPE TEXT);
-- PASSWORD_DATA is encrypted with the user's key, in Base64.
CREATE TABLE ACCOUNTS (ID INT NOT NULL PRIMARY KEY, SE_ID INT NOT NULL, NOTE_ID INT, DESCRIPTION VARCHAR(150) NOT NULL, LOGIN VARCHAR(100),
  PASSWORD_DATA VARCHAR(2000), CREATING_DATE TIMESTAMP, LAST_LOGIN_DATE TIMESTAMP);
CREATE INDEX ACCOUNTS_SE ON ACCOUNTS (SE_ID);

INSERT INTO COUNTRIES VALUES (1, 'International'); INSERT INTO LANGUAGES VALUES (1, 'English');
INSERT INTO COUNTRIES VALUES (2, 'Russia'); INSERT INTO LANGUAGES VALUES (2, 'Russian');
INSERT INTO COUNTRIES VALUES (3, 'China'); INSERT INTO LANGUAGES VALUES (3, 'Chinese');
INSERT INTO COUNTRIES VALUES (4, 'South Korea'); INSERT INTO LANGUAGES VALUES (4, 'Korean');
INSERT INTO COUNTRIES VALUES (5, 'Czech Republic'); INSERT INTO LANGUAGES VALUES (5, 'Czech');

INSERT INTO SE VALUES (0, 'Google Ads', 1, 1, 1, 1, NULL,
  'Advertisements in Google''s search results, on YouTube and on partner sites.', 'google.svg');
INSERT INTO PICTURES VALUES (1, '<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16" viewBox="0 0 16 16"><rect width="16" height="16" rx="3" fill="#2F4FA8"/><text x="8" y="12" font-family="Open Sans" font-size="11" font-weight="600" text-anchor="middle" fill="#fff">G</text></svg>');
INSERT INTO URLS VALUES (11, 0, 'Login', 'https://accounts.google.com/ServiceLogin?service=adwords&continue=https%3A%2F%2Fads.google.com%2Faw%2Foverview');
INSERT INTO URLS VALUES (12, 0, 'Sign Up', 'https://ads.google.com/');
INSERT INTO URLS VALUES (13, 0, 'Learn More', 'https://support.google.com/google-ads/');
INSERT INTO SE_LOGININFO VALUES (1, 0, 'identifier', 'Passwd', NULL, 0);

INSERT INTO SE VALUES (-22, 'Microsoft Advertising', 2, 1, 1, 2, NULL,
  'Advertisements in Bing''s search results and on partner sites. If the log-in ends on the page of your Microsoft account, right-click it and choose Go to page, Sign Up: that page leads on to the console.', 'microsoft.svg');
INSERT INTO PICTURES VALUES (2, '<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16" viewBox="0 0 16 16"><rect width="16" height="16" rx="3" fill="#17607D"/><text x="8" y="12" font-family="Open Sans" font-size="11" font-weight="600" text-anchor="middle" fill="#fff">M</text></svg>');
INSERT INTO URLS VALUES (21, -22, 'Login', 'https://login.live.com/login.srf?wa=wsignin1.0&wreply=https%3A%2F%2Fads.microsoft.com%2F');
INSERT INTO URLS VALUES (22, -22, 'Sign Up', 'https://ads.microsoft.com/');
INSERT INTO URLS VALUES (23, -22, 'Learn More', 'https://help.ads.microsoft.com/');
INSERT INTO SE_LOGININFO VALUES (2, -22, 'loginfmt', 'passwd', NULL, 0);

INSERT INTO SE VALUES (-23, 'Amazon Ads', 3, 1, 1, 3, NULL,
  'Sponsored products and brands in Amazon''s search results and on its product pages.', 'amazon.svg');
INSERT INTO PICTURES VALUES (3, '<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16" viewBox="0 0 16 16"><rect width="16" height="16" rx="3" fill="#9A6200"/><text x="8" y="12" font-family="Open Sans" font-size="11" font-weight="600" text-anchor="middle" fill="#fff">A</text></svg>');
INSERT INTO URLS VALUES (31, -23, 'Login', 'https://www.amazon.com/ap/signin?openid.return_to=https%3A%2F%2Fadvertising.amazon.com%2Fcm&openid.assoc_handle=amzn_bt_desktop_us&openid.mode=checkid_setup&openid.ns=http%3A%2F%2Fspecs.openid.net%2Fauth%2F2.0&openid.identity=http%3A%2F%2Fspecs.openid.net%2Fauth%2F2.0%2Fidentifier_select&openid.claimed_id=http%3A%2F%2Fspecs.openid.net%2Fauth%2F2.0%2Fidentifier_select');
INSERT INTO URLS VALUES (32, -23, 'Sign Up', 'https://advertising.amazon.com/register');
INSERT INTO URLS VALUES (33, -23, 'Learn More', 'https://advertising.amazon.com/');
INSERT INTO SE_LOGININFO VALUES (3, -23, 'email', 'password', NULL, 0);

INSERT INTO SE VALUES (-21, 'Yandex Direct', 4, 2, 2, 4, NULL,
  'Advertisements in Yandex''s search results and in its network of sites.', 'yandex.svg');
INSERT INTO PICTURES VALUES (4, '<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16" viewBox="0 0 16 16"><rect width="16" height="16" rx="3" fill="#A32F23"/><text x="8" y="12" font-family="Open Sans" font-size="11" font-weight="600" text-anchor="middle" fill="#fff">Y</text></svg>');
INSERT INTO URLS VALUES (41, -21, 'Login', 'https://passport.yandex.com/auth?retpath=https%3A%2F%2Fdirect.yandex.com%2F');
INSERT INTO URLS VALUES (42, -21, 'Sign Up', 'https://direct.yandex.com/');
INSERT INTO URLS VALUES (43, -21, 'Learn More', 'https://yandex.com/support/direct/');
INSERT INTO SE_LOGININFO VALUES (4, -21, 'login', 'passwd', NULL, 0);

INSERT INTO SE VALUES (-24, 'Baidu Marketing', 5, 3, 3, 5, NULL,
  'Advertisements in Baidu''s search results and news feeds. The console is in Chinese.', 'baidu.svg');
INSERT INTO PICTURES VALUES (5, '<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16" viewBox="0 0 16 16"><rect width="16" height="16" rx="3" fill="#6B4FB3"/><text x="8" y="12" font-family="Open Sans" font-size="11" font-weight="600" text-anchor="middle" fill="#fff">B</text></svg>');
INSERT INTO URLS VALUES (51, -24, 'Login', 'https://cas.baidu.com/?tpl=www2&fromu=https%3A%2F%2Fwww2.baidu.com%2F');
INSERT INTO URLS VALUES (52, -24, 'Sign Up', 'https://e.baidu.com/');
INSERT INTO URLS VALUES (53, -24, 'Learn More', 'https://yingxiao.baidu.com/');
INSERT INTO SE_LOGININFO VALUES (5, -24, 'entered_login', 'entered_password', 'entered_imagecode', 1);

INSERT INTO SE VALUES (-101, 'Naver Search Ads', 6, 4, 4, 6, NULL,
  'Advertisements in Naver''s search and shopping results. The console is in Korean.', 'naver.svg');
INSERT INTO PICTURES VALUES (6, '<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16" viewBox="0 0 16 16"><rect width="16" height="16" rx="3" fill="#1D6A45"/><text x="8" y="12" font-family="Open Sans" font-size="11" font-weight="600" text-anchor="middle" fill="#fff">N</text></svg>');
INSERT INTO URLS VALUES (61, -101, 'Login', 'https://nid.naver.com/nidlogin.login?url=https%3A%2F%2Fsearchad.naver.com%2F');
INSERT INTO URLS VALUES (62, -101, 'Sign Up', 'https://searchad.naver.com/');
INSERT INTO URLS VALUES (63, -101, 'Learn More', 'https://saedu.naver.com/');
INSERT INTO SE_LOGININFO VALUES (6, -101, 'id', 'pw', NULL, 0);

INSERT INTO SE VALUES (-102, 'Seznam Sklik', 7, 5, 5, 7, NULL,
  'Advertisements in Seznam''s search results and on Czech partner sites.', 'seznam.svg');
INSERT INTO PICTURES VALUES (7, '<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16" viewBox="0 0 16 16"><rect width="16" height="16" rx="3" fill="#C4560E"/><text x="8" y="12" font-family="Open Sans" font-size="11" font-weight="600" text-anchor="middle" fill="#fff">S</text></svg>');
INSERT INTO URLS VALUES (71, -102, 'Login', 'https://login.szn.cz/?service=sklik&return_url=https%3A%2F%2Fwww.sklik.cz%2F');
INSERT INTO URLS VALUES (72, -102, 'Sign Up', 'https://www.sklik.cz/');
INSERT INTO URLS VALUES (73, -102, 'Learn More', 'https://napoveda.sklik.cz/');
INSERT INTO SE_LOGININFO VALUES (7, -102, 'username', 'password', NULL, 0);
COMMIT;
