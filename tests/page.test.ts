import { expect, test } from "./fixtures.ts";

test("the page opens and shows its title", async ({ page }) => {
  await page.goto("/");

  await expect(page).toHaveTitle("Zorvik");
  await expect(page.locator("#app")).not.toBeEmpty();
});
