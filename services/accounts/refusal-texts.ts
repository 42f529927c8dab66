/**
 * Holds the refusal texts in three languages and picks one for a request. The simplified Chinese
 * text is itself the key, so it serves as the identifier in AccountRefusal and as the answer when
 * no translation applies. The const assertion keeps the keys as literal types, while satisfies
 * demands both translations for each entry. A new refusal therefore needs an entry here before it
 * compiles.
 */
interface Translations {
  readonly english: string;
  readonly traditional: string;
}

/** What the account service tells its users, by the text in simplified Chinese. */
const TRANSLATIONS = {
  用户名或密码错误: {
    english: "Wrong username or password",
    traditional: "用戶名或密碼錯誤",
  },
  用户名已存在: { english: "This username is taken", traditional: "用戶名已存在" },
  "用户名需 4-32 位，以字母开头，仅含英文字母、数字、下划线和短横线": {
    english:
      "Usernames have 4 to 32 characters, begin with a letter, and contain only English letters, numbers, underscores and hyphens",
    traditional: "用戶名需 4-32 位，以字母開頭，僅含英文字母、數字、下劃線和短橫線",
  },
  请输入昵称: { english: "Please enter a name", traditional: "請輸入暱稱" },
  "昵称不能超过 32 个字符": {
    english: "Names have at most 32 characters",
    traditional: "暱稱不能超過 32 個字符",
  },
  "密码至少 6 位": {
    english: "Passwords have at least 6 characters",
    traditional: "密碼至少 6 位",
  },
  "密码不能超过 1024 位": {
    english: "Passwords have at most 1024 characters",
    traditional: "密碼不能超過 1024 位",
  },
  "尝试次数过多，请稍后再试": {
    english: "Too many attempts. Please try again later",
    traditional: "嘗試次數過多，請稍後再試",
  },
  "登录已过期，请重新登录": {
    english: "Your login has expired. Please log in again",
    traditional: "登錄已過期，請重新登錄",
  },
  请选择图片: { english: "Please choose a picture", traditional: "請選擇圖片" },
  "图片不能超过 5 MB": {
    english: "Pictures have at most 5 MB",
    traditional: "圖片不能超過 5 MB",
  },
  "仅支持 PNG、JPEG、GIF、WebP 图片": {
    english: "Only PNG, JPEG, GIF and WebP pictures can be used",
    traditional: "僅支持 PNG、JPEG、GIF、WebP 圖片",
  },
  服务器存储空间不足: {
    english: "The service has no room for more pictures",
    traditional: "伺服器儲存空間不足",
  },
  "上传过于频繁，请稍后重试": {
    english: "Too many uploads. Please try again later",
    traditional: "上傳過於頻繁，請稍後重試",
  },
  请求格式不正确: { english: "The request is malformed", traditional: "請求格式不正確" },
  请求内容过大: { english: "The request is too large", traditional: "請求內容過大" },
  接口不存在: { english: "There is no such request", traditional: "接口不存在" },
  "服务异常，请稍后重试": {
    english: "Something went wrong. Please try again later",
    traditional: "服務異常，請稍後重試",
  },
} as const satisfies Record<string, Translations>;

/**
 * Texts built from limits are checked too: `密码至少 ${MIN_PASSWORD_LENGTH} 位` has to give exactly a
 * key of the table, so a changed limit needs a changed key.
 */
export type RefusalText = keyof typeof TRANSLATIONS;

/** The text in the language that a request asks for by "Accept-Language"; Chinese for whoever names no other. */
export function translateRefusal(text: RefusalText, acceptedLanguage = ""): string {
  // Only the start of the header counts, and its weights are ignored: "en-US,zh;q=0.9" gives
  // English, but "fr,en;q=0.5" gives simplified Chinese. The same goes for "zh-CN", as only TW, HK
  // and Hant choose the traditional text.
  if (/^en\b/i.test(acceptedLanguage)) return TRANSLATIONS[text].english;
  return /^zh-(TW|HK|Hant)\b/i.test(acceptedLanguage) ? TRANSLATIONS[text].traditional : text;
}
