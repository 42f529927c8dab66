import type { StoreState } from "#chat-engine";

import type { TransferCandidate } from "../../../common/transfer-candidate.ts";
import { plainLetters } from "../../../shared/plain-letters.ts";
import { getContactName } from "../contact-display.ts";
import { toContacts } from "../contact-record.ts";
import { sortByFirstLetter } from "../first-letter/first-letter-index.ts";

type Friends = StoreState["friend"]["friendList"];

/** Friends as a picker offers them: under the user's own names for them, and in the order of the contact list. */
export function offerFriends(friends: Friends): TransferCandidate[] {
  const sorted = sortByFirstLetter(toContacts("friend", friends), getContactName);
  return sorted.map(({ profile, remark }) => ({ ...profile, remark }));
}

/** Those whose name or ID has the text in it. */
export function findFriends(
  friends: readonly TransferCandidate[],
  text: string,
): readonly TransferCandidate[] {
  const wanted = plainLetters(text.trim());
  return friends.filter(({ remark, nick, userID }) =>
    [remark, nick, userID].some((name) => name && plainLetters(name).includes(wanted)),
  );
}
