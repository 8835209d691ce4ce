-- Records of spiders that the list lacks, as they stand in robots.txt. Some files of revision 1 have the column already.
--ERR -607 GOTO DONE
ALTER TABLE SITEPARAMS ADD OTHERS BLOB SUB_TYPE TEXT;
--SQL DONE
