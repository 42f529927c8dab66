/*
 * Puts calls between real browser pages through failures of network, service, page and devices,
 * and checks who still talks, who is set free and what each one reads. Most tests open the chats,
 * start a call with `talk`, cause one mishap and then ask `expectToTalk` or `expectToBeFree`,
 * which poll the pages until the state is reached. Mishaps that share a scenario stand in the two
 * tables `ACCIDENTS_TO_OUTLIVE` and `WAYS_TO_VANISH`. The helpers at the end delay the way into a
 * room and block media connections.
 */
import { type IncomingSignalFrame, SIGNAL_PATH, SignalCommandCode } from "#media/protocol";

import {
  button,
  expectLine,
  expectToBeFree,
  expectToHear,
  expectToSee,
  openChats,
  PATIENCE,
  press,
  talk,
  test,
} from "./callers.ts";
import {
  expect,
  logIn,
  logOut,
  openChat,
  openPerson,
  type Person,
  withoutNetwork,
} from "./fixtures.ts";
import type { LocalService } from "./service.ts";

// Several browsers that film take their time on a busy machine.
test.describe.configure({ timeout: 120_000 });

/** Page and service have long noticed by then that the other one is silent, and still wait. */
const OUTAGE_MS = 20_000;
/**
 * How long the service stays paused while Ben's signature has expired.
 */
const RESTART_MS = 2000;
const SHORT_BREAK_MS = 1000;
/** Whoever is left alone for no reason has hung up by then. */
const LATE_RETURN_MS = 8000;
/** The note of a poor network comes sooner. */
const LONG_SILENCE_MS = 12_000;
/** A call whose line stays away is over by then. */
const LONGEST_WITHOUT_LINE_MS = 45_000;
/** Long before the service would be given up. */
const AT_ONCE_MS = 1000;
/** An invitation that nobody takes back rings for 30 s. */
const TAKING_BACK_MS = 15_000;
/** Longer than other requests wait for theirs. */
const LATE_ANSWER_MS = 6000;
/** By then a callee is on the way into the room. */
const ACCEPTING_MS = 300;

/**
 * Takes everybody who may be involved, so that one loop can run each entry of a table; an entry
 * leaves out what it doesn't need.
 */
type Accident = (anna: Person, ben: Person, service: LocalService) => Promise<void>;

/**
 * These run one after the other within a single call, in the order written here. The change of
 * language has to stay last: the notes and buttons of the other entries are looked up by their
 * Chinese texts on Anna's page.
 */
const ACCIDENTS_TO_OUTLIVE: Record<string, Accident> = {
  "Anna has no network for a while": async (anna, _, service) => {
    const note = anna.page.getByText("当前通话你的网络不佳");
    // The note has to show while the loss lasts. The loss is taken back before the network
    // returns, so that nothing keeps the note up afterwards.
    await withoutNetwork(anna, async () => {
      await service.post("/test/disturb-media", { lostPercent: 100 });
      await anna.page.waitForTimeout(OUTAGE_MS);
      await expect(note).toBeVisible();
      await service.post("/test/disturb-media", {});
    });
    await expect(note).toBeHidden(PATIENCE);
  },
  "the service starts again, and Ben's log-in has ended meanwhile": async (_, ben, service) => {
    // The wait starts before the signature expires, since a response that came earlier would be
    // missed. It is awaited last, when the service runs again and can give Ben a new signature.
    const renewal = ben.page.waitForResponse("**/api/auth/usersig");
    await service.post("/test/expire-signature", { userID: ben.userID });
    await service.pause();
    await ben.page.waitForTimeout(RESTART_MS);
    await service.resume();
    await renewal;
  },
  "the service starts again, and Ben is back later than Anna": async (_, ben, service) => {
    await service.pause();
    await service.resume();
    // The service is back at once for Anna, while Ben stays away for another 8 s. Her page must
    // not take him for gone.
    await withoutNetwork(ben, () => ben.page.waitForTimeout(LATE_RETURN_MS));
  },
  "the threads that forward sound and picture end by a fault": async (_anna, _ben, service) => {
    await service.post("/test/end-media-threads", {});
  },
  "Anna chooses another language": async ({ page }) => {
    await page.getByRole("button", { name: "简体中文" }).click();
    await page.getByText("English").click();
    await expect(page.getByRole("button", { name: "Settings" })).toBeVisible();
    await expect(page.getByRole("button", { name: "Hang up" })).toBeVisible();
  },
};

