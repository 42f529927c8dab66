/** Somebody in the call, as the call store holds it. */
export interface CallUserInfo {
  readonly userId: string;
  /** This and the next three are empty until the profile has been read. */
  readonly nick: string;
  readonly avatar: string;
  /** What the user calls this friend. */
  readonly remark: string;
  /** The name to show. */
  readonly displayUserInfo: string;
  readonly isAudioAvailable: boolean;
  readonly isVideoAvailable: boolean;
  /** Is in the media room. */
  readonly isEnter: boolean;
  /** The element that shows this user's picture. */
  readonly domId: string;
  /** Unknown until it is reported for the first time. */
  readonly volume?: number;
}

export function createUserInfo(userId: string, domId = userId): CallUserInfo {
  return {
    userId,
    nick: "",
    avatar: "",
    remark: "",
    displayUserInfo: "",
    isAudioAvailable: false,
    isVideoAvailable: false,
    isEnter: false,
    domId,
  };
}
