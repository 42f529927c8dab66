/*
 * Takes abilities away from a current browser so that it acts like an older or stricter one, and
 * checks that the app copes or says what is wrong. The changes are handed over as init scripts, so
 * that they are in place before the page's own code runs. Only the full storage is made
 * afterwards, in a page that has already loaded, because there the log-in is what has to fail.
 */
import { expect, logIn, openPerson, test } from "./fixtures.ts";

test("browsers of iOS 16 show friends with a photo, and texts with an address", async ({
  anna,
  browser,
  service,
}) => {
  await anna.page.getByRole("button", { name: "设置" }).click();
  await anna.page.getByRole("button", { name: "编辑资料" }).click();
  await anna.page.getByRole("button", { name: "头像 3" }).click();
  await anna.page.getByRole("button", { name: "保存" }).click();
  await expect(anna.page.getByText("修改个人资料成功")).toBeVisible();

  const ida = await openPerson(browser, service, "Ida", {
    hasPhone: true,
    // URL.canParse came with Safari 17; code that calls it without a fallback would fail on a text
    // with an address.
    initScript: () => Reflect.deleteProperty(URL, "canParse"),
  });
  const text = "看 https://example.com/";
  await service.post("/test/befriend", { userIDs: [anna.userID, ida.userID] });
  await service.post("/test/send-text", { from: anna.userID, to: ida.userID, text });

  const row = ida.page.getByRole("listitem");
  await expect(row).toContainText(`Anna刚刚${text}`);
  // An image that failed to load has a natural width of 0.
  await expect(row.locator("img[src$='avatars/3.png']")).not.toHaveJSProperty("naturalWidth", 0);
  await row.click();
  await expect(ida.page.getByRole("log").getByText(text)).toBeVisible();
  await ida.page.context().close();
});

test("Safari sends a profile photo as JPEG, since it writes no WebP", async ({
  browser,
  service,
}) => {
  const ida = await openPerson(browser, service, "Ida", {
    initScript: () => {
      const { toBlob } = HTMLCanvasElement.prototype;
      HTMLCanvasElement.prototype.toBlob = function (callback, type) {
        // A canvas that can't write the wanted type gives PNG instead and no error, so asking for
        // PNG here acts the same. Whoever calls has to look at the type of the blob.
        toBlob.call(this, callback, type === "image/webp" ? "image/png" : type);
      };
    },
  });
  await ida.page.getByRole("button", { name: "设置" }).click();
  await ida.page.getByRole("button", { name: "编辑资料" }).click();
  await ida.page.locator("input[type=file]").setInputFiles("tests/portrait.jpg");
  const photo = ida.page.getByRole("dialog").locator("img[src$='.jpg']");
  await expect(photo).not.toHaveJSProperty("naturalWidth", 0);
  await ida.page.context().close();
});

test("a language can be chosen where pressed buttons take no focus, as in Safari 16", async ({
  page,
}) => {
  await page.addInitScript(() => {
    addEventListener("mousedown", (event) => {
      if (event.defaultPrevented || !(event.target as Element).closest("button")) return;
      // Cancelling mousedown keeps the button from taking focus, and the blur takes focus from
      // whatever had it.
      event.preventDefault();
      (document.activeElement as HTMLElement).blur();
    });
  });
  await page.goto("/");
  await page.getByRole("button", { name: "简体中文" }).click();
  await page.getByRole("menuitemradio", { name: "English" }).click();
  await expect(page.getByRole("button", { name: "Log in" })).toBeVisible();
});

test("too old a browser names those that will do", async ({ page }) => {
  await page.addInitScript(() => Reflect.deleteProperty(Array.prototype, "toSorted"));
  await page.goto("/");
  await expect(page.getByText("Please update your browser")).toBeVisible();
});

test("a browser that keeps nothing for websites says so, and a full one before the log-in", async ({
  anna,
  page,
}) => {
  const blocked = await anna.page.context().newPage();
  await blocked.addInitScript(() => {
    const get = () => {
      throw new DOMException("The operation is insecure.", "SecurityError");
    };
    Object.defineProperty(globalThis, "localStorage", { get });
  });
  await blocked.goto("/");
  await expect(blocked.getByText("Please allow cookies")).toBeVisible();

  await page.goto("/");
  await expect(page.getByRole("button", { name: "登录" })).toBeVisible();
  await page.evaluate(() => {
    for (let size = 2 ** 22; size >= 1; size /= 2) {
      try {
        // Runs until setItem throws. The pieces start at 4,194,304 characters and are halved down
        // to 1, so that the last gaps are filled too and even a small entry at log-in finds no
        // room.
        for (let part = 0; ; part++) localStorage.setItem(`${size}-${part}`, "x".repeat(size));
      } catch {
        // The next part is smaller.
      }
    }
  });
  await logIn(page, anna.userID);
  await expect(page.getByText("空间已满")).toBeVisible();
});
