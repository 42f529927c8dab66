import { KitConstants, QEPCore } from "#chat-engine";
import { isPC } from "#common";

import { groupChatIcon, oneToOneChatIcon } from "../../assets/icons/conversations.ts";
import { CreateConversationType } from "../../shared/constants.ts";
import { translate } from "../../shared/translate.ts";

const { QEPContact, QEPConversation, QEPGroup } = KitConstants;

/** What starts a chat. An entry with children opens them and does nothing itself. */
export interface MenuEntry {
  readonly text: string;
  readonly icon?: string;
  readonly data: { readonly name: string; readonly children?: readonly MenuEntry[] };
  readonly listener?: { onClicked(entry: MenuEntry): void };
}

const kinds = [
  {
    name: CreateConversationType.TYPEC2C,
    textKey: "QEPConversation.发起单聊",
    icon: oneToOneChatIcon,
    neededService: QEPContact.SERVICE.NAME,
  },
  {
    name: CreateConversationType.TYPEGROUP,
    textKey: "QEPConversation.发起群聊",
    icon: groupChatIcon,
    neededService: QEPGroup.SERVICE.NAME,
  },
] as const;

/** One entry for each kind of chat that the app can start: the screen that does the work may not be there. */
export function listStartEntries(onClicked: (entry: MenuEntry) => void): Required<MenuEntry>[] {
  return kinds
    .filter(({ neededService }) => QEPCore.getInstance().getService(neededService))
    .map(({ name, textKey, icon }) => ({
      icon,
      text: translate(textKey),
      data: { name },
      listener: { onClicked },
    }));
}

/** The entries of the conversation header. */
export class ConversationMenuModel {
  private static instance: ConversationMenuModel | undefined;

  static getInstance(): ConversationMenuModel {
    return (this.instance ??= new ConversationMenuModel());
  }

  /** Phones have room for one entry. */
  getMenu(): MenuEntry[] {
    const entries = this.generateMenuList();
    if (isPC || entries.length < 2) return entries;
    return [
      { text: translate("QEPConversation.发起会话"), data: { name: "all", children: entries } },
    ];
  }

  generateMenuList(): MenuEntry[] {
    return listStartEntries((entry) => this.createConversation(entry));
  }

  createConversation(entry: MenuEntry): void {
    const { NAME, METHOD } = QEPConversation.SERVICE;
    QEPCore.getInstance().callService({
      serviceName: NAME,
      method: METHOD.CREATE_CONVERSATION,
      params: entry,
    });
  }
}