/**
 * Each entry but the last ends with Anna in the chat again, ready for the next round. Closing the
 * page leaves nothing to call, so it has to come last.
 */
const WAYS_TO_VANISH: Record<string, Accident> = {
  "Anna reloads the page": async (anna, ben) => {
    await anna.page.reload();
    await openChat(anna, ben.nickname);
  },
  "Anna logs out": async (anna, ben) => {
    await logOut(anna.page);
    await logIn(anna.page, anna.userID);
    await openChat(anna, ben.nickname);
  },
  "Anna closes the page": ({ page }) => page.close(),
};

test("whatever happens to network, service and page, two who talk go on", async ({
  anna,
  ben,
  service,
}) => {
  // One accident comes after the other.
  test.slow();
  await openChats(service, anna, ben);
  await talk(anna, ben, "视频通话");
  await expectToTalk(anna, ben);
  for (const [name, happen] of Object.entries(ACCIDENTS_TO_OUTLIVE)) {
    await test.step(name, async () => {
      await happen(anna, ben, service);
      // Checked within the step, so that a failure carries the name of the accident that caused
      // it.
      await expectToTalk(anna, ben);
      await Promise.all([expectToSee(anna, ben), expectToSee(ben, anna)]);
    });
  }
  // Ben hangs up, because Anna's button reads "Hang up" since the last accident.
  await press(ben, "挂断");
  await Promise.all([anna, ben].map(expectToBeFree));
});

test("a call goes on long after a short break of the line", async ({ anna, ben, service }) => {
  await openChats(service, anna, ben);
  await talk(anna, ben, "语音通话");
  await expectToTalk(anna, ben);
  await withoutNetwork(anna, () => anna.page.waitForTimeout(SHORT_BREAK_MS));
  // The break lasts 1 s, the wait 45 s: a countdown begun by the break and never stopped would
  // have ended the call by now.
  await anna.page.waitForTimeout(LONGEST_WITHOUT_LINE_MS);
  await expectToTalk(anna, ben);
});

test("whoever switches the loudspeaker off reads nothing of a poor network, unless there is one", async ({
  anna,
  ben,
  service,
}) => {
  // Matches the note about either side's network.
  const note = anna.page.getByText(/^当前通话.*网络不佳$/);
  await openChats(service, anna, ben);
  await talk(anna, ben, "语音通话");
  await expectToTalk(anna, ben);
  await service.post("/test/disturb-media", { lostPercent: 100 });
  // Shows first that real loss brings the note up. It has to be gone again before the loudspeaker
  // is switched off, or the later check could meet the old note.
  await expect(note).toBeVisible(PATIENCE);
  await service.post("/test/disturb-media", {});
  await expect(note).toBeHidden(PATIENCE);

  // The button is named after the present state, so pressing "扬声器已开" switches the loudspeaker off.
  await press(anna, "扬声器已开");
  await anna.page.waitForTimeout(LONG_SILENCE_MS);
  await expect(note).toBeHidden();
  await press(anna, "扬声器已关");
  await expectToTalk(anna, ben);
});

test("where nothing but the page gets through, both read it until somebody is heard", async ({
  anna,
  browsers,
  service,
}) => {
  // Ben's page gets `blockMedia` in place of `watchMedia`. It therefore keeps no record of what it
  // plays, and only Anna can be asked what she hears. No fixture owns this page, so the test
  // closes its context itself.
  const ben = await openPerson(browsers.Ben, service, "Ben", { initScript: blockMedia });
  await openChats(service, anna, ben);
  await talk(anna, ben, "语音通话");
  await expect(anna.page.getByText("当前通话对方网络不佳")).toBeVisible(PATIENCE);
  await expect(ben.page.getByText("当前通话你的网络不佳")).toBeVisible(PATIENCE);

  // Lifts the block only for connections made from now on. One that exists keeps its setting, so
  // the page has to build a new one before anybody is heard.
  await ben.page.evaluate(() => document.dispatchEvent(new Event("open-way")));
  await expect(anna.page.getByText("当前通话对方网络不佳")).toBeHidden(PATIENCE);
  await expect(ben.page.getByText("当前通话你的网络不佳")).toBeHidden(PATIENCE);
  await expectToHear(anna, ben);
  await ben.page.context().close();
});

