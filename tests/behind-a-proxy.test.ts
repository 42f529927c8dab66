import { once } from "node:events";
import { type AddressInfo, connect } from "node:net";
import { createServer, type Server } from "node:tls";
import { RTCDtlsTransport } from "werift";

import { expectToHear, openCaller, openChats, talk, test as base } from "./callers.ts";
import { expect, write } from "./fixtures.ts";
import { LocalService } from "./service.ts";

/** Under a name of this machine's own, the page would use other addresses. */
const NAME = "chat.example";

const test = base.extend({
  launchOptions: [
    async ({ launchOptions }, use) => {
      const args = [`--host-resolver-rules=MAP ${NAME} 127.0.0.1`, "--ignore-certificate-errors"];
      await use({ ...launchOptions, args: [...(launchOptions.args ?? []), ...args] });
    },
    { scope: "worker" },
  ],
});

let service: LocalService;
let proxy: Server;

test.beforeAll(async () => {
  service = await LocalService.start({ HOST_NAMES: NAME, MEDIA_HOST: "0.0.0.0" });
  const { privateKey: key, certPem: cert } = await RTCDtlsTransport.SetupCertificate();
  proxy = createServer({ key, cert }, (socket) => {
    const onward = connect(Number(new URL(service.address).port), "127.0.0.1");
    for (const [from, to] of [
      [socket, onward],
      [onward, socket],
    ]) {
      from.on("error", () => to.destroy()).pipe(to);
    }
  }).listen(0, "127.0.0.1");
  await once(proxy, "listening");
});
test.afterAll(async () => {
  proxy.close();
  await service.stop();
});

test("people chat, send files and call each other through a TLS proxy", async ({ browsers }) => {
  const address = `https://${NAME}:${(proxy.address() as AddressInfo).port}`;
  const [anna, ben] = [
    await openCaller(browsers.Anna, service, "Anna", { address }),
    await openCaller(browsers.Ben, service, "Ben", { address }),
  ];
  await openChats(service, anna, ben);
  await write(anna, "Ahoy");
  const chooser = anna.page.waitForEvent("filechooser");
  await anna.page.getByRole("button", { name: "文件", exact: true }).click();
  const content = { mimeType: "application/octet-stream", buffer: Buffer.alloc(3_000_000) };
  await (await chooser).setFiles({ name: "海图.bin", ...content });
  for (const text of ["Ahoy", "海图.bin"]) {
    await expect(ben.page.getByRole("log").getByText(text)).toBeVisible();
  }

  await talk(anna, ben, "语音通话");
  await expectToHear(anna, ben);
  await expectToHear(ben, anna);
});
