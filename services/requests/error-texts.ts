/*
 * Holds the wording of the error codes in one map and gives it out in two ways. An answer to a
 * single request gets the Chinese text of its code through a plain lookup, while the downloadable
 * table is made from the whole map, with three languages for each code. Only Simplified Chinese
 * and English are written by hand; Traditional Chinese is converted from the Simplified text while
 * the table is built. The map is filled once when the module loads and is only read afterwards, so
 * both ways out agree on the Chinese text of a code.
 */
import { ErrorCode, MAX_MESSAGE_BYTES } from "#messaging/protocol";
import { Converter } from "opencc-js/cn2t";
import { once } from "es-toolkit";

/**
 * The limit as the two texts for a message that is too long show it. A limit of 8192 bytes would
 * read "8K"; one that is no multiple of 1024 would show a fraction, because nothing rounds it. It
 * has to stand above the map, whose template strings are filled in as soon as the module loads.
 */
const MAX_MESSAGE_KB = MAX_MESSAGE_BYTES / 1024;

/**
 * The two hand-written texts of one code. They go into the table without any escaping, so neither
 * may contain a semicolon or a line break: within a line, that would look just like the end of the
 * entry. Placeholders have to be spelled the same in both texts, as the code here passes them on
 * untouched.
 */
interface ErrorText {
  /**
   * Simplified Chinese, and the source of three of the four lines that a code gets in the table:
   * the one marked "cn", the one without a mark, and the Traditional one after conversion. It is
   * also what a single answer says, so a change here shows in all of these places.
   */
  readonly chinese: string;
  /**
   * Used by the table alone; a single answer never carries it. Straight apostrophes may be written
   * here, as in "can't", because the table replaces them with curly ones.
   */
  readonly english: string;
}

/**
 * What users read. The client downloads these texts and prefers them to what an answer says.
 * "$replacement1" and "$replacement2" are filled in by the client.
 */
