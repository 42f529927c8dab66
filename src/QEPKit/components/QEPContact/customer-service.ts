/*
 * Builds the contact section of customer service accounts from an extension registered with the
 * core. The extension supplies the title and the user IDs, the user service their profiles.
 */
import { KitConstants, QEPCore, QEPUserService } from "#chat-engine";

import type { CustomerServiceAccount } from "./contact-record.ts";
import { placeInSection, type ContactSection } from "./contact-sections.ts";

const EXTENSION_ID = KitConstants.QEPContact.EXTENSION.CONTACT_LIST.EXT_ID;

/** The accounts that an add-on offers for questions; nothing when there is none, or when they cannot be loaded. */
export async function loadCustomerService(): Promise<ContactSection | undefined> {
  // Takes the first fitting extension only; one without any accounts is passed over.
  const item = QEPCore.getInstance()
    .getExtensionList(EXTENSION_ID)
    .find(({ data }) => data.name === "customer" && (data.accountList as string[])?.length > 0);
  if (!item) return undefined;

  try {
    const userIDList = item.data.accountList as string[];
    const { data: profiles } = await QEPUserService.getInstance().getUserProfile({ userIDList });
    // Without info keys, the details list no fields for these accounts; the one button key is for
    // opening a chat.
    const accounts = profiles.map((profile): CustomerServiceAccount => ({
      ...profile,
      kind: "customerService",
      infoKeyList: [],
      btnKeyList: ["enterC2CConversation"],
    }));
    // No profiles means no section, rather than an empty one.
    if (accounts.length === 0) return undefined;
    return {
      key: "customerList",
      title: item.text as ContactSection["title"],
      entries: placeInSection("customerList", accounts),
    };
  } catch (error) {
    console.warn("The customer service accounts could not be loaded.", error);
    return undefined;
  }
}
