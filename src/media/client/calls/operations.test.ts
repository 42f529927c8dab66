/*
 * Runs start, update and stop calls of a small fake camera through the operation wrappers and
 * checks which calls reach the real method and how the others end. The wrappers are put on the
 * prototype once, so the cameras made in the tests share them, while each camera keeps its own
 * state. Time is faked: a step list is fired in one go, the timers are run dry, and then the
 * outcomes and the noted deeds are compared.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { wrapMethods, type WrapperTable } from "./method-wrappers.ts";
import { asStartOperation, asStopOperation, asUpdateOperation } from "./operations.ts";

interface Options {
  lens?: string;
  zoom?: number;
  light?: boolean;
}

/** Takes 10 ms for everything, and notes what it does. */
class Camera {
  readonly deeds: string[] = [];

  start(options: Options = {}): Promise<void> {
    return this.work("start", options);
  }

  update(options: Options): Promise<void> {
    return this.work("update", options);
  }

  stop(): Promise<void> {
    return this.work("stop");
  }

  private async work(deed: string, { lens, ...settings }: Options = {}): Promise<void> {
    // The lens comes first, then the names and values of the other settings; empty values drop
    // out. An update with zoom 3 is noted as "update zoom 3".
    const details = [lens, ...Object.entries(settings).flat()].filter(Boolean);
    // Noted before the wait, so the list shows the order in which calls began and also holds a
    // start that fails later.
    this.deeds.push([deed, ...details].join(" "));
    await new Promise((resolve) => setTimeout(resolve, 10));
    if (lens === "broken") throw new Error("no picture");
  }
}

/**
 * Two starts count as the same when their lenses are equal. An update with a zoom waits 200 ms for
 * a newer one, and an update with a light takes the place of one that waits.
 */
const calls: WrapperTable<Camera> = {
  start: [asStartOperation("camera", ([running], [next]) => running?.lens === next?.lens)],
  update: [
    asUpdateOperation("camera", {
      debounce: {
        delay: 200,
        isNeedToDebounce: ([{ zoom }]) => zoom !== undefined,
        isReplacing: ([{ light }]) => light !== undefined,
      },
    }),
  ],
  stop: [asStopOperation("camera")],
};
// Has to come before the tests make their calls, because it is the methods on the prototype that
// get wrapped.
wrapMethods(Camera.prototype, calls);

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Makes the calls without waiting in between, and answers how each ended. */
async function call(camera: Camera, ...steps: string[]): Promise<string[]> {
  // The map does not await anything, so the second step arrives while the first is still running.
  // "update light" becomes an update with light set to true.
  const results = steps.map((step) => {
    const [method, lens] = step.split(" ");
    if (method === "stop") return camera.stop();
    return method === "start" ? camera.start({ lens }) : camera.update({ [lens]: true });
  });
  // Attached before time moves on, so that a call that is refused already has a handler for its
  // rejection.
  const outcomes = Promise.allSettled(results);
  await vi.runAllTimersAsync();
  return (await outcomes).map((outcome) =>
    outcome.status === "fulfilled" ? "done" : (outcome.reason as Error).message,
  );
}

// Outcomes stand in the order of the steps, deeds in the order in which the method bodies began.
// With "start wide", "stop", "start wide" the first start is still running when the others arrive.
// The last start wants the same lens, so the waiting stop is given up, the start is refused as
// needless, and one deed remains.
test.each([
  {
    name: "a second start is refused while the first one runs",
    steps: ["start wide", "start wide"],
    outcomes: ["done", "start abort: already start"],
    deeds: ["start wide"],
  },
  {
    name: "nothing can be updated before a start",
    steps: ["update light"],
    outcomes: ["update abort: not started"],
    deeds: [],
  },
  {
    name: "a stop and a start that undo each other fall away",
    steps: ["start wide", "stop", "start wide"],
    outcomes: ["done", "stop abort: keep start", "start abort: already start"],
    deeds: ["start wide"],
  },
  {
    name: "a start with something else gets its turn",
    steps: ["start wide", "stop", "start narrow"],
    outcomes: ["done", "done", "done"],
    deeds: ["start wide", "stop", "start narrow"],
  },
  {
    name: "updates that wait become one",
    steps: ["start wide", "update light", "update flash", "update grid"],
    outcomes: ["done", "done", "done", "done"],
    deeds: ["start wide", "update light true flash true grid true"],
  },
  {
    name: "a stop makes waiting updates needless",
    steps: ["start wide", "update light", "stop", "stop"],
    outcomes: ["done", "update abort: keep stop", "done", "done"],
    deeds: ["start wide", "stop"],
  },
  {
    name: "a failed start takes the update behind it along, but not a later start",
    steps: ["start broken", "update light"],
    outcomes: ["no picture", "update abort: start failed"],
    deeds: ["start broken"],
  },
  {
    name: "a start behind a waiting start or update is refused",
    steps: ["start wide", "stop", "start narrow", "start broken", "update light", "start wide"],
    outcomes: [
      "done",
      "done",
      "done",
      "start abort: duplicate start",
      "done",
      "start abort: start not allowed after update",
    ],
    deeds: ["start wide", "stop", "start narrow", "update light true"],
  },
])("$name", async ({ steps, outcomes, deeds }) => {
  // A new camera for each row, since the state of the operations belongs to the object.
  const camera = new Camera();
  expect(await call(camera, ...steps)).toEqual(outcomes);
  expect(camera.deeds).toEqual(deeds);
});

test("a refusal is a public error, and other objects go their own way", async () => {
  const camera = new Camera();
  await call(camera, "start wide");
  // No timer has to run here: the refusal comes without the method being called.
  await expect(camera.start()).rejects.toMatchObject({
    code: 5998,
    functionName: "start",
    message: "start abort: already started",
  });
  // The first camera is still started, yet a start on a second one goes through.
  expect(await call(new Camera(), "start wide")).toEqual(["done"]);
});

test("of updates that follow each other closely only the last one runs, unless there was a stop by then", async () => {
  const camera = new Camera();
  await call(camera, "start wide");
  // Zoom 1 and 2 are resolved as soon as the next call arrives; zoom 3 runs after its 200 ms.
  const zooming = Promise.all([1, 2, 3].map((zoom) => camera.update({ zoom })));
  await vi.runAllTimersAsync();
  await zooming;
  expect(camera.deeds).toEqual(["start wide", "update zoom 3"]);

  // The light update finds zoom 5 waiting, ends it without running it and runs at once itself.
  const replaced = camera.update({ zoom: 5 });
  await call(camera, "update light");
  await replaced;
  expect(camera.deeds.at(-1)).toBe("update light true");

  // When the 200 ms of zoom 4 are over the camera is stopped, so the update resolves without a
  // deed.
  const late = camera.update({ zoom: 4 });
  await call(camera, "stop");
  await late;
  expect(camera.deeds.at(-1)).toBe("stop");

  await call(camera, "start wide");
  // Here the camera is started again when the timer fires, so being stopped is no longer a sign.
  // The stop in between still makes zoom 6 outdated.
  const outlived = camera.update({ zoom: 6 });
  await call(camera, "stop", "start narrow");
  await outlived;
  expect(camera.deeds.at(-1)).toBe("start narrow");
});