const ERROR_TEXTS: ReadonlyMap<number | string, ErrorText> = new Map<number | string, ErrorText>([
  ["RepeatLogin", { chinese: "您已登录", english: "You are already logged in" }],
  ...[2022, 2023].map((code): [number, ErrorText] => [
    code,
    { chinese: "登录失败，请稍后重试", english: "The log-in failed. Please try again" },
  ]),
  [2024, { chinese: "请先登录", english: "Please log in first" }],
  [2025, { chinese: "正在登录，请稍候", english: "Log-in is under way" }],
  [2100, { chinese: "消息发送失败", english: "The message was not sent" }],
  [
    2101,
    {
      chinese: "$replacement1 未加入直播群 $replacement2，不能发送消息",
      english: "$replacement1 has not joined the live group $replacement2",
    },
  ],
  [2105, { chinese: "请传入消息对象", english: "This is not a message" }],
  [2106, { chinese: "会话类型无效", english: "The type of conversation is invalid" }],
  [2108, { chinese: "文件为空", english: "The file is empty" }],
  [2110, { chinese: "消息撤回失败", english: "The message was not recalled" }],
  [2111, { chinese: "消息删除失败", english: "The message was not deleted" }],
  [2112, { chinese: "未能全部标为已读", english: "Not everything was marked as read" }],
  [2114, { chinese: "没有需要发送回执的消息", english: "No message asks for a receipt" }],
  [2115, { chinese: "请在社群的话题中发送消息", english: "Write to a topic of this community" }],
  [2116, { chinese: "群系统通知不能删除", english: "Group notices can't be deleted" }],
  [2119, { chinese: "不支持该音频格式", english: "This kind of audio isn't supported" }],
  [2453, { chinese: "群提示消息不能转发", english: "Group tips can't be forwarded" }],
  [2454, { chinese: "没有可转发的内容", english: "There is nothing to forward" }],
  [2251, { chinese: "请选择图片", english: "Choose a picture" }],
  [2252, { chinese: "不支持该图片格式", english: "This kind of picture can't be sent" }],
  [2253, { chinese: "图片过大", english: "The picture is too large" }],
  [2300, { chinese: "请选择语音文件", english: "Choose a recording" }],
  [2301, { chinese: "语音文件过大", english: "The recording is too large" }],
  [2351, { chinese: "视频过大", english: "The video is too large" }],
  [2352, { chinese: "不支持该视频格式", english: "This kind of video can't be sent" }],
  [2401, { chinese: "请选择文件", english: "Choose a file" }],
  [2402, { chinese: "文件过大", english: "The file is too large" }],
  [2480, { chinese: "消息已被他人修改，请重试", english: "Somebody else changed the message" }],
  [2481, { chinese: "直播群消息不能修改", english: "Messages of live groups can't be changed" }],
  [2500, { chinese: "会话不存在", english: "The conversation doesn't exist" }],
  [2501, { chinese: "用户或群组不存在", english: "The user or group doesn't exist" }],
  [2600, { chinese: "群类型无效", english: "There are no groups of this type" }],
  [2602, { chinese: "群 ID 与群类型不符", english: "The group ID doesn't fit the type of group" }],
  [2603, { chinese: "群组不存在", english: "There is no such group" }],
  [2620, { chinese: "直播群不能转让", english: "A live group can't be handed on" }],
  [2621, { chinese: "您已是群主", english: "You are the owner already" }],
  [2623, { chinese: "您不在该群组中", english: "You are not in this group" }],
  [2660, { chinese: "加入群组失败", english: "Joining the group failed" }],
  [2661, { chinese: "直播群不能邀请成员", english: "Nobody can be invited to a live group" }],
  [2681, { chinese: "只有群主可以设置成员角色", english: "Only the owner gives roles" }],
  [2683, { chinese: "成员角色无效", english: "There is no such role" }],
  [2684, { chinese: "不能修改自己的角色", english: "You can't change your own role" }],
  [2685, { chinese: "不能禁言自己", english: "You can't mute yourself" }],
  [2686, { chinese: "请设置移出直播群的时长", english: "Say for how long to remove the member" }],
  [2687, { chinese: "直播群不支持该操作", english: "Live groups don't support this" }],
  [2700, { chinese: "对方不是您的好友", english: "This user isn't your friend" }],
  [2710, { chinese: "好友分组已存在", english: "The friend group exists already" }],
  [2711, { chinese: "好友分组不存在", english: "The friend group doesn't exist" }],
  [2716, { chinese: "好友申请不存在", english: "The friend request doesn't exist" }],
  [2742, { chinese: "不能将自己加入黑名单", english: "You can't block yourself" }],
  [2800, { chinese: "网络异常，请稍后重试", english: "There is no connection. Please try again" }],
  [2801, { chinese: "网络超时，请稍后重试", english: "The network is slow. Please try again" }],
  [2905, { chinese: "暂不支持该操作", english: "This isn't possible here" }],
  [2995, { chinese: "不支持的业务命令", english: "This business command isn't allowed" }],
  [
    2996,
    { chinese: "操作过于频繁，请稍后重试", english: "Too many requests. Please wait a little" },
  ],
  [3005, { chinese: "您已退出登录", english: "You are logged out" }],
  [8010, { chinese: "通话邀请已失效", english: "This invitation is over" }],

  [ErrorCode.SIGNATURE_EXPIRED, { chinese: "登录已过期", english: "The log-in has expired" }],
  ...[
    ErrorCode.KICKED_BY_ADMINISTRATION,
    ErrorCode.KICKED_BY_OTHER_ACCOUNT_LOG_IN,
    ErrorCode.KICKED_BY_OTHER_DEVICE_LOG_IN,
  ].map((code): [number, ErrorText] => [
    code,
    { chinese: "您已被下线，请重新登录", english: "You were logged out. Please log in again" },
  ]),
  [ErrorCode.SIGNATURE_REFUSED, { chinese: "登录信息无效", english: "The log-in is invalid" }],
  [ErrorCode.NOT_LOGGED_IN, { chinese: "请先登录", english: "Please log in first" }],
  [
    ErrorCode.LOG_IN_REFUSED,
    { chinese: "暂时无法登录，请稍后重试", english: "Log-in isn't possible right now" },
  ],
  [
    ErrorCode.TOO_MUCH_STORED,
    {
      chinese: "一小时内发送的内容过多，请稍后重试",
      english: "Too much was sent within an hour. Please try again later",
    },
  ],
  [ErrorCode.BAD_REQUEST, { chinese: "请求格式不正确", english: "The request is malformed" }],
  [
    ErrorCode.WRONG_CHECKSUM,
    { chinese: "数据校验失败，请重试", english: "The data arrived damaged" },
  ],
  [
    ErrorCode.FOREIGN_ACCOUNT,
    { chinese: "不能以他人身份操作", english: "You can't act for somebody else" },
  ],
  [ErrorCode.UNKNOWN_USER, { chinese: "用户不存在", english: "The user doesn't exist" }],
  [ErrorCode.UNKNOWN_GROUP, { chinese: "群组不存在", english: "The group doesn't exist" }],
  [ErrorCode.UNKNOWN_COMMAND, { chinese: "暂不支持该功能", english: "This isn't supported yet" }],
  [
    ErrorCode.SERVICE_FAULT,
    { chinese: "服务异常，请稍后重试", english: "Something went wrong. Please try again" },
  ],
  [ErrorCode.NOT_ALLOWED, { chinese: "没有操作权限", english: "You aren't allowed to do this" }],

  [
    ErrorCode.MESSAGE_TOO_LONG,
    {
      chinese: `消息长度不要超过 ${MAX_MESSAGE_KB}K`,
      english: `The message is longer than ${MAX_MESSAGE_KB}K`,
    },
  ],
  [ErrorCode.MESSAGE_NOT_FOUND, { chinese: "消息不存在", english: "The message doesn't exist" }],
  [
    ErrorCode.MESSAGE_NOT_DELIVERABLE,
    { chinese: "消息无法送达", english: "The message can't be delivered" },
  ],
  [
    ErrorCode.BLOCKED_BY_RECEIVER,
    { chinese: "消息已发出，但被对方拒收", english: "The receiver doesn't accept your messages" },
  ],
  [ErrorCode.NOT_FRIENDS, { chinese: "对方不是您的好友", english: "You aren't friends" }],
  [ErrorCode.SENDER_MUTED, { chinese: "您已被禁言", english: "You are muted" }],
  [
    ErrorCode.REVOKE_TOO_LATE,
    { chinese: "消息已过撤回时间", english: "It is too late to recall the message" },
  ],
  [
    ErrorCode.GROUP_REVOKE_TOO_LATE,
    { chinese: "消息已过撤回时间", english: "It is too late to recall the message" },
  ],

  [
    ErrorCode.REACTION_LIMIT,
    { chinese: "该消息的表情回应种类已达上限", english: "The message has too many reactions" },
  ],
  [
    ErrorCode.EXTENSION_CHANGED,
    { chinese: "内容已被他人修改，请重试", english: "Somebody else has changed this" },
  ],
  [
    ErrorCode.GROUP_VALUE_CHANGED,
    { chinese: "内容已被他人修改，请重试", english: "Somebody else has changed this" },
  ],
  [
    ErrorCode.TOO_MANY_GROUP_VALUES,
    { chinese: "群属性或群计数器数量已达上限", english: "The group keeps too many values" },
  ],
  [
    ErrorCode.TOO_MANY_EXTENSIONS,
    { chinese: "该消息的附加内容已达上限", english: "Too much is attached to the message" },
  ],
  [
    ErrorCode.TOO_MANY_PINNED_MESSAGES,
    { chinese: "置顶消息数量已达上限", english: "Too many messages are pinned" },
  ],
  [
    ErrorCode.TRANSLATION_UNAVAILABLE,
    {
      chinese: "目前仅支持将繁体中文翻译为简体中文",
      english: "Only Traditional Chinese can be translated, into Simplified Chinese",
    },
  ],
  [
    ErrorCode.SPEECH_UNAVAILABLE,
    { chinese: "暂不支持语音转文字", english: "Speech can't be turned into text here" },
  ],

  [ErrorCode.GROUP_ID_TAKEN, { chinese: "群 ID 已被使用", english: "This group ID is taken" }],
  [ErrorCode.GROUP_FULL, { chinese: "群成员已满", english: "The group is full" }],
  [
    ErrorCode.JOINING_DISABLED,
    { chinese: "该群不允许申请加入", english: "People join this group by invitation only" },
  ],
  [
    ErrorCode.TOO_MANY_GROUPS,
    { chinese: "加入的群组数量已达上限", english: "That would be too many groups" },
  ],
  [
    ErrorCode.APPLICATION_NOT_FOUND,
    { chinese: "入群申请不存在或已处理", english: "This application has been decided already" },
  ],

  [
    ErrorCode.FRIEND_REQUEST_WAITS,
    { chinese: "好友申请已发送", english: "The friend request was sent" },
  ],
  [
    ErrorCode.FRIEND_REQUEST_DENIED,
    { chinese: "对方拒绝添加好友", english: "This user accepts no friend requests" },
  ],
  [
    ErrorCode.FRIEND_REQUEST_TO_ONESELF,
    { chinese: "不能添加自己为好友", english: "You can't add yourself" },
  ],
  [
    ErrorCode.FRIEND_REQUEST_NOT_FOUND,
    { chinese: "好友申请不存在", english: "The friend request doesn't exist" },
  ],
  [
    ErrorCode.FRIEND_NOT_FOUND,
    { chinese: "对方不是您的好友", english: "This user isn't your friend" },
  ],
  [
    ErrorCode.BLOCKED_BY_ONESELF,
    { chinese: "对方在您的黑名单中", english: "You have blocked this user" },
  ],
  [
    ErrorCode.BLOCKED_BY_OTHER,
    { chinese: "您在对方的黑名单中", english: "This user has blocked you" },
  ],
  [
    ErrorCode.FRIEND_GROUP_EXISTS,
    { chinese: "好友分组已存在", english: "The friend group exists already" },
  ],
  [
    ErrorCode.FRIEND_GROUP_NOT_FOUND,
    { chinese: "好友分组不存在", english: "The friend group doesn't exist" },
  ],
]);