test("whoever hangs up without a network can call again as soon as it is back", async ({
  anna,
  ben,
  service,
}) => {
  await openChats(service, anna, ben);
  await talk(anna, ben, "语音通话");
  await expectToTalk(anna, ben);
  await withoutNetwork(anna, async () => {
    // From then on nothing is sent any more: Ben doesn't hear that it is over.
    await expect(anna.page.getByText("网络异常")).toBeAttached(PATIENCE);
    await press(anna, "挂断");
    await expectToBeFree(anna);
  });

  // Ben was not told of the end, so his page may still hold the old call when the new one arrives.
  await talk(anna, ben, "语音通话");
  await expectToTalk(anna, ben);
  await press(ben, "挂断");
  await Promise.all([anna, ben].map(expectToBeFree));
});

test("a call that is hung up without a line leaves the screen at once, and the other one soon", async ({
  ben,
  distantAnna: anna,
  line,
  service,
}) => {
  await openChats(service, anna, ben);
  await press(anna, "语音通话");
  await press(ben, "拒绝");
  await expectToBeFree(anna);

  line.cut();
  await press(anna, "语音通话");
  await press(anna, "挂断");
  // The window must not wait for an answer that can't come while the line is cut.
  await expect(button(anna, "挂断")).toBeHidden({ timeout: AT_ONCE_MS });
  await expectToBeFree(anna);
  line.mend();
  // The cancellation has to reach Ben after the line is mended, although Anna hung up before.
  await expectLine(ben, "对方已取消");
  await expectToBeFree(ben);

  await press(anna, "语音通话");
  await expect(button(ben, "接听")).toBeVisible(PATIENCE);
  line.cut();
  await press(anna, "挂断");
  // The page that hung up is gone before the line is mended, so it can't repeat the cancellation
  // itself. The page opened afterwards has to see to it. 15 s is half the time an invitation rings
  // by itself, so a button that vanishes by then was taken back.
  await anna.page.goto("about:blank");
  line.loseAll();
  line.mend();
  await anna.page.goto("/");
  await expect(button(ben, "接听")).toBeHidden({ timeout: TAKING_BACK_MS });
  await expectToBeFree(ben);
});

test("a call goes on when one of the two calls the other from a second tab, which reads why not", async ({
  anna,
  ben,
  service,
}) => {
  await openChats(service, anna, ben);
  await talk(anna, ben, "语音通话");
  await expectToTalk(anna, ben);

  // A page of the same context shares Anna's storage and thus her log-in. The copy keeps her user
  // ID and differs only in the page.
  const tab: Person = { ...anna, page: await anna.page.context().newPage() };
  await tab.page.goto("/");
  await openChat(tab, ben.nickname);
  await press(tab, "视频通话");
  await expect(tab.page.getByText("对方忙线中").first()).toBeVisible(PATIENCE);
  await expectToBeFree(tab);
  await expectToTalk(anna, ben);
  await press(anna, "挂断");
  await Promise.all([anna, ben].map(expectToBeFree));
});

test("whoever vanishes from a call sets the other one free, and can be called again", async ({
  anna,
  ben,
  service,
}) => {
  await openChats(service, anna, ben);
  for (const [name, vanish] of Object.entries(WAYS_TO_VANISH)) {
    await test.step(name, async () => {
      // Ben is the caller in each round, so the next round also shows that Anna can be reached
      // after she vanished.
      await talk(ben, anna, "语音通话");
      await expectToTalk(anna, ben);
      await vanish(anna, ben, service);
      await expectToBeFree(ben);
      await expectLine(ben, /^通话时长：00:/);
    });
  }
});

test("a call rings again after a reload, and waits for a caller whose network has failed", async ({
  anna,
  ben,
  service,
}) => {
  await openChats(service, anna, ben);
  await press(anna, "语音通话");
  await expect(button(ben, "接听")).toBeVisible(PATIENCE);
  // A page that was reloaded before goes in another way.
  for (let reload = 0; reload < 2; reload++) {
    await ben.page.reload();
    await expect(button(ben, "接听")).toBeVisible(PATIENCE);
  }

  // Ben answers while Anna can't learn of it. His button disappears all the same, and the talk
  // begins once she is back.
  await withoutNetwork(anna, async () => {
    await press(ben, "接听");
    await expect(button(ben, "接听")).toBeHidden(PATIENCE);
  });
  await expectToTalk(anna, ben);
});

