-- Signs that turn the direction of reading turn round what stands beside a name, and one of blanks names nobody.
CREATE TEMP TABLE mended_names AS
WITH RECURSIVE
  signs (turning, blank) AS (SELECT
    char(1564, 8206, 8207, 8234, 8235, 8236, 8237, 8238, 8294, 8295, 8296, 8297),
    char(9, 10, 13, 32, 160, 173, 847, 4447, 4448, 8203, 8204, 8205, 8288, 10240, 12288, 12644, 65279, 65440)
  ),
  stored (name) AS (
    SELECT value FROM profile_fields WHERE tag = 'Tag_Profile_IM_Nick'
    UNION SELECT name FROM groups
    UNION SELECT name_card FROM group_members
  ),
  mended (stored, name, step) AS (
    SELECT name, name, 1 FROM stored
    UNION ALL
    SELECT stored, replace(name, substr(turning, step, 1), ''), step + 1 FROM mended, signs WHERE step <= 12
  )
SELECT stored, iif(trim(name, blank) = '', '', name) AS name FROM mended, signs
WHERE step = 13 AND stored <> iif(trim(name, blank) = '', '', name);

UPDATE profile_fields SET value = m.name FROM mended_names m WHERE tag = 'Tag_Profile_IM_Nick' AND value = stored;
UPDATE groups SET name = m.name FROM mended_names m WHERE groups.name = stored;
UPDATE group_members SET name_card = m.name FROM mended_names m WHERE name_card = stored;
DROP TABLE mended_names;
