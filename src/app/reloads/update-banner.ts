/*
 * Shows one line of text in a single element at the end of the body, reused until it is hidden and
 * then made anew.
 */
import "./update-banner.css";

let banner: HTMLElement | undefined;

export function showUpdateToast(text: string): void {
  if (typeof document === "undefined") return;

  if (!banner) {
    banner = document.createElement("div");
    banner.className = "update-banner";
    banner.role = "status";
    document.body.append(banner);
  }
  banner.textContent = text;
}

export function hideUpdateToast(): void {
  banner?.remove();
  banner = undefined;
}
