/** Twice the largest size that any screen shows, for fine displays. */
const AVATAR_SIZE_PX = 480;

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
