/*
 * Declares as plain data what parameters the friend operations take, and derives from the same
 * table which operations need a login. The plug-in registers both objects when it is installed. An
 * operation with an entry in the rules gets its login mark by itself; one without parameters has
 * to be named in `OPERATIONS_WITHOUT_PARAMETERS`.
 */
import { FriendAddType, FriendApplicationType, FriendDeleteType } from "../protocol/index.ts";

/**
 * These objects are shared, so a change here reaches every operation that refers to them. Entries
 * that need more spread them into a new object and leave the shared one as it is.
 */
const requiredText = { required: true, rules: ["string"], allowEmpty: false };
const optionalText = { rules: ["string"], allowEmpty: true };
const requiredList = { required: true, rules: ["array"], allowEmpty: false };
const groupMembers = { name: requiredText, userIDList: requiredList };

/**
 * `isOneOf` can be called above its declaration because functions are hoisted. The constants above
 * are not, and have to stay above this table.
 */
export const FRIEND_PARAMETER_RULES = {
  getFriendProfile: { userIDList: requiredList },
  addFriend: {
    to: requiredText,
    source: requiredText,
    wording: optionalText,
    type: { ...optionalText, customValidator: isOneOf(FriendAddType) },
    remark: optionalText,
    groupName: optionalText,
  },
  deleteFriend: {
    userIDList: requiredList,
    type: { ...optionalText, customValidator: isOneOf(FriendDeleteType) },
  },
  checkFriend: { userIDList: requiredList, type: optionalText },
  updateFriend: {
    userID: requiredText,
    remark: optionalText,
    friendCustomField: { rules: ["array"], allowEmpty: true },
  },
  acceptFriendApplication: { userID: requiredText, remark: optionalText, type: optionalText },
  refuseFriendApplication: { userID: requiredText },
  deleteFriendApplication: {
    userID: requiredText,
    type: {
      ...requiredText,
      customValidator: isOneOf({
        SNS_APPLICATION_SENT_TO_ME: FriendApplicationType.SNS_APPLICATION_SENT_TO_ME,
        SNS_APPLICATION_SENT_BY_ME: FriendApplicationType.SNS_APPLICATION_SENT_BY_ME,
      }),
    },
  },
  createFriendGroup: groupMembers,
  deleteFriendGroup: { name: requiredText },
  addToFriendGroup: groupMembers,
  removeFromFriendGroup: groupMembers,
  renameFriendGroup: { oldName: requiredText, newName: requiredText },
  addToBlacklist: { userIDList: requiredList },
  removeFromBlacklist: { userIDList: requiredList },
};

/** These take nothing. */
const OPERATIONS_WITHOUT_PARAMETERS = [
  "getFriendList",
  "getFriendApplicationList",
  "setFriendApplicationRead",
  "getFriendGroupList",
  "getBlacklist",
];

/** Every operation of the plug-in is for a logged-in user. */
export const FRIEND_LOGIN_MARKS = Object.fromEntries(
  [...OPERATIONS_WITHOUT_PARAMETERS, ...Object.keys(FRIEND_PARAMETER_RULES)].map((name) => [
    name,
    true,
  ]),
);

/** Answers true, or names the constants that fit. */
function isOneOf(constants: Readonly<Record<string, string>>): (value: string) => true | string {
  // Compares with the values but names the keys: for `{ A: "x", B: "y" }`, "x" gives `true` and
  // "A" gives "type should be A or B". A refusal is a text and therefore truthy, so the result has
  // to be compared with `true` itself.
  return (value) =>
    Object.values(constants).includes(value) ||
    `type should be ${Object.keys(constants).join(" or ")}`;
}
