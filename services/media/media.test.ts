import {
  SignalCommandCode,
  type JoinAnswer,
  type PictureLimitPush,
  type PublishedUsersPush,
  type SessionAnswer,
} from "#media/protocol";
import { parse } from "sdp-transform";
import { afterAll, beforeAll, expect, it } from "vitest";
import { createHmac, randomBytes, randomInt } from "node:crypto";
import { WebSocket } from "ws";
import { TestService } from "../testing/test-service.ts";
import { writeLostPicture, writeMissing, writeReceiverReport } from "./forwarding/rtcp.ts";
import type { RtpHead } from "./forwarding/rtp-packet.ts";
import {
  createAbility,
  KEY_FRAME_START,
  PICTURE_PART,
  PICTURE_PAYLOAD,
  REPAIR_PAYLOAD,
  SOUND_PAYLOAD,
  TestMediaClient,
  writeCheck,
} from "../testing/test-media-client.ts";

const SSRCS = {
  audioSsrc: 100,
  bigVideoSsrc: 200,
  bigVideoRtxSsrc: 201,
  auxVideoSsrc: 300,
  auxVideoRtxSsrc: 301,
};
const PICTURE_FLAG = 1;
const SOUND_FLAG = 8;

const PICTURE_SECTION = `m=video 9 UDP/TLS/RTP/SAVPF 96 97 108 109
c=IN IP4 0.0.0.0
a=extmap:4
a=rtpmap:96 VP8/90000
a=rtpmap:97 rtx/90000
a=fmtp:97 apt=96
a=rtpmap:108 H264/90000
a=fmtp:108 level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=42e01f
a=rtpmap:109 rtx/90000
a=fmtp:109 apt=108
`;

/** As a browser writes it, without what the service doesn't read. */
const OFFER = `v=0
o=- 1 2 IN IP4 127.0.0.1
s=-
t=0 0
a=group:BUNDLE 0 1 2
a=fingerprint:sha-256 ${"00:".repeat(31)}00
m=audio 9 UDP/TLS/RTP/SAVPF 111
c=IN IP4 0.0.0.0
a=mid:0
a=rtpmap:111 opus/48000/2
a=fmtp:111 minptime=10;useinbandfec=1
${PICTURE_SECTION}a=mid:1
${PICTURE_SECTION}a=mid:2
`.replaceAll("\n", "\r\n");

let service: TestService;
let people = 0;

beforeAll(async () => {
  service = await TestService.start();
});
afterAll(() => service.stop());

async function createUser() {
  const { userID, userSig } = await service.register(`person-${++people}`);
  return { userID, userSig };
}

async function enter(room: string, user?: { userID: string; userSig: string }) {
  const client = await TestMediaClient.connect(service.port, user ?? (await createUser()));
  const answer = await client.join(room);
  return { client, answer };
}

/** Somebody who sends sound and pictures, and somebody who gets them. */
async function meet(room: string) {
  const user = await createUser();
  const { client: speaker } = await enter(room, user);
  await speaker.publish();
  const { client: listener } = await enter(room);
  await listener.subscribe(speaker.tinyId, SSRCS);
  return { user, speaker, listener };
}

function sendPicture(client: TestMediaClient, sequence: number, first: number, ssrc = 20) {
  client.sendPacket({
    ssrc,
    payloadType: PICTURE_PAYLOAD,
    sequence,
    timestamp: sequence * 6000,
    payload: Buffer.from([first, sequence & 0xff]),
  });
}

async function until(condition: () => boolean): Promise<void> {
  await expect.poll(condition, { timeout: 5000, interval: 10 }).toBe(true);
}

it("tells clients where to connect, and takes their reports however long they are", async () => {
  const address = `http://127.0.0.1:${service.port}`;
  const form = new FormData();
  form.append("userId", "somebody");
  const schedule = await fetch(`${address}/api/v1/config`, { method: "POST", body: form });
  await expect(schedule.json()).resolves.toMatchObject({
    code: 0,
    data: {
      domains: [`127.0.0.1:${service.port}`],
      // Whether media share one connection is left to the client.
      config: expect.not.objectContaining({ singlePC: expect.anything() }),
    },
  });

  for (const body of ["{}", randomBytes(1_000_000)]) {
    const report = await fetch(`${address}/v5/x/C2S?cmdtype=jssdk_log`, { method: "POST", body });
    expect([report.status, await report.text()]).toEqual([200, "ok"]);
  }
});

it("offers callers from outside the address to which the service's name leads", async () => {
  const forwarded = await TestService.start({ HOST_NAMES: "203.0.113.7", MEDIA_HOST: "0.0.0.0" });
  const user = await forwarded.register("outside");
  const client = await TestMediaClient.connect(forwarded.port, user as never);
  const { data } = await client.askToJoin("home", await createAbility());
  const [{ port }] = data.ability!.candidates;
  expect(data.ability!.candidates).toContainEqual(
    expect.objectContaining({ ip: "203.0.113.7", port }),
  );
  client.close();
  await forwarded.stop();
});

