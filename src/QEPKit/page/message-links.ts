/*
 * Finds links in message texts and decides which of them become clickable. Each match of the broad
 * pattern goes through linkPart, which asks sanitizeUrl and turns a refused link back into text.
 * Joined in order, the parts' texts give the original message again.
 */
import { sanitizeUrl } from "./safe-address.ts";

export type LinkPart =
  | { readonly type: "text"; readonly text: string }
  | { readonly type: "url"; readonly text: string; readonly url: string };

const LINK =
  /(?:https?:\/\/|mailto:|www\.)(?:localhost(?::\d{1,5})?|[-a-z0-9@:%._+~#=]{1,256}\.[a-z0-9()]{1,6}\b)[-a-z0-9()@:%_+.~#?&/=]*/gi;

const PLAIN_WEB_ADDRESS =
  /^https?:\/\/(?:(?=[a-zA-Z0-9-]{2})[a-zA-Z0-9]+(?:-[a-zA-Z0-9]+)*\.)+[a-zA-Z]+(?::\d+)?(?:[/?#][^]*)?$/;

/** Cuts a message text into plain text and links that are safe to open. */
export function parseTextAndValidateUrls(text: string): LinkPart[] {
  const parts: LinkPart[] = [];
  let end = 0;
  for (const match of text.matchAll(LINK)) {
    if (match.index > end) parts.push({ type: "text", text: text.slice(end, match.index) });
    parts.push(linkPart(match[0]));
    end = match.index + match[0].length;
  }
  if (end < text.length) parts.push({ type: "text", text: text.slice(end) });
  return parts;
}

/** Answers whether the whole text is one web address. */
export function isUrl(text: string): boolean {
  return PLAIN_WEB_ADDRESS.test(text);
}

function linkPart(link: string): LinkPart {
  const url = sanitizeUrl(/^www\./i.test(link) ? `https://${link}` : link);
  return url === "about:blank" ? { type: "text", text: link } : { type: "url", text: link, url };
}
