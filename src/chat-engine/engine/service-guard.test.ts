/*
 * Checks a guard on a plain object: one method is guarded, the other is left alone, and isInited
 * is switched between calls.
 */
import { expect, test } from "vitest";

import { guardServiceMethods } from "./service-guard.ts";

test("guarded methods refuse until a login has started the services, then work as before", async () => {
  const engine = { isInited: false };
  const service = {
    name: "groups",
    open(id: string) {
      // Reading this.name shows that the guard still calls the method on its own object.
      return `${this.name} ${id}`;
    },
    close: () => "closed",
  };
  guardServiceMethods(engine, service, ["open"]);

  await expect(service.open("a")).rejects.toEqual({
    code: -100000,
    message: "open | QEPChatEngine 初始化未完成，请确认 QEPChatEngine.login 接口调用是否正常。",
  });
  expect(service.close()).toBe("closed");

  engine.isInited = true;
  expect(service.open("a")).toBe("groups a");
});
