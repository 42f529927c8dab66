import {
  QEPChatEngine,
  SEARCHED_TYPES,
  type SearchedType,
  type SearchTimeEntry,
  type SearchType,
  type SearchTypeEntry,
} from "#chat-engine";
import type { Dayjs } from "dayjs";

const { TYPES } = QEPChatEngine.getInstance();

/** Which choice lists a kind apart from all the others. */
const choicesByType = {
  [TYPES.MSG_TEXT]: "textMessage",
  [TYPES.MSG_IMAGE]: "imageMessage",
  [TYPES.MSG_AUDIO]: "none",
  [TYPES.MSG_FILE]: "fileMessage",
  [TYPES.MSG_VIDEO]: "imageMessage",
  [TYPES.MSG_LOCATION]: "otherMessage",
  [TYPES.MSG_CUSTOM]: "otherMessage",
  [TYPES.MSG_MERGER]: "otherMessage",
} as const satisfies Record<SearchedType, string>;

export const searchTypeTable = {
  /** Shows the first conversations with hits; "allMessage" shows all of them, and needs no new search. */
  all: { key: "all", label: "全部", value: SEARCHED_TYPES },
  /** People and groups are found among the user's own, and no messages with them. */
  contact: { key: "contact", label: "联系人", value: [] },
  group: { key: "group", label: "群聊", value: [] },
  allMessage: { key: "allMessage", label: "聊天记录", value: SEARCHED_TYPES },
  textMessage: choice("textMessage", "文本"),
  fileMessage: choice("fileMessage", "文件"),
  imageMessage: choice("imageMessage", "图片/视频"),
  otherMessage: choice("otherMessage", "其他"),
} as const satisfies Record<string, SearchTypeEntry>;

const { all, contact, group, allMessage, textMessage, fileMessage, imageMessage, otherMessage } =
  searchTypeTable;

/** Pictures have no words: they are found where a search without words lists them. */
export const searchTabs: Readonly<Record<SearchType, readonly SearchTypeEntry[]>> = {
  global: [all, contact, group, allMessage, textMessage, fileMessage, otherMessage],
  conversation: [allMessage, fileMessage, imageMessage],
};

export function findsMessages({ value }: SearchTypeEntry): boolean {
  return value.length > 0;
}

export const defaultSearchTypes: Readonly<Record<SearchType, SearchTypeEntry>> = {
  global: all,
  conversation: allMessage,
};

/** Stands for any time, and for the days that somebody picks in the calendar. */
export const defaultSearchTime: SearchTimeEntry = {
  key: "all",
  label: "全部",
  value: { timePosition: 0, timePeriod: 0 },
};

export const searchTimeList: readonly SearchTimeEntry[] = [
  defaultSearchTime,
  lastDays(1, "today", "今天"),
  lastDays(3, "threeDays", "近三天"),
  lastDays(7, "sevenDays", "近七天"),
];

/** From the first moment of the first day to the last one of the last day. */
export function pickedDays(startDate: Dayjs, endDate: Dayjs): SearchTimeEntry {
  const [start, end] = [startDate, endDate].map((date) => Math.round(date.valueOf() / 1000));
  return { ...defaultSearchTime, value: { timePosition: end, timePeriod: end - start } };
}

/** Today, and as many days before it as are missing. Read anew for each search: the page may be open overnight. */
function lastDays(dayCount: number, key: string, label: SearchTimeEntry["label"]): SearchTimeEntry {
  return {
    key,
    label,
    get value() {
      const firstDay = new Date();
      firstDay.setDate(firstDay.getDate() - dayCount + 1);
      const seconds = (Date.now() - firstDay.setHours(0, 0, 0, 0)) / 1000;
      return { timePosition: 0, timePeriod: Math.ceil(seconds) || 1 };
    },
  };
}

function choice(
  key: (typeof choicesByType)[SearchedType],
  label: SearchTypeEntry["label"],
): SearchTypeEntry {
  return { key, label, value: SEARCHED_TYPES.filter((type) => choicesByType[type] === key) };
}
