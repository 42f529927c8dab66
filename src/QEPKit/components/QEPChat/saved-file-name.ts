import type { MessageContent, MessageModel } from "#chat-engine";

/** Tells whose picture or film it is, and from when: "Anna 2027-01-31 16.20.05.jpg". */
export function savedFileName(
  { showName = "" }: MessageContent,
  { time = 0 }: Partial<MessageModel>,
  extension: string,
): string {
  // Of all languages this one writes dates so that they sort.
  const date = new Date(time * 1000).toLocaleString("sv").replaceAll(":", ".");
  return `${showName} ${date}.${extension}`.trim();
}
