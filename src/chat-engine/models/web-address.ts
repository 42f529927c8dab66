import { parseAddress } from "#common";

const HOST_LABEL = /^[a-z\d]+(-[a-z\d]+)*$/;
const LAST_HOST_LABEL = /^[a-z]+$/;

/**
 * Whether a text from another user's profile is the web address of a named host. The host is tested label
 * by label: one pattern for the whole address would take for ever on a text that is made for it.
 */
export function isWebAddress(text: unknown): text is string {
  const address = typeof text === "string" && /^https?:\/\//.test(text) && parseAddress(text);
  if (!address) return false;

  const { hostname, username, password } = address;
  const labels = hostname.split(".");
  const lastLabel = labels.pop() ?? "";
  return (
    !username &&
    !password &&
    labels.length > 0 &&
    labels.every((label) => label.length > 1 && HOST_LABEL.test(label)) &&
    LAST_HOST_LABEL.test(lastLabel)
  );
}
