/** The chat's state store, the services that change it, and the registries that join the kits. */
export { emojiByKey, emojiTable } from "./translation/emoji-table.ts";
export type { Emoji } from "./translation/emoji-table.ts";
export { pictureAddresses } from "./translation/picture-addresses.ts";
