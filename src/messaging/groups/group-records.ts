import type { GroupProfileRecord } from "../protocol/index.ts";
import { groupFields, readValue } from "./group-fields.ts";
import type { GroupNews } from "./group-profile.ts";

/** What a record of the service says of a group. Those for strangers lack some of the fields. */
export function readGroupRecord(record: Partial<GroupProfileRecord>, groupID: string): GroupNews {
  const fields = groupFields.map(([name, line]) => [
    name,
    readValue(line, record[line.readAs ?? line.wire]),
  ]);
  return { ...Object.fromEntries(fields), groupID };
}
