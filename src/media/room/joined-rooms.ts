import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { Scene } from "../base/scene.ts";
import type { Room } from "./room.ts";

type Member = Pick<Room, "sdkAppId" | "userId" | "useStringRoomId" | "scene">;

/** Who of this page is in which live room: nobody enters the same one twice. */
const takenSeats = new Set<string>();

/** Answers whether the seat was free. Calls allow several rooms of one user. */
export function takeSeat(member: Member, roomId: string): boolean {
  if (member.scene === Scene.RTC) return true;

  const seat = getSeat(member, roomId);
  if (takenSeats.has(seat)) return false;

  takenSeats.add(seat);
  return true;
}

export function leaveSeat(member: Member, roomId: string): void {
  if (member.scene !== Scene.RTC) takenSeats.delete(getSeat(member, roomId));
}

function getSeat({ sdkAppId, userId, useStringRoomId }: Member, roomId: string): string {
  return JSON.stringify([sdkAppId, roomId, userId, useStringRoomId]);
}

innerEmitter.on(INNER_EVENT.LEAVE_SUCCESS, ({ room, roomId }) => leaveSeat(room, roomId));
innerEmitter.on(INNER_EVENT.SWITCH_ROOM_SUCCESS, ({ room, currentRoomId, targetRoomId }) => {
  leaveSeat(room, currentRoomId);
  takeSeat(room, targetRoomId);
});
