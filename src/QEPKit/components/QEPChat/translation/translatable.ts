import { QEPStore } from "#chat-engine";

/** Frequent characters that Simplified Chinese writes in another way. Hardly a sentence does without them. */
const TRADITIONAL_CHARACTER =
  /[們個這來時說為會對過後還學國沒麼開關問與動兩經現間實長點樣發從當頭見進種車話讓無給東書電買賣錢聽讀寫號員師樂愛歡謝請嗎週劃媽爺親門馬魚鳥飯館風飛氣溫熱遠邊處幾應該認識誰課題難覺許論談記訊語誤證體裡裏幹麵醫藥條機樓帶紅綠藍黃張陳劉楊趙貓龍歲數業產務廠農場報紙圖畫聲響燈燒鐵銀鐘錶練習試驗設計變舊壞壓歷歸總統領導隊軍戰爭勝負責貴費資質趕緊輕鬆慶節慣傷殺滅漢準備葉蘭歐亞灣臺華萬億雙單獨環團圓園區縣鄉鎮戲劇遊視頻觀賞聯絡網線夠腦筆術險雖雞離雲靜順須願類顯麗齊嚴夢]/u;
const LETTER_OF_OTHER_SCRIPT = /(?!\p{Script=Han})\p{L}/u;
/** They are not translated. */
const EMOJI_OR_MENTION = /\[QEPEmoji_\w+\]|@\S+/g;

export function readTextOffers() {
  return QEPStore.getInstance().getData("application", "textOffers");
}

/** Whether the service can translate a text into the language that the user has chosen. */
export function isTranslatable(text: string | undefined): boolean {
  if (text === undefined) return false;

  const { translations } = readTextOffers();
  if (!translations) return true;

  const sources = translations[QEPStore.getInstance().getData("user", "targetLanguage")];
  return Array.isArray(sources) && sources.some((source) => isWrittenIn(text, source));
}

/** Other languages are not told apart, so texts in them may be in any. */
function isWrittenIn(text: string, language: unknown): boolean {
  const words = text.replaceAll(EMOJI_OR_MENTION, "");
  return (
    language !== "zh_tw" ||
    (TRADITIONAL_CHARACTER.test(words) && !LETTER_OF_OTHER_SCRIPT.test(words))
  );
}
