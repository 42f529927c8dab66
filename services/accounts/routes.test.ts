/*
 * Tests the account routes, the avatars, the page and the checks on foreign websites over real
 * HTTP and WebSocket connections to one running TestService. That service is shared by the whole
 * file, so accounts made in one test are still there in the next, and each test registers names of
 * its own. Tests that pause the service have to resume it for those that follow. Most requests go
 * through service.post, while get is used where the Host header or the exact path matters.
 * UserSignatures is tested directly, without the service.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { once } from "node:events";
import { request } from "node:http";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { ProfileTag } from "#messaging/protocol";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { WebSocket } from "ws";
import { TestClient } from "../testing/test-client.ts";
import { TestService } from "../testing/test-service.ts";
import { UserSignatures } from "./user-signature.ts";

/**
 * No complete picture, but enough: Avatars.store looks at no more than the first 16 bytes to tell
 * the type.
 */
const PNG = Buffer.from("89504e470d0a1a0a0000000d49484452", "hex");
/**
 * Has to agree with the limit in avatars.ts, since a test below exceeds it by a single byte.
 */
const MAX_AVATAR_BYTES = 5 * 1024 * 1024;

let service: TestService;
beforeAll(async () => {
  service = await TestService.start();
});
afterAll(() => service.stop());

const bearer = ({ token }: Record<string, string>) => ({ Authorization: `Bearer ${token}` });

/**
 * The name ends in .png whatever the content is, so a refusal shows that the service goes by the
 * bytes.
 */
function uploadAvatar(session: Record<string, string>, content: Uint8Array, name = "a.png") {
  const form = new FormData();
  form.set("avatar", new Blob([new Uint8Array(content)]), name);
  return service.post("/api/user/avatar", form, bearer(session));
}

async function logIn({ userID, userSig }: Record<string, string>): Promise<TestClient> {
  const client = await TestClient.connect(service.port);
  await client.logIn({ userID, userSig });
  return client;
}

/** Node doesn't know the host name of the files, browsers do. */
async function get(path: string, host = "localhost", acceptedEncoding = "identity") {
  const response = await new Promise<import("node:http").IncomingMessage>((resolve) =>
    request(
      {
        port: service.port,
        host: "127.0.0.1",
        path,
        headers: { host, "Accept-Encoding": acceptedEncoding },
      },
      resolve,
    ).end(),
  );
  return { status: response.statusCode, headers: response.headers, body: await text(response) };
}

