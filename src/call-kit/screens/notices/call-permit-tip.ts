import { h, render } from "vue";

import PermitTip from "./PermitTip.vue";

/** Holds the guide while it is open. */
let place: HTMLElement | undefined;

/** The guide to the system's settings, in a corner of the page. It stays until the user closes it or the next call begins. */
export const CallPermitTip = {
  show(): void {
    close();
    place = document.body.appendChild(document.createElement("div"));
    render(h(PermitTip, { onClose: close }), place);
  },
};

function close(): void {
  if (!place) return;

  render(null, place);
  place.remove();
  place = undefined;
}
