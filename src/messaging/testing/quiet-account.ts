import type { Answer } from "./scripted-server.ts";

/** The answers that somebody gets who has no conversations, groups and friends yet. */
export const QUIET_ACCOUNT: Record<string, Answer> = {
  "im_open_status.wslogin": () => ({
    TinyId: "144115200000000001",
    A2Key: "test-a2-key",
    InstId: 1001,
    TimeStamp: Math.floor(Date.now() / 1000),
    HelloInterval: 120,
    CustomStatus: "",
  }),
  "openim.ws_msg_push_ack": undefined,
  "im_sdk_config_mgr.fetch_config": (request) => ({
    int32_error_code: 0,
    str_error_message: "",
    str_json_config: "{}",
    uint32_expired_time: 3600,
    uint32_sdkappid: request.head.sdkappid,
    uint64_version: 1,
  }),
  "profile.portrait_get_all": (request) => ({
    UserProfileItem: (request.body.UserItem as { To_Account: string }[]).map(({ To_Account }) => ({
      To_Account,
      ProfileItem: [
        { Tag: "Tag_Profile_IM_Nick", Value: `${To_Account}'s name` },
        { Tag: "Tag_Profile_IM_Image", Value: "" },
      ],
    })),
  }),
  "openim.getmsg": { SyncFlag: 2, Cookie: "1", MsgList: [] },
  "recentcontact.page_get": {
    CompleteFlag: 1,
    TimeStamp: 1,
    StartIndex: 0,
    TopTimeStamp: 0,
    TopStartIndex: 0,
    SessionItem: [],
  },
  "group_open_http_svc.get_joined_group_list": { TotalCount: 0, GroupIdList: [] },
  "sns.friend_get": { UserDataItem: [], CompleteFlag: 1, NextStartIndex: 0, FriendNum: 0 },
  "sns.pendency_get": {
    PendencyItem: [],
    UnreadPendencyCount: 0,
    StartTime: 0,
    CurrentSequence: 0,
  },
  "sns.black_list_get": { BlackListItem: [], StartIndex: 0 },
  "openim.sendmsg": (request) => ({
    MsgTime: Math.floor(Date.now() / 1000),
    MsgSeq: request.body.MsgSeq,
  }),
};