test("a page that logs in doesn't ring for a call that ends in that moment", async ({
  ben,
  distantAnna: anna,
  service,
}) => {
  await openChats(service, anna, ben);
  await press(ben, "语音通话");
  await expect(button(anna, "接听")).toBeVisible(PATIENCE);

  // Set up before the reload, so that the socket of the new page is caught when it opens. The
  // promise ends with the first frame sent that contains "openim.getmsg".
  const isAskingForMissedCalls = new Promise<void>((resolve) =>
    anna.page.on("websocket", (socket) =>
      socket.on("framesent", ({ payload }) => {
        if (payload.includes("openim.getmsg")) resolve();
      }),
    ),
  );
  // Both run side by side: `reload` may end only after that frame, and the cancellation would come
  // too late. The click goes straight to the element, because `press` would first wait a while
  // before hanging up.
  await Promise.all([
    anna.page.reload(),
    isAskingForMissedCalls.then(() =>
      button(ben, "挂断").evaluate((hangUp: HTMLElement) => hangUp.click()),
    ),
  ]);
  await openChat(anna, ben.nickname);
  await expectLine(anna, "对方已取消");
  await talk(anna, ben, "语音通话");
  await expectToTalk(anna, ben);
});

test("a call comes about though a line is away while somebody enters the room", async ({
  ben,
  distantAnna: anna,
  service,
}) => {
  await openChats(service, anna, ben);
  // Anna's line fails in both rounds, first as the one who answers, then as the one who calls.
  for (const [caller, callee] of [
    [ben, anna],
    [anna, ben],
  ]) {
    await press(caller, "语音通话");
    // Waits from before the answer on, since the request may follow it at once. The line is then
    // taken away while Anna is entering.
    const entry = anna.page.waitForRequest("**/api/v1/config");
    await press(callee, "接听");
    await entry;
    await withoutNetwork(anna, () => anna.page.waitForTimeout(SHORT_BREAK_MS));
    await expectToTalk(anna, ben);
    await press(anna, "挂断");
    await Promise.all([anna, ben].map(expectToBeFree));
  }
});

test("whoever waits long for the way into the room can hang up, and call again at once", async ({
  anna,
  ben,
  service,
}) => {
  await openChats(service, anna, ben);
  // The route has to be in place before the page opens its socket, as it doesn't touch sockets
  // that are already open. The promise is awaited only after the call is answered, because nothing
  // ends it earlier.
  const isOnTheWay = delayEntries(anna);
  await talk(anna, ben, "语音通话");
  await isOnTheWay;
  await press(anna, "挂断");
  await expectToBeFree(anna);

  // This entry is held back by 6 s as well, which the 30 s of `PATIENCE` cover.
  await talk(anna, ben, "语音通话");
  await expectToTalk(anna, ben);
});

test("whoever refuses the microphone learns how to allow it, and nobody waits for them", async ({
  ben,
  dora,
  service,
}) => {
  await openChats(service, dora, ben);
  const guide = dora.page.getByRole("complementary", { name: "请允许浏览器使用摄像头和麦克风" });
  await press(dora, "语音通话");
  await expect(guide).toBeVisible(PATIENCE);
  await expectToBeFree(dora);
  await expect(button(ben, "接听")).toHaveCount(0);

  // Now the other way round: Dora answers, her browser refuses the microphone, and Ben reads that
  // she declined instead of waiting on.
  await talk(ben, dora, "语音通话");
  await expect(guide).toBeVisible(PATIENCE);
  await Promise.all([dora, ben].map(expectToBeFree));
  await expectLine(ben, "对方已拒绝");
});

test("whoever has no camera reads so and talks on, and reads too why no second call begins", async ({
  ben,
  emil,
  service,
}) => {
  await openChats(service, emil, ben);
  const note = emil.page.getByText("没有可用的摄像头");
  await press(emil, "视频通话");
  await expect(note).toBeVisible(PATIENCE);
  await press(ben, "接听");
  // Only this direction is checked, because `SURROUNDINGS` has no tone for Emil.
  await expectToHear(emil, ben);

  // The first note has to be gone, or the next check would pass on it without a new one.
  await expect(note).toBeHidden(PATIENCE);
  await press(emil, "摄像头已关");
  await expect(note).toBeVisible(PATIENCE);
  await press(emil, "语音通话");
  await expect(emil.page.getByText("已有通话正在进行")).toBeVisible(PATIENCE);
  await expectToHear(emil, ben);
  await press(ben, "挂断");
  await Promise.all([emil, ben].map(expectToBeFree));
});

