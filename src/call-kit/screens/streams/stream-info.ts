/** What the line at the bottom of a view tells of the person in it. */
export interface StreamInfo {
  readonly nickName?: string;
  /** The view is the user's own. */
  readonly isSelf?: boolean;
  readonly isMuted?: boolean;
  readonly volume?: number;
  readonly showNetWorkStatus?: boolean;
  /** On phones, the name covers much of a small picture. Desktops always show it. */
  readonly showNickName?: boolean;
  /** On phones. */
  readonly showSwitchCameraButton?: boolean;
}