it("tells of its relay whoever is let into a room, and nobody else", async () => {
  const urls = ["turn:chat.example:3478?transport=tcp"];
  const relayed = await TestService.start({ MEDIA_RELAY: urls[0], MEDIA_RELAY_SECRET: "hush" });
  const user = (await relayed.register("guest")) as never;
  const ability = await createAbility();
  const client = await TestMediaClient.connect(relayed.port, user);
  const refusal = await client.askToJoin("hotel", ability, "made up");
  expect(refusal).toMatchObject({ code: 70100, data: {} });
  expect(JSON.stringify([refusal, client.pushes])).not.toContain("turn:");

  const entry = { roomId: "hotel", useStringRoomId: true, userSig: user["userSig"] };
  const person = { qvmrRole: 20, qvmrScene: 1 };
  for (const { data, tinyId } of [
    await client.askToJoin("hotel", ability),
    await client.ask<JoinAnswer>("join", { ...entry, ...person }),
  ]) {
    const { username = "", ...access } = data.iceServer!;
    const credential = createHmac("sha1", "hush").update(username).digest("base64");
    expect(access).toEqual({ urls, credential });
    const [end, name] = username.split(":");
    expect(name).toBe(tinyId);
    expect(Number(end) - Date.now() / 1000).toBeCloseTo(86_400, -2);
  }
  client.close();
  await relayed.stop();
});

it("hands sound and pictures on under the receiver's numbers, pictures from a key frame on", async () => {
  const { user, speaker, listener } = await meet("plain");
  speaker.sendPacket({
    ssrc: 10,
    payloadType: SOUND_PAYLOAD,
    sequence: 65_535,
    timestamp: 1,
    payload: Buffer.from("hello"),
  });
  sendPicture(speaker, 1, PICTURE_PART);
  await listener.publisher(user.userID, SOUND_FLAG + PICTURE_FLAG);
  sendPicture(speaker, 2, KEY_FRAME_START);
  sendPicture(speaker, 3, PICTURE_PART);

  await until(() => listener.packets.length >= 3);
  expect(listener.packets.map(({ ssrc, payload }) => [ssrc, payload.toString("latin1")])).toEqual([
    [100, "hello"],
    [200, "\x67\x02"],
    [200, "\x41\x03"],
  ]);
  speaker.close();
  listener.close();
});

it("lists what somebody says to publish before telling what carries it", async () => {
  const user = await createUser();
  const { client: speaker } = await enter("early", user);
  const state = { audio: true, bigVideo: false, smallVideo: false, auxVideo: false };
  await speaker.ask("publish_state_change", { state, constraintConfig: {} });
  await speaker.publish(state);
  speaker.sendPacket({
    ssrc: 10,
    payloadType: SOUND_PAYLOAD,
    sequence: 1,
    timestamp: 1,
    payload: Buffer.from("hello"),
  });
  await speaker.publisher(user.userID, SOUND_FLAG);
  speaker.close();
});

it("lets a picture go on without a jump after its publisher's connection was built anew", async () => {
  const { speaker, listener } = await meet("rebuilt");
  sendPicture(speaker, 500, KEY_FRAME_START);
  await until(() => listener.packets.length === 1);

  const answer = await speaker.ask<{ ability: never }>("rebuild_pc", {
    ability: await createAbility(),
  });
  await speaker.openConnection(answer.data.ability);
  await speaker.publish({ audio: true, bigVideo: true }, 1000);
  sendPicture(speaker, 9, PICTURE_PART, 1010);
  sendPicture(speaker, 10, KEY_FRAME_START, 1010);
  sendPicture(speaker, 11, PICTURE_PART, 1010);

  await until(() => listener.packets.length === 3);
  expect(listener.packets.map(({ ssrc, sequence }) => [ssrc, sequence])).toEqual([
    [200, 500],
    [200, 501],
    [200, 502],
  ]);
  expect(listener.packets[1].timestamp).toBeGreaterThan(listener.packets[0].timestamp);
  speaker.close();
  listener.close();
});

it("goes on with a stream that loses many packets while its numbers begin anew", async () => {
  const { speaker, listener } = await meet("long");
  const arrives = (sequence: number) => sequence <= 65_400 || sequence >= 65_536 + 300;
  const { send } = speaker;
  for (let sequence = 65_390; sequence < 65_536 + 310; sequence += 1) {
    speaker.send = arrives(sequence) ? send : () => {};
    sendPicture(speaker, sequence, KEY_FRAME_START);
  }
  await until(() => listener.packets.length === 21);
  speaker.close();
  listener.close();
});

