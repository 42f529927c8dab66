/** Twice the largest size that any screen shows, for fine displays. */
const AVATAR_SIZE_PX = 480;
const WEBP = "image/webp";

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
  const context = canvas.getContext("2d")!;
  context.drawImage(picture, (width - side) / 2, (height - side) / 2, side, side, 0, 0, size, size);
  picture.close();

  let avatar = await encode(canvas, WEBP);
  if (avatar?.type !== WEBP) {
    // Safari writes no WebP. JPEG is as small, but makes black of what is transparent.
    context.globalCompositeOperation = "destination-over";
    context.fillStyle = "white";
    context.fillRect(0, 0, size, size);
    avatar = await encode(canvas, "image/jpeg");
  }
  return avatar ? new File([avatar], "avatar") : photo;
}

function encode(canvas: HTMLCanvasElement, type: string): Promise<Blob | null> {
  return new Promise((resolve) => canvas.toBlob(resolve, type));
}
