-- Only what a creator asked for: the limit of the day holds for all others.
UPDATE groups SET max_members = 0
WHERE max_members = CASE type WHEN 'Community' THEN 100000 ELSE 6000 END;
