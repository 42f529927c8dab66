/*
 * Paints a small PNG card, an icon beside a shortened name, that stands for a file which is no
 * picture. An icon that has loaded is shared by later cards through a module-wide map, and drawing
 * waits for it for at most a second. A slow or failed icon leaves its place blank, while a canvas
 * without a 2D context gives an empty address.
 */
import { getFileIcon, iconAddress } from "../../../../shared/file-icon.ts";

const WIDTH = 160;
const HEIGHT = 50;
const ICON_SIZE = 30;
const ICON_EDGE = 10;
const NAME_LEFT = 45;
const NAME_BASELINE = 22;
const NAME_WIDTH = 110;
/** Without a network the card comes without its icon. */
const ICON_LIMIT_MS = 1_000;

const MAX_NAME_WEIGHT = 16;
/**
 * Blanks, hyphens and underscores are missing here, so they weigh 2 like Chinese characters.
 */
const NARROW = /[A-Za-z0-9",;.!@#$%&'()*+/\\^<>?:{}~]/;

type IconWord = ReturnType<typeof getFileIcon>;
const icons = new Map<IconWord, Promise<HTMLImageElement>>();

/** Draws what stands in the editor for a file: its kind and its name. Answers the picture's data address. */
export async function drawFileCard({ type, name }: File): Promise<string> {
  const icon = await findIcon(getFileIcon(type));
  const canvas = document.createElement("canvas");
  const scale = window.devicePixelRatio;
  canvas.width = Math.floor(WIDTH * scale);
  canvas.height = Math.floor(HEIGHT * scale);
  const context = canvas.getContext("2d");
  if (!context) return "";

  context.scale(scale, scale);
  if (icon) context.drawImage(icon, ICON_EDGE, ICON_EDGE, ICON_SIZE, ICON_SIZE);
  context.fillText(shortenFileName(name), NAME_LEFT, NAME_BASELINE, NAME_WIDTH);
  return canvas.toDataURL("image/png");
}

/** Chinese characters are twice as wide as letters. */
export function shortenFileName(name: string): string {
  let weight = 0;
  let end = 0;
  for (const character of name) {
    // The weight is checked before the next character is added, so 17 letters, or nine Chinese
    // characters weighing 18, still fit.
    if (weight > MAX_NAME_WEIGHT) return `${name.slice(0, end)}...`;
    weight += NARROW.test(character) ? 1 : 2;
    end += character.length;
  }
  return name;
}

async function findIcon(word: IconWord): Promise<HTMLImageElement | undefined> {
  let loading = icons.get(word);
  // Kept before it has loaded, so that files added together share one request.
  if (!loading) icons.set(word, (loading = loadIcon(word)));
  try {
    return await Promise.race([loading, rejectLater()]);
  } catch (error) {
    // The next card of this kind tries again.
    icons.delete(word);
    console.warn(`The icon of "${word}" files cannot be loaded.`, error);
    return undefined;
  }
}

async function loadIcon(word: IconWord): Promise<HTMLImageElement> {
  const icon = new Image();
  icon.crossOrigin = "anonymous";
  icon.src = iconAddress(word);
  await icon.decode();
  return icon;
}

function rejectLater(): Promise<never> {
  return new Promise((_, reject) =>
    setTimeout(() => reject(new Error("It takes too long.")), ICON_LIMIT_MS),
  );
}
