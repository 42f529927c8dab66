import { findPresetFile, isThisMachine, parseAddress } from "#common";
import { getServiceSettings } from "#messaging";

import { pictureAddresses } from "../models/picture-addresses.ts";

/**
 * Where the page finds somebody's picture: among its own files, or at the service. Whoever forwards messages says what
 * their senders look like, and could name a picture elsewhere that tells who has seen it.
 */
export function findAvatar(address: string): string {
  const presetFile = findPresetFile(address);
  if (presetFile) return pictureAddresses.presets + presetFile;
  const parsed = address && parseAddress(address, location.href);
  if (!parsed) return pictureAddresses.defaultUser;

  const { protocol, hostname, pathname } = parsed;
  const isInPage = protocol === "blob:" || protocol === "data:";
  if (isInPage || hostname === location.hostname) return address;
  if (!isThisMachine(hostname)) return pictureAddresses.defaultUser;
  // The service names its own machine, which each page reaches in its own way.
  return getServiceSettings().fileAddress + pathname;
}
