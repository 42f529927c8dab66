// @vitest-environment happy-dom
import { createApp } from "vue";
import { expect, test, vi } from "vitest";

import { type GroupApplicationItem, QEPGroupService, QEPUserService } from "#chat-engine";

import GroupApplicationTips from "./GroupApplicationTips.vue";

/**
 * With type 0 the person is read from `applicant`; `userID` holds the same here.
 */
function application(groupID: string, applicant: string): GroupApplicationItem {
  const names = { applicantNick: "", groupName: "", userID: applicant, note: "" };
  const keys = { messageKey: 1, addTime: 1, authentication: "token" };
  return { groupID, applicationType: 0, applicant, ...names, ...keys };
}

test("answering one of two applicants of the same name leaves the other", async () => {
  const waiting = ["lin1", "lin2"].map((applicant) => application("g", applicant));
  // Belongs to another group, so it must not count: three applications are loaded, but the banner
  // speaks of two.
  const elsewhere = application("other", "zoe");
  const groups = QEPGroupService.getInstance();
  vi.spyOn(groups, "getGroupApplicationList").mockResolvedValue({
    code: 0,
    data: { applicationList: [...waiting, elsewhere] },
  });
  const answer = vi
    .spyOn(groups, "handleGroupApplication")
    .mockResolvedValue({ code: 0, data: { group: undefined } });
  // Both get the nickname "Lin", which leaves only their user IDs to tell them apart.
  vi.spyOn(QEPUserService.getInstance(), "getUserProfile").mockImplementation((async () => ({
    code: 0,
    data: waiting.map(({ applicant }) => ({ userID: applicant, nick: "Lin" })),
  })) as never);
  const app = createApp(GroupApplicationTips, { groupID: "g" });
  app.mount(document.body.appendChild(document.createElement("main")));
  // Looked up at each call, because the page changes between the checks.
  const banner = () => document.querySelector(".banner");
  const buttons = () => [...document.querySelectorAll<HTMLElement>(".applicant .button-primary")];
  await vi.waitFor(() => expect(banner()?.textContent).toContain("2条入群申请"));

  banner()?.querySelector("button")?.click();
  await vi.waitFor(() => expect(buttons()).toHaveLength(2));
  // The second of two rows that read alike. A mix-up by name could answer or remove the first.
  buttons()[1].click();

  await vi.waitFor(() => expect(buttons()).toHaveLength(1));
  expect(answer).toHaveBeenCalledExactlyOnceWith({
    handleAction: "Agree",
    application: waiting[1],
  });
  // The mocked list would still return both applicants, so the count of 1 cannot come from loading
  // it again.
  expect(banner()?.textContent).toContain("1条入群申请");
  app.unmount();
});
