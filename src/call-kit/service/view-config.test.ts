/*
 * Checks how choices of the host end up in the customUIConfig of the store. Each test makes its
 * choices through a CallViewConfig, changes the users in the store where needed, and compares what
 * the store then holds.
 */
import { expect, test } from "vitest";

import { CallStore } from "../store/call-store.ts";
import { createUserInfo } from "../store/call-user-info.ts";
import { CallViewConfig } from "./view-config.ts";

function openConfig() {
  const store = new CallStore();
  const config = new CallViewConfig(store);
  // Reads the store at each call, because every change puts a new config object there.
  const backgrounds = () =>
    Object.fromEntries(store.getData("call", "customUIConfig").viewBackground);
  return { store, config, backgrounds };
}

test("a picture for everybody is given to each who comes, and takes the place of single ones", () => {
  const { store, config, backgrounds } = openConfig();
  config.setRemoteViewBackgroundImage("ben", "ben.png");
  config.setRemoteViewBackgroundImage("*", "all.png");
  // Writing users to the store gives them no picture yet. The update that follows adds carl, and
  // ben too, whose own entry "*" had cleared.
  store.update("call", "remoteUserInfoList", [createUserInfo("ben"), createUserInfo("carl")]);
  config.updateViewBackgroundUserId("remote");
  expect(backgrounds()).toEqual({ "*": "all.png", ben: "all.png", carl: "all.png" });
});

test("the user's own picture, chosen before the log-in, moves to the user", () => {
  const { store, config, backgrounds } = openConfig();
  config.setLocalViewBackgroundImage("own.png");
  config.setRemoteViewBackgroundImage("anna", "other.png");
  expect(backgrounds()).toEqual({ _local_user_id: "own.png", anna: "other.png" });

  // Once anna is the local user, her remote entry is dropped and own.png moves from the
  // placeholder key to hers.
  store.update("call", "localUserInfo", createUserInfo("anna"));
  config.updateViewBackgroundUserId("local");
  expect(backgrounds()).toEqual({ anna: "own.png" });
});

test("each choice about a button leaves the others as they are", () => {
  const { store, config } = openConfig();
  config.setCameraDefaultState(false);
  // Merges into the camera's entry, so the state "close" set before survives.
  config.hideFeatureButton("camera");
  config.hideFeatureButton("inviteUser");
  config.setLayoutMode("local");
  expect(store.getData("call", "customUIConfig")).toMatchObject({
    button: { camera: { show: false, state: "close" }, inviteUser: { show: false } },
    layoutMode: "local",
  });
});
