/*
 * Checks how chats with robots are shown: formatted answers, pictures from elsewhere, and a guide
 * that can be asked and interrupted. The first two tests send ready-made robot messages in Ben's
 * name through the service and read them on Anna's page. The last one goes through the search, the
 * request and the chat as a person would, once in Chinese and once in English.
 */
import { expect, test, write } from "./fixtures.ts";

/**
 * Each piece would leave a trace if it worked: the style hides everything, the form asks for a
 * password, the box covers the page, and the image, link and script set the title to "run". The
 * Markdown after them must still be formatted.
 */
const HOSTILE = `<style>*{display:none}</style><form action="https://example.com"><input name="password"></form>
<div id="app" style="position:fixed;inset:0" class="whole-page hljs" data-x="1">harmless</div>
<img src="x" onerror="document.title='run'"><a href="javascript:document.title='run'" target="_self">press</a>
<script>document.title = "run"</script>

**bold** and [a link](https://example.com/page)

\`\`\`js
const answer = 42;
\`\`\`
`;

const PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40"/>`;

test("answers of robots read as written, their code can be copied, and markup in them does nothing", async ({
  anna: { page, userID },
  ben,
  service,
}) => {
  // Without this the page may not write to the clipboard, nor the test read it.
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
  // The whole attribute is compared: of the two classes only "hljs" may stay, and the one that was
  // to cover the page is gone.
  await expect(list.getByText("harmless")).toHaveAttribute("class", "hljs");
  await expect(list.locator("style, form, input, script, [onerror]")).toHaveCount(0);
  await expect(list.getByText("press")).not.toHaveAttribute("href");
  await expect(list.getByRole("link", { name: "a link" })).toHaveAttribute("target", "_blank");
  await list.getByRole("button", { name: "copy" }).click();
  await expect(page.getByText("复制成功")).toBeVisible();
  // Just the code, without the fence, the language or a line break at the end.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe("const answer = 42;");
  expect(await page.title()).not.toBe("run");
});

test("pictures that a stranger's messages name are only loaded after a press", async ({
  anna: { page, userID },
  ben,
  service,
}) => {
  const loaded: string[] = [];
  // Answers for the shop within the browser, and notes each path that is asked for, so the list
  // tells exactly what was loaded and when.
  await page.context().route("https://shop.example/**", (route) => {
    loaded.push(new URL(route.request().url()).pathname);
    return route.fulfill({ contentType: "image/svg+xml", body: PICTURE });
  });
  const order = { businessID: "order", title: "Shoes", imageUrl: "https://shop.example/shoes" };
  // A background is a picture too, though no image element stands for it.
  const markup = `<table background="https://shop.example/table"><td>cell</td></table>`;
  const chunks = `![A hat](https://shop.example/hat)\n\n${markup}`;
  for (const data of [order, { chatbotPlugin: 2, chunks, isFinished: 1 }]) {
    const MsgContent = { Data: JSON.stringify(data), Desc: "", Ext: "" };
    const element = { MsgType: "KOVCustomElem", MsgContent };
    await service.post("/test/send-element", { from: ben.userID, to: userID, element });
  }
  await page.getByRole("listitem").getByRole("button", { name: "Ben" }).click();

  const list = page.getByRole("log");
  const buttons = list.getByRole("button", { name: "显示图片" });
  // One button for the order and one for the answer, whose hat and table background share theirs.
  await expect(buttons).toHaveCount(2);
  await expect(list.getByText("cell")).toBeVisible();
  await buttons.first().click();
  await expect(buttons).toHaveCount(1);
  // Pressing the first button frees only the order's picture; the answer's two must still be
  // missing from the list.
  await expect.poll(() => loaded).toEqual(["/shoes"]);
  await buttons.click();
  await expect(list.getByRole("img", { name: "A hat" })).toHaveJSProperty("naturalWidth", 40);
  // Sorted, because the hat and the table may be asked for in either order.
  expect(loaded.toSorted()).toEqual(["/hat", "/shoes", "/table"]);
});

// The same steps in two languages: the words expected in the answer are in the language of the
// question.
for (const [seeker, question, words] of [
  ["anna", "怎么建群？", "再选择“发起群聊”"],
  ["ben", "How do I make a group?", "then “New group chat”"],
] as const) {
  test(`${seeker} finds the guide, asks, and stops the next answer`, async ({ anna, ben }) => {
    const person = { anna, ben }[seeker];
    const { page } = person;
    await page.getByRole("button", { name: "通讯录" }).click();
    await page.getByRole("button", { name: "添加好友/群聊" }).first().click();
    await page.getByRole("searchbox").fill("guide");
    await page.keyboard.press("Enter");
    await page.getByRole("button", { name: "Zorvik Guide" }).click();
    await page.getByRole("button", { name: "发送申请" }).click();
    await page.getByRole("button", { name: "发送消息" }).click();

    const list = page.getByRole("log");
    const send = page.getByRole("button", { name: "发送", exact: true });
    await write(person, question);
    await expect(list.getByRole("status", { name: "正在加载" })).toBeVisible();
    await expect(list).toContainText(words);
    // The next question waits until the send button is back after the first answer.
    await expect(send).toBeVisible();

    await write(person, "hello");
    await expect(list).toContainText("Hello!");
    // Interrupts once the answer has begun. Its beginning stays in the chat, and the words "log
    // out" must not be there when the send button returns.
    await list.getByRole("button", { name: "点击打断" }).click();
    await expect(send).toBeVisible();
    await expect(list).not.toContainText("log out");

    // Ben has to leave the chat before the list of conversations can be looked at; Anna's page
    // needs no such step.
    if (seeker === "ben") await page.getByRole("button", { name: "返回" }).click();
    await expect(page.getByRole("button", { name: /Zorvik Guide.*Hello!/ })).toBeVisible();
  });
}
