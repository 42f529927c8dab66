/*
 * Checks the cap on open uploads: each signed address counts against its own account, and taking
 * an upload makes room for another.
 */
import { ErrorCode, UploadFileType } from "#messaging/protocol";
import { expect, it } from "vitest";
import { createTestMessaging } from "../testing/test-messaging.ts";
import { readFileId } from "./file-address.ts";

it("keeps a thousand addresses open for each account, and more once files have come", () => {
  const { ask, uploads } = createTestMessaging("anna", "ben");
  const sign = (userId: string, count: number) =>
    ask(userId, "im_bvs_msg.simple_sig", {
      rpt_upload_object: Array.from({ length: count }, (_, number) => ({
        uint32_file_id: number,
        uint32_file_type: UploadFileType.IMAGE,
        str_file_name: `${number}.png`,
      })),
    } as never).answer;

  const [{ str_upload_url: address }] = sign("anna", 1000).rpt_pre_sig;
  expect(sign("anna", 1).ErrorCode).toBe(ErrorCode.TOO_MUCH_STORED);
  expect(sign("ben", 1).ErrorCode).toBe(ErrorCode.OK);
  // `take` needs only the ID from the address path. It removes the entry and lowers Anna's count
  // from 1000 to 999, so one more request passes.
  expect(uploads.take(readFileId(new URL(address).pathname)!)?.owner).toBe("anna");
  expect(sign("anna", 1).ErrorCode).toBe(ErrorCode.OK);
});
