import { randomBytes } from "node:crypto";
import { mkdir, readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { UNFINISHED_ENDING, writeWholeFile } from "../data-folder.ts";
import { FILE_HOST } from "../web/own-page.ts";
import type { WebReply, WebRequest } from "../web/web-request.ts";
import { AccountRefusal } from "./account-refusal.ts";

export const MAX_AVATAR_BYTES = 5 * 1024 * 1024;

const FILE_ADDRESS = /^http:\/\/files\.localhost(?::\d+)?(\/.*)$/;
const AVATAR_PATH = /^\/avatars\/([A-Za-z0-9_-]+\/[0-9a-f]{32}\.(?:png|jpg|gif|webp))$/;

const PICTURE_TYPES = [
  { extension: "png", mediaType: "image/png", start: /^\x89PNG\r\n\x1a\n/ },
  { extension: "jpg", mediaType: "image/jpeg", start: /^\xff\xd8\xff/ },
  { extension: "gif", mediaType: "image/gif", start: /^GIF8[79]a/ },
  { extension: "webp", mediaType: "image/webp", start: /^RIFF[^]{4}WEBP/ },
] as const;

/** Tells whether an address leads to a picture that the user has uploaded. */
export function isAvatarOf(userId: string, address: string): boolean {
  const [, path = ""] = FILE_ADDRESS.exec(address) ?? [];
  return AVATAR_PATH.exec(path)?.[1].startsWith(`${userId}/`) ?? false;
}

/** Stores uploaded avatars and serves them. */
export class Avatars {
  private readonly folder: string;

  constructor(
    dataFolder: string,
    private readonly port: () => number,
  ) {
    this.folder = join(dataFolder, "avatars");
  }

  /**
   * Answers the address of the stored picture. The first bytes tell its type, not its name. Of earlier ones only that
   * of the profile stays, which is shown until the new one takes its place.
   */
  async store(userId: string, picture: Uint8Array, profileAvatar: string): Promise<string> {
    if (picture.length > MAX_AVATAR_BYTES) throw new AccountRefusal(413, "图片不能超过 5 MB");

    const firstBytes = Buffer.from(picture.subarray(0, 16)).toString("latin1");
    const type = PICTURE_TYPES.find(({ start }) => start.test(firstBytes));
    if (!type) throw new AccountRefusal(415, "仅支持 PNG、JPEG、GIF、WebP 图片");

    const name = `${randomBytes(16).toString("hex")}.${type.extension}`;
    const folder = join(this.folder, userId);
    await mkdir(folder, { recursive: true });
    await writeWholeFile(join(folder, name), picture);
    for (const earlier of await readdir(folder)) {
      const isNeeded = earlier === name || profileAvatar.endsWith(`/${earlier}`);
      // Another upload may be under way.
      if (!isNeeded && !earlier.endsWith(UNFINISHED_ENDING))
        await rm(join(folder, earlier), { force: true });
    }
    return `http://${FILE_HOST}:${this.port()}/avatars/${userId}/${name}`;
  }

  async removeAllOf(userId: string): Promise<void> {
    await rm(join(this.folder, userId), { recursive: true, force: true });
  }

  /**
   * Other machines know no host name of the files and ask under that of the page: a picture can do nothing there. What
   * else is asked under the name of the files is answered here and nowhere else.
   */
  async answer({ path, headers }: WebRequest): Promise<WebReply | undefined> {
    const name = AVATAR_PATH.exec(path)?.[1];
    const type = PICTURE_TYPES.find(({ extension }) => name?.endsWith(extension));
    if (!name || !type) {
      return headers.host?.startsWith(FILE_HOST) ? { status: 404, body: "" } : undefined;
    }
    const file = join(this.folder, name);
    try {
      const { size } = await stat(file);
      return {
        headers: {
          "Content-Type": type.mediaType,
          "Cache-Control": "public, max-age=31536000, immutable",
        },
        body: { file, start: 0, length: size },
      };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
      return { status: 404, body: "" };
    }
  }
}