describe("accounts", () => {
  it("logs in by any letter case and keeps the spelling of the registration", async () => {
    const registered = await service.post("/api/auth/register", {
      username: " Anna-1 ",
      nickname: "Anna",
      password: "      ",
    });
    // The blanks around the user name are gone, while the password of six blanks counts in full
    // and just reaches the minimum length.
    expect(registered.data).toMatchObject({ userID: "Anna-1", SDKAppID: 1600000001 });
    expect(Date.parse(registered.data.expire)).toBeGreaterThan(Date.now());

    const loggedIn = await service.post("/api/auth/login", {
      username: "aNNA-1",
      password: "      ",
    });
    expect(loggedIn.data.userID).toBe("Anna-1");
  });

  it("knows users by names that objects inherit", async () => {
    expect((await service.register("constructor")).userID).toBe("constructor");
    const unknown = await service.post("/api/auth/login", { username: "toString", password: "x" });
    expect(unknown.status).toBe(401);
  });

  it.each([
    ["register", { username: "1abc", nickname: "A", password: "secret!" }, 400, "用户名需"],
    ["register", { username: "abcd", nickname: "  ", password: "secret!" }, 400, "请输入昵称"],
    ["register", { username: "abcd", nickname: "A", password: "12345" }, 400, "密码至少"],
    ["register", { username: "abcd", nickname: "A" }, 400, "请求格式"],
    ["register", "no JSON", 400, "请求格式"],
    ["register", "x".repeat(20_000), 413, "过大"],
    ["register", { username: "TAKEN", nickname: "A", password: "secret!" }, 409, "已存在"],
    ["register", { username: "Guide", nickname: "A", password: "secret!" }, 409, "已存在"],
    ["login", { username: "taken", password: "wrong!!" }, 401, "用户名或密码错误"],
    ["usersig", {}, 401, "登录已过期"],
    ["nothing", {}, 404, "接口不存在"],
  ])("refuses %s with %o", async (path, body, status, message) => {
    // Runs before each row on the same service, so "TAKEN" collides with it in another letter
    // case. "Guide" collides with a robot instead, which refuseTaken looks up as well.
    await service.register("taken");
    const answer = await service.post(`/api/auth/${path}`, body);
    expect(answer).toMatchObject({ ok: false, status, message: expect.stringContaining(message) });
  });

  it.each([
    ["en", "Wrong username or password"],
    ["zh-TW", "用戶名或密碼錯誤"],
    ["fr,en;q=0.5", "用户名或密码错误"],
  ])("says why in the language of the page: %s", async (language, message) => {
    const account = { username: "nobody", password: "wrong!!" };
    const answer = await service.post("/api/auth/login", account, { "Accept-Language": language });
    // The third row names English only as a second choice. translateRefusal looks at the start of
    // the header alone, so the text stays in simplified Chinese.
    expect(answer.message).toBe(message);
  });

  it("renews a session twice at once with the same token, until it has ended", async () => {
    const session = await service.register("renewing");
    const renew = () => service.post("/api/auth/usersig", "", bearer(session));
    // Two tabs may renew at the same moment. If a renewal replaced the token, one of them would be
    // left with a token that no longer works.
    const renewed = await Promise.all([renew(), renew()]);
    for (const { data } of renewed) expect(data.token).toBe(session.token);

    await service.post("/test/end-token", { userID: "renewing" });
    expect((await renew()).status).toBe(401);
  });

  it("stores pictures for everybody and nothing that is no picture", async () => {
    const session = await service.register("painter");
    const { data } = await uploadAvatar(session, PNG);
    const address = new URL(data.avatar);
    expect(address.hostname).toBe("files.localhost");
    expect(await get(address.pathname, address.host)).toMatchObject({
      status: 200,
      headers: { "content-type": "image/png", "x-content-type-options": "nosniff" },
    });
    // Other machines ask under the name of the page.
    expect((await get(address.pathname)).status).toBe(200);
    // The path doesn't match AVATAR_PATH. Under the host name of the files that ends in 404 at
    // once, and the request isn't passed on to whatever else the service answers.
    expect((await get("/avatars/../../zorvik.sqlite", address.host)).status).toBe(404);

    expect((await uploadAvatar(session, Buffer.from("just text"))).status).toBe(415);
    expect((await uploadAvatar(session, Buffer.from("<svg/>"))).status).toBe(415);
    // PNG.length cancels out, which leaves exactly one byte more than the limit. The start is that
    // of a valid PNG, so only the size can be the reason for the refusal.
    const tooLarge = Buffer.concat([PNG, Buffer.alloc(MAX_AVATAR_BYTES - PNG.length + 1)]);
    expect((await uploadAvatar(session, tooLarge)).status).toBe(413);
    // A signed-in request without a form gets 400, not the 415 of a wrong picture type.
    expect((await service.post("/api/user/avatar", "", bearer(session))).status).toBe(400);
  });

  it("keeps the picture of the profile and the newest one, and no others", async () => {
    const session = await service.register("changing");
    const client = await TestClient.connect(service.port);
    await client.logIn(session as { userID: string; userSig: string });
    const upload = async () => (await uploadAvatar(session, PNG)).data.avatar;
    const isThere = async (address: string) => {
      const { pathname, host } = new URL(address);
      return (await get(pathname, host)).status === 200;
    };

    // The profile has to show this picture before the next uploads, as store spares only the new
    // file and the one whose address the profile holds. The second upload thus keeps "shown", and
    // the third removes "dropped", which never got into the profile.
    const shown = await upload();
    const ProfileItem = [{ tag: ProfileTag.AVATAR, value: shown }];
    await client.ask("profile.portrait_set", { From_Account: session.userID, ProfileItem });
    client.close();
    const dropped = await upload();
    const newest = await upload();
    expect(await Promise.all([shown, dropped, newest].map(isThere))).toEqual([true, false, true]);
  });

  it("answers who may talk to whom", async () => {
    const session = await service.register("asking");
    await service.register("asked");
    const mayTalkTo = async (userId: string) => {
      // The user ID goes into the path as it is, so callers encode it themselves.
      const path = `http://127.0.0.1:${service.port}/api/permission/interact/${userId}`;
      const answer = await fetch(path, { headers: bearer(session) });
      return ((await answer.json()) as { data: { allowed: boolean } }).data.allowed;
    };
    expect(await mayTalkTo("asked")).toBe(true);
    // Decoded, this is "a/b %". The encoded slash must not split the path, and the answer is false
    // because nobody has such a profile.
    expect(await mayTalkTo("a%2Fb%20%25")).toBe(false);

    // forbid stores the pair in both directions, so the order of the two IDs makes no difference.
    await service.post("/test/forbid-talk", { userIDs: ["asked", "asking"] });
    expect(await mayTalkTo("asked")).toBe(false);
  });

  it("cancels an account for good, and keeps its name alone", async () => {
    const session = await service.register("leaving");
    const client = await logIn(session);
    await client.ask("profile.portrait_set", {
      From_Account: "leaving",
      ProfileItem: [
        { tag: ProfileTag.SELF_SIGNATURE, value: "By the sea" },
        { tag: ProfileTag.BIRTHDAY, value: 19991231 },
      ],
    });
    client.close();
    const cancelled = await service.post("/api/auth/cancel", "", bearer(session));
    expect(cancelled.data).toEqual({ userID: "leaving" });

    // The right password of the old account, to show that the log-in fails because the account is
    // cancelled. The same object then tries to register the name anew.
    const account = { username: "leaving", password: "secret!", nickname: "Somebody else" };
    expect((await service.post("/api/auth/login", account)).status).toBe(401);
    expect((await service.post("/api/auth/usersig", "", bearer(session))).status).toBe(401);
    // The row of the account stays without its password hash, so refuseTaken still finds the name.
    expect((await service.post("/api/auth/register", account)).status).toBe(409);

    const reader = await logIn(await service.register("reader"));
    const { UserProfileItem: profiles } = await reader.ask("profile.portrait_get_all", {
      From_Account: "reader",
      UserItem: [{ To_Account: "leaving" }],
    });
    reader.close();
    // Arrays have to match in length, so this also proves that signature and birthday are gone.
    // The nickname has fallen back to the user ID.
    expect(profiles).toMatchObject([{ ProfileItem: [{ Tag: ProfileTag.NICK, Value: "leaving" }] }]);
  });

  it("keeps accounts, sessions and signing key over a restart, and no secret in the clear", async () => {
    const session = await service.register("staying");
    await service.pause();
    // Read as latin1, each byte becomes one character, so plain text can be searched for within
    // the binary file.
    const stored = await readFile(join(service.dataFolder, "zorvik.sqlite"), "latin1");
    // Shows that the search finds what is stored. Without it, the two checks below would also pass
    // on an empty file.
    expect(stored).toContain("staying");
    expect(stored).not.toContain("secret!");
    expect(stored).not.toContain(session.token);

    await service.resume();
    // The token from before the restart is still accepted, though the file doesn't contain it as
    // such.
    expect((await service.post("/api/auth/usersig", "", bearer(session))).status).toBe(200);
  });
});

