import { expect, test, vi } from "vitest";

import { INIT, StateMachine, TransitionError, type StateEvents } from "./state-machine.ts";

class Door extends StateMachine<StateEvents> {
  readonly success = vi.fn();
  readonly fail = vi.fn();

  constructor() {
    super("door");
    this.on("stateChanged", (state) => this.states.push(state));
  }

  readonly states: string[] = [];

  open(body: () => Promise<string> | string): Promise<string> {
    const { success, fail } = this;
    return this.changeState({ action: "open", from: [INIT], to: "open", success, fail }, body);
  }

  tryToLock(): string | TransitionError {
    return this.changeStateNow(
      { action: "lock", from: ["open"], to: "locked", ignoreError: true },
      () => "locked",
    );
  }

  close(): void {
    this.changeStateNow({ action: "close", from: [], to: INIT }, () => {});
  }
}

test("a transition shows while it runs, and answers again when its state is reached", async () => {
  const door = new Door();
  expect(await door.open(() => "key")).toBe("key");
  expect(door.states).toEqual(["opening", "open"]);
  expect(door.success).toHaveBeenCalledExactlyOnceWith("key");

  expect(await door.open(() => "other key")).toBe("key");
  expect(door.states).toHaveLength(2);
});

test("a failure leads back, with its cause", async () => {
  const door = new Door();
  const cause = new Error("stuck");
  await expect(door.open(() => Promise.reject(cause))).rejects.toMatchObject({
    message: "door open from [*] to open failed: Error: stuck",
    cause,
  });
  expect(door.states).toEqual(["opening", INIT]);
  expect(door.fail).toHaveBeenCalledOnce();
});

test("a state that doesn't allow a transition refuses it", () => {
  const door = new Door();
  expect(door.tryToLock()).toMatchObject({
    message: "door lock to locked failed: current state [*] not from open",
  });
  expect(door.states).toEqual([]);
});

test.each(["success", "failure"])(
  "an aborted transition no longer touches the state when it ends in %s",
  async (end) => {
    const door = new Door();
    let endFirst = () => {};
    const first = new Promise<string>((resolve, reject) => {
      endFirst = () => (end === "success" ? resolve("first key") : reject(new Error("stuck")));
    });
    const opened = door.open(() => first).catch(() => "failed");
    door.close();
    expect(door.states).toEqual(["opening", INIT, "closeing", INIT]);

    const openedAgain = door.open(() => "second key");
    endFirst();
    await opened;
    await openedAgain;
    expect(door.state).toBe("open");
    expect(door.success).toHaveBeenCalledExactlyOnceWith("second key");
  },
);
