import { QVMRAppScene, QVMRRoleType } from "./enumerations.ts";

/** What the media client calls the roles. */
export const ROLE_NAMES: Readonly<Record<QVMRRoleType, "anchor" | "audience">> = {
  [QVMRRoleType.QVMRRoleAnchor]: "anchor",
  [QVMRRoleType.QVMRRoleAudience]: "audience",
};

/** What the media client calls the scenes. */
export const SCENE_NAMES: Readonly<Record<QVMRAppScene, "rtc" | "live">> = {
  [QVMRAppScene.QVMRAppSceneVideoCall]: "rtc",
  [QVMRAppScene.QVMRAppSceneLIVE]: "live",
  [QVMRAppScene.QVMRAppSceneAudioCall]: "rtc",
  [QVMRAppScene.QVMRAppSceneVoiceChatRoom]: "live",
};
