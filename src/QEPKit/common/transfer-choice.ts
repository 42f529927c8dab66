import type { TransferCandidate } from "./transfer-candidate.ts";

const SYSTEM_CONVERSATION = "@KOV#SYSTEM";

/** Who is chosen is told by `userID`: a search or another page brings the same people as new records. */
export function isChosen(
  choice: readonly TransferCandidate[],
  candidate: TransferCandidate,
): boolean {
  return choice.some(({ userID }) => userID === candidate.userID);
}

export function toggleCandidate(
  choice: readonly TransferCandidate[],
  candidate: TransferCandidate,
  isRadio: boolean,
): readonly TransferCandidate[] {
  if (candidate.isDisabled) return choice;
  if (isChosen(choice, candidate))
    return choice.filter(({ userID }) => userID !== candidate.userID);
  return isRadio ? [candidate] : [...choice, candidate];
}

/** Chosen people who are not in the list, from an earlier search, keep their place. */
export function toggleAll(
  choice: readonly TransferCandidate[],
  list: readonly TransferCandidate[],
): readonly TransferCandidate[] {
  const choosable = choosableOf(list);
  const others = choice.filter((candidate) => !isChosen(choosable, candidate));
  return areAllChosen(choice, list) ? others : [...others, ...choosable];
}

export function areAllChosen(
  choice: readonly TransferCandidate[],
  list: readonly TransferCandidate[],
): boolean {
  const choosable = choosableOf(list);
  return choosable.length > 0 && choosable.every((candidate) => isChosen(choice, candidate));
}

export function choosableOf(list: readonly TransferCandidate[]): readonly TransferCandidate[] {
  return list.filter(({ isDisabled }) => !isDisabled);
}

export function withoutSystemConversation(
  list: readonly TransferCandidate[],
): readonly TransferCandidate[] {
  return list.filter(({ conversationID }) => !conversationID?.includes(SYSTEM_CONVERSATION));
}
