import { expect, test } from "./fixtures.ts";

const HOSTILE = `<style>*{display:none}</style><form action="https://example.com"><input name="password"></form>
<div id="app" style="position:fixed;inset:0" class="whole-page hljs" data-x="1">harmless</div>
<img src="x" onerror="document.title='run'"><a href="javascript:document.title='run'" target="_self">press</a>
<script>document.title = "run"</script>

**bold** and [a link](https://example.com/page)

\`\`\`js
const answer = 42;
\`\`\`
`;

test("answers of robots read as written, their code can be copied, and markup in them does nothing", async ({
  anna: { page, userID },
  ben,
  service,
}) => {
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  const Data = JSON.stringify({ chatbotPlugin: 2, chunks: [HOSTILE], isFinished: 1 });
  await service.post("/test/befriend", { userIDs: [userID, ben.userID] });
  await service.post("/test/send-element", {
    from: ben.userID,
    to: userID,
    element: { MsgType: "KOVCustomElem", MsgContent: { Data, Desc: "", Ext: "" } },
  });
  await page.getByRole("listitem").getByRole("button", { name: "Ben" }).click();

  const list = page.getByRole("log");
  await expect(list.locator("strong")).toHaveText("bold");
  await expect(list.getByText("harmless")).toHaveAttribute("class", "hljs");
  await expect(list.locator("style, form, input, script, [onerror]")).toHaveCount(0);
  await expect(list.getByText("press")).not.toHaveAttribute("href");
  await expect(list.getByRole("link", { name: "a link" })).toHaveAttribute("target", "_blank");
  await list.getByRole("button", { name: "copy" }).click();
  await expect(page.getByText("复制成功")).toBeVisible();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe("const answer = 42;");
  expect(await page.title()).not.toBe("run");
});
