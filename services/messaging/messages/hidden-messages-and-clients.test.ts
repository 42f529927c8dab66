/*
 * Checks that a group stays usable for a member when nearly all of its messages are visible to
 * somebody else. The setup writes one message for all and then thousands for their writer alone,
 * straight into the database of a paused service. Ben's device logs in after the service has
 * resumed and must still reach the first message.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";

import { openDatabase } from "../../database/open.ts";
import { TestDevice } from "../../testing/test-device.ts";
import { createMessagingOn, textElement } from "../../testing/test-messaging.ts";
import { TestService } from "../../testing/test-service.ts";
import { MAX_LOOKED_AT } from "./message-pages.ts";

let service: TestService;
let ben: TestDevice;
let groupId: string;

beforeAll(async () => {
  service = await TestService.start();
  await service.register("anna");
  const session = await service.register("ben-");
  await service.pause();
  // More than twice MAX_LOOKED_AT hidden messages follow the visible one, so looking at that many
  // once or twice doesn't get past them.
  groupId = await writePrivately("anna", "ben-", 2 * MAX_LOOKED_AT + 100);
  await service.resume();
  ben = await TestDevice.logIn(session, service.port);
});

afterAll(async () => {
  await ben.logOut();
  await service.stop();
});

/** After a word to all, somebody writes so much in a group that only he himself may see. */
async function writePrivately(writer: string, other: string, count: number): Promise<string> {
  const messaging = createMessagingOn(openDatabase(service.dataFolder));
  const { GroupId } = messaging.ask(writer, "group_open_http_svc.create_group", {
    Type: "Public",
    Name: "Team",
    MemberList: [{ Member_Account: other }],
  }).answer;
  const message = { From_Account: writer, GroupId, Random: 1, ClientSeq: 1, MsgClientTime: 0 };
  const MsgBody = [textElement("Welcome")];
  messaging.ask(writer, "group_open_http_svc.send_group_msg", { ...message, MsgBody });

  const { chat } = messaging.conversations.withGroup(writer, GroupId);
  const start = messaging.positions.newest();
  // One statement makes all rows. With count 3 and start 50 they get positions 51 to 53 and
  // numbers 101 to 103. The visible_to column holds a JSON list, the form in which sending stores
  // chosen receivers.
  messaging.database.change(() =>
    messaging.database
      .prepare(
        `WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ?1)
         INSERT INTO messages (position, chat, sender, sequence, random, client_time, body, visible_to)
         SELECT ?2 + n, ?3, ?4, 100 + n, n, n, ?5, ?6 FROM numbers`,
      )
      .run(count, start, chat, writer, JSON.stringify([textElement("Psst")]), `["${writer}"]`),
  );
  // Closed before the service resumes on the same data folder.
  await messaging.database.close();
  return GroupId;
}

test("a group stays on the list and can be read to its beginning where thousands of messages are for others", async () => {
  const conversationID = `GROUP${groupId}`;
  // The list fills after login without the test being told when, so it is polled.
  await vi.waitFor(() => expect(ben.listed(conversationID)).toBeDefined());
  await ben.open(conversationID);
  await ben.scrollToTop();
  expect(ben.texts).toContain("Welcome");
  expect(ben.texts).not.toContain("Psst");
});
