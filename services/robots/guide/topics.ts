/*
 * Holds everything the guide can say: the topics with their patterns, a greeting, an answer for
 * when nothing fits, and one for questions without words. The patterns cover all languages at
 * once, while the text is picked by the language of the question. Names of buttons stand in curly
 * quotes in English and Simplified Chinese and in corner brackets in Traditional Chinese; the test
 * finds them by these marks and looks them up in the app, so nothing else in a topic should be put
 * in them.
 */
import { MAX_FILE_BYTES, MEGABYTE, UploadFileType } from "#messaging/protocol";
import { REVOKE_LIMIT_MINUTES } from "../../messaging/messages/revoking.ts";
import type { Language } from "./languages.ts";

/**
 * Stands above the topics because their template strings read it while the module loads. It isn't
 * rounded, so a limit that is no whole number of megabytes would show its decimals to users.
 */
const MAX_FILE_MEGABYTES = MAX_FILE_BYTES[UploadFileType.FILE] / MEGABYTE;

/**
 * Asks for a text in every language that can be detected. A new member of Language fails to
 * compile until all the texts below have it, which is why the guide can use the detected language
 * as a key without checking.
 */
type Texts = Readonly<Record<Language, string>>;

/**
 * The patterns carry no "g" flag, and must not: such a pattern remembers where it stopped, and the
 * next question would be tested from there. Order decides between patterns that overlap: "退出群聊"
 * fits both leaving a group and logging out and is answered by the first, while "退出登录" passes by
 * all the others and reaches logging out.
 */
interface Topic extends Texts {
  /** What a question about this has in it, in any language. */
  readonly asked: RegExp;
}

/** What people ask about. The first topic that fits is answered: special ones stand before general ones. */
export const topics: readonly Topic[] = [
  {
    asked: /recall|unsend|take back|undo|撤回|收回/i,
    en: `Right-click your message (on a phone, hold it) and choose “Recall”. That works for ${REVOKE_LIMIT_MINUTES} minutes after sending.`,
    simplified: `右键点击您的消息（手机上请长按），选择“撤回”。发送后 ${REVOKE_LIMIT_MINUTES} 分钟内可以撤回。`,
    traditional: `右鍵點擊您的訊息（手機上請長按），選擇「撤回」。傳送後 ${REVOKE_LIMIT_MINUTES} 分鐘內可以撤回。`,
  },
  {
    asked: /leave|quit|退群|退出群|離開群|离开群/i,
    en: "Open “Contact”, then “My Group Chats”, choose the group and press “Quit group chat”.",
    simplified: "打开“通讯录”，再打开“我的群聊”，选择群聊，点击“退出群聊”。",
    traditional: "打開「通訊錄」，再打開「我的群聊」，選擇群聊，點擊「退出群聊」。",
  },
  {
    asked: /mute|silen|disturb|notification|免打扰|免打擾|静音|靜音|通知/i,
    en: "Right-click the chat in the list (on a phone, hold it) and choose “Mute Notifications”.",
    simplified: "在消息列表中右键点击会话（手机上请长按），选择“消息免打扰”。",
    traditional: "在訊息列表中右鍵點擊對話（手機上請長按），選擇「訊息免打擾」。",
  },
  {
    asked: /block|blacklist|黑名单|黑名單|拉黑|屏蔽|封鎖|骚扰|騷擾/i,
    en: "Open “Contact”, then “Friend”, choose the person and switch on “Block”. Nothing they write will reach you.",
    simplified:
      "打开“通讯录”，再打开“我的好友”，选择对方，打开“加入黑名单”。之后您不会收到对方的消息。",
    traditional:
      "打開「通訊錄」，再打開「我的好友」，選擇對方，打開「加入黑名單」。之後您不會收到對方的訊息。",
  },
  {
    asked: /group|群/i,
    en: "Open “Message” and press the plus sign beside the search, then “New group chat”. Choose your friends, press “Done”, give the group a name and press “Confirm”.",
    simplified:
      "打开“消息”，点击搜索框旁的加号，再选择“发起群聊”。选好好友后点击“完成”，填写群名称，点击“确认”。",
    traditional:
      "打開「消息」，點擊搜尋框旁的加號，再選擇「發起群聊」。選好好友後點擊「完成」，填寫群名稱，點擊「確認」。",
  },
  {
    asked: /\bcall|video chat|ring|通话|通話|电话|電話|视频聊|視訊|语音聊|打给|打給/i,
    en: "Open the chat and press “Voice call” or “Video call” above the message field. Your browser will ask whether it may use microphone and camera.",
    simplified:
      "打开会话，点击输入框上方的“语音通话”或“视频通话”。浏览器会询问能否使用麦克风和摄像头。",
    traditional:
      "打開對話，點擊輸入框上方的「語音通話」或「視訊通話」。瀏覽器會詢問能否使用麥克風和攝影機。",
  },
  {
    asked: /friend|contact|find (a |some)|add (a |some)|好友|加人|联系人|聯絡人|朋友/i,
    en: "Open “Contact”, press “Add friend/group” and enter the other person’s user ID. Choose the person and press “Send application”.",
    simplified: "打开“通讯录”，点击“添加好友/群聊”，输入对方的用户 ID。选择对方，点击“发送申请”。",
    traditional:
      "打開「通訊錄」，點擊「新增好友/群聊」，輸入對方的使用者 ID。選擇對方，點擊「傳送申請」。",
  },
  {
    asked:
      /picture of me|my (picture|photo|name)|avatar|profile|nickname|头像|頭像|昵称|暱稱|名字|资料|資料/i,
    en: "On a desktop press “Settings”, on a phone “Profile”. There “Edit profile” lets you change your name and picture.",
    simplified: "电脑上点击“设置”，手机上点击“个人中心”，再点击“编辑资料”，就能修改昵称和头像。",
    traditional:
      "電腦上點擊「設置」，手機上點擊「個人中心」，再點擊「編輯資料」，就能修改暱稱和頭像。",
  },
  {
    asked: /picture|photo|image|video|file|document|图片|圖片|照片|视频|影片|文件|檔案/i,
    en: `Open the chat and press “Picture”, “Video” or “File” above the message field. A file may have up to ${MAX_FILE_MEGABYTES} MB.`,
    simplified: `打开会话，点击输入框上方的“图片”、“视频”或“文件”。文件最大 ${MAX_FILE_MEGABYTES} MB。`,
    traditional: `打開對話，點擊輸入框上方的「圖片」、「影片」或「檔案」。檔案最大 ${MAX_FILE_MEGABYTES} MB。`,
  },
  {
    asked: /search|find|look for|搜|查找|寻找|尋找|找/i,
    en: "Enter what you look for into “Search” above the list of chats. It finds people, groups and messages.",
    simplified: "在会话列表上方的“搜索”中输入内容，可以找到联系人、群聊和聊天记录。",
    traditional: "在對話列表上方的「搜尋」中輸入內容，可以找到聯絡人、群聊和聊天記錄。",
  },
  {
    asked: /language|english|chinese|语言|語言|英文|英语|英語|中文|繁体|繁體|简体|簡體/i,
    en: "On a desktop choose the language at the top right, on a phone under “Profile”, “Language”.",
    simplified: "电脑上可以在右上角选择语言，手机上在“个人中心”的“语言 / Language”中选择。",
    traditional: "電腦上可以在右上角選擇語言，手機上在「個人中心」的「語言 / Language」中選擇。",
  },
  {
    asked: /log ?out|sign ?out|log ?off|退出|登出/i,
    en: "On a desktop press “Settings”, on a phone “Profile”, and then “Logout”.",
    simplified: "电脑上点击“设置”，手机上点击“个人中心”，再点击“退出登录”。",
    traditional: "電腦上點擊「設置」，手機上點擊「個人中心」，再點擊「退出登錄」。",
  },
];

