// @vitest-environment happy-dom
import { createApp } from "vue";
import { expect, test, vi } from "vitest";

import { QEPGroupService, QEPUserService } from "#chat-engine";

import GroupApplicationTips from "./GroupApplicationTips.vue";

test("answering one of two applicants of the same name leaves the other", async () => {
  const waiting = ["lin1", "lin2"].map((applicant) => ({
    groupID: "g",
    applicationType: 0,
    applicant,
  }));
  const elsewhere = { groupID: "other", applicationType: 0, applicant: "zoe" };
  const groups = QEPGroupService.getInstance();
  vi.spyOn(groups, "getGroupApplicationList").mockResolvedValue({
    code: 0,
    data: { applicationList: [...waiting, elsewhere] },
  });
  const answer = vi
    .spyOn(groups, "handleGroupApplication")
    .mockResolvedValue({ code: 0, data: {} });
  vi.spyOn(QEPUserService.getInstance(), "getUserProfile").mockImplementation((async () => ({
    code: 0,
    data: waiting.map(({ applicant }) => ({ userID: applicant, nick: "Lin" })),
  })) as never);
  const app = createApp(GroupApplicationTips, { groupID: "g" });
  app.mount(document.body.appendChild(document.createElement("main")));
  const banner = () => document.querySelector(".banner");
  const buttons = () => [...document.querySelectorAll<HTMLElement>(".applicant .button-primary")];
  await vi.waitFor(() => expect(banner()?.textContent).toContain("2条入群申请"));

  banner()?.querySelector("button")?.click();
  await vi.waitFor(() => expect(buttons()).toHaveLength(2));
  buttons()[1].click();

  await vi.waitFor(() => expect(buttons()).toHaveLength(1));
  expect(answer).toHaveBeenCalledExactlyOnceWith({
    handleAction: "Agree",
    application: waiting[1],
  });
  expect(banner()?.textContent).toContain("1条入群申请");
  app.unmount();
});
