/*
 * Carries out calls that are named by a text and come with loose parameters. Some only write into
 * the entrance settings or the microphone's processing, which belong to the cloud and are changed
 * in place; others are handed to methods of the cloud or to the media client's statistics.
 * Background and beauty calls are awaited, so their failures reach the caller, while encoder and
 * quality changes run on by themselves.
 */
import { type JsonRecord, readNumber, readText } from "#common";
import { type EnterRoomOptions, QVMR } from "#media";

import { QVMRVideoStreamType } from "../types/enumerations.ts";
import type { EncoderParams } from "./picture-settings.ts";
import type { QVMRCloud } from "./qvmr-cloud.ts";

const BIG = QVMRVideoStreamType.QVMRVideoStreamTypeBig;

/** Changes what has no method of its own. Settings of rooms hold from the next entry on. */
export async function callExperimentalApi(
  cloud: QVMRCloud,
  api: string,
  params: JsonRecord,
): Promise<void> {
  const { settings } = cloud._entrance;
  const { processing } = cloud._microphone;
  switch (api) {
    case "setFramework":
      // A parameter that yields no number leaves the former value, so one of the three can be
      // changed alone. The latency level below has no such fallback: without a number it is unset.
      settings.frameWorkType = readNumber(params.frameWork) ?? settings.frameWorkType;
      settings.component = readNumber(params.component) ?? settings.component;
      settings.language = readNumber(params.language) ?? settings.language;
      break;
    case "setNetworkProxy":
      // The media client checks it when a room is entered.
      settings.proxy = params as EnterRoomOptions["proxy"];
      break;
    case "enableAutoPlayDialog":
      settings.enableAutoPlayDialog = Boolean(params.enable);
      break;
    case "setAudienceLatencyLevel":
      settings.latencyLevel = readNumber(params.latencyLevel);
      break;
    case "enableAudioAEC":
      processing.echoCancellation = Boolean(params.enable);
      break;
    case "enableAudioANS":
      processing.noiseSuppression = Boolean(params.enable);
      break;
    case "enableAudioAGC":
      processing.autoGainControl = Boolean(params.enable);
      break;
    case "enableVirtualBackground":
      await cloud.setVirtualBackground(params);
      break;
    case "enableTestVirtualBackground":
      await cloud.setTestVirtualBackground(params);
      break;
    case "enableTestBeautyStyle":
      await cloud.setTestBeautyStyle(
        Number(params.style),
        Number(params.beautyLevel),
        Number(params.whitenessLevel),
        Number(params.ruddinessLevel),
      );
      break;
    case "setVideoEncodeParamEx":
      // The caller gets its answer before the encoder has changed, and learns nothing of the
      // outcome.
      void setEncoder(cloud, params);
      break;
    case "switchPlaybackQuality":
      void switchPlaybackQuality(cloud, params);
      break;
    case "KeyMetricsStats":
      countMetric(params);
      break;
    // An unknown name does nothing and raises no error.
    default:
  }
}

async function setEncoder(
  cloud: QVMRCloud,
  params: EncoderParams & { readonly streamType?: unknown },
): Promise<void> {
  if (params.streamType === BIG) await cloud.setVideoEncoderParam(params);
  if (params.streamType === QVMRVideoStreamType.QVMRVideoStreamTypeSub) {
    await cloud.setSubStreamEncoderParam(params);
  }
}

/** Several users send the same at different qualities. The view moves from the one that is seen to the wanted one. */
async function switchPlaybackQuality(
  cloud: QVMRCloud,
  { quality, stream_list: list }: JsonRecord,
): Promise<void> {
  const streams = Array.isArray(list) ? (list as JsonRecord[]) : [];
  // With quality "high" and a list of "low" by u1 and "high" by u2, u2 is wanted; u1 is the shown
  // one if it has a view. Of several matches the last counts.
  const wantedUser = readText(streams.findLast(({ name }) => name === quality)?.user_id);
  const shownUser = streams
    .map(({ user_id }) => readText(user_id))
    .findLast((userID) => cloud._remoteVideos.hasView(userID));
  // If both were the same user, the steps below would stop and mute the very stream that was just
  // started.
  if (!quality || !wantedUser || !shownUser || wantedUser === shownUser) return;

  // The view moves first, since the start below names none. The old picture stops only after the
  // new one has been started, and the old sound is muted before the new one is heard, so that they
  // don't overlap.
  cloud._remoteVideos.passOnView(shownUser, wantedUser);
  await cloud.startRemoteView(wantedUser, undefined, BIG);
  await cloud.stopRemoteView(shownUser, BIG);
  await cloud.muteRemoteAudio(shownUser, true);
  await cloud.muteRemoteAudio(wantedUser, false);
}

function countMetric({ opt, key, value, version }: JsonRecord): void {
  QVMR._addKVStat({
    type: readText(opt),
    key: readNumber(key),
    value: readNumber(value),
    version: readText(version),
    useUV: opt === "enum",
    base: 100,
  });
}
