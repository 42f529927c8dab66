/*
 * Runs calls between browser pages over a local service and judges them by what arrives: sound
 * energy and picture counts that grow, events, statistics or publish flags. The test process
 * drives the pages by evaluating functions in them, so arguments and results have to survive the
 * crossing, or stay in the page behind a handle. Most tests enter a room and publish, wait until
 * media flows, disturb something, and wait for the media again. Waits for an event are set up
 * before or together with the act that causes it. Changes to RTCPeerConnection are made before the
 * changed page enters a room, so that its connections meet them.
 */
import type { ClientEvents } from "../src/media/index.ts";
import { MutedFlag } from "../src/media/protocol/index.ts";
import type { CallPage, Received } from "./call-page/call-page.ts";
import { CuttableLine } from "./cuttable-line.ts";
import { expect, openPerson, type Person, withoutNetwork } from "./fixtures.ts";
import { enterAndPublish, expectSilence, getReceived, test } from "./room-callers.ts";
import type { LocalService } from "./service.ts";

/**
 * Exists in the pages, not in the test process. Functions given to evaluate may use it; code
 * outside of them would meet a ReferenceError.
 */
declare const callPage: CallPage;

/** Whether new sound and new pictures come in. */
async function expectToReceive(listener: Person, speaker: Person): Promise<void> {
  // Kept between the rounds of the poll, so that a round is compared with the one just before it.
  let before: Received | undefined;
  await expect
    .poll(async () => {
      const earlier = before;
      before = await getReceived(listener, speaker);
      // The first round has nothing to compare with, and a round without figures makes the next
      // one begin anew. So success takes at least two rounds in a row with figures.
      if (!earlier || !before) return false;
      // Both have to grow between the same two rounds: from energy 1.0 and 40 pictures to 1.2 and
      // 40 isn't enough. Totals that begin again at zero fail one round and are then the new
      // measure.
      return before.soundEnergy > earlier.soundEnergy && before.pictures > earlier.pictures;
    })
    .toBe(true);
}

/** Begins to listen at once. What it answers waits for the first news, in which bytes are read as text. */
async function listenFor(
  { page }: Person,
  event: keyof ClientEvents,
): Promise<() => Promise<unknown>> {
  // The promise is wrapped in an object because evaluateHandle waits for a promise that is
  // returned bare, which would hold the test here until the event came.
  const news = await page.evaluateHandle(
    (name) => ({
      first: new Promise<unknown>((resolve) => {
        // A promise settles once, so later events of this name change nothing. Whoever waits for a
        // second one has to call listenFor again.
        callPage.client.on(name, (...args) => resolve(args[0]));
      }),
    }),
    event,
  );
  return async () => {
    // Bytes are decoded inside the page, since JSON would turn an ArrayBuffer into {}. An event
    // without an argument doesn't suit: its news is undefined, which JSON.parse refuses.
    const text = await news.evaluate(async ({ first }) =>
      JSON.stringify(await first, (_field, value: unknown) =>
        value instanceof ArrayBuffer ? new TextDecoder().decode(value) : value,
      ),
    );
    return JSON.parse(text);
  };
}

test("two people in a room hear and see each other, until one leaves and comes back", async ({
  anna,
  ben,
}) => {
  await enterAndPublish(anna, "garden");
  await enterAndPublish(ben, "garden");
  await expectToReceive(anna, ben);
  await expectToReceive(ben, anna);

  await anna.page.evaluate(() => callPage.client.exitRoom());
  // Anna's figures have to vanish before she returns, so that the growth measured afterwards
  // belongs to her new stay.
  await expect.poll(() => getReceived(ben, anna)).toBeUndefined();
  // She enters without publishing again; that Ben receives her afterwards shows that the client
  // takes up by itself what she sent before.
  await anna.page.evaluate(() => callPage.enter("garden"));
  await expectToReceive(ben, anna);
  await expectToReceive(anna, ben);
});

