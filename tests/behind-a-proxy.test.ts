/*
 * Runs the service behind a TLS proxy in the same process and lets two people chat, send files and
 * call through it. The browser resolves the public-looking name to this machine, the proxy
 * decrypts each connection and passes its bytes on to the service's own port. Service and proxy
 * are shared by the hooks and the test, and the service must start first because the proxy needs
 * its port.
 */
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
      // The certificate is made on the spot and no browser knows its issuer, so certificate errors
      // have to be ignored.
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
      // pipe passes on data and a normal end, but no errors. Without the listener a broken
      // connection would throw in the test process and leave its counterpart open.
      from.on("error", () => to.destroy()).pipe(to);
    }
  }).listen(0, "127.0.0.1");
  // With port 0 the system picks a free one, which address() can tell only once the server
  // listens.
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
  const photo = await (await fetch(`${service.address}/avatars/group.png`)).arrayBuffer();
  for (const [button, name, content] of [
    ["图片", "me.png", Buffer.from(photo)],
    ["文件", "海图.bin", Buffer.alloc(3_000_000)],
  ] as const) {
    // Begins to wait before the click, or the event could pass unnoticed.
    const chooser = anna.page.waitForEvent("filechooser");
    await anna.page.getByRole("button", { name: button, exact: true }).click();
    await (await chooser).setFiles({ name, mimeType: "image/png", buffer: content });
  }
  const messages = ben.page.getByRole("log");
  for (const text of ["Ahoy", "海图.bin"]) await expect(messages.getByText(text)).toBeVisible();
  // An image has a natural width of 0 until it has loaded, so this shows that its bytes arrived
  // too.
  await expect(messages.getByAltText("[图片]")).not.toHaveJSProperty("naturalWidth", 0);

  await talk(anna, ben, "语音通话");
  await expectToHear(anna, ben);
  await expectToHear(ben, anna);
});
