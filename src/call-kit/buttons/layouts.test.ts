/*
 * Checks which buttons placeButtons offers in a given situation, in which order and on which row.
 * Each case changes a few fields of one connected video call on a PC, and draw turns the places
 * into a line of text that can be compared at a glance. The last test looks at the coordinates
 * themselves, which that text leaves out.
 */
import { groupBy } from "es-toolkit";
import { expect, test } from "vitest";

import { type PanelSituation, placeButtons } from "./layouts.ts";

const videoCall: PanelSituation = {
  platform: "pc",
  isOnSide: false,
  callStatus: "connected",
  callRole: "caller",
  callType: 2,
  isGroupCall: false,
  isInChatGroup: true,
  isFolded: false,
  isVideoOn: true,
  isBlurOffered: false,
  customButtons: {},
};
const onPhone = { platform: "mobile" } as const;
const ringing = { callStatus: "calling" } as const;

/** Row by row; a button that only keeps its place stands in brackets. */
function draw(situation: Partial<PanelSituation>): string {
  const places = placeButtons({ ...videoCall, ...situation });
  // Buttons of one row share the same y, so grouping by it gives the rows back. A row made up of
  // empty slots has no places and leaves no trace in the text.
  const rows = groupBy(places, ({ y }) => y);
  return Object.values(rows)
    .map((row) => row.map(({ i, customProps }) => (customProps.show ? i : `(${i})`)).join(" "))
    .join(" / ");
}

// A hidden button in the first row is gone from the text, as with the hidden microphone. In the
// second row it stays in brackets, as switchCamera does without a camera.
test.each<[string, Partial<PanelSituation>, string]>([
  ["no call", { callStatus: "idle" }, ""],
  ["a video call", {}, "camera microphone speaker hangup"],
  ["a video call that rings here", { ...ringing, callRole: "callee" }, "camera reject accept"],
  ["a voice call that rings there", { ...ringing, callType: 1 }, "microphone hangup"],
  [
    "an offered blur",
    { isBlurOffered: true },
    "camera microphone speaker virtualBackground hangup",
  ],
  [
    "an offered blur without a camera",
    { isBlurOffered: true, isVideoOn: false },
    "camera microphone speaker hangup",
  ],
  [
    "a group call with an offered blur",
    { isGroupCall: true, isBlurOffered: true },
    "camera microphone speaker inviteUser virtualBackground hangup",
  ],
  [
    "a call of several people without a chat group",
    { isGroupCall: true, isInChatGroup: false },
    "camera microphone speaker hangup",
  ],
  [
    "a hidden microphone",
    { customButtons: { microphone: { show: false } } },
    "camera speaker hangup",
  ],
  ["a phone", onPhone, "microphone speaker camera / hangup switchCamera"],
  [
    "a phone without a camera",
    { ...onPhone, isVideoOn: false, isBlurOffered: true },
    "microphone speaker camera / hangup (switchCamera)",
  ],
  [
    "a phone that lies on its side",
    { ...onPhone, isOnSide: true },
    "microphone speaker camera hangup switchCamera",
  ],
  [
    "the folded buttons of a phone",
    { ...onPhone, isGroupCall: true, isFolded: true },
    "microphone speaker camera hangup",
  ],
])("%s has its buttons in their order", (_name, situation, buttons) => {
  expect(draw(situation)).toBe(buttons);
});

test("empty places keep the buttons of a phone that rings apart", () => {
  // The first row of this layout is empty, so the buttons are in row 1. Three slots make each 12 /
  // 3 = 4 units wide, which gives y = 1 * 4, and the empty middle slot leaves the columns from 4
  // to 8 free.
  const places = placeButtons({ ...videoCall, ...onPhone, ...ringing, callRole: "callee" });

  expect(places).toMatchObject([
    { i: "reject", x: 0, y: 4, w: 4, customStyle: { justifyContent: "flex-end" } },
    { i: "accept", x: 8, y: 4, w: 4, customStyle: { justifyContent: "flex-start" } },
  ]);
});