test("whoever hangs up while the other's picture is on its way sees it in the next call", async ({
  anna,
  browser,
  service,
}) => {
  // The delay widens the gap between subscribing and the first picture, in which Ben has to hang
  // up. It is a setting of the service, so the last line of the test takes it back.
  await service.post("/test/disturb-media", { roundTripMs: 300 });
  const line = await CuttableLine.open(service.address);
  const ben = await openPerson(browser, service, "Ben", { address: line.address });
  await enterAndPublish(anna, "terrace");
  // Ben leaves first with the video merely subscribed, then while a stop of it is under way as
  // well. The second round also begins on what the first hang-up left behind.
  for (const isHiddenBefore of [false, true]) {
    const seen = await ben.page.evaluate(
      async ([userId, isHidden]) => {
        const { client } = callPage;
        // Set up before entering, because the track may be announced and subscribed while enter
        // still runs.
        const isSubscribed = new Promise<void>((resolve) => {
          client.room.once("remote-published", ({ remoteVideoTrack }) =>
            remoteVideoTrack.once("subscribe", () => resolve()),
          );
        });
        await callPage.enter("terrace");
        await isSubscribed;
        // Read before he leaves. The 0 pictures expected below prove that he hung up in time; had
        // one arrived already, the round would test another case.
        const { pictures } = (await callPage.getReceived())[userId];
        const snapshot = client.getVideoSnapshot({ userId });
        // When nothing is to be hidden this is plain false, which Promise.all takes as settled.
        // Otherwise stopping and leaving run side by side, neither waiting for the other.
        const hiding = isHidden && client.stopRemoteVideo({ userId, streamType: "main" });
        await Promise.all([hiding, client.exitRoom()]);
        return { pictures, snapshot };
      },
      [anna.userID, isHiddenBefore] as const,
    );
    expect(seen).toEqual({ pictures: 0, snapshot: "" });
  }
  // The third stay on the same page is the one that counts: after two broken-off subscriptions a
  // whole one has to succeed.
  await ben.page.evaluate(() => callPage.enter("terrace"));
  await expectToReceive(ben, anna);
  await ben.page.context().close();
  line.close();
  await service.post("/test/disturb-media", {});
});

test("a view that comes back while the service hears that it is gone shows the picture again", async ({
  anna,
  browser,
  service,
}) => {
  const line = await CuttableLine.open(service.address);
  // Ben alone comes over the line that can be cut, so Anna goes on sending undisturbed.
  const ben = await openPerson(browser, service, "Ben", { address: line.address });
  await enterAndPublish(anna, "gallery");
  await ben.page.evaluate(() => callPage.enter("gallery"));
  await expectToReceive(ben, anna);
  // The element stays in the page, and the handle lets later calls hide and show this very one.
  // The option ties receiving to whether it is visible.
  const view = await ben.page.evaluateHandle(async (userId) => {
    const element = document.body.appendChild(document.createElement("div"));
    const option = { receiveWhenViewVisible: true };
    await callPage.client.updateRemoteVideo({ userId, streamType: "main", view: element, option });
    return element;
  }, anna.userID);
  const show = (isShown: boolean) =>
    view.evaluate((element, isVisible) => {
      element.style.display = isVisible ? "" : "none";
    }, isShown);
  // Sees only what is logged after the call, so it has to run before or together with its cause.
  // The texts searched for are the client's own log lines; if their wording changes, these waits
  // time out.
  const hearLog = (text: string) =>
    ben.page.waitForEvent("console", (message) => message.text().includes(text));

  // Cut before the view is hidden, so that the client begins to unsubscribe but can't finish with
  // the service before the view is back.
  line.cut();
  await Promise.all([hearLog("unsubscribe() =>"), show(false)]);
  await Promise.all([hearLog("is visible"), show(true)]);
  // So long the view has to stay before that counts.
  await ben.page.waitForTimeout(300);
  // Listens before the line is mended, since the end of unsubscribing may be logged right after.
  // Checking the pictures earlier could succeed before the late answer had its effect.
  const isHeard = hearLog("unsubscribed");
  line.mend();
  await isHeard;
  await expectToReceive(ben, anna);
  await ben.page.context().close();
  line.close();
});

