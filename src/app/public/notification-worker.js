/** Shows the notices of new messages where the page may not, and leads from a notice back to the page. */
addEventListener("notificationclick", (event) => {
  event.notification.close();
  event.waitUntil(openConversation(event.notification.data));
});

async function openConversation(message) {
  const [page] = await clients.matchAll({ type: "window", includeUncontrolled: true });
  if (!page) return clients.openWindow("./");

  await page.focus();
  page.postMessage(message);
}
