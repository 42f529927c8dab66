import { expect, test } from "./fixtures.ts";

const LOGIN_PAGE_BUDGET_BYTES = 80 * 1024;

test("the login page is light", async ({ request }) => {
  const files = scriptsAndStyles(await (await request.get("/")).text());
  const sizes = await Promise.all(
    files.map(async (file) => Number((await request.get(file)).headers()["content-length"])),
  );

  const total = sizes.reduce((sum, size) => sum + size, 0);
  expect(total).toBeGreaterThan(0);
  expect(total).toBeLessThan(LOGIN_PAGE_BUDGET_BYTES);
});

test("the page knows that it is the newest build, and so does not reload itself", async ({
  request,
}) => {
  const { buildId } = await (await request.get("/version.json")).json();
  const files = scriptsAndStyles(await (await request.get("/")).text());
  const texts = await Promise.all(files.map(async (file) => (await request.get(file)).text()));

  expect(texts.join("")).toContain(buildId);
});

/** The files that the browser loads before it shows the first screen. */
function scriptsAndStyles(page: string): string[] {
  return page.match(/assets\/[^"]+\.(?:js|css)/g) ?? [];
}