test("whoever is let through late hears and sees the others, also whom he silenced and heard again meanwhile", async ({
  anna,
  ben,
}) => {
  await enterAndPublish(anna, "gate");
  await ben.page.evaluate(() => {
    // The browser's own method is kept for the replacement to call. The cast picks its promise
    // form, as the method is overloaded.
    const setAsUsual = RTCPeerConnection.prototype.setRemoteDescription as (
      description: RTCSessionDescriptionInit,
    ) => Promise<void>;
    const connections = new Set<RTCPeerConnection>();
    // The first connection is sent to a port where nobody is.
    RTCPeerConnection.prototype.setRemoteDescription = function (description) {
      // A set doesn't grow when the same connection is added again, so this stays true for
      // repeated descriptions of the first connection. Once a second one has come, it is false for
      // both.
      const isFirst = connections.add(this).size === 1;
      // The port is the sixth field of a candidate: "a=candidate:1 1 udp 500 host 40000 typ host"
      // has five fields before 40000, which becomes 9. The other lines of the description stay as
      // they are.
      const sdp = description.sdp?.replace(/(?<=^a=candidate:(\S+ ){5})\d+/gm, (port) =>
        isFirst ? "9" : port,
      );
      return setAsUsual.call(this, { ...description, sdp });
    };
  });
  await enterAndPublish(ben, "gate");
  // Zeros, not undefined: Ben already has figures for Anna but gets nothing from her. This makes
  // sure that the first connection really fails before the test goes on.
  await expect.poll(() => getReceived(ben, anna)).toMatchObject({ soundEnergy: 0, pictures: 0 });
  await ben.page.evaluate((userId) => {
    // Neither call is awaited, so that silencing and hearing again both fall into the time without
    // a connection. The last one, false, has to win.
    for (const isMuted of [true, false]) void callPage.client.muteRemoteAudio(userId, isMuted);
  }, anna.userID);
  await expectToReceive(ben, anna);
  await expectToReceive(anna, ben);
});

/**
 * The wish is laid over the client's room, and sent is what describeSending must report then. VP8
 * has no profile here: the property comes out undefined, which toEqual treats like a missing one.
 */
const WAYS_TO_SEND = [
  { wish: { preferHW: true }, sent: { isShared: true, codec: "H264", profile: "42001f" } },
  { wish: { enableSPC: false }, sent: { isShared: false, codec: "VP8" } },
];

test("large pictures arrive from an encoder in hardware, and over a connection of their own", async ({
  anna,
  ben,
}) => {
  // Ben stays in the room through both rounds, so he also has to cope with Anna's coming back with
  // another codec and connection.
  await enterAndPublish(ben, "studio");
  for (const { wish, sent } of WAYS_TO_SEND) {
    await test.step(JSON.stringify(wish), async () => {
      await anna.page.evaluate(async (wanted) => {
        const { client } = callPage;
        // Done before entering, so that the connections made for this stay can follow the wish.
        Object.assign(client.room, wanted);
        await callPage.enter("studio");
        const profile = { width: 1280, height: 720, frameRate: 15, bitrate: 1200 };
        await Promise.all([
          client.startLocalAudio(),
          client.startLocalVideo({ option: { profile } }),
        ]);
      }, wish);
      // Polled, because statistics name the codec of a stream only after sending has begun; until
      // then the codec is reported without a name and the comparison fails.
      await expect.poll(() => describeSending(anna)).toEqual(sent);
      await expectToReceive(ben, anna);

      // Sound and camera are stopped too, so that the next round can start them afresh with its
      // own profile.
      await anna.page.evaluate(async () => {
        await Promise.all([callPage.client.stopLocalAudio(), callPage.client.stopLocalVideo()]);
        await callPage.client.exitRoom();
      });
    });
  }
});

/**
 * Tells how the main picture is sent, by following the page's connection statistics from the
 * video's SSRC to its outbound stream and from there to the codec. With no uplink connection or no
 * such stream yet it still answers, with no codec named, so it can be polled.
 */
function describeSending({ page }: Person): Promise<object> {
  return page.evaluate(async () => {
    const { singlePC, uplinkConnection } = callPage.client.room;
    const entries: Record<string, string>[] = [];
    const statistics = await uplinkConnection?.getPeerConnection()?.getStats();
    // The report offers forEach but no find, so its entries are collected in an array first.
    statistics?.forEach((entry: Record<string, string>) => entries.push(entry));
    const { video } = uplinkConnection?.getSSRC() ?? {};
    // There is an outbound entry for the sound as well, so the type alone doesn't pick the
    // picture. Without an SSRC nothing matches, as Number(ssrc) is never undefined.
    const picture = entries.find(
      ({ type, ssrc }) => type === "outbound-rtp" && Number(ssrc) === video,
    );
    const { mimeType = "", sdpFmtpLine = "" } =
      entries.find(({ id }) => id === picture?.codecId) ?? {};
    // For example, "video/H264" with "packetization-mode=1;profile-level-id=42001f" gives codec
    // "H264" and profile "42001f".
    return {
      isShared: singlePC !== null,
      codec: mimeType.replace("video/", ""),
      profile: /profile-level-id=(\w+)/.exec(sdpFmtpLine)?.[1],
    };
  });
}

