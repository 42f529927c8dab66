/*
 * Checks that the signal socket still answers after a join with an altered certificate
 * fingerprint, and after a second join followed by nothing but connectivity checks for 45 seconds.
 */
import { expect, it } from "vitest";
import { TestService } from "../test-service.ts";
import { createAbility, TestMediaClient, writeCheck } from "./test-media-client.ts";
it("x", async () => {
  const service = await TestService.start();
  const { userID, userSig } = await service.register("somebody");
  const client = await TestMediaClient.connect(service.port, { userID, userSig });
  const ability = await createAbility();
  // Overwrites the first two characters, so that the fingerprint no longer fits the client's
  // certificate.
  ability.dtls.fingerprint = ability.dtls.fingerprint.replace(/^../, "00");
  const a = await client.askToJoin("r", ability);
  const t = Date.now();
  // The attempt may fail or hang: either way the test goes on after four seconds at most.
  await Promise.race([client.openConnection(a.data.ability!).then(() => console.log("connected?!"), (e) => console.log("client says", e)), new Promise((r) => setTimeout(r, 4000))]);
  const b = await client.askToJoin("r", await createAbility());
  // only checks, no handshake
  (client as any).transport.start = null; (client as any).datagrams = { execute() {} };
  const i = setInterval(() => client.send(writeCheck(b.data.ability!.ice.ufrag, b.data.ability!.ice.password)), 1000);
  await new Promise((r) => setTimeout(r, 45000)); clearInterval(i);
  console.log("done", Date.now() - t);
  // answers are still given
  expect((await client.ask("get_user_list")).code).toBe(0);
  client.close(); await service.stop();
}, 90000);
