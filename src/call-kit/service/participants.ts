import { findAvatar, QEPStore } from "#chat-engine";

import { LOCAL_VIDEO, LOG_PREFIX } from "../constants.ts";
import { CallStore } from "../store/call-store.ts";
import { type CallUserInfo, createUserInfo } from "../store/call-user-info.ts";
import type { ChatInstance } from "./call-engine.ts";

type Names = Pick<CallUserInfo, "nick" | "avatar" | "remark" | "displayUserInfo">;

const store = CallStore.getInstance();

/** With the name and the picture of the chat with them, if there is one: profiles come later, and without a network never. */
export function introduceUser(userID: string): CallUserInfo {
  const user = createUserInfo(userID);
  const chats = QEPStore.getInstance().getData("conversation", "conversationList");
  const chat = chats.find(({ conversationID }) => conversationID === `C2C${userID}`);
  if (!chat?.userProfile) return user;

  const { remark = "", userProfile } = chat;
  const { nick = "", avatar = "" } = userProfile;
  const displayUserInfo = remark || nick || userID;
  return { ...user, remark, nick, avatar: findAvatar(avatar), displayUserInfo };
}

/** The user's own record with name and picture, as far as they can be read. */
export async function fetchLocalUserInfo(
  userID: string,
  chat: ChatInstance | undefined,
): Promise<CallUserInfo> {
  const bare = createUserInfo(userID, LOCAL_VIDEO);
  if (!chat) return bare;

  try {
    const { data: profile } = await chat.getMyProfile();
    if (!profile) return bare;

    const { nick = "", avatar = "" } = profile;
    const known = store.getData("call", "localUserInfo");
    const names = { nick, avatar: findAvatar(avatar), displayUserInfo: nick || userID };
    return { ...bare, ...known, userId: userID, ...names };
  } catch (error) {
    console.warn(`${LOG_PREFIX}getMyProfile failed, error: `, error);
    return bare;
  }
}

/** One record for each user, in the same order. What the call knows of them already stays. */
export async function getRemoteUserProfile(
  userIDList: readonly string[],
  chat: ChatInstance | undefined,
): Promise<readonly CallUserInfo[]> {
  const names = await readNames(userIDList, chat);
  const known = store.getData("call", "remoteUserInfoList");
  return userIDList.map((userID) => ({
    ...createUserInfo(userID),
    ...known.find(({ userId }) => userId === userID),
    ...names.get(userID),
  }));
}

/** Names and pictures come while the call goes on. Whoever has left it by then doesn't come back. */
export async function showProfiles(
  userIDList: readonly string[],
  chat: ChatInstance | undefined,
  isPresent: () => boolean,
): Promise<readonly CallUserInfo[] | undefined> {
  const profiles = await getRemoteUserProfile(userIDList, chat);
  if (!isPresent()) return undefined;

  const users = store.getData("call", "remoteUserInfoList");
  writeRemoteUsers(
    users.map((user) => profiles.find(({ userId }) => userId === user.userId) ?? user),
  );
  return profiles;
}

/** Everybody else in the call, for those who watch volumes and for those who don't. */
export function writeRemoteUsers(users: readonly CallUserInfo[]): void {
  store.updateStore({ remoteUserInfoList: users, remoteUserInfoExcludeVolumeList: users });
}

export function removeRemoteUsers(userIDs: readonly string[]): void {
  if (userIDs.length === 0) return;

  const users = store.getData("call", "remoteUserInfoList");
  writeRemoteUsers(users.filter(({ userId }) => !userIDs.includes(userId)));
}

export function changeRemoteUser(userID: string, changes: Partial<CallUserInfo>): void {
  const users = store.getData("call", "remoteUserInfoList");
  if (users.length === 0) return;

  writeRemoteUsers(users.map((user) => (user.userId === userID ? { ...user, ...changes } : user)));
}

export function changeLocalUser(changes: Partial<CallUserInfo>): void {
  const localUserInfo = { ...store.getData("call", "localUserInfo"), ...changes };
  store.updateStore({ localUserInfo, localUserInfoExcludeVolume: localUserInfo });
}

/** By user ID. Whoever can't be read is missing. */
async function readNames(
  userIDList: readonly string[],
  chat: ChatInstance | undefined,
): Promise<ReadonlyMap<string, Names>> {
  const names = new Map<string, Names>();
  if (!chat) return names;

  try {
    const { data } = await chat.getFriendProfile({ userIDList: [...userIDList] });
    for (const { userID, remark = "", profile } of data.friendList) {
      const { nick = "", avatar = "" } = profile;
      const displayUserInfo = remark || nick || userID;
      names.set(userID, { remark, nick, avatar: findAvatar(avatar), displayUserInfo });
    }

    const strangers = data.failureUserIDList.map(({ userID }) => userID);
    if (strangers.length === 0) return names;
    const profiles = await chat.getUserProfile({ userIDList: strangers });
    for (const { userID, nick = "", avatar = "" } of profiles.data) {
      const displayUserInfo = nick || userID;
      names.set(userID, { remark: "", nick, avatar: findAvatar(avatar), displayUserInfo });
    }
  } catch (error) {
    console.warn(`${LOG_PREFIX}getRemoteUserProfile failed, error: `, error);
  }
  return names;
}
