/*
 * Fires several sender changes without waiting in between, against a fake that rejects outdated
 * parameters, to show that changes to one sender are queued.
 */
import { expect, test } from "vitest";

import { loggerManager } from "../../base/reports/logger.ts";
import {
  setDegradationPreference,
  setScaleResolutionDownBy,
  setSenderMaxBitrate,
} from "./sender-settings.ts";

/** Takes its time, and only parameters that are the latest, as browsers do. */
class FakeSender {
  encodings: RTCRtpEncodingParameters[] = [{}];
  private version = 0;

  getParameters() {
    // A copy, so that an edit shows in the sender only after setParameters().
    return { encodings: structuredClone(this.encodings), version: this.version };
  }

  async setParameters({ encodings, version }: ReturnType<FakeSender["getParameters"]>) {
    await Promise.resolve();
    if (version !== this.version) throw new DOMException("stale parameters", "InvalidStateError");
    this.version++;
    this.encodings = encodings;
  }
}

test("all changes that are asked for at once are made", async () => {
  const sender = new FakeSender();
  const log = loggerManager.createLogger({ id: "sender" });
  const asked = sender as unknown as RTCRtpSender;
  await Promise.all([
    setSenderMaxBitrate(asked, 900),
    setScaleResolutionDownBy(asked, 2, "big", log),
    setDegradationPreference(asked, "motion", "big", log),
    setSenderMaxBitrate(asked, 500),
  ]);
  // The limit of 500 is noted before the first queued edit runs, so that edit already writes 500 *
  // 1000 and 900 never reaches the sender.
  expect(sender.encodings).toEqual([{ maxBitrate: 500_000, scaleResolutionDownBy: 2 }]);
});