it("sends lost packets again, asks for those that it misses itself, and passes on the wish for a key frame", async () => {
  const { speaker, listener } = await meet("repairs");
  const asked: string[] = [];
  speaker.onControl = (packets) => void asked.push(packets.toString("hex"));
  sendPicture(speaker, 1, KEY_FRAME_START);
  sendPicture(speaker, 4, PICTURE_PART);
  await until(() => listener.packets.length === 2);
  const missing = writeMissing(20, [2, 3]).toString("hex");
  await until(() => asked.some((packets) => packets.includes(missing)));

  // A repair begins with the number of the packet that it stands for.
  speaker.sendPacket({
    ssrc: 21,
    payloadType: REPAIR_PAYLOAD,
    sequence: 1,
    timestamp: 12_000,
    payload: Buffer.from([0, 2, PICTURE_PART, 2]),
  });
  await until(() => listener.packets.length === 3);
  expect(listener.packets[2]).toMatchObject({ ssrc: 200, sequence: 2 });

  listener.sendControl(writeMissing(200, [4]));
  await until(() => listener.packets.length === 4);
  expect(listener.packets[3]).toMatchObject({ ssrc: 201, payloadType: REPAIR_PAYLOAD });
  expect([...listener.packets[3].payload]).toEqual([0, 4, PICTURE_PART, 4]);

  asked.length = 0;
  listener.sendControl(writeLostPicture(200));
  const wanted = writeLostPicture(20).toString("hex");
  let sequence = 5;
  await until(() => {
    sendPicture(speaker, sequence++, PICTURE_PART);
    return asked.some((packets) => packets.includes(wanted));
  });
  speaker.close();
  listener.close();
});

it("lets nobody in without a valid signature, and answers nothing before", async () => {
  const [anna, ben] = [await createUser(), await createUser()];
  const client = await TestMediaClient.connect(service.port, { ...anna, userSig: ben.userSig });
  const ability = await createAbility();
  await expect(client.ask("get_user_list")).resolves.toMatchObject({ cmd: 4137, code: 70101 });
  await expect(client.askToJoin("closed", ability)).resolves.toMatchObject({ code: 70100 });
  await expect(client.askToJoin("closed", ability, "")).resolves.toMatchObject({ code: 70100 });
  await expect(
    client.ask("reconnect", { roomId: "closed", useStringRoomId: true }),
  ).resolves.toMatchObject({ cmd: 514, code: 70100 });
  client.close();
});

it("keeps a member whose socket is lost, and knows it again on the next one", async () => {
  const { user, speaker, listener } = await meet("lost");
  speaker.socket.terminate();
  const next = await TestMediaClient.connect(service.port, user);
  await expect(
    next.ask("reconnect", { roomId: "lost", useStringRoomId: true }),
  ).resolves.toMatchObject({ code: 0 });

  sendPicture(speaker, 1, KEY_FRAME_START);
  await until(() => listener.packets.length === 1);
  expect(listener.pushes.map(({ cmd }) => cmd)).not.toContain(4135);

  next.close();
  await expect(listener.push(4135)).resolves.toMatchObject({
    srcTinyId: speaker.tinyId,
    reason: 0,
  });
  listener.close();
});

it("takes a socket out of its room that comes back into another", async () => {
  const { user, speaker, listener } = await meet("first");
  const other = await TestMediaClient.connect(service.port, user);
  await other.join("second");
  await expect(
    speaker.ask("reconnect", { roomId: "second", useStringRoomId: true }),
  ).resolves.toMatchObject({ code: 0 });
  await expect(listener.push(4135)).resolves.toMatchObject({ srcTinyId: speaker.tinyId });
  for (const client of [speaker, other, listener]) client.close();
});

it("tells those who leave together which one is the last", async () => {
  const clients = [(await enter("pair")).client, (await enter("pair")).client];
  const answers = await Promise.all(clients.map((client) => client.ask("leave")));
  expect(answers.map(({ data }) => data)).toEqual([{ others: 1 }, { others: 0 }]);
  clients.forEach((client) => client.close());
});

it("moves a user who joins elsewhere, and doesn't mind when the old socket closes late", async () => {
  const { user, speaker, listener } = await meet("moved");
  const { client: next } = await enter("moved", user);
  await expect(speaker.push(9)).resolves.toEqual({ reason: "kick" });
  speaker.close();
  await next.publish();
  sendPicture(next, 1, KEY_FRAME_START);

  await until(() => listener.packets.length === 1);
  expect(listener.pushes.map(({ cmd }) => cmd)).not.toContain(4135);
  next.close();
  listener.close();
});