it("says in a line which request a stop has cut off", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const error = vi.spyOn(console, "error");
  // Promises 100 bytes, of which only one is sent, so the service is still waiting for the rest
  // when it stops.
  const headers = { "Content-Length": "100" };
  const sending = request({ port: service.port, method: "POST", path: "/api/auth/login", headers });
  // Listens before anything is sent: an "error" event without a listener would end the test run,
  // and one that came early would be missed.
  const cutOff = once(sending, "error");
  sending.write("{");
  // Waits until the data has left the buffer of the request, as the service can only report a
  // request that has reached it.
  await vi.waitFor(() => expect(sending.writableLength).toBe(0));

  await service.pause();
  await cutOff;
  // The client may notice the broken connection before the service has written its line.
  await vi.waitFor(() => expect(warn).toHaveBeenCalledOnce());
  expect(warn.mock.calls[0][0]).toContain("POST /api/auth/login was cut off");
  expect(error).not.toHaveBeenCalled();
  await service.resume();
});

describe("UserSignatures", () => {
  // The same number that a registration answers as SDKAppID.
  const APP = 1600000001;
  const signatures = new UserSignatures(Buffer.alloc(32, 1), 60_000);
  // Made while the tests are collected, so its 60 seconds are already running when the first of
  // them starts.
  const valid = signatures.create("anna");

  it.each([
    ["another user", valid, "ben", APP],
    ["another application", valid, "anna", 1],
    ["an altered text", `x${valid}`, "anna", APP],
    ["another key", new UserSignatures(Buffer.alloc(32, 2), 60_000).create("anna"), "anna", APP],
    ["no signature", "", "anna", APP],
  ])("refuses %s", (_case, signature, userId, appId) => {
    expect(signatures.check(signature, userId, appId)).toEqual({ state: "refused" });
  });

  it("tells an expired signature from a wrong one", () => {
    // The fake clock starts at the real time. Any other start could put the signature, made by the
    // real clock, outside its lifetime from the beginning.
    vi.useFakeTimers({ now: Date.now() });
    expect(signatures.check(valid, "anna", APP).state).toBe("valid");
    // One second more than the lifetime of 60 seconds.
    vi.advanceTimersByTime(61_000);
    expect(signatures.check(valid, "anna", APP)).toEqual({ state: "expired" });
    vi.useRealTimers();
  });
});