test("whoever can't receive H.264 sees also those who were just entering", async ({
  anna,
  ben,
}) => {
  await anna.page.evaluate(() => {
    const setRemoteDescription: (answer: RTCSessionDescriptionInit) => Promise<void> =
      RTCPeerConnection.prototype.setRemoteDescription;
    // The listener is added before Anna enters. Once the event has come the promise stays settled,
    // so later descriptions pass without a wait.
    const hasEntered = new Promise((resolve) => addEventListener("others-entered", resolve));
    RTCPeerConnection.prototype.setRemoteDescription = async function (
      description: RTCSessionDescriptionInit,
    ) {
      // Anna's connection stays half made until she is released, which keeps her "just entering"
      // while Ben comes in.
      await hasEntered;
      return setRemoteDescription.call(this, description);
    };
  });
  await ben.page.evaluate(() => {
    const createOffer: () => Promise<RTCSessionDescriptionInit> =
      RTCPeerConnection.prototype.createOffer;
    Object.assign(RTCPeerConnection.prototype, {
      async createOffer(this: RTCPeerConnection) {
        const { type, sdp = "" } = await createOffer.call(this);
        // Takes H.264 out of Ben's offer by renaming it: "a=rtpmap:102 H264/90000" becomes
        // "a=rtpmap:102 Unknown/90000", a codec that nobody can agree on.
        return { type, sdp: sdp.replaceAll("H264/", "Unknown/") };
      },
    });
  });
  // This relies on enter being done without the answer applied; if it waited for that, the test
  // would hang here, since the release comes further down.
  await anna.page.evaluate(() => callPage.enter("cellar"));
  await ben.page.evaluate(() => callPage.enter("cellar"));
  await anna.page.evaluate(() => {
    // Release and publishing follow each other in one evaluation, so Anna publishes right as her
    // connection is being completed.
    dispatchEvent(new Event("others-entered"));
    return callPage.publish();
  });
  await expectToReceive(ben, anna);
});

test("whoever comes from another room without H.264 sees those who are there", async ({
  anna,
  ben,
}) => {
  await ben.page.evaluate(() => {
    const { addTransceiver } = RTCPeerConnection.prototype;
    RTCPeerConnection.prototype.addTransceiver = function (kind, init) {
      const transceiver = addTransceiver.call(this, kind, init);
      const { codecs } = RTCRtpReceiver.getCapabilities("video")!;
      // Preferences that leave a codec out keep it out of the offer, so the description itself
      // stays untouched, unlike in the test before.
      const rest = codecs.filter(({ mimeType }) => mimeType !== "video/H264");
      // Video codecs on a transceiver for sound would be refused with an error. A transceiver made
      // from a track instead of a kind is left alone as well.
      if (kind === "video") transceiver.setCodecPreferences(rest);
      return transceiver;
    };
  });
  await enterAndPublish(anna, "hall");
  // Ben first needs a standing connection in another room, agreed without H.264, that he can take
  // along.
  await ben.page.evaluate(() => callPage.enter("corridor", { scene: "live", role: "audience" }));
  // Compared inside the page, because a connection can't cross to the test. Were it a new one,
  // codecs would be agreed afresh and the case of moving over wouldn't be tested.
  const isSameConnection = await ben.page.evaluate(async () => {
    const { client } = callPage;
    const connection = client.room.singlePC;
    const { userSig } = client.room;
    await client.switchRoom({ strRoomId: "hall", userSig });
    return client.room.singlePC === connection;
  });
  expect(isSameConnection).toBe(true);
  await expectToReceive(ben, anna);
});

