/** Texts that only the simplified-Chinese table has, and what the others say in their place. */
export const missingTexts = {
  zh_cn: {
    更多: "更多",
    component: {
      上一张: "上一张",
      下一张: "下一张",
      放大: "放大",
      缩小: "缩小",
      向左旋转: "向左旋转",
      向右旋转: "向右旋转",
      保存图片: "保存图片",
    },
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
    更多: "More",
    component: {
      上一张: "Previous picture",
      下一张: "Next picture",
      放大: "Zoom in",
      缩小: "Zoom out",
      向左旋转: "Rotate left",
      向右旋转: "Rotate right",
      保存图片: "Save picture",
    },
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
    更多: "更多",
    component: {
      上一张: "上一張",
      下一张: "下一張",
      放大: "放大",
      缩小: "縮小",
      向左旋转: "向左旋轉",
      向右旋转: "向右旋轉",
      保存图片: "儲存圖片",
    },
    QEPContact: {
      好友资料: "好友資料",
      请先添加好友并等待对方同意: "請先添加好友並等待對方同意",
      普通群成员之间不能私聊: "普通群成員之間不能私聊",
      "加载好友列表失败，请稍后重试": "載入好友列表失敗，請稍後重試",
    },
  },
};