it("sends what is said twice to whoever loses some of it, and silence once", async () => {
  const { speaker, listener } = await meet("lossy");
  const [payloadType, payload] = [SOUND_PAYLOAD, Buffer.from("hello")];
  const send = (sequence: number, soundLevel = 25) => {
    const numbers = { ssrc: 10, sequence, timestamp: sequence * 960 };
    speaker.sendPacket({ ...numbers, payloadType, payload, soundLevel });
  };
  const sequences = () => listener.packets.map(({ sequence }) => sequence);
  send(1);
  send(2);
  await until(() => listener.packets.length === 2);

  const lost = { highestSequence: 2, jitter: 0, lastReport: 0, delay: 0 };
  listener.sendControl(writeReceiverReport([{ ...lost, ssrc: 100, lostOf256: 20, lost: 1 }]));
  await until(() => {
    send(sequences().at(-1)! + 1);
    return sequences().length > new Set(sequences()).size;
  });

  // By then the last word has faded away.
  await new Promise((resolve) => setTimeout(resolve, 400));
  listener.packets.length = 0;
  for (let sequence = 1000; sequence < 1010; sequence += 1) send(sequence, 127);
  await until(() => new Set(sequences()).size === 10);
  expect(sequences()).toHaveLength(10);
  for (const client of [speaker, listener]) client.close();
});

it("lets tests narrow the lines of one person, whatever connection uses them", async () => {
  const { speaker, listener: neighbour } = await meet("train");
  const traveller = await createUser();
  const { client: listener } = await enter("train", traveller);
  const { data } = await listener.ask<{ ability: never }>("rebuild_pc", {
    ability: await createAbility(),
  });
  await listener.openConnection(data.ability);
  await listener.subscribe(speaker.tinyId, SSRCS);

  let sequence = 0;
  const countArrived = async () => {
    const before = listener.packets.length;
    const [payloadType, payload] = [SOUND_PAYLOAD, Buffer.alloc(1000)];
    for (const end = sequence + 50; sequence < end; sequence += 1) {
      speaker.sendPacket({ ssrc: 10, payloadType, sequence, timestamp: sequence, payload });
    }
    await until(() => neighbour.packets.length === sequence);
    // Longer than anything waits in a narrow line.
    await new Promise((resolve) => setTimeout(resolve, 600));
    return listener.packets.length - before;
  };
  await service.post("/test/disturb-media", { userID: traveller.userID, kilobits: 100 });
  const narrowCount = await countArrived();
  expect(narrowCount).toBeGreaterThan(2);
  expect(narrowCount).toBeLessThan(7);
  await service.post("/test/disturb-media", {});
  await expect(countArrived()).resolves.toBe(50);
  for (const client of [speaker, neighbour, listener]) client.close();
});

it("turns a room to VP8 for somebody who can't decode H.264, until it is empty", async () => {
  const { client: first, answer } = await enter("codecs");
  expect(answer.ability!.useVp8).toBe(false);
  const { video, ...rest } = await createAbility();
  const vp8 = { ...video.codecs[0], codec: "VP8", fmtp: "" };
  const second = await TestMediaClient.connect(service.port, await createUser());
  const { data } = await second.askToJoin("codecs", {
    ...rest,
    video: { ...video, codecs: [vp8], decoders: [vp8] },
  });
  expect(data.ability!.useVp8).toBe(true);
  await expect(first.push(66)).resolves.toEqual({ codec: "vp8" });
  const { client: third, answer: laterAnswer } = await enter("codecs");
  expect(laterAnswer.ability!.useVp8).toBe(true);
  for (const client of [first, second, third]) client.close();
});

it("lets people in different threads hear and see each other, and come back when a thread ends", async () => {
  const firstPort = randomInt(20_000, 60_000);
  const crowded = await TestService.start({ MEDIA_PORT: `${firstPort}-${firstPort + 1}` });
  const users: { userID: string; userSig: string }[] = [];
  const comeIn = async () => {
    const user = await crowded.register(`member-${users.length}`);
    users.push(user as (typeof users)[0]);
    const client = await TestMediaClient.connect(crowded.port, users.at(-1)!);
    const { ability } = await client.join("crowd");
    return { client, port: ability!.candidates[0].port };
  };
  const { client: speaker, port } = await comeIn();
  expect(port).toBe(firstPort);
  await speaker.publish();
  const clients = [speaker];
  for (let nextPort = port; nextPort === port;) {
    const next = await comeIn();
    clients.push(next.client);
    nextPort = next.port;
  }
  const listener = clients.at(-1)!;
  await listener.subscribe(speaker.tinyId, SSRCS);
  let sequence = 1;
  const seen = (client: TestMediaClient) => {
    sendPicture(speaker, sequence, sequence % 2 ? KEY_FRAME_START : PICTURE_PART);
    sequence += 1;
    return client.packets.length > 2;
  };
  await until(() => seen(listener));
  expect(listener.packets[0].payload[0]).toBe(KEY_FRAME_START);

  await crowded.post("/test/end-media-threads");
  await until(() => clients.every(({ socket }) => socket.readyState === WebSocket.CLOSED));
  const back = await TestMediaClient.connect(crowded.port, users[0]);
  await expect(
    back.ask("reconnect", { roomId: "crowd", useStringRoomId: true }),
  ).resolves.toMatchObject({ code: 70101 });
  await back.join("crowd");
  // For the others nobody has left.
  const { data } = await back.ask<{ userList: unknown[] }>("get_user_list");
  expect(data.userList).toHaveLength(users.length);
  await back.publish();
  await back.subscribe(back.tinyId, SSRCS);
  await until(() => {
    sendPicture(back, sequence++, KEY_FRAME_START);
    return back.packets.length > 0;
  });

  for (const client of [...clients, back]) client.close();
  await crowded.stop();
});

