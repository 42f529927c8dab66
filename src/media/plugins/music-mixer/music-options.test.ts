/*
 * Runs musicRules through validateArgs, one row for each case, with the text that the error has to
 * contain, or undefined where nothing may be thrown.
 */
import { expect, test } from "vitest";

import { validateArgs, type CheckedClient } from "../../client/calls/argument-check.ts";
import { musicRules } from "./music-options.ts";

const client = { _name: "QVMR" } as CheckedClient;
const url = "https://host/song.mp3";
const noCallback = "param onEnded should be a function.";

// The query is cut off before the file ending is checked, so "?from=3" passes, while "MP3" fails
// because endings are matched in lower case.
test.each([
  ["start", { id: "a", url: `${url}?from=3` }, undefined],
  ["start", { id: "a", url: "data:audio/wav;base64,AAAA" }, undefined],
  ["start", { id: "a", track: {}, onEnded: () => {} }, undefined],
  ["start", { id: "a", url: "https://host/song.MP3" }, "music url is invalid"],
  ["start", { id: "a" }, "param url or track is required."],
  ["start", { id: "a", url, onEnded: "later" }, noCallback],
  ["start", { url }, "id"],
  ["update", { id: "a", operation: "resume", seekFrom: 3 }, undefined],
  ["update", { id: "a", operation: "rewind" }, "operation"],
  ["update", { id: "a", onEnded: "later" }, noCallback],
  ["stop", undefined, "options"],
] as const)("%s music with %o: %s", (phase, options, problem) => {
  const check = () => validateArgs(client, musicRules[phase], [options], `${phase}Plugin`);
  // Given a string, toThrow looks for it anywhere in the message, so a row needs only the telling
  // part.
  if (problem) expect(check).toThrow(problem);
  else expect(check).not.toThrow();
});
