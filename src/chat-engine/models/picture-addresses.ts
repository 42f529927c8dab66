/** The folder that the app's public files are served from. Outside of a built page, as in benchmarks, there is none. */
const publicFolder = (import.meta.env as ImportMetaEnv | undefined)?.BASE_URL ?? "/";

/**
 * Folders and files of the pictures that are found by name. Folder addresses end with a slash. They are
 * relative to the page: what goes into a profile, for others to load, needs the whole address.
 */
export const pictureAddresses = {
  /** Files as in the emoji table. */
  emoji: `${publicFolder}emoji/`,
  /** A sticker's name and "@2x.png". */
  stickers: `${publicFolder}stickers/`,
  /** A group's type and ".svg". */
  groupTypes: `${publicFolder}group-types/`,
  /** "file-", a word for the kind of file, and ".svg". */
  fileTypes: `${publicFolder}file-types/`,
  /** The names of preset pictures, as `findPresetFile` tells them. */
  presets: publicFolder,
  /** "1.png" to "6.png", for people to choose from. */
  presetAvatars: `${publicFolder}avatars/`,
  defaultUser: `${publicFolder}avatars/avatar_21.png`,
  defaultGroup: `${publicFolder}avatars/group.png`,
  defaultSystem: `${publicFolder}avatars/system.png`,
} as const;
