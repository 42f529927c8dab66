/** Somebody whom a list offers. */
export interface Choosable {
  readonly userID: string;
  /** Already there, and so not to be chosen. */
  readonly isDisabled?: boolean;
}

/** Who is chosen is told by `userID`: a search or another page brings the same people as new records. */
export function isChosen(choice: readonly Choosable[], person: Choosable): boolean {
  return choice.some(({ userID }) => userID === person.userID);
}

export function toggleCandidate<Person extends Choosable>(
  choice: readonly Person[],
  person: Person,
  isRadio = false,
): readonly Person[] {
  if (person.isDisabled) return choice;
  if (isChosen(choice, person)) return choice.filter(({ userID }) => userID !== person.userID);
  return isRadio ? [person] : [...choice, person];
}

/** Chosen people who are not in the list, from an earlier search, keep their place. */
export function toggleAll<Person extends Choosable>(
  choice: readonly Person[],
  list: readonly Person[],
): readonly Person[] {
  const choosable = choosableOf(list);
  const others = choice.filter((person) => !isChosen(choosable, person));
  return areAllChosen(choice, list) ? others : [...others, ...choosable];
}

export function areAllChosen(choice: readonly Choosable[], list: readonly Choosable[]): boolean {
  const choosable = choosableOf(list);
  return choosable.length > 0 && choosable.every((person) => isChosen(choice, person));
}

export function choosableOf<Person extends Choosable>(list: readonly Person[]): readonly Person[] {
  return list.filter(({ isDisabled }) => !isDisabled);
}
