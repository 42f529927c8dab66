import type { CloudSearchApi } from "./cloud-search.ts";

/** What the client can search for once the plug-in is installed. */
export type SearchOperations = Pick<
  CloudSearchApi,
  "searchCloudMessages" | "searchCloudUsers" | "searchCloudGroupMembers" | "searchCloudGroups"
>;
