const WORKER = "./notification-worker.js";

export interface SystemNotice {
  readonly title: string;
  readonly options: NotificationOptions;
  /** Handed to the click's handler. */
  readonly conversationID: string;
}

type ClickHandler = (conversationID: string) => void;

/**
 * Shows a notice of the system. Browsers on phones let only a worker do so, which then tells the page of a
 * click.
 */
export async function showSystemNotice(
  { title, options, conversationID }: SystemNotice,
  handleClick: ClickHandler,
): Promise<void> {
  let notice: Notification;
  try {
    notice = new Notification(title, options);
  } catch {
    const worker = await startWorker(handleClick);
    await worker.showNotification(title, { ...options, data: { conversationID } });
    return;
  }

  notice.addEventListener("click", () => {
    window.focus();
    handleClick(conversationID);
    notice.close();
  });
}

let worker: Promise<ServiceWorkerRegistration> | undefined;

function startWorker(handleClick: ClickHandler): Promise<ServiceWorkerRegistration> {
  if (!worker) {
    navigator.serviceWorker.addEventListener("message", ({ data }) =>
      handleClick(String(data?.conversationID ?? "")),
    );
    worker = navigator.serviceWorker.register(WORKER).then(() => navigator.serviceWorker.ready);
  }
  return worker;
}
