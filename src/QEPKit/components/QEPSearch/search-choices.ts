import {
  QEPChatEngine,
  type SearchTimeEntry,
  type SearchType,
  type SearchTypeEntry,
} from "#chat-engine";
import type { Dayjs } from "dayjs";

const { TYPES } = QEPChatEngine.getInstance();

/** One list for both entries that mean all kinds: whoever goes from one to the other needs no new search. */
const ALL_MESSAGES = [
  TYPES.MSG_TEXT,
  TYPES.MSG_IMAGE,
  TYPES.MSG_AUDIO,
  TYPES.MSG_FILE,
  TYPES.MSG_VIDEO,
  TYPES.MSG_LOCATION,
  TYPES.MSG_CUSTOM,
  TYPES.MSG_MERGER,
];

export const searchTypeTable = {
  /** Shows the first conversations with hits; "allMessage" shows all of them. */
  all: { key: "all", label: "全部", value: ALL_MESSAGES },
  allMessage: { key: "allMessage", label: "聊天记录", value: ALL_MESSAGES },
  textMessage: { key: "textMessage", label: "文本", value: [TYPES.MSG_TEXT] },
  fileMessage: { key: "fileMessage", label: "文件", value: [TYPES.MSG_FILE] },
  imageMessage: {
    key: "imageMessage",
    label: "图片/视频",
    value: [TYPES.MSG_IMAGE, TYPES.MSG_VIDEO],
  },
  otherMessage: {
    key: "otherMessage",
    label: "其他",
    value: [TYPES.MSG_LOCATION, TYPES.MSG_CUSTOM, TYPES.MSG_MERGER],
  },
} as const satisfies Record<string, SearchTypeEntry>;

const { all, allMessage, textMessage, fileMessage, imageMessage, otherMessage } = searchTypeTable;

/** Pictures have no words: they are found where a search without words lists them. */
export const searchTabs: Readonly<Record<SearchType, readonly SearchTypeEntry[]>> = {
  global: [all, allMessage, textMessage, fileMessage, otherMessage],
  conversation: [allMessage, fileMessage, imageMessage],
};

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
