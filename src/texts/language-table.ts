/** Texts by their simplified-Chinese source text, grouped into namespaces. */
export interface LanguageTable {
  readonly [key: string]: string | LanguageTable;
}
