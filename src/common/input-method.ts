/** The code of every key that an input method takes for itself. */
const INPUT_METHOD_KEY_CODE = 229;

/**
 * Answers whether this Enter or Escape only confirms or discards an input method's candidates. Whoever acts on these keys
 * asks this first, or half a word goes out, or is lost. Safari has ended the composition by then, and tells by the code.
 */
export function isForInputMethod(event: KeyboardEvent): boolean {
  return event.isComposing || event.keyCode === INPUT_METHOD_KEY_CODE;
}
