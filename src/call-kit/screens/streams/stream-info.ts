/** What the line at the bottom of a view tells of the person in it. */
export interface StreamInfo {
  readonly nickName?: string;
  /** The view is the user's own. */
  readonly isSelf?: boolean;
  readonly isMuted?: boolean;
  readonly volume?: number;
  readonly showNetWorkStatus?: boolean;
  /** Phones have room for the name in large views only. Desktops always show it. */
  readonly showNickName?: boolean;
  /** On phones. */
  readonly showSwitchCameraButton?: boolean;
}