it("sends small pictures over a narrow line and spoils nothing for the others, whatever threads they are in", async () => {
  const firstPort = randomInt(20_000, 60_000);
  const spread = await TestService.start({ MEDIA_PORT: `${firstPort}-${firstPort + 1}` });
  const clients: TestMediaClient[] = [];
  const comeIn = async () => {
    const { userID, userSig } = await spread.register(`member-${clients.length}`);
    const client = await TestMediaClient.connect(spread.port, { userID, userSig });
    clients.push(client);
    const { ability } = await client.join("train");
    client.reportArrivals();
    return { client, userID, port: ability!.candidates[0].port };
  };
  const { client: speaker, port } = await comeIn();
  await speaker.publish({ audio: true, bigVideo: true, smallVideo: true });
  const { client: neighbour } = await comeIn();
  let traveller = await comeIn();
  while (traveller.port === port) traveller = await comeIn();

  let frame = 0;
  const film = () => {
    const first = frame++ % 15 === 0 ? KEY_FRAME_START : PICTURE_PART;
    const send = (ssrc: number, sequence: number, bytes: number) => {
      const payload = Buffer.alloc(bytes, ssrc).fill(first, 0, 1);
      const timestamp = frame * 6000;
      speaker.sendPacket({ ssrc, payloadType: PICTURE_PAYLOAD, sequence, timestamp, payload });
    };
    for (let part = 0; part < 9; part += 1) send(20, frame * 9 + part, 1100);
    send(30, frame, 800);
  };
  const filming = setInterval(film, 66);
  for (const { client } of [{ client: neighbour }, traveller]) {
    await client.subscribe(speaker.tinyId, SSRCS);
  }
  const sees = async (client: TestMediaClient, ssrc: number) => {
    client.packets.length = 0;
    const isSeen = () => client.packets.length > 20 && client.packets.at(-1)!.payload[1] === ssrc;
    await expect.poll(isSeen, { timeout: 15_000 }).toBe(true);
  };
  await Promise.all([sees(neighbour, 20), sees(traveller.client, 20)]);

  await spread.post("/test/disturb-media", { userID: traveller.userID, kilobits: 400 });
  await sees(traveller.client, 30);
  await sees(neighbour, 20);
  const isLimited = ({ kind, kilobits }: PictureLimitPush) => kind === "bigVideo" && kilobits > 0;
  const limits = speaker.pushes.filter(({ cmd }) => cmd === SignalCommandCode.PICTURE_LIMIT);
  expect(limits.map(({ data }) => data as PictureLimitPush).filter(isLimited)).toEqual([]);

  // Nobody is left whose line carries more.
  neighbour.close();
  await speaker.push(SignalCommandCode.PICTURE_LIMIT, isLimited);
  await spread.post("/test/disturb-media", {});
  await sees(traveller.client, 20);

  clearInterval(filming);
  for (const client of clients) if (client !== neighbour) client.close();
  await spread.stop();
}, 60_000);

it("asks of a camera no more than what a moving screen leaves of a narrow line", async () => {
  const { client: speaker } = await enter("lecture");
  await speaker.publish({ audio: true, bigVideo: true, auxVideo: true });
  const traveller = await createUser();
  const { client: listener } = await enter("lecture", traveller);
  listener.reportArrivals();
  await listener.subscribe(speaker.tinyId, SSRCS, true);
  let sequence = 0;
  const filming = setInterval(() => {
    sequence += 1;
    const first = sequence % 50 === 1 ? KEY_FRAME_START : PICTURE_PART;
    const payload = Buffer.alloc(1000).fill(first, 0, 1);
    const packet = { payloadType: PICTURE_PAYLOAD, sequence, timestamp: sequence * 1800, payload };
    for (const ssrc of [20, 40]) speaker.sendPacket({ ...packet, ssrc });
  }, 20);
  await until(() => listener.packets.length > 100);

  // Each of the two takes 400.
  await service.post("/test/disturb-media", { userID: traveller.userID, kilobits: 700 });
  await speaker.push<PictureLimitPush>(
    SignalCommandCode.PICTURE_LIMIT,
    ({ kind, kilobits }) => kind === "bigVideo" && kilobits > 0 && kilobits < 250,
  );
  clearInterval(filming);
  for (const client of [speaker, listener]) client.close();
});

