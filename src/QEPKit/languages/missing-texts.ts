/** Texts that only the simplified-Chinese table has, and what the others say in their place. */
export const missingTexts = {
  zh_cn: {
    QEPGroup: {
      已申请: "已申请",
    },
    QEPContact: {
      好友资料: "好友资料",
      请先添加好友并等待对方同意: "请先添加好友并等待对方同意",
      普通群成员之间不能私聊: "普通群成员之间不能私聊",
      "加载好友列表失败，请稍后重试": "加载好友列表失败，请稍后重试",
    },
  },
  en: {
    QEPGroup: {
      已申请: "Applied",
    },
    QEPContact: {
      好友资料: "Friend profile",
      请先添加好友并等待对方同意: "You can chat once you are friends: send a request first",
      普通群成员之间不能私聊: "Regular group members cannot start a private chat",
      "加载好友列表失败，请稍后重试": "Friends could not be loaded, please try again later",
    },
  },
  zh_tw: {
    QEPContact: {
      好友资料: "好友資料",
      请先添加好友并等待对方同意: "請先添加好友並等待對方同意",
      普通群成员之间不能私聊: "普通群成員之間不能私聊",
      "加载好友列表失败，请稍后重试": "載入好友列表失敗，請稍後重試",
    },
  },
};