test("others learn when somebody falls silent or turns the camera off, and get both back", async ({
  anna,
  ben,
}) => {
  await enterAndPublish(anna, "study");
  await enterAndPublish(ben, "study");
  await expectToReceive(ben, anna);

  // Both listeners stand before Anna mutes anything, so neither event can slip by.
  const silence = await listenFor(ben, "remote-audio-unavailable");
  const darkness = await listenFor(ben, "remote-video-unavailable");
  await anna.page.evaluate(async () => {
    await callPage.client.updateLocalAudio({ mute: true });
    await callPage.client.updateLocalVideo({ mute: true });
  });
  expect(await silence()).toEqual({ userId: anna.userID });
  expect(await darkness()).toEqual({ userId: anna.userID, streamType: "main" });

  await anna.page.evaluate(async () => {
    await callPage.client.updateLocalAudio({ mute: false });
    await callPage.client.updateLocalVideo({ mute: false });
  });
  await expectToReceive(ben, anna);

  // A new listener is needed, as the one for darkness has already settled with the news of the
  // muting. This time the capture itself ends, which others must learn in the same way.
  const end = await listenFor(ben, "remote-video-unavailable");
  await anna.page.evaluate(() => callPage.client.updateLocalVideo({ capture: false }));
  expect(await end()).toEqual({ userId: anna.userID, streamType: "main" });
  await anna.page.evaluate(() => callPage.client.updateLocalVideo({ capture: true }));
  await expectToReceive(ben, anna);
});

test("somebody who comes late hears and sees everybody, also the screen that one shares", async ({
  anna,
  ben,
  browser,
  service,
}) => {
  // Carl's page opens while the others enter, but he stays outside until the screen is shared. Of
  // the results only the first, his page, is used.
  const [carl] = await Promise.all([
    openPerson(browser, service, "Carl"),
    ...[anna, ben].map((person) => enterAndPublish(person, "cinema")),
  ]);
  await anna.page.evaluate(() =>
    callPage.client.startScreenShare({ option: { systemAudio: true } }),
  );

  await carl.page.evaluate(() => callPage.enter("cinema"));
  await Promise.all([expectToReceive(carl, anna), expectToReceive(carl, ben)]);
  // Just the length crosses to the test: over 1000 characters means that there is a picture, 0
  // that there is none.
  const seeScreen = () =>
    carl.page.evaluate(
      (userId) => callPage.client.getVideoSnapshot({ userId, streamType: "sub" }).length,
      anna.userID,
    );
  await expect.poll(seeScreen).toBeGreaterThan(1000);

  await anna.page.evaluate(() => callPage.client.stopScreenShare());
  await expect.poll(seeScreen).toBe(0);
  // The end of the screen must not take Anna's camera and sound with it.
  await expectToReceive(carl, anna);
  await carl.page.context().close();
});

/**
 * Ways to lose the connection. Whoever adds one has to run act while the loss lasts and await it;
 * the test then waits until the publish flag is right.
 */
const LOSSES: Record<
  string,
  (anna: Person, service: LocalService, act: () => Promise<void>) => Promise<void>
> = {
  "no network": (anna, _, act) => withoutNetwork(anna, act),
  "a new media connection": async ({ page }, _, act) => {
    // Void keeps the evaluation from waiting for the reconnection, so that act runs while it is
    // still going on.
    await page.evaluate(() => void callPage.client.room.singlePC?.startReconnection());
    await act();
  },
  "a service that starts again": async (_, service, act) => {
    // The service comes back only after act is done, so whatever act awaits has to finish without
    // an answer from the service.
    await service.pause();
    await act();
    await service.resume();
  },
};

for (const [name, lose] of Object.entries(LOSSES)) {
  test(`what somebody shows, and what not, holds when it begins in a loss: ${name}`, async ({
    anna,
    ben,
    service,
  }) => {
    await Promise.all([anna, ben].map((person) => enterAndPublish(person, "harbour")));
    await expectToReceive(ben, anna);
    const getFlag = () => anna.page.evaluate(() => callPage.client.room.localPublishFlag);
    // The flag is a set of bits and compared as a whole. If the bit for sound were left over
    // beside the one for the screen, the value would differ from sharing and the poll would fail.
    const [talking, sharing] = [MutedFlag.AUDIO | MutedFlag.VIDEO, MutedFlag.AUX];

    await lose(anna, service, () =>
      anna.page.evaluate(async () => {
        await callPage.client.updateLocalAudio({ publish: false });
        await callPage.client.stopLocalVideo();
        await callPage.client.startScreenShare();
      }),
    );
    await expect.poll(getFlag).toBe(sharing);
    await expectSilence(ben, anna);
    // The second loss turns everything round again, so that switching on is tried in a loss as
    // well as switching off.
    await lose(anna, service, () =>
      anna.page.evaluate(async () => {
        await callPage.client.stopScreenShare();
        await callPage.client.startLocalVideo();
        await callPage.client.updateLocalAudio({ publish: true });
      }),
    );
    await expect.poll(getFlag).toBe(talking);
    await expectToReceive(ben, anna);
  });
}

