/*
 * Checks in each kit language that the error texts for large files and long messages name the same
 * limits as the engine's constants.
 */
import { MAX_FILE_BYTES, MAX_MESSAGE_BYTES } from "#chat-engine";
import { kitLanguages } from "#texts/testing";
import { expect, test } from "vitest";

const FILE = 255;

test.each(Object.entries(kitLanguages))("the texts of %s name the limits that hold", (_, table) => {
  const texts = table.QEPChat;
  expect(texts["文件大小超出了限制,如果上传文件,最大限制是100MB"]).toContain(
    `${MAX_FILE_BYTES[FILE] / 1024 ** 2}MB`,
  );
  expect(texts["消息长度超出限制,消息长度不要超过12K"]).toContain(`${MAX_MESSAGE_BYTES / 1024}K`);
});
