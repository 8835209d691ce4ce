-- As long as the dialog for the name of a filter allows.
ALTER TABLE SCHEDFILTER ALTER NAME TYPE VARCHAR(252);
