/** Keys whose source text is a whole sentence or a product name, for the screens that show them. */
export const WELCOME_KEY = "欢迎使用Quelmar Cloud即时通信";
export const SAFETY_NOTICE_KEY =
  "QEPChat.【安全提示】本应用仅供体验Quelmar Cloud即时通信产品，请勿用于商务洽谈。请勿轻信汇款、中奖等信息，勿拨打陌生电话，谨防诈骗。";
export const NOTIFICATION_TITLE_KEY = "QEPChat.Quelmar Cloud IM";
export const UPGRADE_NOTICE_KEY = "QEPChat.请使用2.10.1或以上版本的即时通信客户端查看此消息";
