/*
 * Builds the rows of settings, each with its choices, the choice in force and a function that
 * applies another one. Reading goes from the store through computed values; writing goes through
 * the user and chat services. No row keeps a selection of its own, so a new choice appears only
 * once the store has changed.
 */
import { QEPChatEngine, QEPChatService, QEPUserService } from "#chat-engine";
import { showToast, ToastType, useStoreKey } from "#QEPKit";
import { computed, type ComputedRef } from "vue";

import type { AppTable } from "../../languages/app-texts.ts";
import { translate } from "../../languages/translate.ts";

/**
 * Ties each label to a key of the Profile texts, so a label without a text fails to compile.
 */
type ProfileText = keyof AppTable["Profile"];

/** A setting with a fixed set of choices. */
export interface SettingRow {
  readonly value: string;
  readonly label: string;
  readonly children: readonly SettingChoice[];
  /** The value of the choice in force; empty while it is not known. */
  readonly selectedChild: string;
  /**
   * Gives the caller nothing to wait for, even where the work behind it is asynchronous; such a
   * function has to deal with its own failures.
   */
  choose(value: string): void;
}

interface SettingChoice {
  readonly value: string;
  readonly label: string;
}

interface ChoiceText {
  readonly value: string;
  readonly text: ProfileText;
}

const { TYPES } = QEPChatEngine.getInstance();

const allowTypes: readonly ChoiceText[] = [
  { value: TYPES.ALLOW_TYPE_ALLOW_ANY, text: "同意任何用户加好友" },
  { value: TYPES.ALLOW_TYPE_NEED_CONFIRM, text: "需要验证" },
  { value: TYPES.ALLOW_TYPE_DENY_ANY, text: "拒绝任何人加好友" },
];
/**
 * The choice for on comes first: the rows below take index 0 as on, both to show the selection and
 * to read a new one. The call may stand above onAndOff because function declarations are hoisted.
 */
const receiptSwitch = onAndOff("userLevelReadReceiptOpen", "userLevelReadReceiptClose");
const statusSwitch = onAndOff("userLevelOnlineStatusOpen", "userLevelOnlineStatusClose");
/**
 * The codes need their literal types, since each is also the key of its own label and a plain
 * string would not fit.
 */
const translationLanguages = (["zh", "en", "jp", "kr"] as const).map((code) => ({
  value: code,
  text: code,
}));

/** What the user has chosen is kept in the chat's state, so the rows only follow it. */
export function useSettingRows(): ComputedRef<readonly SettingRow[]> {
  const userProfile = useStoreKey("user", "userProfile");
  const areReceiptsShown = useStoreKey("user", "displayMessageReadReceipt");
  const isStatusShown = useStoreKey("user", "displayOnlineStatus");
  const targetLanguage = useStoreKey("user", "targetLanguage");
  const textOffers = useStoreKey("application", "textOffers");

  // Without a table of translations all four languages stay; with one, only its own keys do. A
  // table with zh and en leaves two choices, while one with zh alone leaves a single choice, too
  // few for the row to be shown.
  const offeredLanguages = computed(() => {
    const { translations } = textOffers.value;
    return translationLanguages.filter(
      ({ value }) => !translations || Object.hasOwn(translations, value),
    );
  });

  const rows = computed<readonly SettingRow[]>(() => [
    {
      value: "allowType",
      label: say("加我为好友时"),
      children: allowTypes.map(sayChoice),
      selectedChild: userProfile.value.allowType ?? "",
      choose: updateAllowType,
    },
    {
      value: "displayMessageReadReceipt",
      label: say("消息阅读状态"),
      children: receiptSwitch.map(sayChoice),
      selectedChild: receiptSwitch[areReceiptsShown.value ? 0 : 1].value,
      // Turns the chosen value back into a boolean: userLevelReadReceiptOpen gives true, anything
      // else false.
      choose: (value) =>
        QEPUserService.getInstance().switchMessageReadStatus(value === receiptSwitch[0].value),
    },
    {
      value: "displayOnlineStatus",
      label: say("显示在线状态"),
      children: statusSwitch.map(sayChoice),
      selectedChild: statusSwitch[isStatusShown.value ? 0 : 1].value,
      choose: (value) =>
        QEPUserService.getInstance().switchUserStatus({
          displayOnlineStatus: value === statusSwitch[0].value,
        }),
    },
    {
      value: "translateLanguage",
      label: say("翻译语言"),
      children: offeredLanguages.value.map(sayChoice),
      selectedChild: targetLanguage.value,
      choose: (value) => QEPChatService.getInstance().setTranslationLanguage(value),
    },
  ]);
  // Where there is nothing to choose, nothing is asked.
  return computed(() => rows.value.filter(({ children }) => children.length > 1));
}

function say(text: ProfileText): string {
  return translate(`Profile.${text}`);
}

function sayChoice({ value, text }: ChoiceText): SettingChoice {
  return { value, label: say(text) };
}

function onAndOff(on: string, off: string): readonly [ChoiceText, ChoiceText] {
  return [
    { value: on, text: "开启" },
    { value: off, text: "关闭" },
  ];
}

/** Who may become a friend. */
async function updateAllowType(allowType: string): Promise<void> {
  // A rejected update ends here as a warning and an error toast. The success toast waits for the
  // update, so it can't appear before the service has answered.
  try {
    await QEPUserService.getInstance().updateMyProfile({ allowType });
    showToast({ message: translate("Profile.更新用户资料成功"), type: ToastType.SUCCESS });
  } catch (error) {
    console.warn("更新用户资料失败", error);
    showToast({ message: translate("Profile.更新用户资料失败"), type: ToastType.ERROR });
  }
}
