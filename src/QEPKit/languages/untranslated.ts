/** Texts that not every language has. They show in simplified Chinese where a translation is missing. */
export const untranslated = {
  QEPGroup: {
    已申请: "已申请",
  },
  QEPContact: {
    好友资料: "好友资料",
    请先添加好友并等待对方同意: "请先添加好友并等待对方同意",
    普通群成员之间不能私聊: "普通群成员之间不能私聊",
    "加载好友列表失败，请稍后重试": "加载好友列表失败，请稍后重试",
  },
};
