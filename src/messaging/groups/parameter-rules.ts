/*
 * Builds the rules for the parameters of the group operations, together with the table of
 * operations that need a login. The login table takes its names from the keys of the parameter
 * table, so an operation added there needs a login without a second entry. The rules are plain
 * data built on each call, apart from two checks of a number's range.
 */
import type { ValidateConfig } from "../core/api/api-registry.ts";

/** The lowest type of mark that an application may use. */
const FIRST_MARK_TYPE = 1000;
/**
 * These have no entry among the parameter rules, so the login table would miss them if they were
 * not named here.
 */
const OPERATIONS_WITHOUT_PARAMETERS = ["getGroupList", "getGroupApplicationList"];

/** Every operation of the plug-in is for a logged-in user. Made when asked for: a page without groups drops it all. */
export function createGroupRules(): ValidateConfig {
  const params = listParameterRules();
  const operations = [...OPERATIONS_WITHOUT_PARAMETERS, ...Object.keys(params)];
  return { auth: Object.fromEntries(operations.map((name) => [name, true])), params };
}

/**
 * Many operations below hold the same rule object, so a change to `text` or `list` reaches all of
 * them. An operation that differs spreads the shared rule into an object of its own, as `muteTime`
 * does.
 */
function listParameterRules(): NonNullable<ValidateConfig["params"]> {
  const text = { required: true, rules: ["string"], allowEmpty: false };
  const optionalText = { rules: ["string"], allowEmpty: true };
  const list = { required: true, rules: ["array"], allowEmpty: false };
  const optionalList = { rules: ["array"], allowEmpty: true };
  const record = { required: true, rules: ["object"], allowEmpty: false };
  const number = { required: true, rules: ["number"] };

  const groupID = text;
  // Here the name stands in `key` inside a list, while the other operations use the name as the
  // property.
  const onlyGroupID = [{ key: "groupID", ...text }];
  const members = { groupID, userIDList: list };
  const oneMember = { groupID, userID: text };
  // Without `required` the user may be left out, but a user that is given must not be empty.
  const oneselfOrMember = { groupID, userID: { rules: ["string"], allowEmpty: false } };
  const attributes = { groupID, groupAttributes: record };
  // The list must be there but may be empty. `required` is added to a copy, so `optionalList`
  // stays optional elsewhere.
  const attributeKeys = { groupID, keyList: { ...optionalList, required: true } };
  const counterChange = { groupID, key: text, value: number };

  return {
    createGroup: { name: text, type: text },
    dismissGroup: onlyGroupID,
    quitGroup: onlyGroupID,
    searchGroupByID: onlyGroupID,
    getGroupOnlineMemberCount: onlyGroupID,
    joinGroup: { groupID, applyMessage: optionalText },
    getGroupProfile: { groupID, groupCustomFieldFilter: optionalList },
    updateGroupProfile: { groupID, muteAllMembers: { rules: ["boolean"] } },
    changeGroupOwner: { groupID, newOwnerID: text },
    handleGroupApplication: { handleAction: text },

    getGroupMemberList: { groupID },
    getGroupMemberProfile: { ...members, memberCustomFieldFilter: optionalList },
    addGroupMember: members,
    deleteGroupMember: members,
    setGroupMemberMuteTime: {
      ...oneMember,
      muteTime: {
        ...number,
        // The answer is `true` or the text of the error: 0 passes, while -1 gives the text.
        customValidator: (seconds: number) =>
          seconds >= 0 || "muteTime must be a non-negative number.",
      },
    },
    setGroupMemberRole: { ...oneMember, role: text },
    setGroupMemberNameCard: { ...oneselfOrMember, nameCard: text },
    setGroupMemberCustomField: { ...oneselfOrMember, memberCustomField: list },
    markGroupMemberList: {
      groupID,
      markType: {
        ...number,
        // 1000 itself passes, while 999 gives the text with the limit filled in.
        customValidator: (type: number) =>
          type >= FIRST_MARK_TYPE ||
          `markType must be greater than or equal to ${FIRST_MARK_TYPE}.`,
      },
      enableMark: { required: true, rules: ["boolean"] },
      userIDList: list,
    },

    initGroupAttributes: attributes,
    setGroupAttributes: attributes,
    deleteGroupAttributes: attributeKeys,
    getGroupAttributes: attributeKeys,
    getGroupCounters: { groupID, keyList: optionalList },
    setGroupCounters: { groupID, counters: record },
    increaseGroupCounter: counterChange,
    decreaseGroupCounter: counterChange,
  };
}
