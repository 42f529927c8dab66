import { ERROR_CODE, KitConstants, QEPChatEngine, QEPCore, QEPLogin } from "#chat-engine";
import { FakeChatClient } from "#chat-engine/testing";
import { vi } from "vitest";

import { saveSession, type AppSession } from "../account/session.ts";
import { stubPageStorage } from "./page-storage.ts";

const { EVENT, EVENT_SUB_KEY } = KitConstants.QEPLogin;
const engine = QEPChatEngine.getInstance();

/** Stands where the chat kit stands in the page. */
QEPCore.getInstance().registerEvent(EVENT.LOGIN_STATE_CHANGED, EVENT_SUB_KEY.USER_LOGIN_SUCCESS, {
  onNotifyEvent(_event, subKey) {
    if (subKey === EVENT_SUB_KEY.USER_LOGIN_SUCCESS) {
      void engine.login({ ...QEPLogin.getInstance().getContext() });
    }
  },
});

let now = Date.parse("2026-01-01T00:00:00Z");

export const noNetwork = Object.assign(new Error("no network"), {
  code: ERROR_CODE.NETWORK_TIMEOUT,
});

export function makeSession(userID: string, fields: Partial<AppSession> = {}): AppSession {
  return {
    userID,
    userSig: `signature of ${userID}`,
    SDKAppID: 1600000001,
    expire: "2999-01-01T00:00:00Z",
    username: userID,
    token: `token of ${userID}`,
    ...fields,
  };
}

/** A page with a stored session, a messaging client without a network, and an account service that renews sessions. */
export class ChatInTest {
  readonly client = new FakeChatClient("", false);
  /** What the account service answers; set it to let it fail. */
  readonly accountService = vi.fn<() => Promise<Response>>(async () =>
    Response.json({ ok: true, data: makeSession("alice", { userSig: "renewed signature" }) }),
  );

  constructor(session?: AppSession) {
    stubPageStorage();
    vi.stubGlobal("navigator", { cookieEnabled: true });
    vi.stubGlobal("fetch", this.accountService);
    vi.spyOn(console, "log").mockReturnValue();
    vi.spyOn(console, "warn").mockReturnValue();
    // What one test did is long ago in the next.
    now += 24 * 60 * 60 * 1000;
    vi.useFakeTimers({ now });
    for (const name of ["QEPChat", "QEPConversation", "QEPFriend", "QEPGroup"] as const) {
      vi.spyOn(engine[name], "init").mockReturnValue();
    }
    vi.spyOn(engine.QEPUser, "init").mockImplementation(() =>
      engine.eventCenter.addEvent(engine.EVENT.KICKED_OUT, ({ type }) =>
        engine.QEPStore.update("user", "kickedOut", type),
      ),
    );
    vi.spyOn(engine.QEPUser, "getUserProfile").mockResolvedValue({} as never);
    vi.spyOn(engine.QEPUser, "switchUserStatus").mockReturnValue();
    if (session) saveSession(session);
  }

  /** The signatures of all logins that have reached the messaging service. */
  get logins(): string[] {
    return this.client
      .callsOf("login")
      .map(([options]) => (options as { userSig: string }).userSig);
  }

  /** From now on logins wait for an answer. Destroying the client ends them, as it ends its requests. */
  holdLogins(): ReturnType<FakeChatClient["hold"]> {
    const logins = this.client.hold("login");
    this.client.answer("destroy", () => {
      for (const { reject } of logins) reject(noNetwork);
    });
    return logins;
  }

  kickOut(type: string): void {
    this.client.setReady(false);
    this.client.emit(engine.EVENT.KICKED_OUT, { type });
  }
}
