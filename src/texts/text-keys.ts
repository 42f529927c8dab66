import type { ownTexts } from "./own-texts.ts";
import type { zh_cn } from "./zh_cn.ts";

/** Names a text, such as "QEPChat.发送". Of the closed tables the Chinese one has every text that screens ask for. */
export type TextKey = KeyOf<typeof zh_cn> | keyof typeof ownTexts;

/** What can follow a namespace, for a key that is put together: `QEPGroup.${label}`. */
export type TextIn<
  Namespace extends string,
  Key = TextKey,
> = Key extends `${Namespace}.${infer Text}` ? Text : never;

/** "QEPChat.发送" for a text in a namespace. */
export type KeyOf<Table> = {
  [Name in keyof Table & string]: Table[Name] extends string
    ? Name
    : `${Name}.${KeyOf<Table[Name]>}`;
}[keyof Table & string];
