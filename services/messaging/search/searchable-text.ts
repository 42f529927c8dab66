import { isRecord, readText } from "#common";
import { ElementType, isSignal, type MessageElement, type SearchedType } from "#messaging/protocol";

/** What people read of a message of each kind that is searched. */
const TEXT_FIELDS = {
  [ElementType.MSG_TEXT]: ["Text"],
  [ElementType.MSG_IMAGE]: [],
  [ElementType.MSG_AUDIO]: [],
  [ElementType.MSG_FILE]: ["FileName"],
  [ElementType.MSG_VIDEO]: [],
  [ElementType.MSG_LOCATION]: ["Desc"],
  [ElementType.MSG_CUSTOM]: ["Desc"],
  [ElementType.MSG_MERGER]: ["Title", "AbstractList"],
} satisfies Record<SearchedType, readonly string[]>;
const fieldsByType = new Map<string, readonly string[]>(Object.entries(TEXT_FIELDS));

export interface SearchableText {
  readonly types: readonly string[];
  readonly text: string;
}

/** Nothing for what nobody looks for, such as the steps of a call. */
export function searchableTextOf(body: string, cloudData: string): SearchableText | undefined {
  const elements: unknown = JSON.parse(body);
  // A group tip is a single record.
  if (!Array.isArray(elements)) return undefined;

  const known = (elements as MessageElement[]).filter(({ MsgType }) => fieldsByType.has(MsgType));
  // The first element is what screens show.
  if (known.length === 0 || isStepOfCall(elements[0], cloudData)) return undefined;
  return {
    types: known.map(({ MsgType }) => MsgType),
    text: known.map(textOf).join("\n"),
  };
}

function isStepOfCall({ MsgType, MsgContent }: MessageElement, cloudData: string): boolean {
  const data = isRecord(MsgContent) ? readText(MsgContent.Data) : "";
  return MsgType === ElementType.MSG_CUSTOM && isSignal(data, cloudData);
}

function textOf({ MsgType, MsgContent }: MessageElement): string {
  if (!isRecord(MsgContent)) return "";

  const values = fieldsByType.get(MsgType)!.flatMap((field) => MsgContent[field]);
  return values.map(readText).join("\n");
}
