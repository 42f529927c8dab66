const PRESET_COUNT = 6;
const HOST = "http://pictures.localhost/";
const ADDRESS =
  /^http:\/\/pictures\.localhost(?::\d+)?\/(avatars\/[1-6]\.png|group-types\/[A-Za-z]{1,20}\.svg)$/;

/**
 * The pictures for people who have none of their own at hand, as they stand in profiles. The address is the same wherever
 * a page comes from, since each shows its own copy, and has the form that clients ask of a picture's address.
 */
export const presetAvatars: readonly string[] = /* @__PURE__ */ Array.from(
  { length: PRESET_COUNT },
  (_, index) => `${HOST}avatars/${index + 1}.png`,
);

/** The picture that a new group of this type has, in the same form. */
export function presetGroupAvatar(groupType: string): string {
  return `${HOST}group-types/${groupType}.svg`;
}

/** Where the copy lies among the app's public files, or nothing for another picture. */
export function findPresetFile(address: string): string | undefined {
  return ADDRESS.exec(address)?.[1];
}
