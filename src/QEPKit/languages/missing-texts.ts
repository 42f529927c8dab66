/** Texts that only the simplified-Chinese table has, and what the others say in their place. */
export const missingTexts = {
  zh_cn: {
    更多: "更多",
    QEPChat: {
      "[群系统消息]": "[群系统消息]",
    },
    message: {
      tip: {
        创建群组: "创建群组",
        创建社群: "创建社群",
      },
    },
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
    presence: {
      在线: "在线",
      离线: "离线",
    },
    toolbar: {
      表情: "表情",
      图片: "图片",
      文件: "文件",
      视频: "视频",
      评价: "评价",
      常用语: "常用语",
      清空历史消息: "清空历史消息",
      贴纸: "贴纸",
      语音通话: "语音通话",
      视频通话: "视频通话",
      搜索: "搜索",
    },
  },
  en: {
    更多: "More",
    QEPChat: {
      "[群系统消息]": "[Group System Message]",
    },
    message: {
      tip: {
        创建群组: "created the group",
        创建社群: "created the community",
      },
    },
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
    presence: {
      在线: "online",
      离线: "offline",
    },
    toolbar: {
      表情: "Emoji",
      图片: "Picture",
      文件: "File",
      视频: "Video",
      评价: "Rate the service",
      常用语: "Quick replies",
      清空历史消息: "Clear history",
      贴纸: "Sticker",
      语音通话: "Voice call",
      视频通话: "Video call",
      搜索: "Search in this chat",
    },
  },
  zh_tw: {
    更多: "更多",
    QEPChat: {
      "[群系统消息]": "[群系統訊息]",
    },
    message: {
      tip: {
        创建群组: "建立群組",
        创建社群: "建立社群",
      },
    },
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
    presence: {
      在线: "在線",
      离线: "離線",
    },
    toolbar: {
      表情: "表情",
      图片: "圖片",
      文件: "檔案",
      视频: "影片",
      评价: "評價",
      常用语: "常用語",
      清空历史消息: "清空歷史訊息",
      贴纸: "貼圖",
      语音通话: "語音通話",
      视频通话: "視訊通話",
      搜索: "搜尋",
    },
  },
};
