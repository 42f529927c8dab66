/**
 * The code of what people ask for with a press, in the order in which they need it. A page fetches it when it is at rest:
 * the request of a press during a break waits for the line, and the code for it can't.
 */
export const lateOperations: readonly (() => Promise<unknown>)[] = [
  () => import("./files/upload/message-uploader.ts"),
  () => import("./messages/revoking.ts"),
  () => import("./messages/deleting.ts"),
  () => import("./conversations/pinning.ts"),
  () => import("./conversations/remind-types.ts"),
  () => import("./conversations/deletion.ts"),
  () => import("./conversations/conversation-profile.ts"),
  () => import("./friends/friendships.ts"),
  () => import("./friends/application-answers.ts"),
  () => import("./friends/blacklist-changes.ts"),
  () => import("./groups/group-administration.ts"),
  () => import("./groups/joining-and-leaving.ts"),
  // Asked first whenever somebody joins or leaves a group.
  () => import("./groups/live/live-group-actions.ts"),
  () => import("./groups/applications.ts"),
  () => import("./groups/members/member-list.ts"),
  () => import("./groups/members/member-changes.ts"),
  () => import("./users/own-profile.ts"),
  () => import("./messages/history/clearing.ts"),
];
