const WORKER = "./notification-worker.js";

/** What a notice is about. The system keeps it with the notice. */
export interface NoticeSubject {
  /** Handed to the click's handler. */
  readonly conversationID: string;
  /** Somebody waits for an answer to a call. */
  readonly isRinging: boolean;
}

export interface SystemNotice {
  readonly title: string;
  readonly options: NotificationOptions;
  readonly subject: NoticeSubject;
}

/** Those that the page itself has shown and the user has not closed. */
const pageNotices = new Set<Notification>();

type ClickHandler = (conversationID: string) => void;

/**
 * Shows a notice of the system. Browsers on phones let only a worker do so, which then tells the page of a
 * click.
 */
export async function showSystemNotice(
  { title, options, subject }: SystemNotice,
  handleClick: ClickHandler,
): Promise<void> {
  let notice: Notification;
  const allOptions = { ...options, data: subject };
  try {
    notice = new Notification(title, allOptions);
  } catch {
    const worker = await startWorker(handleClick);
    await worker.showNotification(title, allOptions);
    return;
  }

  pageNotices.add(notice);
  notice.addEventListener("close", () => pageNotices.delete(notice));
  notice.addEventListener("click", () => {
    window.focus();
    handleClick(subject.conversationID);
    notice.close();
  });
}

/** Also those that an earlier page has left. */
export async function takeBackNotices(isOver: (subject: NoticeSubject) => boolean): Promise<void> {
  const registration = await navigator.serviceWorker?.getRegistration(WORKER);
  const workerNotices = (await registration?.getNotifications()) ?? [];
  for (const notice of [...pageNotices, ...workerNotices]) {
    if (isOver(notice.data as NoticeSubject)) notice.close();
  }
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