it("holds back no pictures once a line is wide again that carried less than their publisher sent", async () => {
  const traveller = await createUser();
  const { client: listener } = await enter("hill", traveller);
  listener.reportArrivals();
  const { client: speaker } = await enter("hill");
  await speaker.publish({ bigVideo: true });
  await listener.subscribe(speaker.tinyId, SSRCS);
  const [FRAME_MS, TICKS_PER_MS, PARTS] = [66, 90, 9];
  let frame = 0;
  const filming = setInterval(() => {
    frame += 1;
    const timestamp = frame * FRAME_MS * TICKS_PER_MS;
    for (let part = 0; part < PARTS; part += 1) {
      const payload = Buffer.alloc(1100, frame % 15 === 0 ? KEY_FRAME_START : PICTURE_PART);
      payload.writeUInt32BE(timestamp, 4);
      const sequence = frame * PARTS + part;
      speaker.sendPacket({ ssrc: 20, payloadType: PICTURE_PAYLOAD, sequence, timestamp, payload });
    }
  }, FRAME_MS);
  /** How much later the last picture is to be shown than it was filmed, in milliseconds. */
  const readShift = () => {
    const { timestamp, payload } = listener.packets.findLast(({ ssrc }) => ssrc === 200)!;
    return (timestamp - payload.readUInt32BE(4)) / TICKS_PER_MS;
  };
  const passesWhole = async () => {
    listener.packets.length = 0;
    await new Promise((resolve) => setTimeout(resolve, 1000));
    return listener.packets.length > 10 * PARTS;
  };
  await expect.poll(passesWhole, { timeout: 10_000 }).toBe(true);
  const shift = readShift();

  await service.post("/test/disturb-media", { userID: traveller.userID, kilobits: 300 });
  await new Promise((resolve) => setTimeout(resolve, 8000));
  await service.post("/test/disturb-media", {});
  await expect.poll(passesWhole, { timeout: 15_000 }).toBe(true);
  expect(Math.abs(readShift() - shift)).toBeLessThan(300);
  clearInterval(filming);
  for (const client of [listener, speaker]) client.close();
}, 40_000);

it("lets whoever speaks through over a line that carries one voice, and leaves no gaps in the others", async () => {
  const traveller = await createUser();
  const { client: listener } = await enter("tunnel", traveller);
  listener.reportArrivals();
  const speakers: TestMediaClient[] = [];
  for (const audioSsrc of [100, 101, 102]) {
    const { client } = await enter("tunnel");
    await client.publish({ audio: true });
    const pictures = { bigVideoSsrc: audioSsrc + 100, bigVideoRtxSsrc: audioSsrc + 200 };
    await listener.subscribe(client.tinyId, { ...SSRCS, ...pictures, audioSsrc });
    speakers.push(client);
  }
  const [LOUD, PIECE_LENGTH] = [25, 960];
  const isLoud = ({ payload }: RtpHead) => payload.length > 1 && payload[0] === LOUD;
  let [speaking, sequence] = [0, 0];
  const talking = setInterval(() => {
    sequence += 1;
    for (const [index, client] of speakers.entries()) {
      const soundLevel = index === speaking ? LOUD : 80;
      const sound = {
        ssrc: 10,
        payloadType: SOUND_PAYLOAD,
        payload: Buffer.alloc(100, soundLevel),
        soundLevel,
      };
      client.sendPacket({ ...sound, sequence, timestamp: sequence * PIECE_LENGTH });
    }
  }, 20);
  await service.post("/test/disturb-media", { userID: traveller.userID, kilobits: 100 });
  await new Promise((resolve) => setTimeout(resolve, 3000));

  for (speaking of [1, 2, 0]) {
    const before = listener.packets.length;
    const packetsOf = (speaker: number, start: number) =>
      listener.packets.slice(start).filter(({ ssrc }) => ssrc === 100 + speaker);
    await until(() => packetsOf(speaking, before).filter(isLoud).length > 100);
    for (const index of speakers.keys()) {
      const sequences = packetsOf(index, before).map((packet) => packet.sequence);
      expect(sequences).toEqual(sequences.map((_, place) => sequences[0] + place));
    }
    // Also the soft beginning of the first word.
    const heard = packetsOf(speaking, 0);
    const beginning = heard.findLastIndex((packet) => !isLoud(packet));
    expect(heard[beginning + 1].timestamp - heard[beginning].timestamp).toBe(PIECE_LENGTH);
  }
  clearInterval(talking);
  for (const client of [listener, ...speakers]) client.close();
}, 20_000);

