/** The code of every key that an input method takes for itself. */
const INPUT_METHOD_KEY_CODE = 229;

/**
 * Answers whether this Enter only confirms an input method's candidate. Whoever sends, inserts,
 * searches or posts on Enter asks this first, or half a word goes out.
 */
export function isConfirmingEnter(event: KeyboardEvent): boolean {
  return event.isComposing || event.keyCode === INPUT_METHOD_KEY_CODE;
}
