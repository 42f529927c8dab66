import { isThisMachine, parseRecord } from "#common";

import { cancelAccount } from "../../account/account-service.ts";
import { logOut } from "../../messaging-login/index.ts";
import { settings } from "../../settings.ts";

/** Accounts of the demonstration service are noted here by the page that has made them. */
const DEMO_USER_STORAGE_KEY = "QEPKit-userInfo";
const DEMO_CANCELLATION_PATH = "/prod/base/v1/auth_users/user_delete";

/** Deletes the account and opens the login screen. Fails with a text for the user, who then stays logged in. */
export async function cancelOwnAccount(): Promise<void> {
  const demoUser = parseRecord(localStorage.getItem(DEMO_USER_STORAGE_KEY));
  const demoService = findDemoService();
  if (demoUser && demoService) void deleteDemoAccount(demoService, demoUser);
  else await cancelAccount();

  localStorage.removeItem(DEMO_USER_STORAGE_KEY);
  await logOut();
}

/** Token and phone number travel encrypted, except within this machine. */
function findDemoService(): URL | undefined {
  const address = settings.demoAccountServiceUrl;
  if (!address) return undefined;

  const service = new URL(address + DEMO_CANCELLATION_PATH);
  const isSafe = service.protocol === "https:" || isThisMachine(service.hostname);
  if (isSafe) return service;

  console.warn("The demonstration service needs an https address; no account data is sent to it.");
  return undefined;
}

async function deleteDemoAccount(
  service: URL,
  demoUser: Readonly<Record<string, unknown>>,
): Promise<void> {
  const form = new URLSearchParams();
  for (const field of ["userId", "token", "phone"]) {
    const value = demoUser[field];
    if (value !== undefined && value !== null) form.set(field, String(value));
  }
  try {
    await fetch(service, { method: "POST", body: form, keepalive: true });
  } catch {
    console.warn("The demonstration service could not be asked to delete the account.");
  }
}
