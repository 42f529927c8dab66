/** How the call kit numbers the kinds of calls, by the names of its tools. */
export const callTypes = { voiceCall: 1, videoCall: 2 } as const;

/** What the call kit needs to call members of a group. */
export interface GroupCall {
  readonly userIDList: readonly string[];
  readonly groupID: string;
  readonly type: number;
}
