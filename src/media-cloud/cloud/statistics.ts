/*
 * Turns one report of the media client into the statistics object of the cloud, with a flat array
 * for the own media and one for all remote users. The totals are taken over as they are, and one
 * helper for each side builds the entries per picture.
 */
import type { StatisticsReport } from "#media";

import { QVMRVideoStreamType } from "../types/enumerations.ts";
import { QVMRLocalStatistics, QVMRRemoteStatistics, QVMRStatistics } from "../types/records.ts";

const STREAM_TYPES = {
  big: QVMRVideoStreamType.QVMRVideoStreamTypeBig,
  small: QVMRVideoStreamType.QVMRVideoStreamTypeSmall,
  sub: QVMRVideoStreamType.QVMRVideoStreamTypeSub,
};

type RemoteReport = StatisticsReport["remoteStatistics"][number];

/** One entry for each picture; who sends none has one for the sound. */
export function toCloudStatistics(report: StatisticsReport): QVMRStatistics {
  const locals = describeOwnMedia(report.localStatistics);
  const remotes = report.remoteStatistics.flatMap(describeMediaOf);
  const statistics = new QVMRStatistics();
  statistics.upLoss = report.upLoss;
  statistics.downLoss = report.downLoss;
  statistics.rtt = report.rtt;
  statistics.sentBytes = report.bytesSent;
  statistics.receivedBytes = report.bytesReceived;
  statistics.localStatisticsArray = locals;
  statistics.localStatisticsArraySize = locals.length;
  statistics.remoteStatisticsArray = remotes;
  statistics.remoteStatisticsArraySize = remotes.length;
  return statistics;
}

function describeOwnMedia({
  audio,
  video,
}: StatisticsReport["localStatistics"]): QVMRLocalStatistics[] {
  const audioBitrate = audio?.bitrate ?? 0;
  if (video.length === 0) {
    // Without a picture, only a bitrate above zero gives an entry: 40 gives one with audioBitrate
    // 40, while 0 or no audio leaves the array empty.
    return audioBitrate > 0 ? [Object.assign(new QVMRLocalStatistics(), { audioBitrate })] : [];
  }
  // The sound is repeated in each picture's entry: with big and small at a sound of 40, both say
  // 40, so adding them up counts it twice.
  return video.map(({ width, height, frameRate, bitrate, videoType }) =>
    Object.assign(new QVMRLocalStatistics(width, height, frameRate, bitrate), {
      audioBitrate,
      streamType: STREAM_TYPES[videoType],
    }),
  );
}

function describeMediaOf({ userId, audio, video }: RemoteReport): QVMRRemoteStatistics[] {
  const audioBitrate = audio?.bitrate ?? 0;
  if (video.length === 0) {
    // Unlike the own media, a silent user without pictures still gets an entry, with audioBitrate
    // 0.
    return [Object.assign(new QVMRRemoteStatistics(userId), { audioBitrate })];
  }
  return video.map(({ width, height, frameRate, bitrate: videoBitrate, videoType = "big" }) =>
    Object.assign(new QVMRRemoteStatistics(userId), {
      width,
      height,
      frameRate,
      videoBitrate,
      audioBitrate,
      streamType: STREAM_TYPES[videoType],
    }),
  );
}
