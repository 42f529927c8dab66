/*
 * Describes the options for starting, updating and stopping a piece of music, and the rules that
 * check them at run time. The three rules share small pieces, such as those for the ID and for
 * numbers. What these can't express is left to validate functions: start needs a usable source,
 * and start and update both want callbacks to be functions. Those functions report a problem by
 * throwing an RtcError with INVALID_PARAMETER.
 */
import type { ParameterRule } from "../../client/calls/argument-check.ts";
import { ErrorCode } from "../../base/errors/error-codes.ts";
import { RtcError } from "../../base/errors/public-error.ts";

/** What is told of a piece of music that comes from a file. */
export interface MusicCallbacks {
  /** In seconds. */
  onTimeUpdate?(currentTime: number, duration: number): void;
  onDurationChange?(duration: number): void;
  onEnded?(): void;
}

export interface MusicSettings {
  loop?: boolean;
  /** 0 to 1. */
  volume?: number;
  playbackRate?: number;
}

export interface MusicId {
  /** Chosen by the caller. */
  id: string;
}

export interface StartMusicOptions extends MusicId, MusicSettings, MusicCallbacks {
  /** A file to play, or else a track. */
  url?: string;
  track?: MediaStreamTrack;
}

export interface UpdateMusicOptions extends MusicId, MusicSettings, MusicCallbacks {
  operation?: "pause" | "resume" | "stop";
  /** In seconds. */
  seekFrom?: number;
}

const MUSIC_FILE = /\.(mp3|ogg|wav|flac)$/;
const OWN_CONTENT = /^(blob|data)/;
/**
 * A callback added to MusicCallbacks needs its name here too, or it goes unchecked.
 */
const CALLBACKS = ["onTimeUpdate", "onEnded", "onDurationChange"] as const;

const id: ParameterRule = { type: "string", required: true };
const loop: ParameterRule = { type: "boolean" };
const number: ParameterRule = { type: "number" };
const options = { name: "options", required: true, type: "object" };

export const musicRules: Record<"start" | "update" | "stop", ParameterRule> = {
  start: {
    ...options,
    properties: {
      id,
      url: { type: "string", required: false },
      track: { required: false },
      loop,
      volume: number,
    },
    validate: (value) => checkSource(value as StartMusicOptions),
  },
  update: {
    ...options,
    properties: {
      id,
      loop,
      volume: number,
      seekFrom: number,
      operation: { type: "string", values: ["pause", "resume", "stop"] },
    },
    validate: (value) => checkCallbacks(value as UpdateMusicOptions),
  },
  stop: { ...options, properties: { id } },
};

function checkSource(music: StartMusicOptions): void {
  const { url, track } = music;
  // "a.mp3?v=2" is cut to "a.mp3" and passes, while "a.mp3#t=5" keeps its fragment and is refused.
  // Addresses that start with blob or data are let through, as they have no file ending to go by.
  if (url && url !== "*" && !OWN_CONTENT.test(url) && !MUSIC_FILE.test(url.split("?")[0])) {
    throw createError("music url is invalid, please check your file format.");
  }
  // An empty url counts as none and needs a track beside it. If both are given, both pass here,
  // and MusicSource plays the url.
  if (!url && !track) throw createError("param url or track is required.");
  checkCallbacks(music);
}

function checkCallbacks(callbacks: MusicCallbacks): void {
  for (const name of CALLBACKS) checkOptionalFunction(name, callbacks[name]);
}

function checkOptionalFunction(name: string, value: unknown): void {
  // null and other falsy values pass as not given; MusicSource.apply skips them in the same way.
  if (value && typeof value !== "function") {
    throw createError(`param ${name} should be a function.`);
  }
}

function createError(problem: string): RtcError {
  const message = `start audioMixer plugin: ${problem}`;
  return new RtcError({ code: ErrorCode.INVALID_PARAMETER, message });
}