/**
 * Shared by the greeting and the answer to unknown questions. The list is kept by hand beside the
 * topics and no test compares the two, so a new topic needs a line here in each language.
 */
const EXAMPLES: Texts = {
  en: "You can ask me how to:\n- find a friend\n- make a group, or leave one\n- call somebody\n- send pictures and files\n- recall a message\n- search your chats\n- mute a chat\n- block somebody\n- change your name, your picture or the language\n- log out",
  simplified:
    "您可以问我如何：\n- 添加好友\n- 创建或退出群聊\n- 发起通话\n- 发送图片和文件\n- 撤回消息\n- 搜索聊天记录\n- 设置免打扰\n- 屏蔽他人\n- 修改昵称、头像或语言\n- 退出登录",
  traditional:
    "您可以問我如何：\n- 新增好友\n- 建立或退出群聊\n- 發起通話\n- 傳送圖片和檔案\n- 撤回訊息\n- 搜尋聊天記錄\n- 設定免打擾\n- 封鎖他人\n- 修改暱稱、頭像或語言\n- 登出",
};

/**
 * Kept out of the topics because it fits many questions that go on to ask something. The English
 * greetings count only at the beginning and as whole words: "hi" fits "Hi!" but not "History". The
 * other phrases count anywhere in the question.
 */
export const greeting: Topic = {
  asked:
    /^\W*(hi|hello|hey|help|good \w+|thanks?|thank you)\b|who are you|what can|你好|您好|帮助|幫助|谢|謝|你是谁|你是誰|能做什/i,
  en: `Hello! I answer questions about this app. ${EXAMPLES.en}`,
  simplified: `您好！我回答关于本应用的问题。${EXAMPLES.simplified}`,
  traditional: `您好！我回答關於本應用的問題。${EXAMPLES.traditional}`,
};

/**
 * Has no pattern, as it is what remains when neither a topic nor the greeting fits.
 */
export const unknown: Texts = {
  en: `Sorry, I don’t know that. ${EXAMPLES.en}`,
  simplified: `抱歉，这个我不知道。${EXAMPLES.simplified}`,
  traditional: `抱歉，這個我不知道。${EXAMPLES.traditional}`,
};

/** For questions without words, which are in no language. */
export const WITHOUT_WORDS = "请用文字提问。\n\nPlease ask me in words.";
