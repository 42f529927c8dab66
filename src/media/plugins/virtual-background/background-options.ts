import type { ParameterRule } from "../../client/calls/argument-check.ts";
import { ErrorCode } from "../../base/errors/error-codes.ts";
import { RtcError } from "../../base/errors/public-error.ts";
import type { Color } from "../../track/graph/effect-contract.ts";

export interface BackgroundOptions {
  type?: "blur" | "image" | "color";
  /** The address of the picture that takes the background's place. */
  src?: string;
  blurLevel?: number;
  /** "#" and six hexadecimal digits, or red, green and blue, 0 to 1 each. */
  color?: string | Color;
  enableFaceCentering?: boolean;
  /** Gives the person a calmer, softer edge. */
  enableEffectOptimization?: boolean;
}

export interface StartBackgroundOptions extends BackgroundOptions {
  /** Hears that the effect has ended by itself: the others see the room. */
  onAbort?(error: unknown): void;
}

const COLOR_TEXT = /^#[0-9a-f]{6}$/i;

const properties: Record<keyof StartBackgroundOptions, ParameterRule> = {
  type: { type: "string", values: ["blur", "image", "color"] },
  src: { type: "string" },
  blurLevel: { type: "number" },
  color: { type: ["string", "array"], validate: checkColor },
  enableFaceCentering: { type: "boolean" },
  enableEffectOptimization: { type: "boolean" },
  onAbort: { type: "function" },
};

export const backgroundRules: Record<"start" | "update" | "stop", ParameterRule> = {
  start: { name: "VirtualBackgroundOptions", type: "object", properties },
  update: { name: "UpdateVirtualBackgroundOptions", type: "object", required: true, properties },
  stop: { name: "StopVirtualBackgroundOptions" },
};

export function readColor(color: string | Color | undefined): Color | undefined {
  if (typeof color !== "string") return color;

  const [red, green, blue] = [1, 3, 5].map(
    (start) => Number.parseInt(color.slice(start, start + 2), 16) / 255,
  );
  return [red, green, blue];
}

function checkColor(color: unknown): void {
  if (typeof color !== "string" || COLOR_TEXT.test(color)) return;

  throw new RtcError({
    code: ErrorCode.INVALID_PARAMETER,
    message: `a color is "#" and six hexadecimal digits, not "${color}"`,
  });
}
