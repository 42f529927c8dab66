/** Keys whose source text is a whole sentence. */
export const INTRODUCTION_KEY =
  "我们为您默认提供了一位“示例好友”和一个“示例客服群”您不用额外添加好友和群聊就可完整体验Quelmar Cloud IM 单聊、群聊的所有功能。";
export const DISCLAIMER_KEY =
  "IM（“本产品”）是Quelmar Cloud开发的试用产品，一切权利归Quelmar Cloud所有。本产品仅供体验功能，不得用于商业用途。使用过程中的音视频互动会被录制。严禁传播色情、辱骂、暴力恐怖、政治敏感以及其他违法内容。";
export const CANCELLATION_WARNING_KEY = "注销后，您将无法使用当前账号，相关数据也将删除无法找回";
