/** Shows the notices of new messages where the page may not, and leads from a notice back to the page. */
addEventListener("notificationclick", (event) => {
  const { notification } = event;
  notification.close();
  event.waitUntil(openConversation(notification.data));
});

async function openConversation(message) {
  const [page] = await clients.matchAll({ type: "window", includeUncontrolled: true });
  if (!page) return clients.openWindow("./");

  page.postMessage(message);
  return page.focus();
}
