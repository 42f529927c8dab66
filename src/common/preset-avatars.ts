const PRESET_COUNT = 6;
const ADDRESS = /^http:\/\/pictures\.localhost(?::\d+)?\/avatars\/([1-6]\.png)$/;

/**
 * The pictures for people who have none of their own at hand, as they stand in profiles. The address is the same wherever
 * a page comes from, since each shows its own copy, and has the form that clients ask of a picture's address.
 */
export const presetAvatars: readonly string[] = Array.from(
  { length: PRESET_COUNT },
  (_, index) => `http://pictures.localhost/avatars/${index + 1}.png`,
);

/** The name of the copy's file, or nothing for another picture. */
export function findPresetFile(address: string): string | undefined {
  return ADDRESS.exec(address)?.[1];
}