/** What an answer with this code says. */
export function errorText(code: number): string {
  // Code 2024 answers "请先登录"; a number without an entry, say n, answers "Error n", so the caller
  // has a text in either case. Placeholders stay in: 2101 is answered with "$replacement1" still
  // in the text. A Map compares keys without converting them, so the number 2024 is found but the
  // string "2024" would not be, and the entry "RepeatLogin" can't be reached from here, as this
  // function takes numbers. Refusal uses this text as its message when a handler gives no details.
  return ERROR_TEXTS.get(code)?.chinese ?? `Error ${code}`;
}

/** The downloadable table: one "key:text" per line, each ended by a semicolon. */
export const errorTextTable = once((): string => {
  // The converter is made inside the function that runs once, so its dictionaries are prepared at
  // the first request for the table and not when the module loads. Later calls get the finished
  // string back without converting anything again. The target "tw" picks the characters that are
  // usual in Taiwan and leaves the choice of words alone, so a Traditional text can differ from
  // what a person would write there.
  const toTraditional = Converter({ from: "cn", to: "tw" });
  // Collects four strings for each entry, in the order in which the entries stand in the map. The
  // line breaks are added at the very end.
  const lines = [];
  // A Map is walked in the order of insertion and holds each key once. If a number were listed
  // twice, perhaps once as a literal and once through ErrorCode, the later texts would replace the
  // earlier ones without any error. The codes 2022 and 2023 share their texts but are separate
  // entries, so each gets its own lines.
  for (const [code, { chinese, english }] of ERROR_TEXTS) {
    // For 2024 the four lines are "2024_cn:请先登录;", "2024_zh_tw:請先登錄;", "2024_en:Please log in
    // first;" and "2024:请先登录;". The last one has no language in its key and repeats the Simplified
    // text, the same that a single answer gives. A key that is a word works alike:
    // "RepeatLogin_cn" and so on.
    lines.push(`${code}_cn:${chinese};`, `${code}_zh_tw:${toTraditional(chinese)};`);
    // Clients take every straight apostrophe out of the table.
    lines.push(`${code}_en:${english.replaceAll("'", "’")};`, `${code}:${chinese};`);
  }
  // Joining puts a line break between the lines only, so one more is added to end the last line
  // like the others.
  return `${lines.join("\n")}\n`;
});
