import accountsMessagesAndPeople from "./0001-accounts-messages-people.sql?raw";
import groups from "./0002-groups.sql?raw";
import reservedPositions from "./0003-reserved-positions.sql?raw";
import keptItems from "./0004-kept-items.sql?raw";
import groupProfiles from "./0005-group-profiles.sql?raw";
import files from "./0006-files.sql?raw";
import pinnedMessages from "./0007-pinned-messages.sql?raw";
import reactionsAndReaders from "./0008-reactions-and-readers.sql?raw";
import mergedMessages from "./0009-merged-messages.sql?raw";
import messageExtensions from "./0010-message-extensions.sql?raw";
import groupValues from "./0011-group-values.sql?raw";
import streams from "./0012-streams.sql?raw";
import endedFriendships from "./0013-ended-friendships.sql?raw";
import usersInAnyCase from "./0014-users-in-any-case.sql?raw";
import searchableTexts from "./0015-searchable-texts.sql?raw";
import messagesForSome from "./0016-messages-for-some.sql?raw";
import toldReadPositions from "./0017-told-read-positions.sql?raw";
import positionsAhead from "./0018-positions-ahead.sql?raw";
import liveBans from "./0019-live-bans.sql?raw";
import mutesOfFormerMembers from "./0020-mutes-of-former-members.sql?raw";
import groupsWithoutOwner from "./0021-groups-without-owner.sql?raw";
import messagesSearchedElsewhere from "./0022-messages-searched-elsewhere.sql?raw";
import callSignals from "./0023-call-signals.sql?raw";
import askedGroupSizes from "./0024-asked-group-sizes.sql?raw";
import readableNames from "./0025-readable-names.sql?raw";
import openRequests from "./0026-open-requests.sql?raw";

/** In the order in which they run; one that was ever released is never changed. */
export const migrations: readonly string[] = [
  accountsMessagesAndPeople,
  groups,
  reservedPositions,
  keptItems,
  groupProfiles,
  files,
  pinnedMessages,
  reactionsAndReaders,
  mergedMessages,
  messageExtensions,
  groupValues,
  streams,
  endedFriendships,
  usersInAnyCase,
  searchableTexts,
  messagesForSome,
  toldReadPositions,
  positionsAhead,
  liveBans,
  mutesOfFormerMembers,
  groupsWithoutOwner,
  messagesSearchedElsewhere,
  callSignals,
  askedGroupSizes,
  readableNames,
  openRequests,
];
