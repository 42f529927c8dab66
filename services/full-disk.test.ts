import { ErrorCode } from "#messaging/protocol";
import { expect, it, vi } from "vitest";
import { canFillDisk, withFullDisk } from "./testing/full-disk.ts";
import { TestClient } from "./testing/test-client.ts";
import { TestService } from "./testing/test-service.ts";

it.runIf(canFillDisk)(
  "tells nobody what is for somebody whose log-in a full disk has refused",
  async () => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    const service = await TestService.start();
    const [ben, carl] = [await service.register("benjamin"), await service.register("carl")];
    await service.register("anna");
    const logIn = async ({ userID, userSig }: Record<string, string>) => {
      const client = await TestClient.connect(service.port);
      const answer = await client.logIn({ userID, userSig });
      return { client, code: answer.ErrorCode };
    };

    const refused = await withFullDisk(() => logIn(ben));
    expect(refused.code).toBe(ErrorCode.SERVICE_FAULT);

    const { client: next } = await logIn(carl);
    const befriended = await service.post("/test/befriend", { userIDs: ["anna", "benjamin"] });
    expect(befriended.ok).toBe(true);
    const back = await TestClient.connect(service.port, next.clientId);
    await back.logIn(next);
    // Its answer comes behind all that was kept.
    await back.ask("openim.getmsg", { Cookie: "1", SyncFlag: 0 });
    expect(back.items).toEqual([]);

    for (const client of [refused.client, next, back]) client.close();
    await service.stop();
  },
);