it("keeps pictures from nobody because of people elsewhere, and from a crowd only for a moment", async () => {
  const port = randomInt(20_000, 60_000);
  const crowded = await TestService.start({ MEDIA_PORT: String(port) });
  const ability = await createAbility();
  const comeIn = async (name: string, room: string) => {
    const { userID, userSig } = await crowded.register(name);
    const client = await TestMediaClient.connect(crowded.port, { userID, userSig });
    await client.askToJoin(room, ability);
    return client;
  };
  const isSoundAlone = ({ pushes }: TestMediaClient) =>
    (pushes.findLast(({ cmd }) => cmd === 23)?.data as PublishedUsersPush | undefined)
      ?.isSoundAlone;

  const crowd: TestMediaClient[] = [];
  for (let count = 0; count < 20; count++) crowd.push(await comeIn(`idle-${count}`, "crowd"));
  const caller = await comeIn("caller", "call");
  await caller.push(23);
  expect(isSoundAlone(caller)).toBe(false);
  await until(() => crowd.every((client) => isSoundAlone(client) === false));

  for (const client of [...crowd, caller]) client.close();
  await crowded.stop();
}, 20_000);

it("takes a client to another room with the connection that it has", async () => {
  const { speaker, listener } = await meet("next");
  sendPicture(speaker, 1, KEY_FRAME_START);
  await until(() => listener.packets.length === 1);

  const user = await createUser();
  const { client } = await enter("previous", user);
  const answer = await client.ask("switch_room", {
    currRoomId: "previous",
    targetRoomId: "next",
    useStringRoomId: true,
    userSig: user.userSig,
    subscribe: [SSRCS],
  });
  expect(answer).toMatchObject({ cmd: 4160, code: 0 });
  await expect(client.push(4161)).resolves.toMatchObject({
    userList: [{ srcTinyId: speaker.tinyId, groupIndex: 0 }],
  });
  sendPicture(speaker, 2, KEY_FRAME_START);
  await until(() => client.packets.length === 1);
  for (const each of [speaker, listener, client]) each.close();
});

it("agrees on a codec also with those who come from another room", async () => {
  const { client: host } = await enter("old codec");
  const { video, ...rest } = await createAbility();
  const vp8 = { ...video.codecs[0], codec: "VP8", fmtp: "" };
  const withoutH264 = { ...rest, video: { ...video, codecs: [vp8], decoders: [vp8] } };
  const clients = [host];
  for (const [ability, seen] of [
    [{ ...rest, video }, "h264"],
    [withoutH264, "vp8"],
    [{ ...rest, video }, "vp8"],
  ] as const) {
    const user = await createUser();
    const client = await TestMediaClient.connect(service.port, user);
    clients.push(client);
    await client.askToJoin("before", ability);
    const request = { targetRoomId: "old codec", useStringRoomId: true, userSig: user.userSig };
    await client.ask("switch_room", { ...request, ability, subscribe: [] });
    const { codec } = client.pushes.findLast(({ cmd }) => cmd === 66)!.data as { codec: string };
    expect(codec).toBe(seen);
  }
  await expect(host.push(66)).resolves.toEqual({ codec: "vp8" });
  for (const client of clients) client.close();
});

it("answers a client that opens one connection for each stream", async () => {
  const { speaker, listener } = await meet("own connections");
  const user = await createUser();
  const client = await TestMediaClient.connect(service.port, user, "/");
  const entry = { roomId: "own connections", useStringRoomId: true, userSig: user.userSig };
  await client.ask("join", { ...entry, qvmrRole: 20, qvmrScene: 1 });

  const state = { audio: true, bigVideo: true };
  const published = await client.ask<SessionAnswer>("publish", { sdp: OFFER, state });
  const { media, icelite } = parse(published.data.sdp);
  expect(icelite).toBe("ice-lite");
  expect(
    media.map(({ direction, setup, payloads }) => [direction, setup, String(payloads)]),
  ).toEqual([
    ["recvonly", "active", "111"],
    ["recvonly", "active", "96 97"],
    ["recvonly", "active", "96 97"],
  ]);

  const wanted = { srcTinyId: speaker.tinyId, audio: true, bigVideo: true };
  const subscribed = await client.ask<SessionAnswer>("subscribe", { sdp: OFFER, ...wanted });
  const streams = parse(subscribed.data.sdp).media.map(({ direction, payloads, ssrcs }) => [
    direction,
    String(payloads),
    ssrcs?.find(({ attribute }) => attribute === "msid")?.value?.split(" ")[0],
  ]);
  expect(streams).toEqual([
    ["sendonly", "111", "main-stream"],
    ["sendonly", "108 109 96 97", "main-stream"],
    ["sendonly", "108 109 96 97", "aux-stream"],
  ]);

  await expect(client.ask("publish", { sdp: "nonsense", state })).resolves.toMatchObject({
    code: 70110,
  });
  for (const each of [speaker, listener, client]) each.close();
});

