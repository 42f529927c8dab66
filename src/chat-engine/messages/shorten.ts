const NAME_LENGTH = 12;

/** Cuts a long name for one-line texts. Signs outside the basic plane, such as emoji, stay whole. */
export function shorten(text: string, length = NAME_LENGTH): string {
  if (text.length <= length) return text;

  const signs = [...text];
  return signs.length > length ? `${signs.slice(0, length).join("")}...` : text;
}
