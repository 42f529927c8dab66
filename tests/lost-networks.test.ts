import { expectToHear, expectToSee, openChats, PATIENCE, talk, test } from "./callers.ts";
import { expect, type Person } from "./fixtures.ts";

// Several browsers that film take their time on a busy machine.
test.describe.configure({ timeout: 120_000 });

const OTHER_IS_LOST = "当前通话对方网络不佳";

/** What comes is counted every 2 s, and only who was counted before can be missed. */
const UNTIL_COUNTED_MS = 5000;

declare const connections: ReadonlySet<RTCPeerConnection>;

test("whoever sees the other's picture stand still reads why, until it moves again", async ({
  anna,
  ben,
  service,
}) => {
  await openChats(service, anna, ben);
  await watchConnections(ben);
  await talk(anna, ben, "视频通话");
  await expectToSee(anna, ben);
  await expectToHear(anna, ben);

  const note = anna.page.getByText(OTHER_IS_LOST);
  await anna.page.waitForTimeout(UNTIL_COUNTED_MS);
  await letMediaOut(ben, false);
  await expect(note).toBeVisible(PATIENCE);
  await letMediaOut(ben, true);
  await expect(note).toBeHidden(PATIENCE);
});

async function watchConnections({ page }: Person): Promise<void> {
  await page.evaluate(() => {
    const connections = new Set<RTCPeerConnection>();
    Object.assign(globalThis, { connections });
    const { addTransceiver } = RTCPeerConnection.prototype;
    RTCPeerConnection.prototype.addTransceiver = function (this: RTCPeerConnection, ...args) {
      connections.add(this);
      return addTransceiver.apply(this, args);
    };
  });
}

/** As a network that is gone does it: nothing says so. */
async function letMediaOut({ page }: Person, isOpen: boolean): Promise<void> {
  await page.evaluate(async (active) => {
    const transceivers = [...connections].flatMap((connection) => connection.getTransceivers());
    for (const { sender, currentDirection } of transceivers) {
      if (currentDirection !== "sendonly" && currentDirection !== "sendrecv") continue;

      const parameters = sender.getParameters();
      for (const encoding of parameters.encodings) encoding.active = active;
      await sender.setParameters(parameters);
    }
  }, isOpen);
}