test("who is asked for a touch before there is sound isn't asked any more outside of the room", async ({
  anna,
  ben,
}) => {
  const question = ben.page.getByText("音视频播放被浏览器拦截");
  // Browsers without a window are less strict.
  await ben.page.evaluate(() => {
    // Refuses in the way a browser does that wants a touch first. It has to be in place before Ben
    // enters, as the sound begins to play after that.
    HTMLMediaElement.prototype.play = async () => {
      throw new DOMException("The user didn't interact with the page", "NotAllowedError");
    };
    // An element with autoplay would start without a call of play and so get round the refusal.
    // The empty setter swallows the assignment; with no setter, strict code would throw there.
    Object.defineProperty(HTMLMediaElement.prototype, "autoplay", { set() {} });
  });
  await enterAndPublish(anna, "lobby");
  await ben.page.evaluate(() => callPage.enter("lobby"));
  await expect(question).toBeVisible();
  await ben.page.evaluate(() => callPage.client.exitRoom());
  await expect(question).toBeHidden();
});

test("people go on being heard when they change the microphone", async ({ anna, ben }) => {
  await enterAndPublish(anna, "stage");
  await enterAndPublish(ben, "stage");
  await expectToReceive(ben, anna);

  const [wanted, used] = await anna.page.evaluate(async () => {
    const { client, QVMR } = callPage;
    // The last in the list, which differs from the first wherever there are several microphones.
    const microphoneId = (await QVMR.getMicrophoneList()).at(-1)!.deviceId;
    await client.updateLocalAudio({ option: { microphoneId } });
    // Read from the track in use, not from the option just given, so that it shows which device
    // really captures.
    return [microphoneId, client.getAudioTrack()?.getSettings().deviceId];
  });
  expect(used).toBe(wanted);
  await expectToReceive(ben, anna);
});

test("whoever falls silent and hides is neither heard nor seen in the next room, though the chosen devices are gone", async ({
  anna,
}) => {
  await enterAndPublish(anna, "stage");
  const getFlag = () => anna.page.evaluate(() => callPage.client.room.localPublishFlag);
  // Both bits have to be set first; otherwise their absence at the end would prove nothing.
  await expect.poll(getFlag).toBe(MutedFlag.AUDIO | MutedFlag.VIDEO);
  const outcomes = await anna.page.evaluate(async () => {
    const { client } = callPage;
    // Both updates fail, because no device has this id. Promise.all would end the evaluation at
    // the first failure; allSettled lets the page go on to the next room. The wish not to publish
    // has to hold although the same call was rejected.
    const settled = await Promise.allSettled([
      client.updateLocalAudio({ publish: false, option: { microphoneId: "unplugged" } }),
      client.updateLocalVideo({ publish: false, option: { cameraId: "unplugged" } }),
    ]);
    await client.exitRoom();
    await callPage.enter("balcony");
    // The shared screen gives the flag a value to wait for: AUX alone shows that publishing works
    // in the new room and that neither sound nor camera came along.
    await client.startScreenShare();
    return settled.map(({ status }) => status);
  });
  expect(outcomes).toEqual(["rejected", "rejected"]);
  await expect.poll(getFlag).toBe(MutedFlag.AUX);
});

