export type Language = "en" | "simplified" | "traditional";

/** Of what people ask, these are written in another way in Simplified Chinese. */
const TRADITIONAL =
  /[個們傳僅內別刪動務區卻問單嗎圖報場塊壓夠學實寫將對導幫幾應當從復恢愛憶態應戶找換搜摺擋擇據檔條樣檢歡歷歸氣沒決測為無現產當發確離稱種穩筆簡級組絡給統經網緒線練義聯聲聽膠號術裝裡補製見視訊設許話誰認說請談證識譯議讀變讓貼資載辦這進過還邊錄錯鍵鎖長門開間關陣陸隱難電靜頭題類願顯風飛馬體麼點點]/u;

/** Nothing for what is the same everywhere, such as "?". */
export function languageOf(text: string): Language | undefined {
  if (/\p{Script=Han}/u.test(text)) return TRADITIONAL.test(text) ? "traditional" : "simplified";
  return /\p{L}/u.test(text) ? "en" : undefined;
}
