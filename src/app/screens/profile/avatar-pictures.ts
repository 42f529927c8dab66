import { isThisMachine } from "#common";
import { pictureAddresses } from "#chat-engine";

const PRESET_COUNT = 6;
/** Twice the largest size that any screen shows, for fine displays. */
const AVATAR_SIZE_PX = 480;

/** For people who have no picture of their own at hand. */
export const presetAvatars: readonly string[] = Array.from({ length: PRESET_COUNT }, (_, index) =>
  toWholeAddress(`${pictureAddresses.presetAvatars}${index + 1}.png`),
);

/**
 * An address that goes into the profile is loaded by others. They show pictures of named hosts only, and
 * browsers find this machine under every name that ends in "localhost".
 */
function toWholeAddress(path: string): string {
  const address = new URL(path, document.baseURI);
  if (isThisMachine(address.hostname)) address.hostname = "pictures.localhost";
  return address.href;
}

/**
 * Cuts the middle out of a photo and makes it small: everybody who sees the user's name loads it. It also
 * loses what cameras write into photos, such as the place. Files that the browser cannot read stay as they
 * are; the service says what is wrong with them.
 */
export async function toAvatar(photo: File): Promise<File> {
  let picture: ImageBitmap;
  try {
    picture = await createImageBitmap(photo);
  } catch {
    return photo;
  }

  const { width, height } = picture;
  const side = Math.min(width, height);
  const size = Math.min(side, AVATAR_SIZE_PX);
  const canvas = Object.assign(document.createElement("canvas"), { width: size, height: size });
  canvas
    .getContext("2d")
    ?.drawImage(picture, (width - side) / 2, (height - side) / 2, side, side, 0, 0, size, size);
  picture.close();

  const avatar = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/webp"));
  return avatar ? new File([avatar], "avatar") : photo;
}