test("people are heard again after their devices were unplugged, and seen with the next camera", async ({
  anna,
  ben,
}) => {
  await enterAndPublish(anna, "workshop");
  await enterAndPublish(ben, "workshop");
  await expectToReceive(ben, anna);
  const darkness = await listenFor(ben, "remote-video-unavailable");

  await anna.page.evaluate(() => {
    const { mediaDevices } = navigator;
    // Taken from the prototype, while the replacements below are set on the object itself. They
    // merely cover the originals, which is why deleting them later is enough.
    const { enumerateDevices, getUserMedia } = MediaDevices.prototype;
    const tracks = [callPage.client.getAudioTrack(), callPage.client.getVideoTrack()];
    const lostIds = tracks.map((track) => track?.getSettings().deviceId);
    mediaDevices.enumerateDevices = async () => {
      const devices = await enumerateDevices.call(mediaDevices);
      return devices.filter(({ deviceId }) => !lostIds.includes(deviceId));
    };
    // Requests for a camera fail, as if no other were there; requests for sound alone still reach
    // the browser and can bring another microphone.
    mediaDevices.getUserMedia = async (wanted) => {
      if (wanted?.video) throw new DOMException("There was only one camera", "NotFoundError");
      return getUserMedia.call(mediaDevices, wanted);
    };
    for (const track of tracks) {
      // A track that is stopped by a call doesn't fire "ended", as it would when its device is
      // unplugged. So the event is sent by hand.
      track?.stop();
      track?.dispatchEvent(new Event("ended"));
    }
    // Comes last, so that a client that reads the list on this event already finds the lost
    // devices missing.
    mediaDevices.dispatchEvent(new Event("devicechange"));
  });
  const isLive = (kind: "getAudioTrack" | "getVideoTrack") =>
    anna.page.evaluate((name) => callPage.client[name]()?.readyState === "live", kind);
  // The return of the sound is waited for first; then one look at the camera is enough, as no
  // request for it can have succeeded.
  await expect.poll(() => isLive("getAudioTrack")).toBe(true);
  expect(await isLive("getVideoTrack")).toBe(false);
  expect(await darkness()).toEqual({ userId: anna.userID, streamType: "main" });

  await anna.page.evaluate(() => {
    const { mediaDevices } = navigator;
    // With the covering properties gone, the browser's own methods show through again. The event
    // then tells the client that there is a camera to go on with.
    Reflect.deleteProperty(mediaDevices, "enumerateDevices");
    Reflect.deleteProperty(mediaDevices, "getUserMedia");
    mediaDevices.dispatchEvent(new Event("devicechange"));
  });
  await expectToReceive(ben, anna);
});

test("a message travels inside the picture", async ({ anna, ben }) => {
  for (const { page } of [anna, ben]) {
    // Where the address differs just in the part after "#", the browser doesn't load the page
    // again. The reload makes it start with that part in place.
    await page.goto("/#messages");
    await page.reload();
  }
  await enterAndPublish(anna, "letters");
  await enterAndPublish(ben, "letters");
  await expectToReceive(ben, anna);

  const message = await listenFor(ben, "sei-message");
  // Five bytes travel as a bare buffer; listenFor turns them back into "hello" on Ben's side.
  await anna.page.evaluate(() =>
    callPage.client.sendSEIMessage(new TextEncoder().encode("hello").buffer),
  );
  expect(await message()).toMatchObject({ data: "hello", userId: anna.userID, streamType: "main" });
  // The pictures have to go on after one has carried a message.
  await expectToReceive(ben, anna);
});

test("a call goes on by itself after the service has started again", async ({
  anna,
  ben,
  service,
}) => {
  await enterAndPublish(anna, "kitchen");
  await enterAndPublish(ben, "kitchen");
  await expectToReceive(anna, ben);

  // The service comes back on the port it had, so the pages can find it where they lost it.
  // Nothing below asks them to reconnect.
  await service.pause();
  await service.resume();
  await expectToReceive(anna, ben);
  await expectToReceive(ben, anna);
});

test("messages travel inside pictures also where only workers get at them", async ({
  anna,
  ben,
}) => {
  for (const { page } of [anna, ben]) {
    // An init script runs before the page's own scripts, but from the next load on, hence the
    // reload. Without this method, encoded pictures are left to transforms that run in workers.
    await page.addInitScript(() => {
      Reflect.deleteProperty(RTCRtpSender.prototype, "createEncodedStreams");
    });
    await page.reload();
    // After the reload, which would undo it, and before the room is entered.
    await page.evaluate(() => callPage.carryMessages());
  }
  await enterAndPublish(anna, "laboratory");
  await enterAndPublish(ben, "laboratory");
  await expectToReceive(ben, anna);

  // Not awaited yet: the promise settles with the message that is sent below, so waiting here
  // would block its sending.
  const received = ben.page.evaluate(
    () =>
      new Promise((resolve) => {
        callPage.client.on("sei-message", ({ userId, data }) =>
          resolve([userId, ...new Uint8Array(data)]),
        );
      }),
  );
  await anna.page.evaluate(() => {
    // The bytes 0, 0, 1 are also how H.264 marks the start of a unit in a stream, so they arrive
    // whole only if the message is kept apart from such marks.
    const data = [243, Uint8Array.of(0, 0, 1, 2).buffer];
    callPage.client.room.scriptTransformWorker?.postMessage({ type: "sei", data, isMain: true });
  });
  expect(await received).toEqual([anna.userID, 0, 0, 1, 2]);
  await expectToReceive(ben, anna);
});
