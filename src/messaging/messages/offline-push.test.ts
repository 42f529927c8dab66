/*
 * Feeds a table of push options to createOfflinePushInfo and compares only the fields that each
 * row names.
 */
import { expect, test } from "vitest";

import { createOfflinePushInfo, type OfflinePushOptions } from "./offline-push.ts";

// The second and third rows belong together: disableVoipPush false gives IsVoipPush 1, but a true
// inside apnsInfo wins and gives 0.
test.each<[OfflinePushOptions, object]>([
  [
    { title: "New", disablePush: true, ignoreIOSBadge: true },
    {
      PushFlag: 1,
      Title: "New",
      Desc: "",
      ApnsInfo: { BadgeMode: 1, interruptionLevel: "active" },
    },
  ],
  [{ disableVoipPush: false }, { ApnsInfo: { IsVoipPush: 1 } }],
  [
    { disableVoipPush: false, apnsInfo: { disableVoipPush: true, image: "i" } },
    { ApnsInfo: { IsVoipPush: 0, image: "i" } },
  ],
  [
    { apnsInfo: { interruptionLevel: "critical", enableIOSBackgroundNotification: true } },
    { ApnsInfo: { interruptionLevel: "critical", ContentAvailable: 1 } },
  ],
  [
    { androidOPPOChannelID: "o", androidInfo: { sound: "alert.ring.wav", FCMChannelID: "f" } },
    { AndroidInfo: { Sound: "alert.ring", OPPOChannelID: "o", GoogleChannelID: "f" } },
  ],
  [
    { androidInfo: { HonorImportance: "LOUD", MeizuNotifyType: 1, VIVOCategory: "IM" } },
    { AndroidInfo: { HonorImportance: undefined, MeizuNotifyType: 1, VIVOCategory: "IM" } },
  ],
])("announces a message to closed apps as asked: %o", (options, expected) => {
  // Fields missing from a row are not compared. An expected undefined is, so the row with "LOUD"
  // shows that an unknown importance is dropped.
  expect(createOfflinePushInfo(options)).toMatchObject(expected);
});