it("takes no harm from broken frames, random datagrams and foreign SSRCs", async () => {
  const { speaker, listener } = await meet("attacked");
  const { client: stranger, answer } = await enter("elsewhere");

  // The same numbers on another connection are other sources.
  await stranger.publish();
  sendPicture(stranger, 1, KEY_FRAME_START);
  await expect(stranger.subscribe(speaker.tinyId, SSRCS)).resolves.toMatchObject({ code: 70110 });
  for (const frame of ["", "[]", "{", "null", '{"seq":1}', '{"cmd":"publish/v2","seq":2}']) {
    stranger.socket.send(frame);
  }
  stranger.socket.send(randomBytes(1000));
  await expect(stranger.ask("constructor")).resolves.toMatchObject({ cmd: 8220, code: 70114 });

  const { ice } = answer.ability!;
  for (let count = 0; count < 3000; count += 1) {
    const datagram = randomBytes(randomInt(1, 200));
    // Each kind in turn: checks, handshakes, media and control packets.
    datagram[0] = [0, 22, 21, 128, 144][count % 5];
    stranger.send(datagram);
    if (count % 100 === 0) {
      const check = writeCheck(ice.ufrag, "wrong password");
      check[randomInt(check.length)] ^= 1;
      stranger.send(check);
      await new Promise((resolve) => setTimeout(resolve));
    }
  }

  // Whoever sent all that is still there, too. Some packets of others may have found no room beside it.
  await stranger.subscribe(stranger.tinyId, SSRCS);
  let sequence = 2;
  await until(() => {
    sendPicture(speaker, sequence, KEY_FRAME_START);
    sendPicture(stranger, sequence++, KEY_FRAME_START);
    return listener.packets.length > 0 && stranger.packets.length > 0;
  });
  for (const client of [speaker, listener, stranger]) client.close();
});

it("hands on no more sound than a microphone brings, since it goes to everybody", async () => {
  const { speaker, listener } = await meet("flood");
  for (let sequence = 1; sequence <= 1000; sequence += 1) {
    const sound = { ssrc: 10, payloadType: SOUND_PAYLOAD, payload: Buffer.of(1) };
    speaker.sendPacket({ ...sound, sequence, timestamp: sequence * 960 });
  }
  await until(() => listener.packets.length > 0);
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(listener.packets.length).toBeLessThan(500);
  for (const client of [speaker, listener]) client.close();
});

it("takes no harm from a client on a narrow line that tells only when sound arrives", async () => {
  const { speaker, listener } = await meet("half told");
  const user = await createUser();
  const client = await TestMediaClient.connect(service.port, user);
  const { video, ...rest } = await createAbility();
  const { data } = await client.askToJoin("half told", {
    ...rest,
    video: { ...video, extensions: [] },
  });
  await client.openConnection(data.ability!);
  client.reportArrivals();
  await client.subscribe(speaker.tinyId, SSRCS);
  await service.post("/test/disturb-media", { userID: user.userID, kilobits: 40 });

  let sequence = 0;
  const talking = setInterval(() => {
    sequence += 1;
    const sound = { ssrc: 10, payloadType: SOUND_PAYLOAD, payload: Buffer.alloc(100) };
    speaker.sendPacket({ ...sound, sequence, timestamp: sequence * 960 });
  }, 20);
  // By then it would be tried whether the line carries more.
  await new Promise((resolve) => setTimeout(resolve, 4000));
  const before = listener.packets.length;
  await until(() => listener.packets.length > before + 10);
  clearInterval(talking);
  await service.post("/test/disturb-media", {});
  for (const each of [speaker, listener, client]) each.close();
}, 15_000);

it("takes no harm from a client that answers its handshake with nonsense", async () => {
  const { speaker, listener } = await meet("nonsense");
  const client = await TestMediaClient.connect(service.port, await createUser());
  const { data } = await client.askToJoin("nonsense", await createAbility());
  const { ice, candidates } = data.ability!;
  const { ip, port } = candidates.at(-1)!;
  const answers: Buffer[] = [];
  client.udp.removeAllListeners("message").on("message", (datagram) => answers.push(datagram));
  client.udp.send(writeCheck(ice.ufrag, ice.password), port, ip);
  const isHandshake = ([kind]: Buffer) => kind === 22;
  await until(() => answers.some(isHandshake));

  const hello = answers.find(isHandshake)!;
  for (let count = 0; count < 2000; count += 1) {
    // Its own greeting, damaged in one place or followed by noise, and plain noise that looks like a record.
    const datagram = Buffer.concat([hello, randomBytes(randomInt(20))]);
    datagram[randomInt(1, datagram.length)] = randomInt(256);
    if (count % 3 === 0) randomBytes(datagram.length - 13).copy(datagram, 13);
    datagram[0] = 20 + (count % 4);
    datagram[13] = [1, 2, 3, 11, 12, 13, 14, 20][count % 8];
    client.udp.send(datagram, port, ip);
    if (count % 50 === 0) await new Promise((resolve) => setTimeout(resolve, 1));
  }

  sendPicture(speaker, 1, KEY_FRAME_START);
  await until(() => listener.packets.length === 1);
  for (const each of [speaker, listener, client]) each.close();
});
