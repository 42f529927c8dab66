import { isPC } from "#common";

/** Where the system settings of camera and microphone are found. */
export const isMAC = isPC && navigator.userAgent.includes("Mac");
