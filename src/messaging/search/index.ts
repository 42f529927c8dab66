/*
 * Registers four search operations with the plug-in core, along with the rules for their
 * parameters. The small builders at the top turn a check into a rule, and createSearchRules
 * combines these, from the keyword fields up to the paged and the group ones. A check answers true
 * when the value passes, or else the text of the complaint. The search code itself comes in
 * through a dynamic import, once load is called.
 */
import type { ValidateConfig } from "../core/api/api-registry.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { ANY_TEXT } from "../messages/parameter-rules.ts";
import {
  Gender,
  GroupType,
  MAX_FOUND_PER_PAGE,
  MAX_KEYWORDS,
  SEARCHED_TYPES,
} from "../protocol/index.ts";

const list = (customValidator?: (values: readonly unknown[]) => unknown) => ({
  required: false,
  rules: ["array"],
  customValidator,
});
/**
 * The limit itself still passes, and so does an empty list. The name goes into the text because
 * several fields share this check.
 */
const shortList = (name: string) =>
  list(
    (values) =>
      values.length <= MAX_KEYWORDS || `${name} should be an array and length <= ${MAX_KEYWORDS}`,
  );
/**
 * One unknown entry refuses the whole list. An empty list passes, since there is no value to fail.
 */
const listOf = (known: readonly unknown[], text: string) =>
  list((values) => values.every((value) => known.includes(value)) || text);
/**
 * The spread makes a copy, so the check doesn't get into the shared ANY_TEXT, which cursor uses
 * without one.
 */
const text = (customValidator: (value: string) => unknown) => ({ ...ANY_TEXT, customValidator });
const number = (customValidator: (value: number) => unknown) => ({
  required: false,
  rules: ["number"],
  customValidator,
});
/**
 * Zero passes as well.
 */
const positive = (name: string) =>
  number((value) => value >= 0 || `${name} should be a number >= 0';`);

/** Searches at the service: messages, people, groups and their members. */
export const CloudSearch = {
  name: "CloudSearch",

  install(core: PluginCore): void {
    core.helper.registerLateApi({
      apiNames: [
        "searchCloudMessages",
        "searchCloudUsers",
        "searchCloudGroupMembers",
        "searchCloudGroups",
      ],
      load: async () => new (await import("./cloud-search.ts")).CloudSearchApi(core),
    });
    core.helper.registerValidateConfig(createSearchRules());
  },
};

/** Made when asked for: a page that searches nothing drops it all. */
function createSearchRules(): ValidateConfig {
  const { GRP_PUBLIC, GRP_COMMUNITY, GRP_WORK, GRP_MEETING } = GroupType;
  const GROUP_TYPES = [GRP_PUBLIC, GRP_COMMUNITY, GRP_WORK, GRP_MEETING];
  const KEYWORDS = {
    keywordList: shortList("keywordList"),
    keywordListMatchType: text(
      (type) => ["", "or", "and"].includes(type) || "keywordListMatchType should be OR or AND",
    ),
    cursor: ANY_TEXT,
  };
  const PAGED_KEYWORDS = {
    ...KEYWORDS,
    count: number(
      (count) =>
        (count >= 1 && count <= MAX_FOUND_PER_PAGE) ||
        `count must be a number between 1 and ${MAX_FOUND_PER_PAGE}`,
    ),
  };
  const GROUP_KEYWORDS = {
    ...PAGED_KEYWORDS,
    groupTypeList: listOf(GROUP_TYPES, "groupTypeList should be supported group type"),
  };

  // In the pattern for conversationID the $ belongs to the last choice alone. C2C and GROUP are
  // mere beginnings, so C2Cbob passes and bob doesn't, while the system conversation must match as
  // a whole.
  return {
    auth: {
      searchCloudMessages: true,
      searchCloudUsers: true,
      searchCloudGroupMembers: true,
      searchCloudGroups: true,
    },
    params: {
      searchCloudMessages: {
        ...KEYWORDS,
        senderUserIDList: shortList("senderUserIDList"),
        messageTypeList: listOf(SEARCHED_TYPES, "messageTypeList should be supported message type"),
        conversationID: text(
          (conversationID) =>
            /^(C2C|GROUP|@KOV#SYSTEM$)/.test(conversationID) || "conversationID is invalid",
        ),
        timePosition: positive("timePosition"),
        timePeriod: positive("timePeriod"),
      },
      searchCloudUsers: {
        ...PAGED_KEYWORDS,
        miniBirthday: positive("miniBirthday"),
        maxBirthday: positive("maxBirthday"),
        gender: text(
          (gender) =>
            [Gender.GENDER_FEMALE, Gender.GENDER_MALE].some((known) => known === gender) ||
            "gender is invalid",
        ),
      },
      searchCloudGroupMembers: { ...GROUP_KEYWORDS, groupIDList: list() },
      searchCloudGroups: GROUP_KEYWORDS,
    },
  };
}