test("a call rings on all devices of a user, and only the one that answers keeps it", async ({
  anna,
  ben,
  carl,
  service,
}) => {
  await openChats(service, anna, ben);
  await logOut(carl.page);
  await logIn(carl.page, ben.userID);
  // The user ID is Ben's, but the nickname stays "Carl", as the tone belongs to the browser.
  // `expectToTalk` thus waits for Carl's 2000 Hz and would not be content with Ben's 1000 Hz.
  const tablet: Person = { ...carl, userID: ben.userID };

  await press(anna, "语音通话");
  await expect(button(ben, "接听")).toBeVisible(PATIENCE);
  await press(tablet, "接听");
  await expectToBeFree(ben);
  await expectToTalk(anna, tablet);
  await press(anna, "挂断");
  await expectToBeFree(tablet);

  // The second round goes the other way: one device refuses, and the caller and the other device
  // must both be released.
  await press(anna, "语音通话");
  await expect(button(tablet, "接听")).toBeVisible(PATIENCE);
  await press(ben, "拒绝");
  await Promise.all([anna, tablet].map(expectToBeFree));
});

test("a caller who hangs up while the other one answers leaves nobody in a call", async ({
  anna,
  ben,
  service,
}) => {
  await openChats(service, anna, ben);
  // With 0 the two clicks follow each other as closely as the pages allow; with 300 ms Ben is
  // already entering the room.
  for (const delay of [0, ACCEPTING_MS]) {
    await press(anna, "语音通话");
    await expect(button(ben, "接听")).toBeVisible(PATIENCE);
    // Clicks within the page, without the pause that `press` makes before "挂断" and which would let
    // the moment pass.
    await button(ben, "接听").evaluate((accept: HTMLElement) => accept.click());
    await anna.page.waitForTimeout(delay);
    await button(anna, "挂断").evaluate((hangUp: HTMLElement) => hangUp.click());
    await Promise.all([anna, ben].map(expectToBeFree));
  }
  // A call in the other direction shows that neither page is still caught in one of the ended
  // ones.
  await talk(ben, anna, "语音通话");
  await expectToTalk(anna, ben);
});

/** Ends when the service lets the person in for the first time. Each time its answer comes late. */
function delayEntries({ page }: Person): Promise<void> {
  return new Promise((resolve) => {
    void page.routeWebSocket(new RegExp(SIGNAL_PATH), (near) => {
      // With a handler on the server's side, Playwright no longer forwards its messages by itself,
      // so each one has to be sent on here. What the page sends still goes through without help.
      near.connectToServer().onMessage((text) => {
        const { cmd } = JSON.parse(String(text)) as IncomingSignalFrame;
        const isEntry = cmd === SignalCommandCode.JOIN_ROOM_RESULT;
        // Only the answer to an entry is held back, so messages that the service sends after it
        // can overtake it.
        setTimeout(() => near.send(text), isEntry ? LATE_ANSWER_MS : 0);
        // Later entries call this again without effect, as a promise settles once.
        if (isEntry) resolve();
      });
    });
  });
}

/** Runs in the page: no connection for media comes up, as behind a firewall, until the document hears of a way. */
function blockMedia(): void {
  // Read at the construction of each connection, not once for the page.
  let isBlocked = true;
  document.addEventListener("open-way", () => (isBlocked = false));
  const Connection = RTCPeerConnection;
  window.RTCPeerConnection = class extends Connection {
    constructor(configuration: RTCConfiguration = {}) {
      // While blocked, only relayed routes are allowed, whatever the page asked for. Afterwards
      // `false` is spread, which adds nothing, and the page's own configuration holds.
      super({ ...configuration, ...(isBlocked && { iceTransportPolicy: "relay" }) });
    }
  };
}

async function expectToTalk(one: Person, other: Person): Promise<void> {
  // Each has to hear the other's tone, so a call with sound in one direction only doesn't pass.
  // The order of the two people makes no difference.
  await Promise.all([expectToHear(one, other), expectToHear(other, one)]);
}