describe("other websites in the same browser", () => {
  const registration = { username: "tricked", nickname: "A", password: "secret!" };

  it.each([
    ["from their own pages", { Origin: "http://evil.example" }, 403],
    ["as a text, which needs no permission", { "Content-Type": "text/plain" }, 400],
  ])("make no accounts %s", async (_case, headers, status) => {
    // The body would make a valid registration, so the refusal rests on the headers alone. In the
    // second row they replace the JSON type by text/plain, which browsers send to other websites
    // without asking first.
    const response = await fetch(`http://127.0.0.1:${service.port}/api/auth/register`, {
      method: "POST",
      headers: { "Content-Type": "application/json", ...headers },
      body: JSON.stringify(registration),
    });
    expect(response.status).toBe(status);
  });

  it("read nothing under a name of theirs that leads here", async () => {
    // To the browser, such a page and this service are the same origin, so it sends no Origin
    // header with a GET. Only the Host header tells them apart, and the service has to check it
    // even for plain reads.
    expect(await get("/", "evil.example")).toMatchObject({
      status: 403,
      body: expect.stringContaining("Host is evil.example and Origin is missing"),
    });
  });

  it("open no messaging socket", async () => {
    // Browsers let a page open sockets to any host and leave it to the server to judge the Origin
    // header.
    const address = `ws://127.0.0.1:${service.port}/binfo?instanceid=1`;
    const canOpen = async (origin: string) => {
      const socket = new WebSocket(address, { origin });
      // A refused handshake emits "error", on which once rejects, and that becomes false here.
      const isOpen = await once(socket, "open").then(
        () => true,
        () => false,
      );
      socket.terminate();
      return isOpen;
    };
    expect(await canOpen(`http://localhost:${service.port}`)).toBe(true);
    expect(await canOpen("http://evil.example")).toBe(false);
  });
});

describe("the page", () => {
  it("answers files and paths with the cache rules that keep it up to date", async () => {
    const folder = join(service.dataFolder, "page");
    await mkdir(join(folder, "assets"), { recursive: true });
    await writeFile(join(folder, "index.html"), "the page");
    await writeFile(join(folder, "assets", "main-1a2b.js"), "code");

    // No file has this name, so the page itself answers and can show the matching view. It must
    // not be cached, since it names the current assets.
    const page = await get("/home");
    expect(page).toMatchObject({ body: "the page", headers: { "cache-control": "no-store" } });
    expect(page.headers["content-security-policy"]).toMatch(
      /default-src 'self'.*frame-ancestors 'none'/,
    );
    // The name of an asset changes with its content, so a browser may keep the file for good.
    expect((await get("/assets/main-1a2b.js")).headers["cache-control"]).toContain("immutable");
    // Packed and plain file differ in content, which shows which of them was sent. The request
    // above accepted no compression and got the plain one.
    await writeFile(join(folder, "assets", "main-1a2b.js.gz"), "packed code");
    expect(await get("/assets/main-1a2b.js", "localhost", "gzip, deflate")).toMatchObject({
      body: "packed code",
      headers: { "content-encoding": "gzip" },
    });
    // Unlike "/home", a path that looks like a file isn't answered with the page: whoever asks for
    // JSON would get HTML.
    expect((await get("/version.json")).status).toBe(404);
    // "%2e%2e" decodes to "..", which would lead out of the folder of the page.
    expect((await get("/%2e%2e/signature.key")).status).toBe(404);
    // A lone "%" can't be decoded. That has to end as an unknown path, not as a failure of the
    // service.
    expect((await get("/%")).status).toBe(404);
  });
});
