/*
 * Runs the whole cloud against a scripted media service, enters a room and cuts the connection
 * twice. The three events are gathered in one list, so their order is checked along with their
 * number.
 */
import { QVMR } from "#media";
import { createSilentClient, ScriptedMediaService } from "#media/testing";
import { expect, test, vi } from "vitest";

import { QVMRAppScene } from "../types/enumerations.ts";
import { QVMRParams } from "../types/records.ts";
import { QVMRCloud } from "./qvmr-cloud.ts";

// The page comes from this machine, so that nothing is encrypted.
vi.hoisted(() => Object.assign(globalThis, { location: new URL("http://localhost/") }));

test("each loss of the connection is told, and that it is back, as long as one is in the room", async () => {
  vi.stubGlobal("navigator", {});
  // The logger tests values with instanceof HTMLElement, which throws where that name doesn't
  // exist.
  vi.stubGlobal("HTMLElement", class {});
  QVMR.setLogLevel(5);
  const service = await ScriptedMediaService.start();
  const cloud = new QVMRCloud(createSilentClient);
  const told: string[] = [];
  for (const event of ["onConnectionLost", "onTryToReconnect", "onConnectionRecovery"] as const) {
    cloud.on(event, () => told.push(event));
  }
  await cloud.enterRoom(
    new QVMRParams(1, "anna", "secret", 0, "garden"),
    QVMRAppScene.QVMRAppSceneVideoCall,
  );
  expect(told).toEqual([]);

  const breakOfLine = ["onConnectionLost", "onTryToReconnect", "onConnectionRecovery"];
  service.dropConnections();
  await expect.poll(() => told).toEqual(breakOfLine);
  // The second cut has to wait until the service has seen the client return; otherwise both could
  // pass as one loss.
  await expect.poll(() => service.commands).toContain("reconnect");
  service.dropConnections();
  await expect.poll(() => told).toEqual([...breakOfLine, ...breakOfLine]);

  await cloud.exitRoom();
  // Two losses with three events each make six; leaving adds none.
  expect(told).toHaveLength(6);
  service.stop();
});
